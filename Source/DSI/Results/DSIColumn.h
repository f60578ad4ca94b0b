#pragma once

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

// What is known of a result column besides its type; the defaults say "unknown". The numbers are ODBC's.
struct DSIColumnMetadata {
  Support::kovra_wstring label;
  Support::kovra_wstring name = u"";
  Support::kovra_wstring tableName = u"";
  Support::kovra_wstring schemaName = u"";
  Support::kovra_wstring catalogName = u"";
  std::size_t columnLength = 0;  // of character and binary columns: characters, bytes
  std::int16_t nullable = 2;     // SQL_NULLABLE_UNKNOWN
  std::int16_t searchable = 3;   // SQL_PRED_SEARCHABLE
  std::int16_t updatable = 0;    // SQL_ATTR_READONLY
  bool isAutoUnique = false;
  bool isCaseSensitive = false;
  bool isUnnamed = true;  // SQL_DESC_NAME is then empty
  // Descriptor fields of the data source's own, by the numbers that applications use.
  std::map<std::int16_t, Support::AttributeData> customFields;
  std::reference_wrapper<const ICollation> collation = GetBinaryCollation();
};

// A column of a result set: its SQL type and its description.
class DSIColumn {
 public:
  DSIColumn(std::shared_ptr<const Support::SqlTypeMetadata> type, DSIColumnMetadata metadata)
      : m_type(std::move(type)), m_metadata(std::move(metadata)) {}

  const Support::SqlTypeMetadata& GetMetadata() const { return *m_type; }
  const DSIColumnMetadata& GetColumnMetadata() const { return m_metadata; }
  // As SQLDescribeCol gives it: characters, digits or bytes, as the type has it.
  std::size_t GetColumnSize() const;
  // Hashes the column's values as their SqlData holds them; equal values give equal hashes. Null for types
  // that only the data source knows.
  std::unique_ptr<IHasher> CreateValueHasher(std::uint32_t seed) const;
  // Logs the name and the type name at trace level. A null logger is allowed.
  void LogColumn(Support::ILogger* log) const;

 private:
  std::shared_ptr<const Support::SqlTypeMetadata> m_type;
  DSIColumnMetadata m_metadata;
};

}  // namespace Kovra::DSI
