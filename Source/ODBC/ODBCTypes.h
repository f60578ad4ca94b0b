#pragma once

#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>

// ODBC's own types, and the names of the ground floor without their prefix.
namespace Kovra::Support {}
namespace Kovra::ODBC {
using namespace Support;
}
