// The exported functions that do not work on a single handle of a fixed type: those that allocate handles,
// free them or read their diagnostics, and also SQLEndTran and SQLCopyDesc.

#include "DSI/Client/DSIMessageSource.h"
#include "ODBC/Descriptor/Descriptor.h"
#include "ODBC/Task/DoTask.h"
#include "ODBC/Task/Tasks.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/PlatformAbstraction/Platform.h"

using namespace Kovra::ODBC;
using enum TextForm;

namespace {

// An environment has no parent, so a non-null input handle is refused. The function is noexcept
// and the caller may be C code, so every failure has to end as a return code here.
SQLRETURN AllocateEnvironment(SQLHANDLE input, SQLHANDLE* output) noexcept {
  if (input) return RefuseHandle("SQLAllocHandle", SQL_HANDLE_ENV);
  if (!output) return SQL_ERROR;
  try {
    *output = Driver::CreateEnvironment();
    return SQL_SUCCESS;
  } catch (...) {
    // No handle exists that could hold a diagnostic record, and driver managers report only that the driver
    // failed. Print the reason to stderr instead.
    try {
      // The inner try is needed because building or printing the message can throw as well, for
      // instance when memory has run out. An exception that left this noexcept function would end
      // the process.
      Kovra::DSI::DSIMessageSource messages;
      Platform::SetLogToStdErr(true);
      // The exception caught by the outer handler is still the current one inside this nested try,
      // so it can be described here.
      Platform::LogToStdErr(
          "[ODBC] Failed to allocate environment handle: " +
          DescribeCurrentException(&messages, KovraSettingReader::GetDriverLocale()).GetAsUtf8());
      Platform::SetLogToStdErr(false);
    } catch (...) {
    }
    return SQL_ERROR;
  }
}

// `Parent` is the type that the input handle must have. The type of the new handle is passed on as
// a number, because a Connection allocates both statements and descriptors. A null `output` is
// passed on too: Connection::SQLAllocHandle refuses it inside Run.
template <class Parent>
SQLRETURN Allocate(SQLSMALLINT handleType, SQLHANDLE parent, SQLHANDLE* output) noexcept {
  return EnterWithEvents<Parent>("SQLAllocHandle", parent, [&](Parent& host) {
    LogHandle(host.GetDriver().GetDriverLog(), LogLevel::Info, "SQLAllocHandle", "Allocating", handleType);
    return host.SQLAllocHandle(handleType, output);
  });
}

// Frees a handle through its parent, which `kGetParent` returns.
template <class Host, auto kGetParent>
SQLRETURN Free(SQLHANDLE handle) noexcept {
  return EnterWithEvents<Host>("SQLFreeHandle", handle, [&](Host& host) {
    LogHandle(host.GetDriver().GetDriverLog(), LogLevel::Info, "SQLFreeHandle", "Freeing", Host::kHandleType);
    // The parent's result is not used, so a failure must arrive as an exception. A Connection
    // throws, for example, when asked to free a descriptor that is not in its list.
    std::invoke(kGetParent, host).SQLFreeHandle(host);
    return SQL_SUCCESS;
  });
}

// Shared by SQLFreeHandle and by SQLFreeStmt with SQL_DROP, so a drop also appears in the log as
// SQLFreeHandle.
SQLRETURN FreeStatement(SQLHANDLE handle) noexcept {
  return Free<Statement, &Statement::GetParentConnection>(handle);
}

// Like EnterHandle, but for any type of handle, and without ever changing its diagnostic records.
template <class Body>
SQLRETURN ReadDiagnostics(const char* function, SQLSMALLINT handleType, SQLHANDLE handle,
                          Body&& body) noexcept {
  const auto object = HandleMap::Lookup(handleType, handle);
  if (!object) return RefuseHandle(function, handleType);
  try {
    const ProfileLogger logger(function, object->GetDriver().GetDriverLog());
    return body(*object);
  } catch (...) {
    // The return code alone reports the failure. A new record would change the very list that the
    // application is reading.
    return SQL_ERROR;
  }
}

// `Char` is SQLCHAR or SQLWCHAR. It selects the text form of both output buffers, so the two
// exported functions can share this body.
template <class Char>
SQLRETURN GetDiagRec(const char* function, SQLSMALLINT handleType, SQLHANDLE handle, SQLSMALLINT record,
                     Char* sqlState, SQLINTEGER* nativeError, Char* message, SQLSMALLINT capacity,
                     SQLSMALLINT* length) noexcept {
  return ReadDiagnostics(function, handleType, handle, [&](HandleObject& object) {
    // A SQLSTATE has a fixed length, so none is reported. The application states no size for this
    // buffer either: it must have room for 5 characters and the terminator, 6 in all.
    SQLSMALLINT* const noLength = nullptr;
    return object.GetDiagManager().SQLGetDiagRecW(
        record, Receive(TextOut(sqlState, SQLSMALLINT{SQL_SQLSTATE_SIZE + 1}, noLength), object), nativeError,
        Receive(TextOut(message, capacity, length), object));
  });
}

// The value pointer of SQLGetDiagField has no character type, so each exported function marks its
// `ValueOut` as Ansi or Wide.
SQLRETURN GetDiagField(const char* function, SQLSMALLINT handleType, SQLHANDLE handle, SQLSMALLINT record,
                       SQLSMALLINT field, const ValueOut& value) noexcept {
  return ReadDiagnostics(function, handleType, handle, [&](HandleObject& object) -> SQLRETURN {
    const bool isRowOrColumn = field == SQL_DIAG_ROW_NUMBER || field == SQL_DIAG_COLUMN_NUMBER;
    // Only statements have rows and columns. Asking a connection for SQL_DIAG_ROW_NUMBER therefore
    // fails before the record number is even looked at.
    if (isRowOrColumn && handleType != SQL_HANDLE_STMT) return SQL_ERROR;
    return object.GetDiagManager().SQLGetDiagFieldW(record, field, Receive(value, object));
  });
}

}  // namespace

