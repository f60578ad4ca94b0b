#pragma once

#include <cstddef>

#include "Support/PlatformAbstraction/ConfigurationReader.h"
#include "Support/PlatformAbstraction/FileUpdate.h"
#include "Support/kovra_wstring.h"

namespace Kovra::DSI {

// One change to a data source in odbc.ini: in the user's file or the system's, as the installer library's
// configuration mode says. The file is edited directly, because libodbcinst rewrites all of it for every
// entry and ignores write errors, which loses other data sources on a full disk.
//
// Nothing changes until Commit. Failures throw std::system_error, as described for FileUpdate.
class ODBCIniWriter {
 public:
  // The installer library splits a longer line, "key=value" in bytes, and reads the rest as another entry.
  static constexpr std::size_t kMaxLineLength = 999;

  static bool IsValidName(const Support::kovra_wstring& name);

  // Replaces any data source of that name.
  static ODBCIniWriter CreateSection(const Support::kovra_wstring& name, const Support::kovra_wstring& driver,
                                     const Support::SettingMap& entries);
  // Keeps the other entries of the data source.
  static ODBCIniWriter WriteEntries(const Support::kovra_wstring& name, const Support::SettingMap& entries);
  static ODBCIniWriter RemoveSection(const Support::kovra_wstring& name);

  void Commit();

 private:
  explicit ODBCIniWriter(const std::function<std::string(const std::string&)>& edit);

  Support::FileUpdate m_update;
};

}  // namespace Kovra::DSI
