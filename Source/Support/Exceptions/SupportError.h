#pragma once

#include <cstdint>

#include "Support/Exceptions/DiagState.h"

namespace Kovra::Support {

// The errors that the support library or a data source may throw. Each row gives the SupportErrorId
// enumerator, the SQLSTATE and the message key. The messages are in ODBCMessages.xml.
#define KOVRA_SUPPORT_ERRORS(ROW)                                                                        \
  ROW(QK_ERR_STR_RIGHT_TRUNC, DIAG_01004, "StrRightTrunc")                                               \
  ROW(QK_ERR_FRACTIONAL_TRUNC, DIAG_01S07, "FractionalTrunc")                                            \
  ROW(QK_ERR_RESTRICTED_DATA_TYPE_ATTR_VIOLATION, DIAG_07006, "RestrictedDataTypeAttrViolation")         \
  ROW(QK_ERR_INVALID_MULTI_FIELD_INTERVAL_CONVERSION, DIAG_07006, "InvalidMultiFieldIntervalConversion") \
  ROW(QK_ERR_STR_RIGHT_TRUNC_ERR, DIAG_22001, "StrRightTruncErr")                                        \
  ROW(QK_ERR_NUMERIC_VAL_OUT_OF_RANGE, DIAG_22003, "NumericValOutOfRange")                               \
  ROW(QK_ERR_INVALID_DATETIME_FORMAT, DIAG_22007, "InvalidDatetimeFormat")                               \
  ROW(QK_ERR_INVALID_DATE_FORMAT, DIAG_22007, "InvalidDateFormat")                                       \
  ROW(QK_ERR_INVALID_TIME_FORMAT, DIAG_22007, "InvalidTimeFormat")                                       \
  ROW(QK_ERR_INVALID_TIMESTAMP_FORMAT, DIAG_22007, "InvalidTimestampFormat")                             \
  ROW(QK_ERR_INVALID_DATETIME_VALUE, DIAG_22007, "InvalidDatetimeValue")                                 \
  ROW(QK_ERR_INVALID_DATE_VALUE, DIAG_22007, "InvalidDateValue")                                         \
  ROW(QK_ERR_INVALID_TIME_VALUE, DIAG_22007, "InvalidTimeValue")                                         \
  ROW(QK_ERR_INVALID_TIMESTAMP_VALUE, DIAG_22007, "InvalidTimestampValue")                               \
  ROW(QK_ERR_INVALID_YEARMONTH_INTERVAL_VALUE, DIAG_22007, "InvalidYearMonthIntervalValue")              \
  ROW(QK_ERR_INVALID_DAY_HOUR_INTERVAL_VALUE, DIAG_22007, "InvalidDayHourIntervalValue")                 \
  ROW(QK_ERR_INVALID_DAY_MINUTE_INTERVAL_VALUE, DIAG_22007, "InvalidDayMinuteIntervalValue")             \
  ROW(QK_ERR_INVALID_DAYSECOND_INTERVAL_VALUE, DIAG_22007, "InvalidDaySecondIntervalValue")              \
  ROW(QK_ERR_INVALID_HOUR_MINUTE_INTERVAL_VALUE, DIAG_22007, "InvalidHourMinuteIntervalValue")           \
  ROW(QK_ERR_INVALID_HOUR_SECOND_INTERVAL_VALUE, DIAG_22007, "InvalidHourSecondIntervalValue")           \
  ROW(QK_ERR_INVALID_MINUTE_SECOND_INTERVAL_VALUE, DIAG_22007, "InvalidMinuteSecondIntervalValue")       \
  ROW(QK_ERR_INVALID_SECOND_INTERVAL_VALUE, DIAG_22007, "InvalidSecondIntervalValue")                    \
  ROW(QK_ERR_INVALID_SINGLE_FIELD_INTERVAL_VALUE, DIAG_22007, "InvalidSingleFieldIntervalValue")         \
  ROW(QK_ERR_INTERVAL_ARITH_OVERFLOW, DIAG_22008, "IntervalArithOverflow")                               \
  ROW(QK_ERR_DATETIME_FIELD_OVERFLOW, DIAG_22008, "DatetimeFieldOverflow")                               \
  ROW(QK_ERR_INTERVAL_FIELD_OVERFLOW, DIAG_22015, "IntervalFieldOverflow")                               \
  ROW(QK_ERR_LEADING_PRECISION_EXCEEDED, DIAG_22015, "LeadingPrecisionExceeded")                         \
  ROW(QK_ERR_FRACTIONAL_PRECISION_EXCEEDED, DIAG_22015, "FractionalPrecisionExceeded")                   \
  ROW(QK_ERR_INVALID_CHAR_VAL_FOR_CAST, DIAG_22018, "InvalidCharValForCast")                             \
  ROW(QK_ERR_INVALID_GUID_VALUE, DIAG_22018, "InvalidGuidValue")                                         \
  ROW(QK_ERR_CONV_INVALID_DATA, DIAG_GENERAL_ERROR, "ConvInvalidData")                                   \
  ROW(QK_ERR_CONV_LOGIC_ERROR, DIAG_GENERAL_ERROR, "ConvLogicError")                                     \
  ROW(QK_ERR_INVALID_ARG, DIAG_GENERAL_ERROR, "InvalidArgument")                                         \
  ROW(QK_ERR_INVALID_ARG_PARAM, DIAG_GENERAL_ERROR, "InvalidArgumentParam")                              \
  ROW(QK_ERR_INVALID_OPR, DIAG_GENERAL_ERROR, "InvalidOperation")                                        \
  ROW(QK_ERR_DATA_CONV_ALGORITHM, DIAG_GENERAL_ERROR, "DataConvAlgorithmError")                          \
  ROW(QK_ERR_DATA_CONV_NOT_SUPPORTED, DIAG_GENERAL_ERROR, "DataConvNotSupported")                        \
  ROW(QK_ERR_DATA_CONV_ALG_NOT_SUPPORTED, DIAG_GENERAL_ERROR, "DataConvAlgorithmNotSupported")           \
  ROW(QK_ERR_SEMAPHORE_MAX_VALUE, DIAG_GENERAL_ERROR, "ErrSemaphoreMaxValue")                            \
  ROW(QK_ERR_SEM_INIT, DIAG_GENERAL_ERROR, "ErrSemaphoreInit")                                           \
  ROW(QK_ERR_TDW_C_TYPE_NOT_FOUND, DIAG_GENERAL_ERROR, "TDWTypeNotFoundForCType")                        \
  ROW(QK_ERR_TDW_NUMERIC_ARITHMETIC, DIAG_GENERAL_ERROR, "TDWNumericArithmeticError")                    \
  ROW(QK_ERR_TDW_NUMERIC_OPERATION_ON_INVALID, DIAG_GENERAL_ERROR, "TDWNumericOperationOnInvalid")       \
  ROW(QK_ERR_TDW_NUMERIC_STRING, DIAG_GENERAL_ERROR, "TDWNumericStringError")                            \
  ROW(QK_ERR_TDW_NUMERIC_VALUE_ERROR, DIAG_GENERAL_ERROR, "TDWNumericValueError")                        \
  ROW(QK_ERR_TDW_NUMERIC_RANGE, DIAG_GENERAL_ERROR, "TDWNumericOutOfRangeError")                         \
  ROW(QK_ERR_TDW_SQL_TYPE_NOT_FOUND, DIAG_GENERAL_ERROR, "TDWTypeNotFoundForSqlType")                    \
  ROW(QK_ERR_UNEXPECTED_BUFFER_END, DIAG_GENERAL_ERROR, "UnexpectedBufferEnd")                           \
  ROW(QK_ERR_DETECTED_BUFFER_DESCRIPTOR_LOOP, DIAG_GENERAL_ERROR, "DetectedBufferDescriptorLoop")        \
  ROW(QK_ERR_CANNOT_GENERATE_HANDLE, DIAG_GENERAL_ERROR, "CannotGenerateHandle")                         \
  ROW(QK_ERR_WARNING_LISTENER_NOT_VALID, DIAG_GENERAL_ERROR, "WarningListenerNotValid")                  \
  ROW(QK_ERR_PREC_LESS_THAN_ZERO, DIAG_GENERAL_ERROR, "PrecLessThanZero")                                \
  ROW(QK_ERR_PREC_EXCEEDED, DIAG_GENERAL_ERROR, "MaxPrecisionExceeded")                                  \
  ROW(QK_ERR_SCALE_LESS_THAN_ZERO, DIAG_GENERAL_ERROR, "ScaleLessThanZero")                              \
  ROW(QK_ERR_HANDLE_INSERTION_FAILED, DIAG_GENERAL_ERROR, "HandleInsertionFailed")                       \
  ROW(QK_ERR_INVALID_SQL_TDW_TYPE, DIAG_GENERAL_ERROR, "SQLTDWTypeNotSupported")                         \
  ROW(QK_ERR_INVALID_SQL_TYPE, DIAG_GENERAL_ERROR, "SQLTypeNotSupported")                                \
  ROW(QK_ERR_INVALID_PARAM_SQL_DATA_TYPE, DIAG_INVALID_SQL_DATA_TYPE, "InvalidParamSqlDataType")         \
  ROW(QK_ERR_OUT_OF_MEMORY, DIAG_HY013, "OutOfMemoryError")                                              \
  ROW(QK_ERR_OUT_OF_MEM_TO_SERIALIZE, DIAG_HY013, "OutOfMemToSerialize")                                 \
  ROW(QK_ERR_IS_AUTH_FAILED, DIAG_GENERAL_ERROR, "IntegratedSecurityAuthFailed")                         \
  ROW(QK_ERR_IS_ACQUIRE_CRED_FAILED, DIAG_GENERAL_ERROR, "FailedToAcquireCredentials")                   \
  ROW(QK_ERR_GSSAPI_LOAD_FAILED, DIAG_GENERAL_ERROR, "GSSAPILoadFailed")                                 \
  ROW(QK_ERR_IS_IMPERSONATION_FAILED, DIAG_GENERAL_ERROR, "ThreadImpersonationFailed")                   \
  ROW(QK_ERR_FAILED_GET_USERNAME, DIAG_GENERAL_ERROR, "FailedToGetUsername")                             \
  ROW(QK_ERR_SECURITY_CONTEXT_IN_PROGRESS, DIAG_GENERAL_ERROR, "SecurityContextInProgress")              \
  ROW(QK_ERR_NO_SECURITY_API, DIAG_GENERAL_ERROR, "NoSecurityAPI")                                       \
  ROW(QK_ERR_INVALID_NUMERIC, DIAG_GENERAL_ERROR, "InvalidNumeric")                                      \
  ROW(QK_ERR_LIB_LOAD_ERR, DIAG_GENERAL_ERROR, "LibLoadErr")                                             \
  ROW(QK_ERR_LIB_FUNCT_LOAD_ERR, DIAG_GENERAL_ERROR, "LibFunctLoadErr")                                  \
  ROW(QK_ERR_SWAP_FILE_ENCRYPT_ERR, DIAG_GENERAL_ERROR, "SwapFileEncryptErr")                            \
  ROW(QK_ERR_SWAP_LIMIT_ERR, DIAG_GENERAL_ERROR, "SwapLimitErr")                                         \
  ROW(QK_ERR_SWAP_WRITE_ERROR, DIAG_GENERAL_ERROR, "SwapWriteError")                                     \
  ROW(QK_ERR_INVALID_CONN_STR, DIAG_GENERAL_ERROR, "InvalidConnStr")                                     \
  ROW(QK_ERR_CHECK_VALIDITY_FAILED, DIAG_GENERAL_ERROR, "CheckValidityFailed")

enum SupportErrorId : std::int32_t {
#define KOVRA_ENUMERATOR(name, state, key) name,
  KOVRA_SUPPORT_ERRORS(KOVRA_ENUMERATOR)
#undef KOVRA_ENUMERATOR
};

// The SQLSTATE and the message key of an error of the support library.
struct SupportError {
  DiagState diagState;
  const char* messageKey;

  constexpr SupportError(DiagState state, const char* key) : diagState(state), messageKey(key) {}
  constexpr SupportError(SupportErrorId id);
};

inline constexpr SupportError kSupportErrors[] = {
#define KOVRA_ERROR(name, state, key) {state, key},
    KOVRA_SUPPORT_ERRORS(KOVRA_ERROR)
#undef KOVRA_ERROR
};

constexpr SupportError::SupportError(SupportErrorId id) : SupportError(kSupportErrors[id]) {}

}  // namespace Kovra::Support
