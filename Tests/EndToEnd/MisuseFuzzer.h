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

// The driver's own function of that name: a driver manager would answer much of this itself.
#define DRIVER(name) reinterpret_cast<decltype(&name)>(dlsym(GetDriver(), #name))
inline void* GetDriver() {
  static void* const driver = dlopen(DRIVER_FOLDER "/libHalvoODBC.so", RTLD_NOW | RTLD_LOCAL);
  if (!driver) throw std::runtime_error(dlerror());
  return driver;
}

// What the players of a round share: the latest handles, living or freed, and the memory that they bind.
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

// A buffer of the application, with bytes around it that must stay as they are.
class Buffer {
 public:
  static constexpr std::byte kGuard{0xA5};

  Buffer(std::size_t size, bool isAligned)
      : m_bytes(size + 2 * kMargin, kGuard), m_begin(isAligned ? kMargin : kMargin - 1), m_size(size) {}

  std::byte* GetData() { return m_bytes.data() + m_begin; }
  bool IsWhole() const {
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

// How a function uses the pointers that it gets.
enum class Use {
  Now,    // it fills or reads them while it runs
  Later,  // it binds them
  Value,  // they are the value of the attribute or field before
};

class Fuzzer;
struct Function {
  const char* name;
  void (Fuzzer::*call)(const Function&);  // CallFunction, for the function's type
  SQLSMALLINT handleType;                 // 0: the first argument says it
  int weight = 1;
  std::span<const std::string_view> texts = kNames;
  const Numbers* numbers = nullptr;
  Use use = Use::Now;
};

// Calls functions with random arguments and tests what comes of it. The seed decides on everything, but only
// who plays alone can tell that diagnostics and bound memory are as they should be.
class Fuzzer {
 public:
  Fuzzer(SharedState& shared, unsigned seed, bool isAlone, bool isVerbose = false)
      : m_shared(shared), m_random(seed), m_isAlone(isAlone), m_isVerbose(isVerbose) {}

  // Makes so many steps, or fewer if one of them fails.
  void Run(std::span<const Function> functions, int steps) {
    std::vector<int> weights;
    for (const Function& function : functions) weights.push_back(function.weight);
    std::discrete_distribution wheel(weights.begin(), weights.end());
    for (int step = 0; step < steps && !testing::Test::HasFailure(); ++step) {
      if (step % 30 == 0) Behave();
      const Function& function = functions[wheel(m_random)];
      const int times = OneIn(3) ? Number(2, 6) : 1;
      const auto random = m_random;
      for (int i = 0; i < times; ++i) {
        m_random = random;  // the same arguments again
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
  int Number(int least, int most) { return std::uniform_int_distribution(least, most)(m_random); }
  bool OneIn(int count) { return Number(1, count) == 1; }
  const auto& OneOf(const auto& list) { return list[Number(0, static_cast<int>(std::size(list)) - 1)]; }

  // What a sane application does, so that the game gets anywhere.
  void Behave() {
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
    if (isNew || OneIn(5)) {  // or once more, with other settings
      DRIVER(SQLEndTran)(SQL_HANDLE_DBC, m_connection, SQL_ROLLBACK);
      DRIVER(SQLDisconnect)(m_connection);
      const auto connect = DRIVER(SQLDriverConnect);
      connect(m_connection, nullptr, choose(kConnectionStrings, 4), SQL_NTS, nullptr, 0, nullptr, 0);
      if (OneIn(2)) DRIVER(SQLSetConnectAttr)(m_connection, SQL_ATTR_AUTOCOMMIT, SQLPOINTER{}, 0);
      m_descriptor = allocate(SQL_HANDLE_DESC, m_connection);
    }
    SQLHANDLE const statement = allocate(SQL_HANDLE_STMT, m_connection);
    if (OneIn(2)) DRIVER(SQLSetStmtAttr)(statement, SQL_ATTR_APP_ROW_DESC, m_descriptor, 0);
    SQLCHAR* const query = choose(kQueries, 3);
    while (DRIVER(SQLExecDirect)(statement, query, SQL_NTS) == SQL_STILL_EXECUTING) sched_yield();
    DRIVER(SQLFetch)(statement);
  }

  // ---- Calling ----

  template <class... Rest>
  void Call(SQLRETURN (*function)(SQLHANDLE, Rest...)) {
    CallAndCheck(m_function->handleType, DrawHandle(m_function->handleType), function, Draw<Rest...>());
  }
  // SQLCopyDesc, whose diagnostics are those of the second handle.
  void Call(SQLRETURN (*function)(SQLHANDLE, SQLHANDLE)) {
    SQLHANDLE const source = DrawHandle(SQL_HANDLE_DESC);
    const auto copy = [=](SQLHANDLE target) { return function(source, target); };
    CallAndCheck(SQL_HANDLE_DESC, DrawHandle(SQL_HANDLE_DESC), copy, std::tuple());
  }
  // Those for several types of handles.
  template <class... Rest>
  void Call(SQLRETURN (*function)(SQLSMALLINT, SQLHANDLE, Rest...)) {
    constexpr SQLSMALLINT kHandleTypes[] = {1, 2, 2, 3, 3, 3, 4, 77}, kParents[] = {0, 0, 1, 2, 2};
    const SQLSMALLINT type = OneOf(kHandleTypes);
    const bool allocates = m_name == "SQLAllocHandle" && type <= SQL_HANDLE_DESC;
    const SQLSMALLINT hostType = allocates ? kParents[type] : type;
    SQLHANDLE const host = hostType == 0 ? nullptr : DrawHandle(hostType);
    const auto call = [=](SQLHANDLE handle, Rest... rest) { return function(type, handle, rest...); };
    const SQLRETURN result = CallAndCheck(hostType, host, call, Draw<Rest...>());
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

    const auto bound = m_isAlone ? GetBoundMemory(handle) : std::vector<std::span<std::byte>>();
    if (m_isAlone) m_memory = m_shared.memory;
    const auto call = [&] {
      return std::apply([&](auto... all) { return function(handle, all...); }, arguments);
    };
    SQLRETURN result = call();
    // Who plays with others may do something else meanwhile.
    const bool isPatient = m_isAlone || (result == SQL_STILL_EXECUTING && !OneIn(3));
    while (result == SQL_STILL_EXECUTING && isPatient) {
      sched_yield();
      result = call();
    }
    if (m_isVerbose) std::cerr << " = " << result << '\n';

    if (result == SQL_INVALID_HANDLE && OneIn(3)) m_shared.Forget(type, handle);
    const bool isBrowsing = result == SQL_NEED_DATA && m_name.starts_with("SQLBrowseConnect");
    EXPECT_TRUE(SQL_SUCCEEDED(result) || result == SQL_ERROR || result == SQL_NO_DATA ||
                result == SQL_INVALID_HANDLE || isBrowsing || (result == SQL_STILL_EXECUTING && !isPatient))
        << result;
    for (const Buffer& buffer : m_buffers) EXPECT_TRUE(buffer.IsWhole());
    if (SQL_SUCCEEDED(result)) {
      for (const Output& output : m_outputs) CheckOutput(output);
    }
    if (!m_isAlone) return result;
    for (const auto& part : bound)
      std::ranges::copy(part, m_memory.begin() + (part.data() - m_shared.memory.data()));
    EXPECT_EQ(std::memcmp(m_memory.data(), m_shared.memory.data(), m_memory.size()), 0)
        << "memory that isn't bound has changed";
    const bool hasReason = result == SQL_ERROR || result == SQL_SUCCESS_WITH_INFO;
    const bool isHandle = type >= SQL_HANDLE_ENV && type <= SQL_HANDLE_DESC;
    if (hasReason && isHandle && !m_name.starts_with("SQLGetDiag")) CheckDiagnostic(type, handle);
    return result;
  }

  // ---- Drawing arguments, each for the type of its parameter and for what came before ----

  // A length follows its buffer, and a pointer to a length follows that.
  enum class Next { Anything, Length, LengthPointer };
  struct Sized {
    std::byte* data = nullptr;
    std::size_t size = 0;      // in bytes
    std::size_t unit = 0;      // of text; 0 if it may be something else
    bool countsBytes = false;  // or units
    SQLLEN length = 0;         // as the function is told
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
    const Use use = m_function->use;
    if constexpr (std::is_same_v<T, SQLPOINTER>) {
      return use == Use::Now ? DrawBuffer() : use == Use::Later ? DrawBound(1) : DrawValue();
    } else if constexpr (std::is_pointer_v<T>) {
      using Target = std::remove_pointer_t<T>;
      constexpr bool kIsText = std::is_same_v<Target, SQLCHAR> || std::is_same_v<Target, SQLWCHAR>;
      // Text is never the last. There SQLWCHAR is SQLUSMALLINT, of which some functions write an array.
      if (kIsText && !isLast) return reinterpret_cast<T>(DrawText(sizeof(Target), false));
      if (use == Use::Later) return static_cast<T>(DrawBound(1));
      return static_cast<T>(DrawOutput(sizeof(Target) * (kIsText ? 250 : 1), next));
    } else {
      if (next == Next::Length) return static_cast<T>(DrawLength(sizeof(T) == 2 ? SHRT_MAX : INT_MAX));
      if (sizeof(T) == 8 && use == Use::Later) return static_cast<T>(Number(-10, 300));
      if (sizeof(T) == 8 && use == Use::Value)
        return static_cast<T>(reinterpret_cast<std::uintptr_t>(DrawValue()));
      return static_cast<T>(DrawNumber());
    }
  }

  // Mostly the latest of that type; seldom one of another type, or none at all.
  SQLHANDLE DrawHandle(SQLSMALLINT type) {
    if (OneIn(50)) return SQLHANDLE(OneOf(std::array{0L, -1L, 0x7FFFFFFFL, 0x100000001L}));
    const auto handles = m_shared.GetHandles(OneIn(50) ? SQLSMALLINT(Number(1, 4)) : type);
    if (handles.empty()) return nullptr;
    return OneIn(3) ? OneOf(handles) : handles.back();
  }

  int DrawNumber() {
    const Numbers* const numbers = m_function->numbers;
    // Types and fields come after the number of a column.
    const bool isColumn =
        std::exchange(m_isFirstNumber, false) && (numbers == &kTypes || numbers == &kFields);
    m_kind = Kind::Plain;
    if (numbers && !isColumn && (m_function->use == Use::Value || !OneIn(20))) {
      const auto& [kind, known] =
          *std::next(numbers->begin(), Number(0, static_cast<int>(numbers->size()) - 1));
      m_kind = kind;
      return m_number = OneOf(known);
    }
    if (OneIn(50)) return m_number = OneOf(std::array{-1, 0, SHRT_MIN, SHRT_MAX, USHRT_MAX, INT_MIN, 10000});
    return m_number = Number(isColumn, 21);
  }

  // The value of the attribute or field that was drawn last.
  void* DrawValue() {
    switch (m_kind) {
      case Kind::Plain:
        break;
      case Kind::Size:
        return SQLPOINTER(std::intptr_t{OneIn(2) ? 1 : Number(0, 100)});
      case Kind::Text:
        // Environments take wide text, though their functions have no other form.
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

  // Shared memory, far enough from its ends for all offsets and arrays.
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

  // Text to be read, or room for some. It ends with a terminator, as its length may be SQL_NTS.
  std::byte* DrawText(std::size_t unit, bool countsBytes) {
    m_next = Next::Length;
    m_sized = {nullptr, 0, unit, countsBytes};
    if (OneIn(20)) return nullptr;
    std::string text = MakeText();
    const bool isSqlState =
        m_name.starts_with("SQLGetDiagRec") && m_buffers.empty();  // comes without a length
    text.resize(isSqlState ? 6 : OneIn(5) ? OneOf(std::array{1, 2, 3, 10, 300, 40000}) : text.size() + 1);
    text.back() = 0;

    m_sized.size = text.size() * unit;
    m_sized.data = m_buffers.emplace_back(m_sized.size, OneIn(2)).GetData();
    std::fill_n(m_sized.data, m_sized.size, std::byte{});
    for (std::size_t i = 0; i < text.size(); ++i) {
      m_sized.data[i * unit] = static_cast<std::byte>(text[i]);
      if (unit == 2 && text[i] == '\xff') m_sized.data[i * unit + 1] = std::byte{0xDB};  // half a character
    }
    return m_sized.data;
  }

  // Room for text or something else, as other arguments decide.
  std::byte* DrawBuffer() {
    m_next = Next::Length;
    m_sized = {nullptr, 0, 0, true};
    if (OneIn(20)) return nullptr;
    m_sized.size = OneOf(std::array{0, 1, 2, 3, 10, 50, 300, 40000});
    if (m_name == "SQLGetData") m_sized.unit = m_number == SQL_C_CHAR ? 1 : m_number == SQL_C_WCHAR ? 2 : 0;
    // Numbers are written as a whole, whatever the application says of their length.
    const std::size_t size = m_sized.unit > 0 ? m_sized.size : std::max<std::size_t>(m_sized.size, 64);
    return m_sized.data = m_buffers.emplace_back(size, OneIn(2)).GetData();
  }

  SQLLEN DrawLength(SQLLEN most) {
    m_next = Next::LengthPointer;
    const auto drawLength = [&]() -> SQLLEN {
      if (!m_sized.data) return OneOf(std::array{0, 1, -1, SQL_NTS, SHRT_MAX});
      if (OneIn(20)) return Number(-10, -4);
      const std::size_t length = m_sized.countsBytes ? m_sized.size : m_sized.size / m_sized.unit;
      const SQLLEN whole = std::min(most, static_cast<SQLLEN>(length));
      if (OneIn(20)) return Number(0, static_cast<int>(whole));
      return m_sized.unit > 0 && m_name != "SQLGetData" && OneIn(2) ? SQL_NTS : whole;
    };
    return m_sized.length = drawLength();
  }

  // The place for a number, which may be the length of what is written to the buffer before.
  void* DrawOutput(std::size_t size, Next next) {
    if (OneIn(20)) return nullptr;
    std::byte* const data = m_buffers.emplace_back(size, true).GetData();
    std::fill_n(data, size, std::byte{});
    if (next == Next::LengthPointer) {
      if (m_sized.data) std::fill_n(m_sized.data, m_sized.size, Buffer::kGuard);
      m_outputs.push_back({m_sized, data, size});
    }
    return data;
  }

  // ---- Testing what comes of a call ----

  struct Output {
    Sized buffer;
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
    if (units == 0 || isAll(0, Buffer::kGuard)) return;  // there is no text
    std::size_t end = 0;
    while (end < units && !isAll(end, std::byte{})) ++end;
    EXPECT_LT(end, units) << "the text has no terminator";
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

  // The parts of the shared memory that the function may write to: what the application has bound, if it
  // fetches, and what it wants to know of the parameters, if it executes. The driver is asked, as it has been
  // told.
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
    for (SQLSMALLINT column = 1; column <= 21; ++column) {  // no result has more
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
  const bool m_isAlone, m_isVerbose;
  SQLHANDLE m_connection = nullptr;
  SQLHANDLE m_descriptor = nullptr;  // for rows of several statements
  SharedState::Memory m_memory;      // the shared memory, as it was before the call

  // Of the call that is made:
  const Function* m_function = nullptr;
  std::string_view m_name;
  std::vector<Buffer> m_buffers;
  std::vector<Output> m_outputs;
  std::size_t m_parametersLeft = 0;
  Next m_next = Next::Anything;
  Sized m_sized;  // the latest buffer
  bool m_isFirstNumber = true;
  int m_number = 0;  // the latest, and what belongs to it
  Kind m_kind = Kind::Plain;
};

}  // namespace Kovra::Misuse
