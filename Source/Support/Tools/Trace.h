#pragma once

#include <atomic>
#include <cstdint>

// The trace is the channel below the loggers: every layer writes to it directly, and only the environment
// variable TR4CE turns it on (a level from 1 to 4, option letters, and ":" with a file name). Off, it costs
// one test.

namespace Kovra::Support {

// The level in the low byte, options above it; all bits set in the low 31 until TR4CE was read.
extern std::atomic<std::uint32_t> g_traceWord;

inline bool IsTraceOn() { return g_traceWord.load(std::memory_order_relaxed) != 0; }

[[gnu::format(printf, 5, 6)]] void kovra_trace(std::int32_t level, const char* functionName,
                                               const char* fileName, std::int32_t line, const char* format,
                                               ...);
void kovra_trace_hexdump(std::int32_t level, const char* functionName, const char* fileName,
                         std::int32_t line, const void* data, std::int32_t length, const char* label);

// Says why on standard error and ends the process: for broken invariants only, never for bad input.
[[noreturn, gnu::format(printf, 3, 4)]] void kovra_abort(const char* fileName, std::int32_t line,
                                                         const char* format, ...);

}  // namespace Kovra::Support

// Levels: 1 errors and throws, 2 the life of objects, 3 steps, 4 entrances.
#define KOVRA_TRACE(level, ...)   \
  (!::Kovra::Support::IsTraceOn() \
       ? void()                   \
       : ::Kovra::Support::kovra_trace(level, __func__, __FILE__, __LINE__, __VA_ARGS__))

#define KOVRA_ABORT(...) ::Kovra::Support::kovra_abort(__FILE__, __LINE__, __VA_ARGS__)

// Throws, after a line in the trace that shows where and what.
#define KOVRA_THROW(...) (KOVRA_TRACE(1, "Throwing: %s", #__VA_ARGS__), throw __VA_ARGS__)
