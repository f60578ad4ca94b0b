#pragma once

#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>

// This header includes ODBC's types, and lets the ODBC layer use the support library's names unqualified.
namespace Kovra::Support {}
namespace Kovra::ODBC {
using namespace Support;
}
