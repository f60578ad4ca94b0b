#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "DSI/CatalogFunction.h"
#include "DSI/IConnection.h"
#include "ODBC/Environment/Environment.h"
#include "ODBC/Task/TaskHost.h"
#include "Support/AttributeData.h"
#include "Support/Variant.h"

namespace Kovra::ODBC {

class Statement;

// Behind a connection handle.
class Connection : public HandleObject, public TaskHost {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_DBC;

  Connection(std::shared_ptr<Environment> environment, std::unique_ptr<DSI::IConnection> connection);
  ~Connection() override;

  // The handle is being freed: frees the statements and descriptors, which hold the connection, and
  // disconnects. Never throws.
  void Close() noexcept;

  SQLRETURN SQLAllocHandle(SQLSMALLINT handleType, SQLHANDLE* output);
  // Frees a statement or descriptor of this connection, or throws why it can't. The diagnostic is the
  // object's, as it stays alive then.
  void SQLFreeHandle(HandleObject& object);
  SQLRETURN SQLBrowseConnectW(const kovra_wstring& connectionString, const TextOut& output);
  SQLRETURN SQLConnectW(const kovra_wstring& dataSource, const kovra_wstring& user,
                        const kovra_wstring& password);
  SQLRETURN SQLDriverConnectW(SQLHWND window, const kovra_wstring& connectionString, const TextOut& output,
                              SQLUSMALLINT completion);
  SQLRETURN SQLDisconnect();
  // `handleType` tells whether the application ended the transactions of the connection or the environment.
  SQLRETURN SQLEndTran(SQLSMALLINT handleType, SQLSMALLINT completionType);
  SQLRETURN SQLExecDirectW(Statement& statement, const kovra_wstring& text);
  SQLRETURN SQLExecute(Statement& statement);
  // `arguments` are those of the ODBC function, in its order.
  SQLRETURN ExecuteCatalogFunction(Statement& statement, DSI::CatalogFunction function,
                                   const std::vector<Variant>& arguments);
  SQLRETURN SQLGetConnectAttr(SQLINTEGER attribute, const ValueOut& value);
  SQLRETURN SQLSetConnectAttr(SQLINTEGER attribute, const ValueIn& value);
  SQLRETURN SQLGetFunctions(SQLUSMALLINT function, SQLUSMALLINT* supported);
  SQLRETURN SQLGetInfoW(SQLUSMALLINT infoType, const ValueOut& value);
  SQLRETURN SQLNativeSqlW(const kovra_wstring& text, const TextOut& output);

  Environment& GetParentEnvironment() const { return *m_environment; }
  DSI::IConnection& GetDSIConnection() const { return *m_connection; }
  bool IsInTransaction() const;
  // What SQLGetInfo answers, as it is kept; throws HY096 for an unknown type.
  AttributeData GetInfoValue(SQLUSMALLINT infoType) const;

 private:
  const std::shared_ptr<Environment> m_environment;
  const std::unique_ptr<DSI::IConnection> m_connection;
  std::recursive_mutex m_connectionLock;
};

}  // namespace Kovra::ODBC
