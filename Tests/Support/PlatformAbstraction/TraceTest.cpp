/*
 * Checks the trace output as a user would see it. The helper Trace forks a child, points its
 * standard error at a file in a temporary folder, runs the traced code there and lets the parent
 * read the file once the child has ended. The tests then compare that text with patterns for
 * levels, options, error names, hex dumps and hidden secrets. The last test uses a death test
 * instead, because the traced code ends its process.
 */
#include "Support/Tools/Trace.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <thread>
#include <vector>

#include "Support/PlatformAbstraction/ConfigurationReader.h"
#include "TemporaryFolder.h"

namespace Kovra::Support {
namespace {

using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

class TraceTest : public testing::Test {
 protected:
  // Runs `body` with TR4CE set to `variable` and returns its standard error output. It uses a child process,
  // because a process reads the variable only once.
  template <class Body>
  std::string Trace(const std::string& variable, Body body) {
    const pid_t child = fork();
    if (child == 0) {
      if (!std::freopen(m_folder.GetPath("stderr").c_str(), "w", stderr)) _exit(1);
      setenv("TR4CE", variable.c_str(), 1);
      // The child inherits the trace word of the parent, so without this reset it could keep an
      // earlier setting and never look at the new value of TR4CE.
      g_traceWord = kTraceUninitialized;
      body();
      // _exit doesn't flush the stdio buffers, so any buffered trace text must be written out
      // first.
      std::fflush(nullptr);
      _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    // A child that couldn't redirect its output, or that was killed by a signal, yields a nonzero
    // status.
    EXPECT_EQ(status, 0);
    return m_folder.Read("stderr");
  }

  const TemporaryFolder m_folder;
};

TEST_F(TraceTest, LevelsAndOptions) {
  const auto body = [] {
    KOVRA_TRACE(2, "two");
    KOVRA_TRACE(3, "three");
  };
  const std::string banner =
      "[A-Za-z]+:[0-9]+\tStarting to trace with TR4CE=\"[^\"]*\" from PID=[0-9]+[^\n]*\n";
  // The traces are issued in a lambda, so the function name in the output is operator().
  const std::string two = "operator\\(\\):[0-9]+\ttwo";
  EXPECT_EQ(Trace("", body), "");
  EXPECT_EQ(Trace("0T:" + m_folder.GetPath("none"), body), "");
  // Level 0 must not even create the file that is named after the colon.
  EXPECT_FALSE(std::filesystem::exists(m_folder.GetPath("none")));
  EXPECT_EQ(Trace("1n", body), "");
  EXPECT_THAT(Trace("2", body), MatchesRegex(banner + two + " TraceTest.cpp\n"));
  EXPECT_THAT(Trace("300n", body), HasSubstr("three")) << "300 = 256 + 44 selects an option and level 44";
  EXPECT_THAT(Trace("2nstTp", body), MatchesRegex(two + "\t [0-9:]+ @[0-9.]+ #[0-9A-F]+ pid:[0-9]+\n"));
  EXPECT_THAT(Trace("2n:/no/such/folder", body),
              MatchesRegex("Failed to open \"/no/such/folder\" for TR4CE, reverting to stderr: ENOENT\n" +
                           two + "\n"));
  // A symbolic link is refused although its target exists and is writable.
  std::filesystem::create_symlink(m_folder.Write("mine", ""), m_folder.GetPath("link"));
  EXPECT_THAT(Trace("2n:" + m_folder.GetPath("link"), body), HasSubstr("reverting to stderr: ELOOP\n"));
}

TEST_F(TraceTest, PreservesErrnoAndAppendsItsName) {
  EXPECT_THAT(Trace("1n",
                    [] {
                      errno = ENOENT;
                      // The text ends with a colon and a space, so the name of the error follows
                      // it. The next trace prints errno as 2, the value of ENOENT, which shows
                      // that the first one left it unchanged.
                      KOVRA_TRACE(1, "Failed to open: ");
                      KOVRA_TRACE(1, "%d %s", errno, std::string(20'000, 'x').c_str());
                    }),
              MatchesRegex(".*Failed to open: ENOENT\n.*\t2 x{20000}\n"));
}

TEST_F(TraceTest, HexDump) {
  const std::string dump = Trace("1n", [] {
    // The length is passed explicitly because the data contains a null byte. Its 40 bytes fill one
    // row of 32 and a second one of 8, and the bytes 00 and 80 appear as dots.
    kovra_trace_hexdump(1, "F", "f.cpp", 7, "0123456789abcdef\0\x80ghijklmnopqrstuvwxyzAB", 40, "text");
  });
  EXPECT_EQ(
      dump,
      "F:7\t(text) [40]\n"
      "  0123456789abcdef ..ghijklmnopqrst|"
      " 30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 66  00 80 67 68 69 6A 6B 6C 6D 6E 6F 70 71 72 73 74\n"
      "  uvwxyzAB                         | 75 76 77 78 79 7A 41 42\n");
}

TEST_F(TraceTest, ThreadsAndProcessesShareAFileLineByLine) {
  const std::string variable = "1nl:" + m_folder.GetPath("shared");
  const std::string text(5'000, 'x');
  Trace(variable, [&] {
    // Both processes go on from here and start four threads each, which gives 2 * 4 * 50 = 400
    // lines. The wait below keeps the first process alive until the second has finished writing.
    fork();
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
      threads.emplace_back([&] {
        for (int line = 0; line < 50; ++line) KOVRA_TRACE(1, "<%s>", text.c_str());
      });
    for (std::thread& thread : threads) thread.join();
    wait(nullptr);
  });
  std::istringstream lines(m_folder.Read("shared"));
  int count = 0;
  for (std::string line; std::getline(lines, line); ++count)
    ASSERT_TRUE(line.ends_with("\t<" + text + ">\t")) << line.size();
  EXPECT_EQ(count, 2 * 4 * 50);
}

TEST_F(TraceTest, HidesSecretSettingValues) {
  const std::string path = m_folder.Write(
      "kovra.ini",
      "[Driver]\nUID=scott\nPwd=tiger1\nProxyPassword=tiger2\nAccessToken='tiger3'\nclient_secret=tiger4\n");
  const std::string trace = Trace("4", [&] {
    SettingMap settings;
    IniFileConfigurationReader::LoadConfiguration(settings, path, "Driver");
    // The temporary stream closes the file at the end of this statement, before it is loaded.
    // Loading now fails, and the error path must not trace the value either.
    std::ofstream(path) << "[Driver]\nPWD: tiger5\n";
    EXPECT_ANY_THROW(IniFileConfigurationReader::LoadConfiguration(settings, path, "Driver"));
  });
  // Finding an ordinary value proves that settings are traced at this level, so the absence of the
  // secrets means something.
  EXPECT_THAT(trace, HasSubstr("scott"));
  EXPECT_THAT(trace, Not(HasSubstr("tiger")));
}

TEST_F(TraceTest, AbortPrintsTheReasonWhileTracingIsOff) {
  EXPECT_DEATH(KOVRA_ABORT("Invalid enum value %d", 7),
               "called from .*TraceTest.cpp:[0-9]+.*\nInvalid enum value 7");
}

}  // namespace
}  // namespace Kovra::Support
