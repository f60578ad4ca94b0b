#pragma once

#include <memory>
#include <mutex>

#include "ODBC/Connection/Connection.h"
#include "ODBC/Driver/HandleObject.h"

namespace Kovra::ODBC {

// Behind a descriptor handle: the base of the four kinds of descriptors.
class Descriptor : public HandleObject {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_DESC;

  Descriptor(std::shared_ptr<Connection> connection, ILogger& log);
  ~Descriptor() override;

  EncodingType GetAnsiEncoding() const override { return m_connection->GetAnsiEncoding(); }
  Connection& GetParentConnection() const { return *m_connection; }

  SQLRETURN SQLGetDescFieldW(SQLSMALLINT record, SQLSMALLINT field, const ValueOut& value);
  SQLRETURN SQLSetDescFieldW(SQLSMALLINT record, SQLSMALLINT field, const ValueIn& value);
  SQLRETURN SQLGetDescRecW(SQLSMALLINT record, const TextOut& name, SQLSMALLINT* type, SQLSMALLINT* subType,
                           SQLLEN* length, SQLSMALLINT* precision, SQLSMALLINT* scale, SQLSMALLINT* nullable);
  SQLRETURN SQLSetDescRec(SQLSMALLINT record, SQLSMALLINT type, SQLSMALLINT subType, SQLLEN length,
                          SQLSMALLINT precision, SQLSMALLINT scale, SQLPOINTER data, SQLLEN* octetLength,
                          SQLLEN* indicator);
  SQLRETURN SQLCopyDesc(Descriptor& source);

 private:
  const std::shared_ptr<Connection> m_connection;
  std::recursive_mutex m_lock;
};

}  // namespace Kovra::ODBC
