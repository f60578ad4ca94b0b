/*
 * Keeps the verbose type, the datetime or interval code and the subclass's concise type in step.
 * SetType, and SetCode once the code fits the type, work out a concise type and pass it to
 * SetConciseType, which derives the other two fields from it.
 */
#include "ODBC/Descriptor/DescriptorRecord.h"

#include "ODBC/Descriptor/DescriptorField.h"
#include "ODBC/ODBCDiagnostics/ODBCExceptions.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/TypeTables.h"

namespace Kovra::ODBC {

void DescriptorRecord::SetType(SQLSMALLINT type) {
  if (type == SQL_DATETIME) {
    // The code must already be set, because the verbose type alone doesn't identify a concise
    // type.
    if (!IsDatetimeCode(m_code)) kErrors.noDatetimeCode.Throw();
    type = DatetimeCodeToConciseType(m_code);
  } else if (type == SQL_INTERVAL) {
    if (!IsIntervalCode(m_code)) kErrors.noIntervalCode.Throw();
    type = IntervalCodeToConciseType(m_code);
  } else if (!IsConciseType(type) || GetVerboseType(type) != type) {
    kErrors.inconsistentType.Throw();
  }
  SetConciseType(type);
}

void DescriptorRecord::SetConciseType(SQLSMALLINT type) {
  if (!IsConciseType(type)) kErrors.unknownConciseType.Throw();
  // This call can throw, so it comes before the assignments, and a failure leaves both fields as
  // they were.
  ApplyConciseType(type);
  m_type = GetVerboseType(type);
  m_code = GetDatetimeIntervalCode(type);
}

void DescriptorRecord::SetCode(SQLSMALLINT code) {
  const bool isNewType =
      (m_type == SQL_DATETIME && IsDatetimeCode(code)) || (m_type == SQL_INTERVAL && IsIntervalCode(code));
  // SetType reads m_code, so the code is stored first. With SQL_DATETIME and SQL_CODE_TIMESTAMP,
  // the concise type becomes SQL_TYPE_TIMESTAMP.
  m_code = code;
  if (isNewType) SetType(m_type);
}

void DescriptorRecord::CheckConsistency(const TypeMetadata& type) const {
  if (m_type == SQL_DATETIME && !IsDatetimeCode(m_code)) kErrors.noDatetimeCode.Throw();
  if (m_type == SQL_INTERVAL && !IsIntervalCode(m_code)) kErrors.noIntervalCode.Throw();
  try {
    type.CheckValidity();
  } catch (const BadTypeMetadataException& exception) {
    KOVRA_THROW(ErrorException(DIAG_INVALID_PRECISION_OR_SCALE, exception.GetComponentId(),
                               exception.GetMessageKey(), exception.GetMessageParams()));
  }
}

}  // namespace Kovra::ODBC
