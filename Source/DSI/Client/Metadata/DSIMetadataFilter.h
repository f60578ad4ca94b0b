#pragma once

#include <map>
#include <memory>
#include <vector>

#include "DSI/Client/Metadata/MetadataColumns.h"
#include "DSI/Execution/CatalogFunction.h"
#include "Support/ILogger.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::DSI {

// One argument of a catalog function, as a test for the rows. Constant, so that it can be shared.
class DSIMetadataFilter {
 public:
  explicit DSIMetadataFilter(MetadataColumnTag tag) : m_tag(tag) {}
  virtual ~DSIMetadataFilter() = default;

  MetadataColumnTag GetTag() const { return m_tag; }
  // Of the values that Filter wants: SQL_WVARCHAR or SQL_SMALLINT.
  virtual std::int16_t GetSqlType() const { return -9; }
  // Whether a row with this value in the filter's column stays.
  virtual bool Filter(const Support::SqlData& value) const = 0;

  // What a data source is told of the argument; NULL for nothing. A pattern or a list tells it only what it
  // has to do itself, if the rows aren't filtered afterwards.
  virtual Support::kovra_wstring GetRestriction(bool filtersRows) const = 0;

  // Logs the argument at trace level. A null logger is allowed.
  virtual void LogFilter(Support::ILogger* log) const = 0;

 private:
  const MetadataColumnTag m_tag;
};

using MetadataFilters = std::vector<std::shared_ptr<const DSIMetadataFilter>>;

// How an argument selects rows.
enum class MetadataFilterKind {
  Ordinary,     // the value itself
  Pattern,      // LIKE
  Identifier,   // without regard to case and trailing blanks, or in quotes
  ValueList,    // one of several, in quotes or not: TABLE, 'VIEW'
  SmallInteger  // the number; for SCOPE, that or a wider one
};

struct MetadataFilterArgument {
  MetadataFilterKind kind;
  MetadataColumnTag tag;
  CatalogFunction function;
  Support::Variant value;
  Support::kovra_wstring escape;  // of patterns; may be empty
  Support::kovra_wstring quote;   // of identifiers; may be empty
};
std::shared_ptr<const DSIMetadataFilter> CreateMetadataFilter(const MetadataFilterArgument& argument);

// Arguments as a data source gets them, by the columns that they restrict. What isn't there restricts
// nothing.
using MetadataRestrictions = std::map<MetadataColumnTag, Support::kovra_wstring>;

// The items of a value list, without blanks and quotes around them and without those that are empty.
std::vector<Support::kovra_wstring> ParseValueList(const Support::kovra_wstring& list,
                                                   const Support::kovra_wstring& quote);

}  // namespace Kovra::DSI
