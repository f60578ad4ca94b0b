#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Support/Exceptions/DiagState.h"
#include "Support/Exceptions/SupportError.h"
#include "Support/ILogger.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {

class IMessageSource;

// Identifies the component that defines a message key, and thus the message file that holds its text.
enum ComponentId : std::int32_t {
  COMPONENT_NONE = 0,  // the exception already holds its final text
  COMPONENT_ODBC = 1,
  COMPONENT_DSI = 2,
  COMPONENT_SUPPORT = 3,
  COMPONENT_PRODUCT = 101,
  COMPONENT_DRIVER_SUPPORT = 110,
};

using MessageParameters = std::vector<kovra_wstring>;

// The base class of the driver's errors and warnings. It holds a SQLSTATE, a message key and the message's
// parameters. The text is loaded by the first call of GetMessageText or GetNativeErrorCode. DiagManager makes
// that call when the exception is posted, so the text is in the locale that the handle has then. The class
// doesn't derive from std::exception and is not thread-safe.
class ErrorException {
 public:
  ErrorException(DiagState state, std::int32_t componentId, kovra_wstring key,
                 MessageParameters parameters = {}, std::int32_t row = kUnknown,
                 std::int32_t column = kUnknown);
  ErrorException(SqlState state, std::int32_t componentId, kovra_wstring key,
                 MessageParameters parameters = {}, std::int32_t row = kUnknown,
                 std::int32_t column = kUnknown);
  virtual ~ErrorException() = default;
  ErrorException(const ErrorException&) = default;
  ErrorException& operator=(const ErrorException&) = default;

  // Creates an exception whose text is already final, such as a message from the server.
  template <class State>  // DiagState or SqlState
  static ErrorException WithText(State state, std::int32_t nativeErrorCode, kovra_wstring text,
                                 std::int32_t row = kUnknown, std::int32_t column = kUnknown) {
    ErrorException exception(state, COMPONENT_NONE, std::move(text), {}, row, column);
    exception.m_nativeErrorCode = nativeErrorCode;
    exception.m_isMessageLoaded = true;
    return exception;
  }

  static constexpr std::int32_t kUnknown = -1;  // an unknown row or column number

  DiagState GetDiagState() const { return m_diagState; }
  const SqlState& GetCustomState() const { return m_customState; }
  bool HasCustomState() const { return m_customState.IsSet(); }
  // Returns the custom SQLSTATE if one is set, and otherwise the ODBC 3 SQLSTATE of the DiagState.
  std::string_view GetSqlState() const {
    return HasCustomState() ? m_customState.GetText() : kSqlStates[m_diagState].text;
  }
  std::int32_t GetComponentId() const { return m_componentId; }

  // Returns the message key, or the message text once that has been loaded.
  const kovra_wstring& GetMessageKey() const { return m_messageKey; }
  const MessageParameters& GetMessageParams() const { return m_parameters; }
  bool HasParameters() const { return !m_parameters.empty(); }

  // The first call of either function loads the message; later calls ignore `locale`. If the message isn't
  // loaded and `source` is null, they return a placeholder text and -1.
  kovra_wstring GetMessageText(IMessageSource* source, const std::string& locale);
  std::int32_t GetNativeErrorCode(IMessageSource* source, const std::string& locale);

  std::int32_t GetRowNumber() const { return m_row; }
  std::int32_t GetColumnNumber() const { return m_column; }
  // Unless `overwrite` is true, these setters change only a number that is still kUnknown.
  void SetRowNumber(std::int32_t row, bool overwrite);
  void SetColumnNumber(std::int32_t column, bool overwrite);

  // Returns a description for logs: the message text if it is loaded, and otherwise the key and all other
  // fields.
  kovra_wstring ToString() const;

  // Writes the current exception to the log and to the trace. Call it only in a catch block.
  static void LogCurrentException(ILogger* logger, const char* nameSpace, const char* className,
                                  const char* functionName) noexcept;

 private:
  bool LoadMessage(IMessageSource* source, const std::string& locale);

  DiagState m_diagState;
  SqlState m_customState;
  std::int32_t m_componentId;
  std::int32_t m_nativeErrorCode = 0;
  kovra_wstring m_messageKey;
  MessageParameters m_parameters;
  std::int32_t m_row;
  std::int32_t m_column;
  bool m_isMessageLoaded = false;
};

// Returns a description of the current exception; call it only in a catch block. For an ErrorException, this
// is the message text if `source` is given, and otherwise the result of ToString.
kovra_wstring DescribeCurrentException(IMessageSource* source = nullptr, const std::string& locale = {});
// Returns the current exception as an ErrorException; call it only in a catch block. An exception of another
// type becomes HY000 with its description as the text.
ErrorException GetCurrentErrorException();

}  // namespace Kovra::Support
