/*
 * Tests the loggers from the setting text to the written line. Most tests start the library with
 * settings that point to a temporary folder, log a few messages and read the files back. The event
 * logger is tested with a provider that records what it gets, and standard error is captured where
 * a logger has to fall back to it. The library must be started before a logger is created, because
 * the settings decide its folder, level and filter.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sql.h>
#include <syslog.h>

#include <set>
#include <sstream>
#include <thread>

#include "DSI/Client/DSIFileLogger.h"
#include "DSI/Client/EtwLogger.h"
#include "DSI/Client/Metadata/DSIMetadataFilter.h"
#include "DSI/Core/DSIException.h"
#include "TemporaryFolder.h"
#include "TestDataSource.h"

namespace Kovra::DSI {
namespace {

using Support::LogLevel;
using testing::MatchesRegex;

TEST(Log, LevelsAreNamesOrNumbers) {
  // The prefix "LOG_" and the case don't matter. Numbers are limited to the range 0 to 6, so "9"
  // gives 6 and "-2" gives 0, and unknown text turns logging off.
  const std::pair<const char*, int> levels[] = {{"LOG_DEBUG", 5}, {"debug", 5}, {"5", 5},  {"warning", 3},
                                                {"LOG_", 0},      {"9", 6},     {"-2", 0}, {"", 0},
                                                {"loud", 0},      {"Off", 0}};
  for (const auto& [text, level] : levels)
    EXPECT_EQ(static_cast<int>(DSILog::ParseLogLevel(text)), level) << text;
}

TEST(Log, FiltersByLevelAndNamespace) {
  const TemporaryFolder folder;
  // Level 2 lets errors through but not warnings, which are level 3. Of the four calls below, only
  // the first and the last may leave a line.
  const StartedLibrary library("LogPath=" + folder.GetPath("") + "\nLogLevel=2\nLogNamespace=Kovra::ODBC\n");
  DSIFileLogger log("x.log");
  log.Log(LogLevel::Error, "Kovra::ODBC", "Class", "Function", "%s %d%%", "done", 100);
  log.Log(LogLevel::Warning, "Kovra::ODBC", "Class", "Function", "not important enough");
  log.Log(LogLevel::Error, "Kovra::DSI", "Class", "Function", "from elsewhere");
  // The namespace setting is compared as a prefix, so "Kovra::ODBCX" passes. The parameter
  // contains "%s" to show that the finished message isn't used as a format string again.
  log.LogException("Kovra::ODBCX", "Class", "Function", DSIException(u"InvalidColumnName", {u"n%s"}));
  std::istringstream lines(folder.Read("x.log"));
  std::string line;
  ASSERT_TRUE(std::getline(lines, line));
  EXPECT_THAT(line, MatchesRegex("[A-Z][a-z][a-z] [0-9][0-9] ..:..:..\\.[0-9][0-9][0-9] ERROR [0-9]+ "
                                 "Class::Function: done 100%"));
  ASSERT_TRUE(std::getline(lines, line));
  EXPECT_THAT(line, testing::HasSubstr("Class::Function: [Kovra][DSI]"));
  EXPECT_THAT(line, testing::HasSubstr("n%s"));
  EXPECT_FALSE(std::getline(lines, line));
}

TEST(Log, ColumnsAndFiltersLogPercentSignsLiterally) {
  const TemporaryFolder folder;
  const StartedLibrary library("LogPath=" + folder.GetPath("") + "\nLogLevel=6\n");
  DSIColumnMetadata column;
  column.name = u"100%s";
  DSIResultSetColumns columns;
  columns.AddColumn({Support::SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(SQL_INTEGER), column});
  // Without a log the call must simply do nothing; the same holds for the filter below.
  columns.LogColumns(nullptr);
  DSIFileLogger log("columns.log");
  columns.LogColumns(&log);
  EXPECT_THAT(folder.Read("columns.log"), testing::ContainsRegex("\tName: 100%s\n.*\tType: INTEGER\n"));
  // The quotes around the first value are removed when the list is parsed, so the log shows %s,
  // VIEW.
  const auto filter = CreateMetadataFilter(
      {MetadataFilterKind::ValueList, MCT_TABLE_TYPE, CatalogFunction::Tables, u"'%s',VIEW", u"", u""});
  filter->LogFilter(nullptr);
  filter->LogFilter(&log);
  EXPECT_THAT(folder.Read("columns.log"), testing::EndsWith("Filter strings are (in UTF-8): %s, VIEW\n"));
}

TEST(Log, RotatesFilesWithoutLosingConcurrentLines) {
  constexpr int kThreads = 8, kLines = 200;
  const TemporaryFolder folder;
  // The limit of 40 files of 20K leaves far more room than the 1600 lines need, so rotation has no
  // reason to delete a file that the test still has to read.
  const StartedLibrary library("LogPath=" + folder.GetPath("") +
                               "\nLogLevel=6\nLogFileSize=20K\nLogFileCount=40\n");
  DSIFileLogger log("lines.log");
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    // `i` is copied because the loop changes it while the threads run; the log is shared by
    // reference.
    threads.emplace_back([&, i] {
      for (int n = 0; n < kLines; ++n) log.Log(LogLevel::Info, "", "C", "F", "<%d.%d>", i, n);
    });
  }
  for (std::thread& thread : threads) thread.join();

  // Multisets reveal lines that were written twice as well as lines that were lost.
  std::multiset<std::string> expected, written;
  for (int i = 0; i < kThreads; ++i) {
    for (int n = 0; n < kLines; ++n) expected.insert("<" + std::to_string(i) + "." + std::to_string(n) + ">");
  }
  int files = 0;
  for (const auto& file : std::filesystem::directory_iterator(folder.GetPath(""))) {
    const std::string name = file.path().filename();
    // The driver's own log is in the same folder and must not be counted.
    if (!name.starts_with("lines")) continue;
    std::istringstream lines(folder.Read(name));
    // Cuts off the time, level and thread, which vary. A line without "<" makes substr throw, so a
    // torn line fails the test too.
    for (std::string line; std::getline(lines, line);) written.insert(line.substr(line.find('<')));
    ++files;
  }
  EXPECT_GT(files, 3);
  EXPECT_TRUE(written == expected) << written.size() << " lines";
}

TEST(Log, FallsBackToStandardError) {
  // The capture starts before the library does, so that output during the start is caught as well.
  // No folder can be created in /proc, which forces the fallback.
  testing::internal::CaptureStderr();
  const StartedLibrary library("LogPath=/proc/nowhere/\nLogLevel=6\n");
  GetCurrentDriver()->GetDriverLog().Log(LogLevel::Info, "", "C", "F", "still here");
  EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::EndsWith("C::F: still here\n"));
}

TEST(Log, StartsWithTheVersionsUnlessItIsOff) {
  const TemporaryFolder folder;
  for (const char* level : {"0", "1", "6"}) {
    const StartedLibrary library("LogPath=" + folder.GetPath("") + "\nLogLevel=" + level + "\n");
    const std::string log = folder.Read("driver.log");
    // The versions are expected at level 1 already, although they are no errors, and are absent
    // only at level 0.
    EXPECT_EQ(log.find("SDK Version: 10.01.16.1120\n") != log.npos, *level != '0');
    EXPECT_EQ(log.find("Data source version: 10.01.1120\n") != log.npos, *level != '0');
    // Otherwise the next round would find the lines of this one.
    std::filesystem::remove(folder.GetPath("driver.log"));
  }
}

// Records each event and reports `isOn` as the result of the write. An event is recorded even if
// the provider then reports a failure.
struct TestEventProvider : IEventProvider {
  bool WriteEvent(int priority, const std::string& text) override {
    events.emplace_back(priority, text);
    return isOn;
  }
  std::vector<std::pair<int, std::string>> events;
  bool isOn = true;
};

TEST(Log, EventsCarryPriorityAndActivity) {
  const TemporaryFolder folder;
  const StartedLibrary library("LogPath=" + folder.GetPath("") + "\nLogLevel=6\n");
  TestEventProvider provider;
  EtwLogger log(provider);
  log.Log(LogLevel::Fatal, "N", "C", "F", "one");
  // The activity replaces the zero GUID at the start of the text, and an empty activity brings the
  // GUID back.
  log.SetActivityId("activity");
  log.Log(LogLevel::Trace, "N", "C", "F", "two");
  ASSERT_EQ(provider.events.size(), 2u);
  EXPECT_EQ(provider.events[0].first, LOG_CRIT);
  EXPECT_THAT(provider.events[0].second,
              MatchesRegex("00000000-0000-0000-0000-000000000000:[A-Z].. .. ..:..:.. [0-9]+ C::F one"));
  EXPECT_EQ(provider.events[1].first, LOG_INFO);
  EXPECT_THAT(provider.events[1].second, MatchesRegex("activity:[A-Z].* C::F two"));

  log.SetActivityId("");
  log.Log(LogLevel::Trace, "N", "C", "F", "two");
  EXPECT_THAT(provider.events.back().second, testing::StartsWith("00000000-0000-0000-0000-000000000000:"));

  // The level and the namespace are tested one after the other: the count stays at 3 if the event
  // was dropped before it reached the provider.
  log.SetLogLevel(LogLevel::Error);
  log.Log(LogLevel::Info, "N", "C", "F", "no longer");
  EXPECT_EQ(provider.events.size(), 3u);
  log.SetLogLevel(LogLevel::Info);
  log.SetLogNamespace("M");
  log.Log(LogLevel::Info, "N", "C", "F", "from elsewhere");
  EXPECT_EQ(provider.events.size(), 3u);
  // Lifts the namespace filter, or the last message would be dropped before the provider could
  // refuse it.
  log.SetLogNamespace("");

  provider.isOn = false;
  testing::internal::CaptureStderr();
  log.Log(LogLevel::Info, "N", "C", "F", "three");
  EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::EndsWith("C::F three\n"));
}

TEST(Log, SyslogProviderReportsWhetherADaemonListens) {
  // Passes with or without a syslog daemon, since the result only has to agree with the existence
  // of its socket.
  EXPECT_EQ(GetSyslogProvider().WriteEvent(LOG_INFO, "a test of the Halvo ODBC driver"),
            std::filesystem::exists("/dev/log"));
}

}  // namespace
}  // namespace Kovra::DSI
