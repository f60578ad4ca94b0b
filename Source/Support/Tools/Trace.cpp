/*
 * Turns trace calls into lines of text and writes them to standard error or to the file named in
 * TR4CE. The first call finds g_traceWord uninitialized and runs ReadVariable, which sets up
 * g_file and g_start and then publishes the level and options in g_traceWord. From then on, the
 * trace functions check the level without a lock, build their whole text with FormatLine and pass
 * it to Output in one piece.
 */
#include "Support/Tools/Trace.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <mutex>
#include <string>
#include <string_view>

#include "Support/PlatformAbstraction/ErrorText.h"
#include "Support/PlatformAbstraction/FileSystemUtils.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/StringUtils.h"

namespace Kovra::Support {

namespace {

constexpr char kVariable[] = "TR4CE";
constexpr std::uint32_t kLevelMask = 0xFF;
// Limits the parsed number to 16 bits, so that it can't equal kTraceUninitialized. A value of
// 65536 becomes 0, which means off.
constexpr std::uint32_t kWordMask = 0xFFFF;

// These bits lie above kLevelMask, so the number in TR4CE can set them as well as the letters can:
// 260 is 0x104, which is level 4 with kFlushLines.
enum Option : std::uint32_t {
  kFlushLines = 0x100,
  kShowSeconds = 0x200,
  kShowThread = 0x400,
  kNoFileNames = 0x800,
  kShowProcess = 0x1000,
  kLockFile = 0x2000,
  kShowTime = 0x8000,
};

constexpr struct {
  char letter;
  Option option;
} kOptionLetters[] = {{'f', kFlushLines},  {'s', kShowSeconds}, {'t', kShowThread}, {'n', kNoFileNames},
                      {'p', kShowProcess}, {'l', kLockFile},    {'T', kShowTime}};

// These objects have no destructors, because threads may still trace while the process exits.
constinit std::mutex g_lock;  // Serializes ReadVariable, and also Output if kLockFile is set.
// Stays null if TR4CE turns tracing off. Like g_start, it is written only under g_lock, before
// g_traceWord changes, and is read without the lock afterwards.
constinit std::FILE* g_file = nullptr;
std::chrono::steady_clock::time_point g_start;

// Restores errno on destruction, because code may trace a failed system call before it examines errno.
class ErrnoGuard {
 public:
  ~ErrnoGuard() { errno = m_errno; }
  int Get() const { return m_errno; }

