#pragma once

#include "Support/PlatformAbstraction/ConfigurationReader.h"
#include "Support/PlatformAbstraction/FileUpdate.h"
#include "Support/kovra_wstring.h"

namespace Kovra::DSI {

// One pending change to a data source in odbc.ini. The installer library's configuration mode selects the
// user's file or the system's. The file is edited directly, because libodbcinst rewrites all of it for every
// entry and ignores write errors, which loses other data sources on a full disk.
//
// Nothing changes until Commit. Failures throw std::system_error, as described for FileUpdate. A writer is
// used by one thread.
class ODBCIniWriter {
 public:
  static bool IsValidName(const Support::kovra_wstring& name);

  // Creates a data source, replacing any existing one with the same name.
  static ODBCIniWriter CreateSection(const Support::kovra_wstring& name, const Support::kovra_wstring& driver,
                                     const Support::SettingMap& entries);
  // Sets the given entries of a data source and keeps its other entries.
  static ODBCIniWriter WriteEntries(const Support::kovra_wstring& name, const Support::SettingMap& entries);
  static ODBCIniWriter RemoveSection(const Support::kovra_wstring& name);

  void Commit();

 private:
  explicit ODBCIniWriter(const std::function<std::string(const std::string&)>& edit);

  Support::FileUpdate m_update;
};

}  // namespace Kovra::DSI
