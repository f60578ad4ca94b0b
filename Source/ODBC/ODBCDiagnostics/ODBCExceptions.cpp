#include "ODBC/ODBCDiagnostics/ODBCExceptions.h"

#include <new>

namespace Kovra::ODBC {

ErrorException TranslateCurrentException() {
  try {
    throw;
  } catch (const ErrorException& exception) {
    return exception;
  } catch (const std::bad_alloc&) {
    return ODBCException(DIAG_HY001, u"MemAllocErr");
  } catch (...) {
    return ODBCException(DIAG_GENERAL_ERROR, u"GenErr1", {DescribeCurrentException()});
  }
}

}  // namespace Kovra::ODBC
