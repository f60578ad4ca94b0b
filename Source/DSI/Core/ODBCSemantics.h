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

// Hooks through which a data source adjusts the behavior of the ODBC layer. The ODBC layer owns one instance,
// created by IDriver::CreateODBCSemantics. Any thread may call it, so overrides must be thread-safe.
class ODBCSemantics {
 public:
  virtual ~ODBCSemantics() = default;

  // Returns how the keys of connection strings and DSNs are compared.
  virtual Support::ComparisonMode GetSettingKeyComparison(IConnection&) {
    return Support::ComparisonMode::CaseInsensitive;
  }
  // Returns true if turning auto-commit off should succeed, without effect, on a connection that doesn't
  // support transactions.
  virtual bool IgnoresTransactions(IConnection&) { return false; }
  // Is called at the start of a connection attempt.
  virtual void OnConnect(IConnection&, ConnectFunction) {}
  // Converts a sensitive setting from the form stored in the DSN to the form used for connecting.
  virtual void RestoreCredential(IConnection&, const Support::kovra_wstring& /*key*/,
                                 Support::Variant& /*value*/, const DSIConnSettingRequestMap& /*settings*/) {}
  // Returns the catalog to use when an application calls a catalog function without one.
  virtual Support::kovra_wstring GetCurrentCatalog(IStatement& statement, CatalogFunction function);
  // Returns whether new statements have SQL_ATTR_ENABLE_AUTO_IPD on, provided that the data source can
  // describe parameters.
  virtual bool IsAutoIpdOnByDefault(IConnection&) { return true; }
  // Is called before SQLGetData reads a column.
  virtual void OnGetData(IStatement&, std::uint16_t /*column*/, std::int16_t /*cType*/,
                         std::int64_t /*capacity*/) {}
  // Returns the maximum number of rows that a cursor delivers, or 0 for no limit. SQL_ATTR_MAX_ROWS applies
  // as well.
  virtual std::uint64_t GetRowLimit(IStatement&) { return 0; }
  // Is called when an application tries to fetch beyond the limit that GetRowLimit returned.
  virtual void OnRowLimitReached(IStatement&) {}

  // Lets the data source change the arguments of SQLBindParameter before they are validated.
  virtual void AdjustBinding(IStatement&, ParameterBinding&) {}
  // Is called after SQLBindParameter has stored the binding.
  virtual void OnParameterBound(IStatement&, const ParameterBinding&, const Support::SqlTypeMetadata&,
                                const Support::SqlCTypeMetadata&) {}
  // Is called after SQLDescribeParam has reported a parameter size of 0, which means unknown.
  virtual void OnUnknownParameterSize(IStatement&) {}
  // Returns true if the ODBC layer should leave the application's parameter status array unwritten.
  // `operations` is null if the application has no parameter operation array.
  virtual bool ShouldSkipParameterStatuses(IQueryExecutor&, const std::uint16_t* /*statuses*/,
                                           const std::uint16_t* /*operations*/, std::uint64_t /*sets*/) {
    return false;
  }
};

}  // namespace Kovra::DSI
