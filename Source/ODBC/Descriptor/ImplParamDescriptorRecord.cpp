/*
 * Holds one parameter's direction, name and SQL type, and translates ODBC descriptor fields to and
 * from them. Type changes go through ChangeType, which edits a clone and swaps it in only on
 * success. SetConciseType in the base class calls back into ApplyConciseType, which resets the
 * type's attributes to defaults, so lengths, precisions and scales must be set after the type.
 * Bind follows that order for a whole parameter, while SetField changes one field at a time.
 */
#include "ODBC/Descriptor/ImplParamDescriptorRecord.h"

#include <algorithm>
#include <limits>

#include "ODBC/Descriptor/TypeFields.h"
#include "ODBC/ODBCDiagnostics/ODBCExceptions.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::ODBC {

namespace {

// For these interval types, Bind takes the decimal digits as the precision of the fractional
// seconds.
bool HasSeconds(SQLSMALLINT type) {
  return type == SQL_INTERVAL_SECOND || type == SQL_INTERVAL_DAY_TO_SECOND ||
         type == SQL_INTERVAL_HOUR_TO_SECOND || type == SQL_INTERVAL_MINUTE_TO_SECOND;
}

// Converts a column size to a precision. Throws HY104 if it is too large.
std::int16_t ToPrecision(std::uint64_t value) {
  if (value > std::numeric_limits<std::int16_t>::max()) kErrors.invalidPrecision.Throw();
  return static_cast<std::int16_t>(value);
}

}  // namespace

ImplParamDescriptorRecord::ImplParamDescriptorRecord(const TypeFactoryProvider& types) : m_types(&types) {
  // Creates a type object even though no type is known yet, because the other methods dereference
  // it without a check.
  m_parameter.type = types.GetSqlTypeMetadataFactory().CreateNewSqlTypeMetadata(0);
}

ImplParamDescriptorRecord::ImplParamDescriptorRecord(const TypeFactoryProvider& types,
                                                     DSI::DSIParameter parameter)
    : m_types(&types), m_parameter(parameter) {
  // Validates the type and sets the base class's fields, but also replaces the stored type with a
  // clone that has default attributes. The next line therefore puts the data source's own type
  // back, with its length, precision and scale.
  SetConciseType(parameter.type->GetConciseType());
  m_parameter.type = std::move(parameter.type);
  CheckConsistency(*m_parameter.type);
}

ImplParamDescriptorRecord::ImplParamDescriptorRecord(const TypeFactoryProvider& types,
                                                     const ImplParamDescriptorRecord& source)
    : DescriptorRecord(source), m_types(&types), m_parameter(source.m_parameter) {
  const SQLSMALLINT type = m_parameter.type->GetConciseType();
  // A record that has no type yet is still copied. For others, the new provider must support the
  // type.
  if (type != SQL_UNKNOWN_TYPE && !IsConciseType(type)) kErrors.unknownConciseType.Throw();
}

// Applies `change` to a copy of the type, because an execution may still be using the original.
template <class Change>
void ImplParamDescriptorRecord::ChangeType(const Change& change) {
  // Other holders of the shared type keep seeing the old values, because only this record switches
  // to the clone.
  auto type = m_parameter.type->Clone();
  try {
    change(*type);
  } catch (const BadTypeMetadataException& exception) {
    KOVRA_THROW(ErrorException(DIAG_INVALID_PRECISION_OR_SCALE, exception.GetComponentId(),
                               exception.GetMessageKey(), exception.GetMessageParams()));
  }
  // Reached only if `change` succeeded, so a rejected value leaves the previous type in place.
  m_parameter.type = std::move(type);
}

bool ImplParamDescriptorRecord::IsConciseType(SQLSMALLINT type) const {
  return m_types->GetSqlTypeUtilities().IsSupportedType(type);
}

void ImplParamDescriptorRecord::ApplyConciseType(SQLSMALLINT code) {
  ChangeType(
      [&](SqlTypeMetadata& type) { m_types->GetSqlTypeMetadataFactory().ApplyTypeDefaults(code, type); });
}

