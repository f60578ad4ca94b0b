/*
 * Starts the shared driver state with the first environment and gives it up with the last.
 * CreateEnvironment and FreeEnvironment do their work under the lifecycle lock and replace
 * s_instance through SetInstance. GetInstance takes only the instance lock, so it doesn't wait
 * while a driver starts or an environment closes.
 */
#include "ODBC/Driver/Driver.h"

#include <algorithm>
#include <mutex>

#include "DSI/Core/DSIProperties.h"
#include "ODBC/CInterface/EntryFrame.h"
#include "ODBC/Driver/HandleMap.h"
#include "ODBC/Environment/Environment.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/PlatformAbstraction/Threading/ThreadPool.h"
#include "Support/Tools/NeverDestroyed.h"

namespace Kovra::ODBC {

namespace {

// The lifecycle lock is held while an environment is allocated or freed, so that a driver never starts while
// the previous one shuts down. It comes before all other locks.
constinit std::mutex s_lifecycleLock;
constinit std::mutex s_instanceLock;  // held only to read or replace s_instance
// Replaced only with both locks held, so holding either one is enough to read it.
NeverDestroyed<std::shared_ptr<Driver>> s_instance;

void SetInstance(std::shared_ptr<Driver> driver) {
  const std::lock_guard lock(s_instanceLock);
  // The swap moves the old reference into the parameter, which outlives the lock guard. A driver
  // destroyed by it is therefore not destroyed under the instance lock.
  s_instance->swap(driver);
}

}  // namespace

// m_startup is not listed, but it is declared first, so the singletons are acquired before
// GetCurrentDriver is called. If a later initializer throws, its destructor releases them again.
Driver::Driver()
    : m_driver(*DSI::GetCurrentDriver()),
      m_log(m_driver.GetDriverLog()),
      m_eventHandler(m_driver.GetEventHandler()),
      m_semantics(m_driver.CreateODBCSemantics()),
      m_usesStatementLevelLocking(m_driver.Get(DSI::DSI_DRIVER_CONCURRENT_STATEMENTS) == 1) {
  if (m_log.IsOn(LogLevel::Info)) LogEncodings();
}

// Members are destroyed in reverse order, so m_semantics is gone before m_startup releases the
// singletons.
Driver::~Driver() = default;

void Driver::LogEncodings() const {
  const auto log = [&](const char* what, const char* value) {
    m_log.Log(LogLevel::Info, "Kovra::ODBC", "Driver", "Initialize", "%s: %s", what, value);
  };
  log("Database CHAR Encoding", EncodingTraits::GetEncodingName(kovra_wstring::GetSqlCharDataEncoding()));
  log("Database WCHAR Encoding", EncodingTraits::GetEncodingName(kovra_wstring::GetSqlWCharDataEncoding()));
  log("Driver ANSI CHAR Encoding", EncodingTraits::GetEncodingName(kovra_wstring::GetAnsiEncoding()));
  log("Driver Manager WCHAR Encoding",
      EncodingTraits::GetEncodingName(kovra_wstring::GetDriverManagerEncoding()));
  log("Detected Driver Manager", "unixODBC, Unknown");
  log("Locale name", Platform::GetDefaultLocaleLanguage().c_str());
  log("Bitness", "64-bit");
}

std::shared_ptr<Driver> Driver::GetInstance() {
  const std::lock_guard lock(s_instanceLock);
  return *s_instance;
}

SQLHANDLE Driver::CreateEnvironment() {
  const std::lock_guard lock(s_lifecycleLock);
  const std::shared_ptr<Driver> driver = *s_instance ? *s_instance : std::make_shared<Driver>();
  const ProfileLogger logger("SQLAllocHandle", driver->m_log);
  LogHandle(driver->m_log, LogLevel::Info, "SQLAllocHandle", "Allocating", SQL_HANDLE_ENV);
  // If this throws for a first environment, s_instance is still null and the local reference shuts
  // the driver down, still under the lifecycle lock.
  const auto environment = HandleMap::Create<Environment>(driver, driver->m_driver.CreateEnvironment());
  // The driver and the environment now own each other. FreeEnvironment breaks this cycle by
  // erasing the entry.
  driver->m_environments.push_back(environment);
  SetInstance(driver);
  return environment->GetHandle();
}

SQLRETURN Driver::FreeEnvironment(SQLHANDLE handle) noexcept {
  const std::lock_guard lock(s_lifecycleLock);
  if (!*s_instance) return SQL_INVALID_HANDLE;
  auto& environments = (*s_instance)->m_environments;
  // Compares handle values only, so an arbitrary value from the application is never dereferenced.
  const auto entry = std::ranges::find(environments, handle, &Environment::GetHandle);
  if (entry == environments.end()) return RefuseHandle("SQLFreeHandle", SQL_HANDLE_ENV);

  // Keeps the environment, and through it the driver, alive after the entry is erased.
  // `environments` and the log therefore stay valid until the function returns.
  const std::shared_ptr<Environment> environment = std::move(*entry);
  environments.erase(entry);
  {
    ILogger& log = (*s_instance)->m_log;
    const ProfileLogger logger("SQLFreeHandle", log);
    LogHandle(log, LogLevel::Info, "SQLFreeHandle", "Freeing", SQL_HANDLE_ENV);
    environment->Close();
    // Stop the workers now. Otherwise a worker could release the last reference to the driver, and the
    // shutdown would then wait for that same worker.
    if (environments.empty()) DSI::SharedSingletonManager::GetThreadPool().StopAllWorkers();
  }
  if (environments.empty()) SetInstance(nullptr);
  return SQL_SUCCESS;
}

}  // namespace Kovra::ODBC