#pragma GCC visibility push(default)

SQLRETURN SQL_API SQLAllocHandle(SQLSMALLINT handleType, SQLHANDLE input, SQLHANDLE* output) {
  // Cleared before anything can fail, so an application that ignores the return code finds a null
  // handle and not an uninitialized one.
  if (output) *output = SQL_NULL_HANDLE;
  switch (handleType) {
    case SQL_HANDLE_ENV:
      return AllocateEnvironment(input, output);
    case SQL_HANDLE_DBC:
      return Allocate<Environment>(handleType, input, output);
    case SQL_HANDLE_STMT:
    case SQL_HANDLE_DESC:
      return Allocate<Connection>(handleType, input, output);
  }
  return SQL_ERROR;
}

SQLRETURN SQL_API SQLFreeHandle(SQLSMALLINT handleType, SQLHANDLE handle) {
  switch (handleType) {
    // An environment has no parent handle to free it, so the driver does this itself.
    case SQL_HANDLE_ENV:
      return Driver::FreeEnvironment(handle);
    case SQL_HANDLE_DBC:
      return Free<Connection, &Connection::GetParentEnvironment>(handle);
    case SQL_HANDLE_STMT:
      return FreeStatement(handle);
    case SQL_HANDLE_DESC:
      return Free<Descriptor, &Descriptor::GetParentConnection>(handle);
  }
  return SQL_ERROR;
}

SQLRETURN SQL_API SQLFreeStmt(SQLHSTMT statement, SQLUSMALLINT option) {
  // SQL_DROP ends the life of the handle and so has to go through the parent connection. The other
  // options leave the handle allocated, and the statement handles them itself.
  if (option == SQL_DROP) return FreeStatement(statement);
  return Call<&Statement::SQLFreeStmt>(__func__, statement, option);
}

SQLRETURN SQL_API SQLEndTran(SQLSMALLINT handleType, SQLHANDLE handle, SQLSMALLINT completionType) {
  switch (handleType) {
    case SQL_HANDLE_ENV:
      return Call<&Environment::SQLEndTran>(__func__, handle, completionType);
    case SQL_HANDLE_DBC:
      return DoTask<SQLEndTranTask>(__func__, handle, handleType, completionType);
  }
  // Statement and descriptor handles end up here too, because transactions belong to connections
  // and environments.
  return RefuseHandle(__func__, 0);
}

SQLRETURN SQL_API SQLCopyDesc(SQLHDESC source, SQLHDESC target) {
  return EnterWithEvents<Descriptor>(__func__, source, [&](Descriptor& from) {
    // The name is spelled out because `__func__` inside a lambda names the lambda's call operator,
    // not SQLCopyDesc. The copy runs on the target, after both handles have been entered.
    return EnterHandle<Descriptor>("SQLCopyDesc", target,
                                   [&](Descriptor& to) { return to.SQLCopyDesc(from); });
  });
}

SQLRETURN SQL_API SQLGetDiagRec(SQLSMALLINT handleType, SQLHANDLE handle, SQLSMALLINT record,
                                SQLCHAR* sqlState, SQLINTEGER* nativeError, SQLCHAR* message,
                                SQLSMALLINT capacity, SQLSMALLINT* length) {
  return GetDiagRec(__func__, handleType, handle, record, sqlState, nativeError, message, capacity, length);
}
SQLRETURN SQL_API SQLGetDiagRecW(SQLSMALLINT handleType, SQLHANDLE handle, SQLSMALLINT record,
                                 SQLWCHAR* sqlState, SQLINTEGER* nativeError, SQLWCHAR* message,
                                 SQLSMALLINT capacity, SQLSMALLINT* length) {
  return GetDiagRec(__func__, handleType, handle, record, sqlState, nativeError, message, capacity, length);
}
SQLRETURN SQL_API SQLGetDiagField(SQLSMALLINT handleType, SQLHANDLE handle, SQLSMALLINT record,
                                  SQLSMALLINT field, SQLPOINTER value, SQLSMALLINT capacity,
                                  SQLSMALLINT* length) {
  return GetDiagField(__func__, handleType, handle, record, field, ValueOut(Ansi, value, capacity, length));
}
SQLRETURN SQL_API SQLGetDiagFieldW(SQLSMALLINT handleType, SQLHANDLE handle, SQLSMALLINT record,
                                   SQLSMALLINT field, SQLPOINTER value, SQLSMALLINT capacity,
                                   SQLSMALLINT* length) {
  return GetDiagField(__func__, handleType, handle, record, field, ValueOut(Wide, value, capacity, length));
}
