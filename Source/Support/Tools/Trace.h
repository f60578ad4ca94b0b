#pragma once

#include <atomic>
#include <cstdint>

// The trace is a low-level debugging log that works without a logger or a settings file. Any thread may write
// to it. The environment variable TR4CE=LEVEL[OPTIONS][:FILE] turns it on. LEVEL is 1 to 4, Trace.cpp lists
// the option letters, and the default file is standard error. While tracing is off, a trace statement costs
// one comparison.

namespace Kovra::Support {

// The value of g_traceWord until TR4CE has been read. It makes the first trace statement call kovra_trace,
// which reads the variable.
inline constexpr std::uint32_t kTraceUninitialized = 0x7FFFFFFF;

// Holds the trace level in its low byte and the option flags above it.
extern std::atomic<std::uint32_t> g_traceWord;

inline bool IsTraceOn() { return g_traceWord.load(std::memory_order_relaxed) != 0; }

// Writes a printf-style line if `level` is enabled. If the format ends with a space or a colon, the name of
// the current errno is appended. Leaves errno unchanged.
[[gnu::format(printf, 5, 6)]] void kovra_trace(std::int32_t level, const char* functionName,
                                               const char* fileName, std::int32_t line, const char* format,
                                               ...);
// Writes a hexadecimal dump of `data` if `level` is enabled.
void kovra_trace_hexdump(std::int32_t level, const char* functionName, const char* fileName,
                         std::int32_t line, const void* data, std::int32_t length, const char* label);

// Prints the reason to standard error and aborts the process. Use it only for broken invariants, never for
// invalid input.
[[noreturn, gnu::format(printf, 3, 4)]] void kovra_abort(const char* fileName, std::int32_t line,
                                                         const char* format, ...);

}  // namespace Kovra::Support

// Writes a trace line. Use level 1 for errors and exceptions, 2 for object lifetimes, 3 for processing steps
// and 4 for function entries.
#define KOVRA_TRACE(level, ...)   \
  (!::Kovra::Support::IsTraceOn() \
       ? void()                   \
       : ::Kovra::Support::kovra_trace(level, __func__, __FILE__, __LINE__, __VA_ARGS__))

#define KOVRA_ABORT(...) ::Kovra::Support::kovra_abort(__FILE__, __LINE__, __VA_ARGS__)

// Traces the source location and the exception expression, and then throws the exception.
#define KOVRA_THROW(...) (KOVRA_TRACE(1, "Throwing: %s", #__VA_ARGS__), throw __VA_ARGS__)
