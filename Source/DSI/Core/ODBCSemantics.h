#pragma once

#include <cstdint>

#include "DSI/Core/DSIConnSetting.h"
#include "DSI/Execution/CatalogFunction.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {
class SqlCTypeMetadata;
class SqlTypeMetadata;
}  // namespace Kovra::Support

namespace Kovra::DSI {

class IConnection;
class IQueryExecutor;
class IStatement;

// The arguments of SQLBindParameter.
struct ParameterBinding {
  std::uint16_t parameter;
  std::int16_t direction;
  std::int16_t cType;
  std::int16_t sqlType;
  std::uint64_t columnSize;
  std::int16_t decimalDigits;
  void* value;
  std::int64_t capacity;
  std::int64_t* lengthOrIndicator;
};

enum class ConnectFunction { BrowseConnect = 0, Connect = 1, DriverConnect = 2 };

// Where a product changes how the ODBC layer behaves. The ODBC layer keeps one for the process; calls come
// from any thread.
class ODBCSemantics {
 public:
  virtual ~ODBCSemantics() = default;

  // How keys of connection strings and DSNs are compared.
  virtual Support::ComparisonMode GetSettingKeyComparison(IConnection&) {
    return Support::ComparisonMode::CaseInsensitive;
  }
  // True: switching auto-commit off succeeds on a connection without transactions, and changes nothing.
  virtual bool IgnoresTransactions(IConnection&) { return false; }
  // Before a connection is made.
  virtual void OnConnect(IConnection&, ConnectFunction) {}
  // Turns a credential as the DSN stores it into the one to use.
  virtual void RestoreCredential(IConnection&, const Support::kovra_wstring& /*key*/,
                                 Support::Variant& /*value*/, const DSIConnSettingRequestMap& /*settings*/) {}
  // What stands for a catalog that a catalog function is called without.
  virtual Support::kovra_wstring GetCurrentCatalog(IStatement& statement, CatalogFunction function);
  // Whether SQL_ATTR_ENABLE_AUTO_IPD is on in new statements, where the data source can describe parameters.
  virtual bool IsAutoIpdOnByDefault(IConnection&) { return true; }
  // Before SQLGetData reads a column.
  virtual void OnGetData(IStatement&, std::uint16_t /*column*/, std::int16_t /*cType*/,
                         std::int64_t /*capacity*/) {}
  // The most rows that a cursor hands out; 0 is no limit.
  virtual std::uint64_t GetRowLimit(IStatement&) { return 0; }
  virtual void OnRowLimitReached(IStatement&) {}

  // Before a binding is tested: may change it.
  virtual void AdjustBinding(IStatement&, ParameterBinding&) {}
  // After it is stored.
  virtual void OnParameterBound(IStatement&, const ParameterBinding&, const Support::SqlTypeMetadata&,
                                const Support::SqlCTypeMetadata&) {}
  // After SQLDescribeParam had to say that it knows no size.
  virtual void OnUnknownParameterSize(IStatement&) {}
  // True: the application's array of statuses isn't written. It and that of operations may be null.
  virtual bool ShouldSkipParameterStatuses(IQueryExecutor&, const std::uint16_t* /*statuses*/,
                                           const std::uint16_t* /*operations*/, std::uint64_t /*sets*/) {
    return false;
  }
};

}  // namespace Kovra::DSI
