#include "ODBC/ODBCDiagnostics/ODBCExceptions.h"

#include <new>

namespace Kovra::ODBC {

ErrorException TranslateCurrentException() {
  try {
    throw;
  } catch (const ErrorException& exception) {
    return exception;
  } catch (const std::bad_alloc&) {
    return ErrorException(DIAG_HY001, COMPONENT_ODBC, u"MemAllocErr");
  } catch (...) {
    return ErrorException(DIAG_GENERAL_ERROR, COMPONENT_ODBC, u"GenErr1", {DescribeCurrentException()});
  }
}

}  // namespace Kovra::ODBC
