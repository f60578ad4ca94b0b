/*
 * Creates the shared driver and thread pool for the first Acquire and destroys them on the last
 * Release, with both steps serialized by one mutex. Startup also copies the driver's encoding and
 * text properties into process-wide settings, which conversions can then use without the driver.
 * The driver pointer is published separately as an atomic, so GetCurrentDriver needs no lock and
 * returns null until startup is complete.
 */
#include "DSI/Core/SharedSingletonManager.h"

#include <atomic>
#include <mutex>

#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IDriver.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/PlatformAbstraction/StepHook.h"
#include "Support/PlatformAbstraction/Threading/ThreadPool.h"
#include "Support/TypedDataWrapper/TextOptions.h"

namespace Kovra::DSI {
namespace {

using Support::EncodingType;
using Support::kovra_wstring;
namespace KovraSettingReader = Support::KovraSettingReader;

void LogVersions(IDriver& driver) {
  const auto log = [&](const std::string& line) {
    driver.GetDriverLog().LogHeader("Kovra::DSI", "SharedSingletonManager", "LogVersions", line);
  };
  log("SDK Version: 10.01.16.1120");
  log("Data source version: " + driver.Get(DSI_DRIVER_VER).GetAsUtf8());
}

// The objects that all handles share. They exist from the first Acquire to the last Release.
class SharedSingletons {
 public:
  // The members are already built when this body runs, so m_driver can be read here. If anything
  // throws, they are destroyed again, which also resets the configuration.
  SharedSingletons() {
    const auto getEncoding = [this](Int16Property property) {
      return static_cast<EncodingType>(m_driver->Get(property));
    };
    kovra_wstring::SetSqlCharDataEncoding(getEncoding(DSI_DRIVER_CHAR_ENCODING));
    kovra_wstring::SetSqlWCharDataEncoding(getEncoding(DSI_DRIVER_WCHAR_ENCODING));
    kovra_wstring::SetDriverManagerEncoding(KovraSettingReader::GetDriverManagerEncoding());

    // Only the exact value 1 turns an option on; 0 and 2 both leave it off.
    const auto isOn = [this](UInt32Property property) { return m_driver->Get(property) == 1; };
    Support::g_textOptions = {.numericLeadingZero = isOn(DSI_DRIVER_LEADING_ZERO),
                              .numericOmitScaleZeros = isOn(DSI_DRIVER_PLAIN_ZERO),
                              .timestampFractionAlways = isOn(DSI_DRIVER_KEEP_TIMESTAMP_FRACTION),
                              .timeFractionAlways = isOn(DSI_DRIVER_KEEP_TIME_FRACTION),
                              .padLeadingIntervalField = isOn(DSI_DRIVER_PAD_INTERVALS),
                              .recodeTextAsBinary = isOn(DSI_DRIVER_RECODE_TEXT_AS_BINARY)};

    m_threadPool.SetThreadCallback(m_driver->GetEventHandler());
    LogVersions(*m_driver);
  }

  IDriver& GetDriver() { return *m_driver; }
  Support::ThreadPool& GetThreadPool() { return m_threadPool; }

 private:
  struct Settings {
    Settings() {
      KovraSettingReader::SetConfigurationSources("kovra.ini", "Kovra", "Driver");
      Support::StepHook::Initialize();
    }
    ~Settings() {
      Support::Platform::SetLogToStdErr(false);
      KovraSettingReader::Reset();
    }
  };

  // The order of these members matters: CreateDriver runs after the configuration sources are set,
  // and ~Settings resets them only once the pool and the driver are gone.
  Settings m_settings;
  std::unique_ptr<IDriver> m_driver = CreateDriver();
  Support::ThreadPool m_threadPool;  // destroyed first, so that no worker outlives the driver
};

std::mutex g_lock;  // guards g_referenceCount, and serializes startup and shutdown
std::size_t g_referenceCount = 0;
// These are raw pointers so that no destructor runs at exit, when other threads may still be using the
// driver.
SharedSingletons* g_singletons = nullptr;
std::atomic<IDriver*> g_currentDriver = nullptr;

}  // namespace

void SharedSingletonManager::Acquire() {
  const std::lock_guard lock(g_lock);
  if (g_referenceCount == 0) {
    g_singletons = new SharedSingletons();
    g_currentDriver = &g_singletons->GetDriver();
  }
  // Counting comes last, so that the count stays 0 if the constructor throws.
  ++g_referenceCount;
}

void SharedSingletonManager::Release() noexcept {
  // The lock is held through the deletion, so a concurrent Acquire waits and then builds a new
  // set. Destructors that run here must not call Acquire or Release, because the mutex isn't
  // recursive.
  const std::lock_guard lock(g_lock);
  // With two references, the first call goes from 2 to 1 and returns, and the second reaches 0 and
  // shuts down. Each call must match a successful Acquire, since the count is unsigned.
  if (--g_referenceCount > 0) return;
  // Cleared before the deletion, so that GetCurrentDriver doesn't hand out a driver that is being
  // destroyed.
  g_currentDriver = nullptr;
  delete std::exchange(g_singletons, nullptr);
}

Support::ThreadPool& SharedSingletonManager::GetThreadPool() { return g_singletons->GetThreadPool(); }

// The acquire load pairs with the store in Acquire, so a caller that sees the pointer also sees a
// fully constructed driver.
IDriver* GetCurrentDriver() { return g_currentDriver.load(std::memory_order_acquire); }

}  // namespace Kovra::DSI
