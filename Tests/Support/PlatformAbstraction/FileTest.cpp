/*
 * Exercises files in a real temporary folder: open modes, seeking, line reading and renaming, then
 * the rolling log, and finally the parsing of size and count settings. The fixture owns the
 * folder, and the tests check results by reading the files back by name. The log tests do so while
 * the handler is still alive, so a line must have reached the file when WriteLine returns.
 * Failures are provoked with real obstacles such as folders, pipes and links in the place of the
 * log.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <set>
#include <thread>
#include <vector>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/FileHandler.h"
#include "Support/PlatformAbstraction/FileSystemUtils.h"
#include "TemporaryFolder.h"

namespace Kovra::Support {
namespace {

class FileTest : public testing::Test {
 protected:
  // Returns bare names in a set, because the order of directory iteration is unspecified.
  std::set<std::string> ListFiles() const {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(m_folder.GetPath("")))
      names.insert(entry.path().filename());
    return names;
  }

  const TemporaryFolder m_folder;
};

TEST_F(FileTest, OpenModes) {
  constexpr const char* kAbsent = nullptr;  // The file must not exist afterward.
  const struct {
    FileOpenMode mode;
    // The expected contents after writing "x". `old` is for an existing file that holds "old", and `fresh` is
    // for a file that didn't exist.
    const char* old;
    const char* fresh;
  } cases[] = {
      {OPENMODE_READONLY, "old", kAbsent},  {OPENMODE_WRITE_NEW, "x", "x"},
      {OPENMODE_APPEND, "oldx", "x"},       {OPENMODE_READWRITE, "xld", kAbsent},
      {OPENMODE_READWRITE_NEW, "xld", "x"}, {OPENMODE_READAPPEND, "oldx", "x"},
      {OPENMODE_SWAP, kAbsent, kAbsent},
  };
  for (const auto& [mode, old, fresh] : cases) {
    SCOPED_TRACE(mode);
    // Both files are reset for each mode, because the previous mode may have changed, created or
    // removed them.
    m_folder.Write("old", "old");
    std::filesystem::remove(m_folder.GetPath("fresh"));
    for (const auto& [name, expected] : {std::pair("old", old), std::pair("fresh", fresh)}) {
      {
        // The false makes a failed open leave the file closed instead of throwing. The inner scope
        // closes the file before its contents are checked. OPENMODE_READWRITE starts at offset 0
        // without truncating, so "x" over "old" gives "xld", while the append modes give "oldx".
        BinaryFile file(m_folder.GetPath(name), mode, nullptr, false);
        if (file.IsOpen()) file.Write("x", 1);
      }
      EXPECT_EQ(std::filesystem::exists(m_folder.GetPath(name)), expected != kAbsent);
      EXPECT_EQ(m_folder.Read(name), expected ? expected : "");
    }
  }
}

TEST_F(FileTest, OpenErrorNamesTheFileAndTheReason) {
  m_folder.Write("file", "");
  for (const auto& [name, mode, reason] :
       {std::tuple("missing", OPENMODE_READONLY, "No such file or directory"),
        std::tuple("", OPENMODE_READONLY, "Is a directory"),
        std::tuple("file/log", OPENMODE_APPEND, "Not a directory"),
        std::tuple("a/b/log", OPENMODE_APPEND, "No such file or directory")}) {
    try {
      BinaryFile file(m_folder.GetPath(name), mode);
      ADD_FAILURE() << name;
    } catch (const ProductException& exception) {
      EXPECT_EQ(exception.GetMessageKey(), u"CannotOpenFile");
      EXPECT_EQ(exception.GetMessageParams(), (MessageParameters{m_folder.GetPath(name), reason}));
    }
  }
  // A missing folder directly above the file is created, whereas the two missing levels of
  // "a/b/log" are an error.
  EXPECT_TRUE(BinaryFile(m_folder.GetPath("a/log"), OPENMODE_APPEND).IsOpen());
}

TEST_F(FileTest, SeeksTruncatesAndExtends) {
  BinaryFile file(m_folder.Write("file", "0123456789"), OPENMODE_READWRITE);
  char digit = 0;
  // Seek returns the new offset. With 10 bytes, 3 before the end is 7, then 2 back is 5 and 1
  // forward is 6. Reading the digit 6 moves the position to 7, where the file is truncated below.
  EXPECT_EQ(file.Seek(-3, SeekFrom::End), 7);
  EXPECT_EQ(file.Seek(2, SeekFrom::Backwards), 5);
  EXPECT_EQ(file.Seek(1, SeekFrom::Forwards), 6);
  EXPECT_EQ(file.Read(&digit, 1), 1);
  EXPECT_EQ(digit, '6');
  EXPECT_EQ(file.Read(&digit, 0), -1);
  // INT64_MIN has no positive counterpart, so it can't be negated to seek backward. The call fails
  // and must leave the position at 7 for the truncation.
  EXPECT_EQ(file.Seek(INT64_MIN, SeekFrom::Backwards), -1);
  file.TruncateAtCurrent();
  EXPECT_EQ(file.GetFileSize(), 7);
  // Extend never shrinks a file: 5 is below the size of 7 and changes nothing, while 8 appends one
  // zero byte.
  file.Extend(5);
  EXPECT_EQ(file.GetFileSize(), 7);
  file.Extend(8);
  EXPECT_EQ(m_folder.Read("file"), std::string("0123456\0", 8));
  file.Clear();
  EXPECT_EQ(file.GetFileSize(), 0);
  file.Write("x", 1);
  file.ReOpen(OPENMODE_READONLY);
  EXPECT_EQ(file.Read(&digit, 1), 1);
  // A write to a read-only file returns 0, whereas a write after Delete returns -1 because no file
  // is open.
  EXPECT_EQ(file.Write("x", 1), 0);
  EXPECT_THROW(file.Clear(), ProductException);
  file.Delete();
  EXPECT_TRUE(ListFiles().empty());
  EXPECT_EQ(file.Write("x", 1), -1);
  EXPECT_THROW(file.Flush(), ProductException);
}

TEST_F(FileTest, RenameNeverReplacesAFile) {
  const std::string a = m_folder.Write("a", "a"), b = m_folder.Write("b", "b");
  // The failed rename must leave "a" in place, because the next rename needs it.
  EXPECT_FALSE(FileSystemUtils::RenameFile(a, b));
  EXPECT_EQ(m_folder.Read("b"), "b");
  EXPECT_TRUE(FileSystemUtils::RenameFile(a, m_folder.GetPath("c")));
}

TEST_F(FileTest, ReadsLinesOfAnyLength) {
  const std::vector<std::string> lines = {"", std::string(4'095, 'a'), std::string(5'000, 'b'),
                                          std::string("a\0b", 3), "last\r"};
  std::string content;
  for (const std::string& line : lines) content += line + "\r\n";
  // Drops the final line end, so that the file ends in "last\r". A \r is removed only as part of
  // \r\n and must be kept here.
  content.resize(content.size() - 2);
  TextFile file(m_folder.Write("file", content), OPENMODE_READONLY);
  std::string line;
  for (const std::string& expected : lines) {
    EXPECT_TRUE(file.ReadLine(line));
    EXPECT_EQ(line, expected);
  }
  EXPECT_FALSE(file.ReadLine(line));
}

TEST_F(FileTest, LogRollsOver) {
  // The size is checked after a line is written, so a line is never split. "12345678" takes 9
  // bytes with its line end and stays under the limit of 10; the next line brings the file to 19
  // bytes, and it becomes my.1.log. The second rotation moves it on to my.2.log.
  FileHandler log(m_folder.GetPath("my.log"), 10, 3);
  for (const char* line : {"12345678", "123456789", "2", "a line longer than the limit", "4", "5"})
    EXPECT_TRUE(log.WriteLine(line));
  EXPECT_EQ(ListFiles(), (std::set<std::string>{"my.log", "my.1.log", "my.2.log"}));
  EXPECT_EQ(m_folder.Read("my.2.log"), "12345678\n123456789\n");
  EXPECT_EQ(m_folder.Read("my.1.log"), "2\na line longer than the limit\n");
  EXPECT_EQ(m_folder.Read("my.log"), "4\n5\n");
  // The 4 bytes of "4\n5\n" plus 7 more make 11, so this line triggers a rotation and ends up in
  // my.1.log.
  EXPECT_TRUE(log.WriteLine("123456"));
  EXPECT_EQ(m_folder.Read("my.1.log"), "4\n5\n123456\n");
  EXPECT_EQ(m_folder.Read("my.log"), "");
}

TEST_F(FileTest, RotatedLogIsNumberedBeforeTheExtension) {
  // The number goes before the last dot, but a name with fewer than two characters ahead of that
  // dot, such as "a.log", gets it at the end.
  for (const auto& [name, rolled] :
       {std::pair("driver.log", "driver.1.log"), std::pair("ab.c.d", "ab.c.1.d"),
        std::pair("driver", "driver.1"), std::pair("a.log", "a.log.1"), std::pair(".log", ".log.1")}) {
    FileHandler log(m_folder.GetPath(name), 1, 2);
    EXPECT_TRUE(log.WriteLine("full"));
    EXPECT_EQ(m_folder.Read(rolled), "full\n") << rolled;
  }
}

TEST_F(FileTest, ConcurrentLogWritersLoseNoLines) {
  constexpr int kThreads = 8, kLines = 2'000;
  constexpr std::uint32_t kHugeCount = 4'294'967'295;  // A huge file count must not slow down rotation.
  // The two handlers simulate two processes that write to one file.
  FileHandler logs[] = {{m_folder.GetPath("my.log"), 4'000, kHugeCount},
                        {m_folder.GetPath("my.log"), 4'000, kHugeCount}};
  std::vector<std::thread> threads;
  for (int thread = 0; thread < kThreads; ++thread)
    threads.emplace_back([&, thread] {
      // Even threads share the first handler and odd threads the second, so writers compete both
      // within a handler and between handlers.
      for (int line = 0; line < kLines; ++line)
        EXPECT_TRUE(logs[thread % 2].WriteLine(std::to_string(thread) + ':' + std::to_string(line)));
    });
  for (std::thread& thread : threads) thread.join();
  std::set<std::string> lines;
  for (const std::string& name : ListFiles()) {
    std::istringstream content(m_folder.Read(name));
    for (std::string line; std::getline(content, line);) lines.insert(line);
  }
  // The 16,000 lines are all different, so a lost or merged line would lower the size of the set.
  EXPECT_EQ(lines.size(), kThreads * kLines);
  // The lines take 103,120 bytes in total, which is about 25 files of 4,000 bytes. The lower bound
  // only proves that rotation took place.
  EXPECT_GT(ListFiles().size(), 10u);
}

TEST_F(FileTest, LoggingContinuesIfRotationFails) {
  // A nonempty folder with the name of the rotated file can't be removed, so rotation fails.
  std::filesystem::create_directories(m_folder.GetPath("my.1.log/full"));
  // With a limit of 3, "one" and its line end already call for a rotation. As it fails, the lines
  // must pile up in my.log.
  FileHandler log(m_folder.GetPath("my.log"), 3, 2);
  for (const char* line : {"one", "two", "three"}) EXPECT_TRUE(log.WriteLine(line));
  EXPECT_EQ(m_folder.Read("my.log"), "one\ntwo\nthree\n");
}

TEST_F(FileTest, LogRetriesAfterAWriteFailure) {
  m_folder.Write("logs", "a file where the folder should be");
  FileHandler log(m_folder.GetPath("logs/my.log"), 0, 1);
  EXPECT_FALSE(log.CanWrite());
  EXPECT_FALSE(log.WriteLine("lost"));
  std::filesystem::remove(m_folder.GetPath("logs"));
  // The same handler must recover once the obstacle is gone, and it creates the folder "logs"
  // itself.
  EXPECT_TRUE(log.WriteLine("found"));
  EXPECT_EQ(m_folder.Read("logs/my.log"), "found\n");

  // This device can be opened, but every write to it fails for lack of space, so the error shows
  // up only after opening.
  FileHandler full("/dev/full", 0, 1);
  EXPECT_FALSE(full.WriteLine("disk full"));
}

// Other users may write to the folder of the logs.
TEST_F(FileTest, LogsUseNoLinksNoPipesAndNoFilesOfOtherUsers) {
  constexpr uid_t kOtherUser = 65534;
  m_folder.Write("mine", "");
  std::filesystem::create_symlink(m_folder.GetPath("mine"), m_folder.GetPath("link.log"));
  const std::string pipe = m_folder.GetPath("foreign pipe.log");
  for (const std::string& path : {pipe, m_folder.GetPath("unread pipe.log")}) mkfifo(path.c_str(), 0666);
  // The reader lets a nonblocking open for writing succeed on this pipe, so only its owner can be
  // the reason for refusing it. The other pipe has no reader, and opening it fails with "No such
  // device or address".
  const int reader = open(pipe.c_str(), O_RDONLY | O_NONBLOCK);
  bool hasForeignFiles = true;
  // chown stands to the left of && so that it runs for both files even if the first call fails.
  for (const std::string& path : {pipe, m_folder.Write("foreign.log", "")})
    hasForeignFiles = chown(path.c_str(), kOtherUser, kOtherUser) == 0 && hasForeignFiles;
  const std::pair<std::string, std::string> cases[] = {{"link.log", "Too many levels of symbolic links"},
                                                       {"unread pipe.log", "No such device or address"},
                                                       {"foreign.log", "Operation not permitted"},
                                                       {"foreign pipe.log", "Operation not permitted"}};
  for (const auto& [name, reason] : cases) {
    if (name.starts_with("foreign") && !hasForeignFiles) continue;  // only root can give files away
    testing::internal::CaptureStderr();
    FileHandler log(m_folder.GetPath(name), 0, 1);
    EXPECT_FALSE(log.WriteLine("x")) << name;
    EXPECT_FALSE(log.WriteLine("y")) << name;
    // Two lines were refused, but the handler reports the reason only once.
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "The log \"" + m_folder.GetPath(name) + "\" can't be opened: " + reason + "\n");
  }
  EXPECT_EQ(m_folder.Read("mine") + m_folder.Read("foreign.log"), "");
  char received;
  // A result of 0 means that no data arrived and that no writer still holds the pipe open.
  EXPECT_EQ(read(reader, &received, 1), 0);
  close(reader);
}

TEST(LogSettingsTest, ParsesFileSizeAndCount) {
  const struct {
    const char* text;
    std::uint32_t size;
  } cases[] = {
      {"100", 100},
      {"10 kb", 10'240},
      {"1.5M", 1'572'864},
      {"2 B ", 2},
      {"3.5G", 3'758'096'384u},
      {"5G", 4294967295u},
      {"1e99", 4294967295u},
      {"0", 0},
      {"-1", 7},
      {"NaN", 7},
      {"INF", 4294967295u},
      {"", 7},
      {"kb", 7},
      {"a lot", 7},
      {"1 0", 7},
  };
  // Units are powers of 1024, so "1.5M" is 1.5 * 1,048,576 = 1,572,864. Values above the 32-bit
  // range, such as "5G", are clamped to the maximum, while negative or unreadable text gives the
  // default of 7.
  for (const auto& [text, size] : cases) EXPECT_EQ(ConvertSizeStringToUInt32OrDefault(text, 7), size) << text;
  // Unlike a size, a count of 0 is replaced by the default.
  for (const auto& [text, count] :
       {std::pair("3", 3u), std::pair("0", 7u), std::pair("3x", 7u), std::pair("", 7u)})
    EXPECT_EQ(ConvertStringToUInt32OrDefault(text, 7), count) << text;
}

}  // namespace
}  // namespace Kovra::Support
