#include <dlfcn.h>
#include <gtest/gtest.h>

#include <sstream>
#include <string>

namespace Kovra {
namespace {

// What a driver manager looks up by name. It takes a function that isn't there for one that the driver lacks.
constexpr const char* kAnsiAndWide =
    "SQLBrowseConnect SQLColAttribute SQLColumnPrivileges SQLColumns SQLConnect SQLDescribeCol "
    "SQLDriverConnect "
    "SQLExecDirect SQLForeignKeys SQLGetConnectAttr SQLGetCursorName SQLGetDescField SQLGetDescRec "
    "SQLGetDiagField "
    "SQLGetDiagRec SQLGetInfo SQLGetStmtAttr SQLGetTypeInfo SQLNativeSql SQLPrepare SQLPrimaryKeys "
    "SQLProcedureColumns SQLProcedures SQLSetConnectAttr SQLSetCursorName SQLSetDescField SQLSetStmtAttr "
    "SQLSpecialColumns SQLStatistics SQLTablePrivileges SQLTables";
constexpr const char* kOthers =
    "SQLAllocHandle SQLBindCol SQLBindParameter SQLCancel SQLCloseCursor SQLCopyDesc SQLDescribeParam "
    "SQLDisconnect "
    "SQLEndTran SQLExecute SQLExtendedFetch SQLFetch SQLFetchScroll SQLFreeHandle SQLFreeStmt SQLGetData "
    "SQLGetEnvAttr SQLGetFunctions SQLMoreResults SQLNumParams SQLNumResultCols SQLParamData SQLPutData "
    "SQLRowCount "
    "SQLSetDescRec SQLSetEnvAttr SQLSetPos SQLSetStmtOption";

TEST(Exports, HaveEveryFunctionOfTheDriver) {
  void* library = dlopen(DRIVER_FOLDER "/libHalvoODBC.so", RTLD_NOW | RTLD_LOCAL);
  ASSERT_NE(library, nullptr) << dlerror();
  std::string name;
  for (std::istringstream names(kAnsiAndWide); names >> name;) {
    EXPECT_NE(dlsym(library, name.c_str()), nullptr) << name;
    EXPECT_NE(dlsym(library, (name + "W").c_str()), nullptr) << name;
  }
  for (std::istringstream names(kOthers); names >> name;)
    EXPECT_NE(dlsym(library, name.c_str()), nullptr) << name;
  // Nothing else, lest it takes the place of the host's own.
  EXPECT_EQ(dlsym(library, "_ZN5Kovra4ODBC6DriverC1Ev"), nullptr);
  dlclose(library);
}

}  // namespace
}  // namespace Kovra
