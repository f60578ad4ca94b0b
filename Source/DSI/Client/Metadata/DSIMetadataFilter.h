#pragma once

#include <sqlext.h>

#include <map>
#include <memory>
#include <vector>

#include "DSI/Client/Metadata/MetadataColumns.h"
#include "DSI/Execution/CatalogFunction.h"
#include "Support/ILogger.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::DSI {

// Selects the rows of a catalog result by one argument of the catalog function. A filter is immutable, so the
// result and the metadata source may share it.
class DSIMetadataFilter {
 public:
  explicit DSIMetadataFilter(MetadataColumnTag tag) : m_tag(tag) {}
  virtual ~DSIMetadataFilter() = default;

  MetadataColumnTag GetTag() const { return m_tag; }
  // Returns the SQL type in which Filter expects values: SQL_WVARCHAR or SQL_SMALLINT.
  virtual std::int16_t GetSqlType() const { return SQL_WVARCHAR; }
  // Returns whether a row that has this value in the filter's column belongs in the result.
  virtual bool Filter(const Support::SqlData& value) const = 0;

  // Returns the restriction to pass to the data source, or a null string for none. If `filtersRows` is true,
  // the result filters the rows itself, so value lists and patterns with wildcards are not passed on.
  virtual Support::kovra_wstring GetRestriction(bool filtersRows) const = 0;

  // Logs the argument at trace level. A null logger is allowed.
  virtual void LogFilter(Support::ILogger* log) const = 0;

 private:
  const MetadataColumnTag m_tag;
};

using MetadataFilters = std::vector<std::shared_ptr<const DSIMetadataFilter>>;

// How an argument selects rows. The first four kinds are ODBC's argument types for catalog functions.
enum class MetadataFilterKind {
  Ordinary,     // an exact, case-sensitive match
  Pattern,      // a LIKE pattern
  Identifier,   // a case-insensitive match; trailing blanks are removed unless the argument is quoted
  ValueList,    // a list of values, each optionally quoted: TABLE, 'VIEW'
  SmallInteger  // an equal number; for SCOPE, also a wider scope or NULL
};

struct MetadataFilterArgument {
  MetadataFilterKind kind;
  MetadataColumnTag tag;
  CatalogFunction function;
  Support::Variant value;
  Support::kovra_wstring escape;  // the escape character of patterns; may be empty
  Support::kovra_wstring quote;   // the quote character of identifiers; may be empty
};
std::shared_ptr<const DSIMetadataFilter> CreateMetadataFilter(const MetadataFilterArgument& argument);

// The arguments that a data source receives, keyed by the column that they restrict. A column without an
// entry is unrestricted.
using MetadataRestrictions = std::map<MetadataColumnTag, Support::kovra_wstring>;

// Splits a comma-separated value list. It removes the blanks and quotes around each item and omits empty
// items.
std::vector<Support::kovra_wstring> ParseValueList(const Support::kovra_wstring& list,
                                                   const Support::kovra_wstring& quote);

}  // namespace Kovra::DSI
