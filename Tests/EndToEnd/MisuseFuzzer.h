#pragma once

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>

#include <array>
#include <climits>
#include <cstring>
#include <iostream>
#include <mutex>
#include <random>
#include <regex>
#include <set>
#include <span>
#include <sstream>
#include <tuple>

#include "MisuseArguments.h"

#ifdef __SANITIZE_THREAD__
extern "C" void AnnotateBenignRaceSized(const char*, int, const volatile void*, long, const char*);
#endif

namespace Kovra::Misuse {

// Looks up a function in the driver library. The fuzz tests bypass the driver manager, which would reject
// many invalid calls before the driver sees them.
#define DRIVER(name) reinterpret_cast<decltype(&name)>(dlsym(GetDriver(), #name))
inline void* GetDriver() {
  static void* const driver = dlopen(DRIVER_FOLDER "/libHalvoODBC.so", RTLD_NOW | RTLD_LOCAL);
  if (!driver) throw std::runtime_error(dlerror());
  return driver;
}

// The state that the fuzzers of one round share: the most recent handles, which may have been freed, and the
// memory in which they bind buffers. Any thread may use it.
class SharedState {
 public:
#ifdef __SANITIZE_THREAD__
  SharedState() {
    AnnotateBenignRaceSized(__FILE__, __LINE__, memory.data(), memory.size(), "statements share buffers");
  }
#endif
  ~SharedState() {
    for (SQLHANDLE environment : m_environments) DRIVER(SQLFreeHandle)(SQL_HANDLE_ENV, environment);
  }

  void Add(SQLSMALLINT type, SQLHANDLE handle) {
    const std::lock_guard lock(m_lock);
    if (type == SQL_HANDLE_ENV) m_environments.insert(handle);
    m_handles[type].push_back(handle);
    if (m_handles[type].size() > 3) m_handles[type].erase(m_handles[type].begin());
  }
  void Forget(SQLSMALLINT type, SQLHANDLE handle) {
    const std::lock_guard lock(m_lock);
    std::erase(m_handles[type], handle);
  }
  std::vector<SQLHANDLE> GetHandles(SQLSMALLINT type) {
    const std::lock_guard lock(m_lock);
    return m_handles[type];
  }

  using Memory = std::array<std::byte, 1 << 16>;
  alignas(16) Memory memory{};

 private:
  std::mutex m_lock;
  std::map<SQLSMALLINT, std::vector<SQLHANDLE>> m_handles;
  std::set<SQLHANDLE> m_environments;
};

// An application buffer surrounded by guard bytes, which the driver must not change.
class Buffer {
 public:
  static constexpr std::byte kGuard{0xA5};

  Buffer(std::size_t size, bool isAligned)
      : m_bytes(size + 2 * kMargin, kGuard), m_begin(isAligned ? kMargin : kMargin - 1), m_size(size) {}

  std::byte* GetData() { return m_bytes.data() + m_begin; }
  bool AreGuardsIntact() const {
    const auto isGuard = [](std::byte byte) { return byte == kGuard; };
    const auto begin = m_bytes.begin() + m_begin;
    return std::all_of(m_bytes.begin(), begin, isGuard) &&
           std::all_of(begin + m_size, m_bytes.end(), isGuard);
  }

 private:
  static constexpr std::size_t kMargin = 16;
  std::vector<std::byte> m_bytes;
  std::size_t m_begin, m_size;
};

// How a function uses its pointer arguments.
enum class PointerUse {
  Now,    // The function reads or writes them during the call.
  Later,  // The function binds them for later calls.
  Value,  // They are the value of the attribute or field that the preceding argument names.
};

class Fuzzer;
// Describes an ODBC function and the arguments that the fuzzer generates for it.
struct Function {
  const char* name;
  void (Fuzzer::*call)(const Function&);  // CallFunction, instantiated for the function's type
  SQLSMALLINT handleType;                 // 0 if the first argument gives the handle type
  int weight = 1;                         // the relative frequency of calls
  std::span<const std::string_view> texts = kNames;
  const Identifiers* numbers = nullptr;
  PointerUse use = PointerUse::Now;
};

enum class Threading { Single, Multiple };

// Calls ODBC functions with random arguments and checks the results. The seed determines all random choices.
// Each thread needs its own fuzzer. Diagnostics and bound memory are checked only with Threading::Single,
// because other threads could change them.
class Fuzzer {
 public:
  Fuzzer(SharedState& shared, unsigned seed, Threading threading, bool isVerbose = false)
      : m_shared(shared),
        m_random(seed),
        m_isSingleThreaded(threading == Threading::Single),
        m_isVerbose(isVerbose) {}

