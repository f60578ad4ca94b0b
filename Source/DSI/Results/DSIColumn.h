#pragma once

#include <sqlext.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>

#include "DSI/Types/ICollation.h"
#include "Support/AttributeData.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {
class ILogger;
class SqlTypeMetadata;
}  // namespace Kovra::Support

namespace Kovra::DSI {

// The attributes of a result column other than its type.
struct DSIColumnMetadata {
  Support::kovra_wstring label;
  Support::kovra_wstring name = u"";
  Support::kovra_wstring tableName = u"";
  Support::kovra_wstring schemaName = u"";
  Support::kovra_wstring catalogName = u"";
  std::size_t columnLength = 0;  // in characters for a character column, in bytes for a binary one
  std::int16_t nullable = SQL_NULLABLE_UNKNOWN;
  std::int16_t searchable = SQL_PRED_SEARCHABLE;
  std::int16_t updatable = SQL_ATTR_READONLY;
  bool isAutoUnique = false;
  bool isCaseSensitive = false;
  bool isUnnamed = true;  // if true, SQL_DESC_NAME is empty
  // Driver-specific descriptor fields, by their ODBC field identifiers.
  std::map<std::int16_t, Support::AttributeData> customFields;
  std::reference_wrapper<const ICollation> collation = GetBinaryCollation();
};

// A column of a result set: its SQL type and its attributes. It has no mutators, so threads may share it.
class DSIColumn {
 public:
  DSIColumn(std::shared_ptr<const Support::SqlTypeMetadata> type, DSIColumnMetadata metadata)
      : m_type(std::move(type)), m_metadata(std::move(metadata)) {}

  const Support::SqlTypeMetadata& GetMetadata() const { return *m_type; }
  const DSIColumnMetadata& GetColumnMetadata() const { return m_metadata; }
  // Returns the column size as SQLDescribeCol reports it: in characters, digits or bytes, depending on the
  // type.
  std::size_t GetColumnSize() const;
  // Creates a hasher for the column's values as SqlData stores them. Returns null for a driver-specific type.
  std::unique_ptr<IHasher> CreateValueHasher(std::uint32_t seed) const;
  // Logs the name and the type name at trace level. A null logger is allowed.
  void LogColumn(Support::ILogger* log) const;

 private:
  std::shared_ptr<const Support::SqlTypeMetadata> m_type;
  DSIColumnMetadata m_metadata;
};

}  // namespace Kovra::DSI
