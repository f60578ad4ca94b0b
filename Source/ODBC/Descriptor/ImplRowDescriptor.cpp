/*
 * Serves the descriptor fields of a query's result columns from the data source's shared,
 * read-only column metadata. SetColumns installs the columns and ClearColumns drops them together
 * with the remembered types. Public readers take the shared lock and pass through GetRecordField,
 * which checks the state and the record number before the local GetField computes the value.
 * Reading a column's type also records it in m_expectedTypes, so that SQL_C_DEFAULT keeps the
 * meaning the application has seen.
 */
#include "ODBC/Descriptor/ImplRowDescriptor.h"

#include <algorithm>
#include <climits>
#include <string>

#include "ODBC/Descriptor/TypeFields.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

namespace {

// Returns the data source's value for an enumerated field. Throws HY000 unless it is between 0 and `last`.
AttributeData CheckValue(const char16_t* field, SQLSMALLINT value, SQLSMALLINT last) {
  // The check assumes that the valid values of the field run from 0 to `last` without a gap, so
  // `last` must be the highest constant that ODBC defines for it.
  if (value < 0 || value > last) kErrors.unknownFieldValue.Throw({field, std::to_string(value)});
  return AttributeData(value);
}

// Returns SQL_DESC_OCTET_LENGTH. Applications size their buffers by it, so it counts bytes in the encoding
// that they receive.
std::size_t GetOctetLength(const SqlTypeMetadata& type, std::size_t size, EncodingType ansiEncoding) {
  // Wide strings are counted in the driver manager's encoding. A size of 10 gives 20 bytes with
  // 2-byte code units and 40 with 4-byte ones.
  if (type.IsWideCharacterType())
    return size * EncodingTraits::GetCodeUnitSize(kovra_wstring::GetDriverManagerEncoding());
  // Other strings take the worst case for the ANSI encoding, since the actual characters aren't
  // known in advance.
  if (type.IsCharacterData()) return EncodingTraits::GetMaxOctetLength(size, ansiEncoding);
  return type.IsBinaryType() ? size : type.GetOctetLength();
}

// Returns SQL_DESC_DISPLAY_SIZE. ODBC counts it in characters, but isql, Perl's DBD::ODBC and PHP's PDO take
// it for the size of the buffer in bytes. Strings therefore have their size in bytes, up to a limit that
// keeps the buffers of columns without a declared length from growing.
std::size_t GetDisplaySize(const SqlTypeMetadata& type, std::size_t size, EncodingType ansiEncoding) {
  static constexpr std::size_t kMaxBytes = 65536;
  const std::size_t displaySize = type.GetDisplaySize(size);
  if (!type.IsCharacterData()) return displaySize;
  // The limit applies only to the byte count, so the result never falls below the size in
  // characters. A display size of 10 with at most 40 bytes gives 40, while a display size of
  // 1000000 stays 1000000.
  return std::max(displaySize, std::min(EncodingTraits::GetMaxOctetLength(size, ansiEncoding), kMaxBytes));
}

AttributeData GetField(const DSI::DSIColumn& column, SQLSMALLINT field, SQLINTEGER odbcVersion,
                       EncodingType ansiEncoding) {
  const SqlTypeMetadata& type = column.GetMetadata();
  const DSI::DSIColumnMetadata& metadata = column.GetColumnMetadata();
  // For exact numeric types the size is the number of digits, which the length and display size
  // below are based on.
  const std::size_t size = type.IsExactNumericType() ? type.GetPrecision() : column.GetColumnSize();
  switch (field) {
    case SQL_COLUMN_LENGTH:
    case SQL_DESC_OCTET_LENGTH:
      return Clamp<std::int64_t>(GetOctetLength(type, size, ansiEncoding));
    case SQL_COLUMN_PRECISION:
      // ODBC 2 field codes are mapped to their ODBC 3 counterparts and then resolved after the
      // switch, like a direct request for those.
      field = SQL_DESC_DATETIME_INTERVAL_PRECISION;
      break;
    case SQL_COLUMN_SCALE:
      field = SQL_DESC_SCALE;
      break;
    case SQL_DESC_DISPLAY_SIZE:
      return Clamp<std::int64_t>(GetDisplaySize(type, size, ansiEncoding));
    case SQL_DESC_UPDATABLE:
      return CheckValue(u"SQL_DESC_UPDATABLE", metadata.updatable, SQL_ATTR_READWRITE_UNKNOWN);
    case SQL_DESC_AUTO_UNIQUE_VALUE:
      return AttributeData(std::int32_t{metadata.isAutoUnique});
    case SQL_DESC_CASE_SENSITIVE:
      return AttributeData(std::int32_t{metadata.isCaseSensitive});
    case SQL_DESC_SEARCHABLE:
      return CheckValue(u"SQL_DESC_SEARCHABLE", metadata.searchable, SQL_PRED_SEARCHABLE);
    case SQL_DESC_NULLABLE:
      return CheckValue(u"SQL_DESC_NULLABLE", metadata.nullable, SQL_NULLABLE_UNKNOWN);
    case SQL_DESC_LITERAL_PREFIX:
      return AttributeData(type.GetLiteralPrefix());
    case SQL_DESC_LITERAL_SUFFIX:
      return AttributeData(type.GetLiteralSuffix());
    case SQL_DESC_TABLE_NAME:
    case SQL_DESC_BASE_TABLE_NAME:
      return AttributeData(metadata.tableName);
    case SQL_DESC_SCHEMA_NAME:
      return AttributeData(metadata.schemaName);
    case SQL_DESC_CATALOG_NAME:
      return AttributeData(metadata.catalogName);
    case SQL_DESC_LABEL:
      return AttributeData(metadata.label);
    case SQL_DESC_BASE_COLUMN_NAME:
      return AttributeData(metadata.name);
    case SQL_DESC_NAME:
      // An unnamed column reports an empty name here, while SQL_DESC_BASE_COLUMN_NAME still
      // returns the stored one.
      return AttributeData(metadata.isUnnamed ? kovra_wstring(u"") : metadata.name);
    case SQL_DESC_UNNAMED:
      return AttributeData(SQLSMALLINT(metadata.isUnnamed ? SQL_UNNAMED : SQL_NAMED));
    case kDescDataSourceType:
      return AttributeData(type.GetDataSourceType());
  }
  // The data source's custom fields take precedence over the generic type fields, but they can't
  // replace a field that the switch has already returned.
  if (const auto custom = metadata.customFields.find(field); custom != metadata.customFields.end())
    return custom->second;
  return GetTypeField(type, size, field, odbcVersion);
}

}  // namespace