  // Runs `steps` steps, and stops early if the test fails. A step calls one function, sometimes repeatedly.
  void Run(std::span<const Function> functions, int steps) {
    std::vector<int> weights;
    for (const Function& function : functions) weights.push_back(function.weight);
    std::discrete_distribution distribution(weights.begin(), weights.end());
    for (int step = 0; step < steps && !testing::Test::HasFailure(); ++step) {
      if (step % 30 == 0) OpenValidCursor();
      const Function& function = functions[distribution(m_random)];
      const int times = OneIn(3) ? Number(2, 6) : 1;
      const auto random = m_random;
      for (int i = 0; i < times; ++i) {
        m_random = random;  // Repeat the call with the same arguments.
        (this->*function.call)(function);
      }
    }
  }

  template <class F>
  void CallFunction(const Function& function) {
    m_function = &function;
    m_name = function.name;
    m_buffers.clear();
    m_outputs.clear();
    m_next = Next::Anything;
    m_isFirstNumber = true;
    Call(reinterpret_cast<F*>(dlsym(GetDriver(), function.name)));
  }

 private:
  int Number(int min, int max) { return std::uniform_int_distribution(min, max)(m_random); }
  bool OneIn(int count) { return Number(1, count) == 1; }
  const auto& OneOf(const auto& list) { return list[Number(0, static_cast<int>(std::size(list)) - 1)]; }