void ImplParamDescriptorRecord::SetDirection(SQLSMALLINT direction) {
  // The cast below relies on DSIParameter::Direction using ODBC's own numbers, and GetField casts
  // the value back the same way.
  if (direction != SQL_PARAM_INPUT && direction != SQL_PARAM_INPUT_OUTPUT && direction != SQL_PARAM_OUTPUT)
    kErrors.unknownDirection.Throw({std::to_string(direction)});
  m_parameter.direction = static_cast<DSI::DSIParameter::Direction>(direction);
}

void ImplParamDescriptorRecord::Bind(const DSI::ParameterBinding& binding, const SqlCTypeMetadata& buffer) {
  SetDirection(binding.direction);
  // Starts from a fresh type so that no attribute of an earlier binding survives.
  m_parameter.type = m_types->GetSqlTypeMetadataFactory().CreateNewSqlTypeMetadata(0);
  SetConciseType(binding.sqlType);
  // Runs after SetConciseType, whose defaults would otherwise overwrite these values. SQL_DECIMAL
  // with a column size of 10 and 2 decimal digits gets precision 10 and scale 2, whereas a column
  // size of 40000 is rejected by ToPrecision. Types that match no branch keep their defaults.
  ChangeType([&](SqlTypeMetadata& type) {
    if (type.IsCharacterOrBinaryType()) {
      type.SetLengthOrIntervalPrecision(binding.columnSize);
    } else if (type.IsExactNumericType()) {
      type.SetPrecision(ToPrecision(binding.columnSize));
      type.SetScale(binding.decimalDigits);
    } else if (type.IsIntegerType() && !m_parameter.IsOutput()) {
      // The SQL type code doesn't tell whether an integer is unsigned, so the C buffer's type
      // decides. If it gives no answer, the default stays.
      const auto isUnsigned = m_types->GetSqlCTypeUtilities().GetParameterSignedness(buffer, type);
      if (isUnsigned) type.SetUnsigned(*isUnsigned);
    } else if (type.IsTimeOrTimestampType() || HasSeconds(binding.sqlType)) {
      type.SetPrecision(binding.decimalDigits);
    }
  });
  CheckConsistency(*m_parameter.type);
}

AttributeData ImplParamDescriptorRecord::GetField(SQLSMALLINT field, SQLINTEGER odbcVersion) const {
  const SqlTypeMetadata& type = *m_parameter.type;
  switch (field) {
    case SQL_DESC_TYPE:
      return AttributeData(GetType());
    case SQL_DESC_DATETIME_INTERVAL_CODE:
      return AttributeData(GetCode());
    case SQL_DESC_OCTET_LENGTH:
      return Clamp<std::int64_t>(type.GetOctetLength());
    case SQL_DESC_PARAMETER_TYPE:
      return AttributeData(static_cast<SQLSMALLINT>(m_parameter.direction));
    case SQL_DESC_CASE_SENSITIVE:
      return AttributeData(std::int32_t{m_parameter.isCaseSensitive});
    case SQL_DESC_NULLABLE:
      return AttributeData(m_parameter.nullable);
    case SQL_DESC_NAME:
      return AttributeData(m_parameter.name);
    case SQL_DESC_UNNAMED:
      return AttributeData(SQLSMALLINT(m_parameter.isUnnamed ? SQL_UNNAMED : SQL_NAMED));
  }
  // The remaining fields depend only on the type, so they share their implementation with other
  // descriptors.
  return GetTypeField(type, type.GetColumnSize(type.GetLength()), field, odbcVersion);
}

