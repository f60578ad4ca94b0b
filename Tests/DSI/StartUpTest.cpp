/*
 * Checks that SharedSingletonManager starts the driver, shares it between callers and stops it,
 * also after a failure and across threads. The members of TestDriver are static and outlive a
 * test, so each test has to leave no driver behind and s_failsToStart false.
 */
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "DSI/Core/DSIException.h"
#include "TestDataSource.h"

namespace Kovra::DSI {
namespace {

TEST(StartUp, DriverLivesFromFirstAcquireToLastRelease) {
  // More than one round shows that the driver can start again after the last release.
  for (int round = 0; round < 3; ++round) {
    EXPECT_EQ(GetCurrentDriver(), nullptr);
    SharedSingletonManager::Acquire();
    IDriver* driver = GetCurrentDriver();
    ASSERT_NE(driver, nullptr);
    SharedSingletonManager::Acquire();
    EXPECT_EQ(GetCurrentDriver(), driver);
    SharedSingletonManager::Release();
    EXPECT_EQ(GetCurrentDriver(), driver);
    SharedSingletonManager::Release();
    EXPECT_EQ(TestDriver::s_count, 0);
  }
}

TEST(StartUp, AfterAFailureTheNextCallTriesAgain) {
  TestDriver::s_failsToStart = true;
  EXPECT_THROW(SharedSingletonManager::Acquire(), DSIException);
  // A failed Acquire holds nothing, so it needs no Release.
  EXPECT_THROW(SharedSingletonManager::Acquire(), DSIException);
  TestDriver::s_failsToStart = false;
  EXPECT_EQ(GetCurrentDriver(), nullptr);
  EXPECT_EQ(TestDriver::s_count, 0);
  const StartedLibrary library;
  EXPECT_NE(GetCurrentDriver(), nullptr);
}

TEST(StartUp, TracesToStandardErrorIfEnabled) {
  for (const bool isEnabled : {true, false}) {
    testing::internal::CaptureStderr();
    // Must be created while the capture is on, as the expected line is written during the start.
    const StartedLibrary library(isEnabled ? "TRACETOSTDERR=1\n" : "");
    const std::string lines = testing::internal::GetCapturedStderr();
    EXPECT_EQ(lines.find("KovraSettingReader::GetAppCharEncoding()\n") != lines.npos, isEnabled) << lines;
  }
}

TEST(StartUp, AcquireAndReleaseAreThreadSafe) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    // The 8 threads make 400 pairs of calls, and the driver may stop and restart between them. A
    // thread may use it only between its own Acquire and Release.
    threads.emplace_back([] {
      for (int round = 0; round < 50; ++round) {
        SharedSingletonManager::Acquire();
        EXPECT_EQ(GetCurrentDriver()->Get(DSI_DRIVER_ODBC_VER), u"03.80");
        SharedSingletonManager::Release();
      }
    });
  }
  // The count is final only after all threads have ended.
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(TestDriver::s_count, 0);
}

}  // namespace
}  // namespace Kovra::DSI