ImplRowDescriptor::ImplRowDescriptor(std::shared_ptr<Connection> connection)
    : Descriptor(std::move(connection), &DescriptorField::implRow) {}

void ImplRowDescriptor::SetColumns(std::shared_ptr<const DSI::DSIResultSetColumns> columns) {
  const std::lock_guard lock(GetLock());
  // The swap moves the old columns into the parameter, which is destroyed after the lock. Their
  // destructor, if this was the last reference, therefore runs without the lock held.
  m_columns.swap(columns);
  // Set even if there are no columns, so that GetCount can tell a query without a result set from
  // a statement that isn't prepared.
  m_isPopulated = true;
}

void ImplRowDescriptor::ClearColumns() {
  const std::lock_guard lock(GetLock());
  m_columns.reset();
  m_isPopulated = false;
  // SetColumns doesn't do this, so the types that the application has read survive a change of
  // columns until the columns are cleared.
  m_expectedTypes.Clear();
}

SQLSMALLINT ImplRowDescriptor::GetColumnCount() const {
  const std::shared_lock lock(GetLock());
  return CountColumns();
}

AttributeData ImplRowDescriptor::GetColumnField(SQLUSMALLINT column, SQLSMALLINT field) const {
  const std::shared_lock lock(GetLock());
  // Without columns the count is 0, so any number fails here with this error, before
  // GetRecordField can report a different one.
  if (column == 0 || column > CountColumns()) kErrors.noSuchColumn.Throw();
  return GetRecordField(static_cast<SQLSMALLINT>(column), field);
}

std::uint16_t ImplRowDescriptor::GetTypeClasses(SQLUSMALLINT column) const {
  // GetColumnField takes the lock and releases it again, so callers must not hold it. Reading the
  // concise type also marks it as reported to the application.
  const std::int16_t type = GetColumnField(column, SQL_DESC_CONCISE_TYPE).GetInt16Value();
  const DSI::IConnection& connection = GetParentConnection().GetDSIConnection();
  return connection.GetTypeFactoryProvider().GetSqlTypeUtilities().GetTypeClasses(type);
}