void ImplParamDescriptorRecord::SetField(SQLSMALLINT field, const AttributeData& value) {
  // Both flags describe the type before the change. They decide below whether length, precision
  // and scale affect each other.
  const bool isDatetimeOrInterval = GetType() == SQL_DATETIME || GetType() == SQL_INTERVAL;
  const bool isApproximate = m_parameter.type->IsApproximateType();
  switch (field) {
    case SQL_DESC_TYPE: {
      // SQL_DATETIME and SQL_INTERVAL are verbose types, although ODBC 2 uses their numbers for concise
      // types. Until the application sets a matching code, they stand for SQL_TYPE_DATE and
      // SQL_INTERVAL_YEAR.
      const SQLSMALLINT type = value.GetInt16Value();
      if (type == SQL_DATETIME && !IsDatetimeCode(GetCode())) return SetConciseType(SQL_TYPE_DATE);
      if (type == SQL_INTERVAL && !IsIntervalCode(GetCode())) return SetConciseType(SQL_INTERVAL_YEAR);
      const bool isVerbose = type == SQL_DATETIME || type == SQL_INTERVAL;
      // A concise type is also accepted here. SetType alone would reject SQL_TYPE_DATE, for
      // example, because its verbose type is SQL_DATETIME. The two verbose types go to SetType,
      // which combines them with the code already set.
      return !isVerbose && IsConciseType(type) ? SetConciseType(type) : SetType(type);
    }
    case SQL_DESC_CONCISE_TYPE:
      return SetConciseType(value.GetInt16Value());
    case SQL_DESC_DATETIME_INTERVAL_CODE:
      return SetCode(value.GetInt16Value());
    case SQL_DESC_LENGTH:
      if (GetType() == SQL_INTERVAL) return;  // An interval's length is derived from its precisions.
      [[fallthrough]];
    case SQL_DESC_DATETIME_INTERVAL_PRECISION: {
      // A negative interval precision counts as 0, which also keeps it from becoming a huge
      // unsigned length.
      const std::uint64_t length =
          field == SQL_DESC_LENGTH ? value.GetUIntNativeValue() : std::max(value.GetInt32Value(), 0);
      return ChangeType([&](SqlTypeMetadata& type) {
        type.SetLengthOrIntervalPrecision(length);
        // For an exact numeric type the length is also the precision, so a value above 32767
        // throws. Datetime, interval and approximate types keep their precision when the length
        // changes.
        if (type.IsExactNumericType())
          type.SetPrecision(ToPrecision(length));
        else if (!isDatetimeOrInterval && !isApproximate)
          type.SetPrecision(Clamp<std::int16_t>(length).GetInt16Value());
      });
    }
    case SQL_DESC_PRECISION:
      // A write to the precision of an approximate type is ignored without an error.
      if (isApproximate) return;
      return ChangeType([&](SqlTypeMetadata& type) {
        type.SetPrecision(value.GetInt16Value());
        // Outside datetime and interval types the length follows the precision, with negative
        // values taken as 0. A precision of 12 therefore also sets the length to 12.
        if (!isDatetimeOrInterval)
          type.SetLengthOrIntervalPrecision(std::max<std::int16_t>(value.GetInt16Value(), 0));
      });
    case SQL_DESC_SCALE:
      return ChangeType([&](SqlTypeMetadata& type) {
        // Datetime and interval types have no scale of their own, so the value sets their
        // precision instead.
        isDatetimeOrInterval ? type.SetPrecision(value.GetInt16Value())
                             : type.SetScale(value.GetInt16Value());
      });
    case SQL_DESC_OCTET_LENGTH:
      // The check must precede the cast, which would turn a negative value into a huge size.
      if (value.GetIntNativeValue() < 0) kErrors.invalidLength.Throw();
      return ChangeType([&](SqlTypeMetadata& type) {
        type.SetOctetLength(static_cast<std::size_t>(value.GetIntNativeValue()));
      });
    case SQL_DESC_UNSIGNED:
      return ChangeType([&](SqlTypeMetadata& type) { type.SetUnsigned(value.GetInt16Value() == SQL_TRUE); });
    case SQL_DESC_PARAMETER_TYPE:
      return SetDirection(value.GetInt16Value());
    case SQL_DESC_NAME:
      // Setting a name is the only way to make a parameter named, since SQL_DESC_UNNAMED accepts
      // just SQL_UNNAMED. Setting that flag keeps the stored name.
      m_parameter.name = value.GetWStringValue();
      m_parameter.isUnnamed = false;
      return;
    case SQL_DESC_UNNAMED:
      if (value.GetInt16Value() != SQL_UNNAMED) kErrors.cannotSetNamed.Throw();
      m_parameter.isUnnamed = true;
      return;
    case SQL_DESC_DATA_PTR:  // In an IPD, setting this field only triggers the consistency check.
      return CheckConsistency(*m_parameter.type);
    default:
      return ChangeType([&](SqlTypeMetadata& type) { type.SetField(field, value); });
  }
}

}  // namespace Kovra::ODBC