  // Connects, executes and fetches correctly. Random calls alone would rarely reach an open cursor.
  void OpenValidCursor() {
    const auto allocate = [&](SQLSMALLINT type, SQLHANDLE parent) {
      SQLHANDLE handle = nullptr;
      DRIVER(SQLAllocHandle)(type, parent, &handle);
      m_shared.Add(type, handle);
      return handle;
    };
    const auto choose = [&](const auto& texts, int count) {
      return reinterpret_cast<SQLCHAR*>(const_cast<char*>(texts[Number(0, count - 1)].data()));
    };
    const bool isNew = !m_connection || OneIn(5);
    if (isNew) {
      SQLHANDLE const environment = allocate(SQL_HANDLE_ENV, nullptr);
      DRIVER(SQLSetEnvAttr)(environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
      m_connection = allocate(SQL_HANDLE_DBC, environment);
    }
    if (isNew || OneIn(5)) {  // Connect, or reconnect with other settings.
      DRIVER(SQLEndTran)(SQL_HANDLE_DBC, m_connection, SQL_ROLLBACK);
      DRIVER(SQLDisconnect)(m_connection);
      const auto connect = DRIVER(SQLDriverConnect);
      connect(m_connection, nullptr, choose(kConnectionStrings, kValidConnectionStrings), SQL_NTS, nullptr, 0,
              nullptr, 0);
      if (OneIn(2)) DRIVER(SQLSetConnectAttr)(m_connection, SQL_ATTR_AUTOCOMMIT, SQLPOINTER{}, 0);
      m_descriptor = allocate(SQL_HANDLE_DESC, m_connection);
    }
    SQLHANDLE const statement = allocate(SQL_HANDLE_STMT, m_connection);
    if (OneIn(2)) DRIVER(SQLSetStmtAttr)(statement, SQL_ATTR_APP_ROW_DESC, m_descriptor, 0);
    SQLCHAR* const query = choose(kQueries, kValidQueries);
    while (DRIVER(SQLExecDirect)(statement, query, SQL_NTS) == SQL_STILL_EXECUTING) sched_yield();
    DRIVER(SQLFetch)(statement);
  }

  // ---- Calling functions ----

  template <class... Rest>
  void Call(SQLRETURN (*function)(SQLHANDLE, Rest...)) {
    CallAndCheck(m_function->handleType, DrawHandle(m_function->handleType), function, Draw<Rest...>());
  }
  // Calls SQLCopyDesc, which reports its diagnostics on the second handle.
  void Call(SQLRETURN (*function)(SQLHANDLE, SQLHANDLE)) {
    SQLHANDLE const source = DrawHandle(SQL_HANDLE_DESC);
    const auto copy = [=](SQLHANDLE target) { return function(source, target); };
    CallAndCheck(SQL_HANDLE_DESC, DrawHandle(SQL_HANDLE_DESC), copy, std::tuple());
  }
  // Calls a function whose first argument is a handle type.
  template <class... Rest>
  void Call(SQLRETURN (*function)(SQLSMALLINT, SQLHANDLE, Rest...)) {
    constexpr SQLSMALLINT kInvalidType = 77;
    constexpr SQLSMALLINT kHandleTypes[] = {SQL_HANDLE_ENV,  SQL_HANDLE_DBC,  SQL_HANDLE_DBC,
                                            SQL_HANDLE_STMT, SQL_HANDLE_STMT, SQL_HANDLE_STMT,
                                            SQL_HANDLE_DESC, kInvalidType};
    // The type of the parent handle, indexed by handle type.
    constexpr SQLSMALLINT kParents[] = {0, 0, SQL_HANDLE_ENV, SQL_HANDLE_DBC, SQL_HANDLE_DBC};
    const SQLSMALLINT type = OneOf(kHandleTypes);
    const bool allocates = m_name == "SQLAllocHandle" && type <= SQL_HANDLE_DESC;
    const SQLSMALLINT inputType = allocates ? kParents[type] : type;
    SQLHANDLE const input = inputType == 0 ? nullptr : DrawHandle(inputType);
    const auto call = [=](SQLHANDLE handle, Rest... rest) { return function(type, handle, rest...); };
    const SQLRETURN result = CallAndCheck(inputType, input, call, Draw<Rest...>());
    if (!allocates || result != SQL_SUCCESS) return;
    SQLHANDLE handle;
    std::memcpy(&handle, m_buffers.back().GetData(), sizeof handle);
    m_shared.Add(type, handle);
  }

  template <class F, class... Arguments>
  SQLRETURN CallAndCheck(SQLSMALLINT type, SQLHANDLE handle, const F& function,
                         const std::tuple<Arguments...>& arguments) {
    std::ostringstream line;
    const auto print = [&](auto argument) {
      line << ", ";
      if constexpr (std::is_pointer_v<decltype(argument)>) {
        line << static_cast<const void*>(argument);
      } else {
        line << argument;
      }
    };
    line << m_name << '(' << handle;
    std::apply([&](auto... all) { (print(all), ...); }, arguments);
    if (m_isVerbose) std::cerr << line.str() << ')' << std::flush;
    SCOPED_TRACE(line.str());

    const auto bound = m_isSingleThreaded ? GetBoundMemory(handle) : std::vector<std::span<std::byte>>();
    if (m_isSingleThreaded) m_memory = m_shared.memory;
    const auto call = [&] {
      return std::apply([&](auto... all) { return function(handle, all...); }, arguments);
    };
    SQLRETURN result = call();
    // With several threads, an asynchronous call is sometimes left pending while other calls are made.
    const bool pollsUntilDone = m_isSingleThreaded || (result == SQL_STILL_EXECUTING && !OneIn(3));
    while (result == SQL_STILL_EXECUTING && pollsUntilDone) {
      sched_yield();
      result = call();
    }
    if (m_isVerbose) std::cerr << " = " << result << '\n';

    if (result == SQL_INVALID_HANDLE && OneIn(3)) m_shared.Forget(type, handle);
    const bool isBrowsing = result == SQL_NEED_DATA && m_name.starts_with("SQLBrowseConnect");
    EXPECT_TRUE(SQL_SUCCEEDED(result) || result == SQL_ERROR || result == SQL_NO_DATA ||
                result == SQL_INVALID_HANDLE || isBrowsing ||
                (result == SQL_STILL_EXECUTING && !pollsUntilDone))
        << result;
    for (const Buffer& buffer : m_buffers) EXPECT_TRUE(buffer.AreGuardsIntact());
    if (SQL_SUCCEEDED(result)) {
      for (const Output& output : m_outputs) CheckOutput(output);
    }
    if (!m_isSingleThreaded) return result;
    for (const auto& part : bound)
      std::ranges::copy(part, m_memory.begin() + (part.data() - m_shared.memory.data()));
    EXPECT_EQ(std::memcmp(m_memory.data(), m_shared.memory.data(), m_memory.size()), 0)
        << "The driver changed memory that isn't bound.";
    const bool needsDiagnostic = result == SQL_ERROR || result == SQL_SUCCESS_WITH_INFO;
    const bool isHandle = type >= SQL_HANDLE_ENV && type <= SQL_HANDLE_DESC;
    if (needsDiagnostic && isHandle && !m_name.starts_with("SQLGetDiag")) CheckDiagnostic(type, handle);
    return result;
  }

  // ---- Drawing random arguments, based on the parameter's type and on the preceding arguments ----

  // The expected role of the next argument: a buffer is followed by its length, and then by a length pointer.
  enum class Next { Anything, Length, LengthPointer };
  struct SizedBuffer {
    std::byte* data = nullptr;
    std::size_t size = 0;      // in bytes
    std::size_t unit = 0;      // the size of a code unit, or 0 if the content may not be a string
    bool countsBytes = false;  // whether `length` counts bytes instead of code units
    SQLLEN length = 0;         // the length that is passed to the function
  };

  template <class... Parameters>
  std::tuple<Parameters...> Draw() {
    m_parametersLeft = sizeof...(Parameters);
    return std::tuple<Parameters...>{DrawOne<Parameters>()...};
  }

  template <class T>
  T DrawOne() {
    const bool isLast = --m_parametersLeft == 0;
    const Next next = std::exchange(m_next, Next::Anything);
    const PointerUse use = m_function->use;
    if constexpr (std::is_same_v<T, SQLPOINTER>) {
      return use == PointerUse::Now ? DrawBuffer() : use == PointerUse::Later ? DrawBound(1) : DrawValue();
    } else if constexpr (std::is_pointer_v<T>) {
      using Target = std::remove_pointer_t<T>;
      constexpr bool kIsText = std::is_same_v<Target, SQLCHAR> || std::is_same_v<Target, SQLWCHAR>;
      // SQLWCHAR* is the same type as SQLUSMALLINT*. A string is never the last argument, so a last argument
      // of this type is an output, which may be an array.
      if (kIsText && !isLast) return reinterpret_cast<T>(DrawText(sizeof(Target), false));
      if (use == PointerUse::Later) return static_cast<T>(DrawBound(1));
      return static_cast<T>(DrawOutput(sizeof(Target) * (kIsText ? 250 : 1), next));
    } else {
      if (next == Next::Length) return static_cast<T>(DrawLength(sizeof(T) == 2 ? SHRT_MAX : INT_MAX));
      if (sizeof(T) == 8 && use == PointerUse::Later) return static_cast<T>(Number(-10, 300));
      if (sizeof(T) == 8 && use == PointerUse::Value)
        return static_cast<T>(reinterpret_cast<std::uintptr_t>(DrawValue()));
      return static_cast<T>(DrawNumber());
    }
  }

  // Usually returns the newest handle of that type, and rarely a handle of another type or an invalid one.
  SQLHANDLE DrawHandle(SQLSMALLINT type) {
    if (OneIn(50)) return SQLHANDLE(OneOf(std::array{0L, -1L, 0x7FFFFFFFL, 0x100000001L}));
    const auto handles = m_shared.GetHandles(OneIn(50) ? SQLSMALLINT(Number(1, 4)) : type);
    if (handles.empty()) return nullptr;
    return OneIn(3) ? OneOf(handles) : handles.back();
  }

  int DrawNumber() {
    const Identifiers* const numbers = m_function->numbers;
    // A type or a field identifier is preceded by a column number.
    const bool isColumn =
        std::exchange(m_isFirstNumber, false) && (numbers == &kTypes || numbers == &kFields);
    m_kind = Kind::Plain;
    if (numbers && !isColumn && (m_function->use == PointerUse::Value || !OneIn(20))) {
      const auto& [kind, known] =
          *std::next(numbers->begin(), Number(0, static_cast<int>(numbers->size()) - 1));
      m_kind = kind;
      return m_number = OneOf(known);
    }
    if (OneIn(50)) return m_number = OneOf(std::array{-1, 0, SHRT_MIN, SHRT_MAX, USHRT_MAX, INT_MIN, 10000});
    return m_number = Number(isColumn, 21);
  }

  // Returns a value for the attribute or field that was drawn last.
  void* DrawValue() {
    switch (m_kind) {
      case Kind::Plain:
        break;
      case Kind::Size:
        return SQLPOINTER(std::intptr_t{OneIn(2) ? 1 : Number(0, 100)});
      case Kind::Text:
        // SQLSetEnvAttr takes wide strings, although it has no W variant.
        return DrawText(m_name.ends_with('W') || m_name == "SQLSetEnvAttr" ? 2 : 1, true);
      case Kind::Buffer:
        return DrawBound(8);
      case Kind::Offset:
        return OneIn(4) ? nullptr : const_cast<SQLLEN*>(&OneOf(kOffsets));
      case Kind::Descriptor:
        return DrawHandle(SQL_HANDLE_DESC);
    }
    const int number = OneIn(5) ? OneOf(kTypes.at(Kind::Plain)) : OneIn(5) ? -1 : Number(0, 5);
    return SQLPOINTER(std::intptr_t{number});
  }

  // Returns null or an address in the shared memory, with enough room around it for any offset and array.
  void* DrawBound(int alignment) {
    return OneIn(5) ? nullptr : m_shared.memory.data() + Number(1000, 20000) / alignment * alignment;
  }

  std::string MakeText() {
    std::string text(OneOf(m_function->texts));
    const auto addSetting = [&] { text.append(OneOf(kSettings)).append("=").append(OneOf(kValues)); };
    if (m_function->texts.data() == kQueries && OneIn(3)) {
      text.clear();
      for (int count = Number(1, 12); count > 0; --count) text += OneOf(kWords);
    } else if (m_function->texts.data() == kConnectionStrings && OneIn(3)) {
      text += ';';
      addSetting();
      text += ";AdvancedProperties={";
      addSetting();
      text += '}';
    }
    return text;
  }

  // Returns null or a buffer for a string argument. The string is null-terminated, because its length may be
  // SQL_NTS.
  std::byte* DrawText(std::size_t unit, bool countsBytes) {
    m_next = Next::Length;
    m_lastBuffer = {nullptr, 0, unit, countsBytes};
    if (OneIn(20)) return nullptr;
    std::string text = MakeText();
    const bool isSqlState =
        m_name.starts_with("SQLGetDiagRec") && m_buffers.empty();  // This buffer has no length argument.
    text.resize(isSqlState ? 6 : OneIn(5) ? OneOf(std::array{1, 2, 3, 10, 300, 40000}) : text.size() + 1);
    text.back() = 0;

    m_lastBuffer.size = text.size() * unit;
    m_lastBuffer.data = m_buffers.emplace_back(m_lastBuffer.size, OneIn(2)).GetData();
    std::fill_n(m_lastBuffer.data, m_lastBuffer.size, std::byte{});
    for (std::size_t i = 0; i < text.size(); ++i) {
      m_lastBuffer.data[i * unit] = static_cast<std::byte>(text[i]);
      // In a wide string, the invalid byte becomes an unpaired surrogate.
      if (unit == 2 && text[i] == '\xff') m_lastBuffer.data[i * unit + 1] = std::byte{0xDB};
    }
    return m_lastBuffer.data;
  }

  // Returns null or a buffer for a value whose type depends on other arguments.
  std::byte* DrawBuffer() {
    m_next = Next::Length;
    m_lastBuffer = {nullptr, 0, 0, true};
    if (OneIn(20)) return nullptr;
    m_lastBuffer.size = OneOf(std::array{0, 1, 2, 3, 10, 50, 300, 40000});
    if (m_name == "SQLGetData")
      m_lastBuffer.unit = m_number == SQL_C_CHAR ? 1 : m_number == SQL_C_WCHAR ? 2 : 0;
    // The driver ignores the buffer length for fixed-length types, so the buffer must hold any of them.
    const std::size_t size =
        m_lastBuffer.unit > 0 ? m_lastBuffer.size : std::max<std::size_t>(m_lastBuffer.size, 64);
    return m_lastBuffer.data = m_buffers.emplace_back(size, OneIn(2)).GetData();
  }

  SQLLEN DrawLength(SQLLEN max) {
    m_next = Next::LengthPointer;
    const auto drawLength = [&]() -> SQLLEN {
      if (!m_lastBuffer.data) return OneOf(std::array{0, 1, -1, SQL_NTS, SHRT_MAX});
      if (OneIn(20)) return Number(-10, -4);
      const std::size_t length =
          m_lastBuffer.countsBytes ? m_lastBuffer.size : m_lastBuffer.size / m_lastBuffer.unit;
      const SQLLEN whole = std::min(max, static_cast<SQLLEN>(length));
      if (OneIn(20)) return Number(0, static_cast<int>(whole));
      return m_lastBuffer.unit > 0 && m_name != "SQLGetData" && OneIn(2) ? SQL_NTS : whole;
    };
    return m_lastBuffer.length = drawLength();
  }

  // Returns null or a buffer for an output number, which may be the length of the preceding buffer's content.
  void* DrawOutput(std::size_t size, Next next) {
    if (OneIn(20)) return nullptr;
    std::byte* const data = m_buffers.emplace_back(size, true).GetData();
    std::fill_n(data, size, std::byte{});
    if (next == Next::LengthPointer) {
      if (m_lastBuffer.data) std::fill_n(m_lastBuffer.data, m_lastBuffer.size, Buffer::kGuard);
      m_outputs.push_back({m_lastBuffer, data, size});
    }
    return data;
  }

  // ---- Checking the results of a call ----

  struct Output {
    SizedBuffer buffer;
    const std::byte* length;
    std::size_t lengthSize;
  };

  static void CheckOutput(const Output& output) {
    SQLLEN length = 0;
    std::memcpy(&length, output.length, output.lengthSize);
    if (output.lengthSize == 2) length = static_cast<SQLSMALLINT>(length);
    if (output.lengthSize == 4) length = static_cast<SQLINTEGER>(length);
    EXPECT_TRUE(length >= 0 || length == SQL_NULL_DATA || length == SQL_NO_TOTAL) << length;

    const auto& [data, size, unit, countsBytes, room] = output.buffer;
    if (!data || unit == 0 || room <= 0) return;
    const std::size_t units = countsBytes ? room / unit : room;
    const auto isAll = [&](std::size_t index, std::byte value) {
      return std::all_of(data + index * unit, data + (index + 1) * unit,
                         [=](std::byte b) { return b == value; });
    };
    if (units == 0 || isAll(0, Buffer::kGuard)) return;  // No string was written.
    std::size_t end = 0;
    while (end < units && !isAll(end, std::byte{})) ++end;
    EXPECT_LT(end, units) << "The string is not null-terminated.";
  }

  void CheckDiagnostic(SQLSMALLINT type, SQLHANDLE handle) {
    static const std::regex readable(R"(\[Kovra\]\[\w+\] \(\d+\) \S+ \S+ [^]*)"), unfilled("%\\d+%");
    SQLCHAR state[6] = "", buffer[3000] = "";
    DRIVER(SQLGetDiagRec)(type, handle, 1, state, nullptr, buffer, sizeof buffer, nullptr);
    const std::string text(reinterpret_cast<char*>(buffer));
    if (m_isVerbose) std::cerr << "  " << state << ' ' << text << '\n';
    EXPECT_EQ(std::strlen(reinterpret_cast<char*>(state)), 5u);
    EXPECT_TRUE(std::regex_match(text, readable) && !std::regex_search(text, unfilled)) << text;
  }

  // Returns the parts of the shared memory that the current function may write: the bound columns and the row
  // status for a fetch, and the parameter status for an execution. The bindings are read back from the
  // driver.
  std::vector<std::span<std::byte>> GetBoundMemory(SQLHSTMT statement) {
    std::vector<std::span<std::byte>> parts;
    const auto getAttribute = [&]<class T>(SQLINTEGER attribute, T value) {
      DRIVER(SQLGetStmtAttr)(statement, attribute, &value, 0, nullptr);
      return value;
    };
    const auto add = [&](std::byte* data, std::size_t size) {
      if (data) parts.emplace_back(data, size);
    };
    std::byte* const null = nullptr;
    if (m_name.starts_with("SQLExec") || m_name == "SQLParamData") {
      const auto sets = std::max<SQLULEN>(1, getAttribute(SQL_ATTR_PARAMSET_SIZE, SQLULEN{}));
      add(getAttribute(SQL_ATTR_PARAM_STATUS_PTR, null), sets * sizeof(SQLUSMALLINT));
      add(getAttribute(SQL_ATTR_PARAMS_PROCESSED_PTR, null), sizeof(SQLULEN));
    }
    const bool isExtended = m_name == "SQLExtendedFetch";
    if (!isExtended && !m_name.starts_with("SQLFetch")) return parts;

    const SQLINTEGER sizeAttribute = isExtended ? SQL_ROWSET_SIZE : SQL_ATTR_ROW_ARRAY_SIZE;
    const auto rows = std::max<SQLULEN>(1, getAttribute(sizeAttribute, SQLULEN{}));
    const auto rowSize = getAttribute(SQL_ATTR_ROW_BIND_TYPE, SQLULEN{});
    const auto offset = getAttribute(SQL_ATTR_ROW_BIND_OFFSET_PTR, kOffsets);
    add(getAttribute(SQL_ATTR_ROW_STATUS_PTR, null), rows * sizeof(SQLUSMALLINT));
    add(getAttribute(SQL_ATTR_ROWS_FETCHED_PTR, null), sizeof(SQLULEN));

    SQLHDESC const descriptor = getAttribute(SQL_ATTR_APP_ROW_DESC, SQLHDESC{});
    for (SQLSMALLINT column = 1; column <= 21; ++column) {  // No result has more columns.
      const auto getField = [&]<class T>(SQLSMALLINT field, T value) {
        DRIVER(SQLGetDescField)(descriptor, column, field, &value, 0, nullptr);
        return value;
      };
      const auto addArray = [&](SQLSMALLINT field, std::size_t size) {
        std::byte* const data = getField(field, null);
        for (SQLULEN row = 0; data && row < rows; ++row)
          add(data + (offset ? *offset : 0) + row * (rowSize ? rowSize : size), size);
      };
      const auto type = getField(SQL_DESC_CONCISE_TYPE, SQLSMALLINT{});
      const bool isFixed = type != SQL_C_CHAR && type != SQL_C_WCHAR && type != SQL_C_BINARY;
      const SQLLEN size = getField(SQL_DESC_OCTET_LENGTH, SQLLEN{});
      addArray(SQL_DESC_DATA_PTR, isFixed ? std::max<SQLLEN>(size, sizeof(SQL_INTERVAL_STRUCT)) : size);
      addArray(SQL_DESC_OCTET_LENGTH_PTR, sizeof(SQLLEN));
      addArray(SQL_DESC_INDICATOR_PTR, sizeof(SQLLEN));
    }
    return parts;
  }

  SharedState& m_shared;
  std::mt19937 m_random;
  const bool m_isSingleThreaded, m_isVerbose;
  SQLHANDLE m_connection = nullptr;
  SQLHANDLE m_descriptor = nullptr;  // an ARD that several statements share
  SharedState::Memory m_memory;      // a copy of the shared memory from before the call

  // The state of the current call.
  const Function* m_function = nullptr;
  std::string_view m_name;
  std::vector<Buffer> m_buffers;
  std::vector<Output> m_outputs;
  std::size_t m_parametersLeft = 0;
  Next m_next = Next::Anything;
  SizedBuffer m_lastBuffer;
  bool m_isFirstNumber = true;
  int m_number = 0;           // the number that was drawn last
  Kind m_kind = Kind::Plain;  // the kind of value that m_number takes
};

}  // namespace Kovra::Misuse
