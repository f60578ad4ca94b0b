#include "Support/Exceptions/ErrorException.h"

#include <exception>
#include <new>
#include <utility>

#include "Support/IMessageSource.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

ErrorException::ErrorException(DiagState state, std::int32_t componentId, kovra_wstring key,
                               MessageParameters parameters, std::int32_t row, std::int32_t column)
    : m_diagState(state),
      m_componentId(componentId),
      m_messageKey(std::move(key)),
      m_parameters(std::move(parameters)),
      m_row(row),
      m_column(column) {}

ErrorException::ErrorException(SqlState state, std::int32_t componentId, kovra_wstring key,
                               MessageParameters parameters, std::int32_t row, std::int32_t column)
    : ErrorException(DIAG_GENERAL_ERROR, componentId, std::move(key), std::move(parameters), row, column) {
  m_customState = state;
}

bool ErrorException::LoadMessage(IMessageSource* source, const std::string& locale) {
  if (m_isMessageLoaded) return true;
  if (!source) return false;
  IMessageSource::Message message = source->LoadMessage(locale, m_messageKey, m_componentId, m_parameters);
  m_messageKey = std::move(message.text);
  m_nativeErrorCode = message.nativeErrorCode;
  m_isMessageLoaded = true;
  return true;
}

kovra_wstring ErrorException::GetMessageText(IMessageSource* source, const std::string& locale) {
  return LoadMessage(source, locale) ? m_messageKey : u"Cannot create a message with a NULL message source";
}

std::int32_t ErrorException::GetNativeErrorCode(IMessageSource* source, const std::string& locale) {
  return LoadMessage(source, locale) ? m_nativeErrorCode : -1;
}

void ErrorException::SetRowNumber(std::int32_t row, bool overwrite) {
  if (overwrite || m_row == kUnknown) m_row = row;
}

void ErrorException::SetColumnNumber(std::int32_t column, bool overwrite) {
  if (overwrite || m_column == kUnknown) m_column = column;
}

kovra_wstring ErrorException::ToString() const {
  if (m_isMessageLoaded) return m_messageKey;

  const auto quote = [](const kovra_wstring& text) {
    std::string quoted = "\"";
    for (char c : text.GetAsUtf8()) {
      if (c == '"') quoted += '\\';
      quoted += c;
    }
    return quoted += '"';
  };
  const auto number = [](std::int32_t n) { return n == kUnknown ? "UNKNOWN" : std::to_string(n); };

  std::string text = "Unformatted ErrorException: {MessageKey=" + quote(m_messageKey) +
                     " ComponentID=" + std::to_string(m_componentId) + "' RowNumber=" + number(m_row) +
                     " ColumnNumber=" + number(m_column);
  if (HasCustomState()) {
    text += " CustomState=\"" + std::string(m_customState.GetText()) + '"';
  } else {
    text += " DiagState=" + std::to_string(m_diagState);
  }
  if (HasParameters()) {
    const char* separator = " MessageParameters=[";
    for (const kovra_wstring& parameter : m_parameters) {
      text += separator + quote(parameter);
      separator = ", ";
    }
    text += ']';
  }
  return Utf8ToWString(text + '}');
}

void ErrorException::LogCurrentException(ILogger* logger, const char* nameSpace, const char* className,
                                         const char* functionName) noexcept {
  if (!logger || !logger->IsWanted(LogLevel::Error)) return;
  try {
    logger->LogException(nameSpace, className, functionName, GetCurrentErrorException());
  } catch (const std::bad_alloc&) {
    // Like any other line that can't be written, this one is dropped.
  }
}

kovra_wstring DescribeCurrentException(IMessageSource* source, const std::string& locale) {
  try {
    throw;
  } catch (const ErrorException& exception) {
    return source ? ErrorException(exception).GetMessageText(source, locale) : exception.ToString();
  } catch (const std::exception& exception) {
    return exception.what();
  } catch (const std::string& text) {
    return text;
  } catch (const kovra_wstring& text) {
    return text;
  } catch (const char* text) {
    return text;
  } catch (const char16_t* text) {
    return text;
  } catch (...) {
    return u"Unknown exception.";
  }
}

ErrorException GetCurrentErrorException() {
  try {
    throw;
  } catch (const ErrorException& exception) {
    return exception;
  } catch (...) {
    return ErrorException::WithText(DIAG_GENERAL_ERROR, 0, DescribeCurrentException());
  }
}

}  // namespace Kovra::Support