std::uint64_t ImplRowDescriptor::GetDescribedSize(SQLUSMALLINT column) const {
  // Precision replaces the length only for approximate types, and only if the driver setting is 1.
  // The setting is tested first, which spares the type lookup when it is off.
  const bool isPrecision = GetDriver().GetDSIDriver().Get(DSI::DSI_DRIVER_DESCRIBE_WITH_PRECISION) == 1 &&
                           (GetTypeClasses(column) & TypeClass::Approximate);
  const AttributeData size = GetColumnField(column, isPrecision ? SQL_DESC_PRECISION : SQL_DESC_LENGTH);
  return static_cast<std::uint64_t>(size.GetIntegerValue());
}

// Adjusts a few fields before the common lookup, so the result can differ from GetColumnField for
// the same number. The length of an approximate type becomes its precision, and the octet length
// of an exact numeric type becomes its display size.
AttributeData ImplRowDescriptor::GetColumnAttribute(SQLUSMALLINT column, SQLUSMALLINT field) const {
  switch (field) {
    case SQL_DESC_LENGTH:
      if (GetTypeClasses(column) & TypeClass::Approximate) field = SQL_DESC_PRECISION;
      break;
    case SQL_DESC_OCTET_LENGTH:
      if (GetTypeClasses(column) & TypeClass::Exact) field = SQL_DESC_DISPLAY_SIZE;
      break;
    case SQL_DESC_DATETIME_INTERVAL_CODE:
    case SQL_DESC_DATETIME_INTERVAL_PRECISION:
    case SQL_DESC_ALLOC_TYPE:
    case SQL_DESC_ARRAY_STATUS_PTR:
    case SQL_DESC_ROWS_PROCESSED_PTR:
      // These fields exist in a descriptor but aren't offered as column attributes.
      kErrors.noSuchColumnAttribute.Throw();
  }
  return GetColumnField(column, static_cast<SQLSMALLINT>(field));
}

SQLSMALLINT ImplRowDescriptor::CountColumns() const {
  // Record numbers are signed 16-bit values, so the count is capped before the cast. With 40000
  // columns, only the first 32767 can be reached.
  return m_columns ? static_cast<SQLSMALLINT>(std::min<int>(m_columns->GetColumnCount(), SHRT_MAX)) : 0;
}

void ImplRowDescriptor::CheckPopulated() const {
  if (!m_isPopulated) kErrors.notPrepared.Throw();
}

SQLSMALLINT ImplRowDescriptor::GetCount() const {
  CheckPopulated();
  const SQLSMALLINT count = CountColumns();
  // A count of 0 is an error here, whereas CountColumns returns it as a normal result. Code that
  // must accept a statement without columns therefore uses CountColumns.
  if (count == 0) kErrors.noColumnsToDescribe.Throw();
  return count;
}

AttributeData ImplRowDescriptor::GetRecordField(SQLSMALLINT record, SQLSMALLINT field) const {
  // Must come first, because an unprepared statement has its own error. The checks below also
  // ensure that m_columns isn't null when it is dereferenced.
  CheckPopulated();
  if (record == 0) kErrors.noBookmarkColumn.Throw();
  if (record > CountColumns()) kErrors.noDescriptorRecord.Throw();
  // ExpectedTypes has its own mutex, so this update works although callers such as GetColumnField
  // hold only a shared lock.
  if (field == SQL_DESC_TYPE || field == SQL_DESC_CONCISE_TYPE)
    m_expectedTypes.SetReported(record, m_columns);
  // Record numbers start at 1 and column indexes at 0, so record 1 reads column 0.
  return GetField(m_columns->GetColumn(static_cast<std::uint16_t>(record - 1)), field,
                  GetParentConnection().GetDiagManager().GetODBCVersion(), GetAnsiEncoding());
}

// DescriptorFields::kFields already forbids writes to an IRD's records, so these functions are only a
// safeguard.
void ImplRowDescriptor::SetCount(SQLSMALLINT) { kErrors.rowDescriptorReadOnly.Throw(); }
// SetCount throws unconditionally, so this reports the same read-only error.
void ImplRowDescriptor::SetRecordField(SQLSMALLINT, SQLSMALLINT, const AttributeData&) { SetCount(0); }

}  // namespace Kovra::ODBC