 private:
  // Captured at construction, so the guard must be declared before any call that could change
  // errno.
  int m_errno = errno;
};

// Returns true if at least one of the given bits is set, so several options can be tested at once.
bool HasOption(std::uint32_t options) { return g_traceWord & options; }

[[gnu::format(printf, 2, 3)]] void Append(std::string& text, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  text += StringUtils::Format(format, arguments);
  va_end(arguments);
}

// Folds the thread ID to 16 bits to keep the column short: 0x00012345 prints as #2344. Different
// threads can therefore show the same number.
void AppendThread(std::string& text) {
  const std::uint32_t id = Platform::GetThreadId();
  Append(text, " #%04X", (id >> 16) ^ (id & 0xFFFF));
}

const char* GetBaseName(const char* fileName) {
  if (!fileName) return "(NULL File)";
  const char* slash = std::strrchr(fileName, '/');
  return slash ? slash + 1 : fileName;
}

// Writes the text with one call, so that the lines of different threads don't interleave. With kLockFile, a
// file lock also excludes other processes.
void Output(const std::string& text) {
  // The stream's own lock keeps one fwrite together, so g_lock isn't needed here. Without
  // kFlushLines, lines for a file may wait in the stdio buffer.
  if (!HasOption(kLockFile)) {
    std::fwrite(text.data(), 1, text.size(), g_file);
    if (HasOption(kFlushLines)) std::fflush(g_file);
    return;
  }
  // The file lock belongs to the open file description, which all threads of the process share, so
  // it can't keep them apart. The mutex does that.
  const std::lock_guard lock(g_lock);
  // The fields left at 0 matter too: l_start selects the first byte, and the F_OFD commands reject
  // a nonzero l_pid.
  struct flock firstByte {};
  firstByte.l_type = F_WRLCK;
  firstByte.l_whence = SEEK_SET;
  firstByte.l_len = 1;
  if (fcntl(fileno(g_file), F_OFD_SETLKW, &firstByte) != 0) {
    std::fprintf(stderr, "Failed to lock tracefile, falling back to stderr...\n%s", text.c_str());
    return;
  }
  std::fwrite(text.data(), 1, text.size(), g_file);
  firstByte.l_type = F_UNLCK;
  fcntl(fileno(g_file), F_OFD_SETLK, &firstByte);
}

// Builds a line such as "Run:12", tab, "done", tab, " #2344 Main.cpp" when kShowThread is set. The
// caller passes the errno that it saved, because formatting may change the current one. An empty
// format gets no newline, so the next output continues the same line.
[[gnu::format(printf, 4, 0)]] std::string FormatLine(const char* functionName, const char* fileName,
                                                     std::int32_t line, const char* format, va_list arguments,
                                                     int savedErrno) {
  std::string text = functionName ? functionName : "(NULL Function)";
  Append(text, ":%d\t", line);
  text += StringUtils::Format(format, arguments);
  // The format decides, not the finished message: an argument that ends with a colon doesn't add
  // the errno name.
  const std::size_t length = std::strlen(format);
  if (length && (format[length - 1] == ' ' || format[length - 1] == ':')) text += GetErrnoName(savedErrno);

  if (HasOption(kShowTime | kLockFile | kShowThread | kShowSeconds)) text += '\t';
  if (HasOption(kShowTime)) {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    Append(text, " %02d:%02d:%02d", local.tm_hour, local.tm_min, local.tm_sec);
  }
  if (HasOption(kShowSeconds)) {
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - g_start;
    Append(text, " @%.5f", elapsed.count());
  }
  if (HasOption(kShowThread)) AppendThread(text);
  if (HasOption(kShowProcess)) Append(text, " pid:%d", getpid());
  if (!HasOption(kNoFileNames)) Append(text, " %s", GetBaseName(fileName));
  if (length) text += '\n';
  return text;
}

// Passes 0 as errno, which is never printed, because the formats used with this overload don't end
// with a space or a colon.
[[gnu::format(printf, 4, 5)]] std::string FormatLine(const char* functionName, const char* fileName,
                                                     std::int32_t line, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::string text = FormatLine(functionName, fileName, line, format, arguments, 0);
  va_end(arguments);
  return text;
}

// Parses TR4CE=LEVEL[OPTIONS][:FILE] and opens the trace file, unless another thread has already done so.
void ReadVariable() {
  const std::lock_guard lock(g_lock);
  // IsOn checks without the lock, so a thread that waited here must check again, or it would open
  // the file a second time.
  if (g_traceWord != kTraceUninitialized) return;
  const char* value = secure_getenv(kVariable);
  std::uint32_t word = value ? std::strtol(value, nullptr, 10) & kWordMask : 0;
  // Option letters without a number also end here, because strtol then returns 0.
  if (word == 0) {
    g_traceWord = 0;
    return;
  }

  const std::string_view text = value;
  const std::size_t colon = text.find(':');
  // Only the part before the colon is searched. "4ft:/tmp/log" gives 0x504, and the letters in the
  // path set nothing.
  for (const auto& [letter, option] : kOptionLetters)
    if (text.substr(0, colon).find(letter) != text.npos) word |= option;

  g_file = stderr;
  if (colon != text.npos) {
    const char* fileName = value + colon + 1;
    const int descriptor = FileSystemUtils::OpenLog(fileName);
    if (std::FILE* file = descriptor < 0 ? nullptr : fdopen(descriptor, "a")) {
      g_file = file;
    } else {
      std::fprintf(stderr, "Failed to open \"%s\" for %s, reverting to stderr: %s\n", fileName, kVariable,
                   GetErrnoName(errno));
    }
  }
  // Locking applies only to a trace file, so Output takes its unlocked branch for standard error,
  // also after a failed open.
  if (g_file == stderr) word &= ~kLockFile;
  // Without a buffer, the text reaches the file while Output still holds the file lock, not at a
  // later flush.
  if (word & kLockFile) std::setvbuf(g_file, nullptr, _IONBF, 0);

  g_start = std::chrono::steady_clock::now();
  // Must follow the writes to g_file and g_start, because other threads use both without a lock
  // once they see the new word. It must also precede FormatLine below, which reads the options
  // from it.
  g_traceWord = word;
  // Writes directly rather than through Output, which would lock g_lock again with kLockFile and
  // deadlock, since this function still holds it.
  if ((word & kLevelMask) && !(word & kNoFileNames))
    std::fputs(FormatLine(__func__, __FILE__, __LINE__, "Starting to trace with %s=\"%s\" from PID=%d",
                          kVariable, value, getpid())
                   .c_str(),
               g_file);
}

bool IsOn(std::int32_t level) {
  if (g_traceWord == kTraceUninitialized) ReadVariable();
  return level <= static_cast<std::int32_t>(g_traceWord & kLevelMask);
}

}  // namespace

// Constant initialization matters: a trace statement in a static constructor that runs early must
// find kTraceUninitialized here, because 0 would mean that tracing is off.
constinit std::atomic<std::uint32_t> g_traceWord{kTraceUninitialized};

void kovra_trace(std::int32_t level, const char* functionName, const char* fileName, std::int32_t line,
                 const char* format, ...) {
  const ErrnoGuard savedErrno;
  if (!IsOn(level)) return;
  va_list arguments;
  va_start(arguments, format);
  Output(FormatLine(functionName, fileName, line, format, arguments, savedErrno.Get()));
  va_end(arguments);
}

// Collects the heading and all rows in one string, so that a dump stays together in the output. A
// length of 0 gives the heading alone.
void kovra_trace_hexdump(std::int32_t level, const char* functionName, const char* fileName,
                         std::int32_t line, const void* data, std::int32_t length, const char* label) {
  constexpr std::int32_t kBytesPerLine = 32;
  const ErrnoGuard savedErrno;
  if (!IsOn(level)) return;
  std::string text = label && *label ? FormatLine(functionName, fileName, line, "(%s) [%d]", label, length)
                                     : FormatLine(functionName, fileName, line, "[%d]", length);
  const auto* bytes = static_cast<const unsigned char*>(data);
  for (std::int32_t start = 0; start < length; start += kBytesPerLine) {
    std::string characters, numbers;
    for (std::int32_t i = 0; i < kBytesPerLine; ++i) {
      if (i == kBytesPerLine / 2) characters += ' ';
      // Pads a short last row so that its bar lines up with the others. For 40 bytes, the second
      // row has 8 characters and 24 blanks, besides the gap in the middle.
      if (start + i >= length) {
        characters += ' ';
        continue;
      }
      const unsigned char byte = bytes[start + i];
      characters += byte >= ' ' && byte <= '~' ? static_cast<char>(byte) : '.';
      Append(numbers, i == kBytesPerLine / 2 ? "  %02X" : " %02X", byte);
    }
    text += "  " + characters + '|' + numbers;
    if (HasOption(kShowThread)) AppendThread(text);
    text += '\n';
  }
  Output(text);
}

void kovra_abort(const char* fileName, std::int32_t line, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string reason = StringUtils::Format(format, arguments);
  va_end(arguments);
  KOVRA_TRACE(1, "kovra_abort() called from %s:%d for reason:", fileName, line);
  // The reason is passed as an argument, so percent signs in it aren't interpreted again.
  KOVRA_TRACE(1, "%s", reason.c_str());
  std::fprintf(stderr, "kovra_abort() called from %s:%d for reason:\n%s\n", fileName, line, reason.c_str());
  // abort need not flush stdio buffers, so the last trace lines could be lost without this call.
  std::fflush(nullptr);
  std::abort();
}

}  // namespace Kovra::Support
