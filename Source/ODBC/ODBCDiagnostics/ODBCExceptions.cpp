/*
 * Throws the exception a DiagCondition stands for, and turns whatever exception is being handled
 * into an ErrorException.
 */
#include "ODBC/ODBCDiagnostics/ODBCExceptions.h"

#include <new>

#include "Support/Tools/Trace.h"

namespace Kovra::ODBC {

void DiagCondition::Throw(MessageParameters parameters, std::source_location where) const {
  // Thrown ahead of the trace, so no data leaves no trace line.
  if (isNoData) throw NoDataException(*this);
  if (g_traceWord != 0)
    kovra_trace(1, where.function_name(), where.file_name(), static_cast<std::int32_t>(where.line()),
                "Throwing: %s", kovra_wstring(key).GetAsUtf8().c_str());
  throw ODBCException(*this, std::move(parameters));
}

void DiagCondition::ThrowAt(std::source_location where) const { Throw({}, where); }

ErrorException TranslateCurrentException() {
  try {
    throw;
  } catch (const ErrorException& exception) {
    // The copy keeps only the ErrorException part, which already holds state, key and parameters.
    return exception;
  } catch (const std::bad_alloc&) {
    return ODBCException(kErrors.outOfMemory);
  } catch (...) {
    return ODBCException(kErrors.failure, {DescribeCurrentException()});
  }
}

}  // namespace Kovra::ODBC
