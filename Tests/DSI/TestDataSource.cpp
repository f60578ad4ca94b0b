/*
 * Supplies the driver factory and a library start with given settings, whose file name reaches
 * CreateDriver through TestDriver's static member.
 */
#include "TestDataSource.h"

#include "DSI/Core/DSIException.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "TemporaryFolder.h"

namespace Kovra::DSI {

std::unique_ptr<IDriver> CreateDriver() {
  Support::KovraSettingReader::SetIniFileName(TestDriver::s_iniFileName);
  auto driver = std::make_unique<TestDriver>();
  // The driver already exists here, so the exception destroys it and s_count returns to its former
  // value.
  if (TestDriver::s_failsToStart) throw DSIException(u"FuncNotSupported");
  return driver;
}

StartedLibrary::StartedLibrary(const std::string& settings) {
  const TemporaryFolder folder;
  TestDriver::s_iniFileName = folder.Write("test.ini", "[Driver]\n" + settings);
  SharedSingletonManager::Acquire();
}

}  // namespace Kovra::DSI
