/*
 * Defines the errors and warnings of the ODBC layer as compile-time constants, so that raising one
 * needs no lookup of its SQLSTATE at run time. A condition turns its SQLSTATE text into an index
 * into kSqlStates while the program is compiled, and keeps the key under which its message is
 * found later. Callers either throw a member of kErrors directly, or hold a condition that may be
 * empty and call Enforce, which does nothing for an empty one. State tables can therefore use the
 * same type for "allowed" and for the error to raise.
 */
#pragma once

#include <algorithm>
#include <source_location>
#include <string_view>

#include "Support/Exceptions/ErrorException.h"

namespace Kovra::ODBC {

// An error or a warning of the ODBC layer: a SQLSTATE and a message key. The compiler checks that the
// SQLSTATE is in kSqlStates. The only exception is 02000, which makes the call return SQL_NO_DATA without a
// diagnostic record. A default-constructed condition means "no error".
struct DiagCondition {
  // Leaves key null, which is what Enforce tests. The state is then DIAG_GENERAL_ERROR, but it has
  // no meaning without a key.
  constexpr DiagCondition() = default;
  // Because this is consteval, both arguments must be compile-time constants. The key therefore
  // points to static storage, such as a literal, and copies of the condition can share the pointer
  // without owning it.
  consteval DiagCondition(std::string_view sqlState, const char16_t* messageKey)
      : isNoData(sqlState == "02000"), key(messageKey) {
    // 02000 skips the table lookup, so state keeps its default. Code that reads state must look at
    // isNoData first, or it takes "no data" for a general error.
    if (isNoData) return;
    // The search stops at the first row with this text, so if several rows shared a SQLSTATE, the
    // first one would be chosen.
    const auto found = std::ranges::find(Support::kSqlStates, sqlState, &Support::SqlStateInfo::text);
    // A throw cannot be evaluated at compile time, so reaching it stops the build. It never runs
    // in the finished program.
    if (found == std::end(Support::kSqlStates)) throw "This SQLSTATE has no row in DiagState.h.";
    // The row's position becomes the enumerator: a match in row 5, counted from 0, gives the
    // DiagState with value 5. DiagState and kSqlStates must therefore keep the same order, and
    // DiagManager relies on this too when it indexes the table by state.
    state = static_cast<Support::DiagState>(found - Support::kSqlStates);
  }

  // The default also remains in place for 02000 conditions.
  Support::DiagState state = Support::DIAG_GENERAL_ERROR;
  // Tells a 02000 condition apart from a general error, because both have the same state.
  bool isNoData = false;
  // Also serves as the marker for "there is an error". A condition built with a null key would
  // pass Enforce silently, whatever its SQLSTATE.
  const char16_t* key = nullptr;

  // Throws the condition as an ODBCException, or as a NoDataException for 02000.
  [[noreturn]] void Throw(Support::MessageParameters parameters = {},
                          std::source_location where = std::source_location::current()) const;
  // Throws the condition unless it is default-constructed.
  void Enforce(std::source_location where = std::source_location::current()) const {
    // Conditions for 02000 have a key as well, so Enforce throws them like the others.
    if (key) [[unlikely]]
      ThrowAt(where);
  }

 private:
  // Like Throw without parameters. It is not inline, so that Enforce adds only a comparison to its callers.
  [[noreturn]] void ThrowAt(std::source_location where) const;
};

// All errors and warnings of the ODBC layer, ordered by SQLSTATE. Their messages are in ODBCMessages.xml.
// Every member must be a DiagCondition, because a test reads this struct as an array to check that each key
// has a message.
struct Errors {
  // The conditions of class 01 are warnings. DiagManager sorts them behind the errors of the same
  // row, and GetErrors leaves them out.
  DiagCondition rowCountTruncated{"01000", u"SQLRowcountTruncation"};
  // DiagManager loads this message once and shares it among the truncation records. The warning
  // for a lost fraction, 01S07, has no member here, because its message key belongs to the Support
  // component.
  DiagCondition stringTruncated{"01004", u"StrRightTruncWarn"};
  DiagCondition optionValueChanged{"01S02", u"OptAttrValChangedWarn"};
  DiagCondition cancelClosedCursor{"01S05", u"CancelTreatedAsCloseWarn"};
  // EnvironmentAttributes throws this when it is asked to read an attribute that its table does
  // not have.
  DiagCondition attributeNotSet{"02000", u"AttrValNotFound"};
  DiagCondition noDescriptorRecord{"02000", u"DescRecNotFound"};
  DiagCondition noColumnsToDescribe{"02000", u"InvalidDescCount"};
  // The key is the same as that of noSuchColumn, but the outcome differs: SQL_NO_DATA here, an
  // error with 07009 there.
  DiagCondition noRecord{"02000", u"InvalidDescIndex"};
  DiagCondition noMoreResults{"02000", u"NoMoreDataToFetch"};
  DiagCondition parametersNotBound{"07002", u"DescRecNotSeq"};
  DiagCondition noColumns{"07005", u"PreparedStmtNotCursorSpec"};
  DiagCondition cannotConvert{"07006", u"DataConvNotSupported"};
  // Shares its key with bookmarksUnsupported, which reports HYC00. A key alone does not identify a
  // condition, so changing such a message affects both.
  DiagCondition noBookmarkColumn{"07009", u"BookmarkColumnNotSupported"};
  DiagCondition noColumnInResult{"07009", u"InvalidColNumInResultSet"};
  DiagCondition noSuchColumn{"07009", u"InvalidDescIndex"};
  DiagCondition columnOutOfOrder{"07009", u"NotAllowedToGetSpecifiedColumn"};
  DiagCondition noDefaultValue{"07S01", u"InvalidDefaultParam"};
  DiagCondition settingsRefused{"08001", u"UnableToEstConn"};
  DiagCondition connected{"08002", u"ConnAlreadyEst"};
  DiagCondition notConnected{"08003", u"NoEstConn"};
  DiagCondition escapeTooLong{"22019", u"InvalidArgumentValue"};
  DiagCondition notOnRow{"24000", u"InvalidCursorPos"};
  DiagCondition wrongCursorState{"24000", u"InvalidCursorState"};
  DiagCondition catalogInUse{"24000", u"InvalidCursorStateSetCatalog"};
  // DiagManager ranks 25000 as a transaction failure, which puts it before other errors of the
  // same row.
  DiagCondition transactionAtDisconnect{"25000", u"OutstandingTransDuringDisconn"};
  DiagCondition credentialsMissing{"28000", u"CredentialMissing"};
  DiagCondition cursorNameReserved{"34000", u"CursorNameBeginWithReservedPrefix"};
  DiagCondition cursorNameTooLong{"34000", u"CursorNameTooLong"};
  DiagCondition cursorNameTaken{"3C000", u"DuplicateCursorName"};
  DiagCondition invalidChildOfEnvironment{"HY000", u"AllocNonConnInEnv"};
  DiagCondition invalidText{"HY000", u"InvalidTextArgument"};
  DiagCondition attributeTypeUnsupported{"HY000", u"AttrTypeNotSupported"};
  // Covers both unknown and read-only environment attributes when the application tries to set
  // them.
  DiagCondition noSuchEnvironmentAttribute{"HY000", u"CannotFindAttrType"};
  DiagCondition typeChangedWithinValue{"HY000", u"ChangeTypesInMultipartSQLGetDataNotSupported"};
  DiagCondition settingRequestedAgain{"HY000", u"DataSourceDidNotGiveProperResp"};
  DiagCondition fieldNotSettable{"HY000", u"DescFieldNotSupported"};
  DiagCondition unknownFieldValue{"HY000", u"DescFieldValueNotSupported"};
  DiagCondition settingAlreadyGiven{"HY000", u"ConnAttrAlreadyPresent"};
  DiagCondition settingNotRequested{"HY000", u"NonRequestedConnAttr"};
  DiagCondition settingWithoutName{"HY000", u"EmptyKeyNameInSettings"};
  DiagCondition failure{"HY000", u"GenErr1"};
  DiagCondition notAConnection{"HY000", u"InvalidConn"};
  DiagCondition invalidConnectionString{"HY000", u"InvalidConnStr"};
  DiagCondition noSuchRecordField{"HY000", u"InvalidDescFieldIdent"};
  DiagCondition notAStatement{"HY000", u"InvalidStmt"};
  DiagCondition wrongRowCount{"HY000", u"BulkRowCountMismatch"};
  DiagCondition transactionOpen{"HY000", u"InvalidTransState"};
  DiagCondition oneTransactionOnly{"HY000", u"MultipleTransNotSupported"};
  DiagCondition noSetSucceeded{"HY000", u"NoParameterSetSucceeded"};
  DiagCondition noSuchParameterSet{"HY000", u"NoSuchParameterSet"};
  DiagCondition valueNotExpected{"HY000", u"NoDataAtExecParameter"};
  DiagCondition outputHasNoInput{"HY000", u"CannotReadFromOutputParam"};
  DiagCondition valueIsSentInParts{"HY000", u"CannotReadFromPushedParam"};
  DiagCondition inputTakesNoOutput{"HY000", u"WriteToInputParam"};
  // DiagManager::PostOutOfMemory reports the same SQLSTATE with a built-in text, because loading
  // this key could itself need memory.
  DiagCondition outOfMemory{"HY001", u"MemAllocErr"};
  // Has the same key as unknownConciseType, which reports HY021 instead.
  DiagCondition unknownCType{"HY003", u"IllegalDescConciseType"};
  DiagCondition unknownBufferType{"HY003", u"SqlCTypeNotSupported"};
  DiagCondition unknownSqlType{"HY004", u"SqlTypeNotSupported"};
  DiagCondition notPrepared{"HY007", u"StmtNotPrep"};
  DiagCondition canceled{"HY008", u"OperationCanceled"};
  DiagCondition catalogNameMissing{"HY009", u"InvalidNullCatalogName"};
  DiagCondition columnNameMissing{"HY009", u"InvalidNullColumnName"};
  DiagCondition procedureNameMissing{"HY009", u"InvalidNullProcName"};
  DiagCondition nullPointer{"HY009", u"InvalidNullPtr"};
  DiagCondition schemaNameMissing{"HY009", u"InvalidNullSchemaName"};
  DiagCondition tableNameMissing{"HY009", u"InvalidNullTableName"};
  // Also available as kSequence, which EnvironmentAttributes enforces while the ODBC version is
  // not set.
  DiagCondition functionSequence{"HY010", u"FuncSeqErr"};
  DiagCondition bindingsChanged{"HY010", u"BindingsChangedDuringDataAtExec"};
  DiagCondition attributeTooLate{"HY011", u"AttrCantBeSetNow"};
  DiagCondition unknownCompletionType{"HY012", u"InvalidTransType"};
  DiagCondition tooManyHandles{"HY014", u"TooManyHandles"};
  DiagCondition rowDescriptorReadOnly{"HY016", u"CannotModImpRowDesc"};
  DiagCondition implementationDescriptorFixed{"HY017", u"CannotSetImpDescHandle"};
  DiagCondition descriptorOfStatement{"HY017", u"FreeImplicitAppDesc"};
  DiagCondition descriptorOfOtherStatement{"HY017", u"ImplicitAppDescHandleNotOrig"};
  DiagCondition cannotSendInParts{"HY019", u"SendNonCharBinaryConcatData"};
  DiagCondition cannotConcatenateNull{"HY020", u"SendConcatDataForDefaultOrNullParam"};
  DiagCondition unknownConciseType{"HY021", u"IllegalDescConciseType"};
  DiagCondition inconsistentType{"HY021", u"IllegalDescType"};
  DiagCondition noDatetimeCode{"HY021", u"InvalidDatetimeCodeIdent"};
  DiagCondition unknownDatetimeCode{"HY021", u"InvalidDatetimeSubcodeIdent"};
  DiagCondition noIntervalCode{"HY021", u"InvalidIntervalCode"};
  DiagCondition unknownIntervalCode{"HY021", u"InvalidIntevalSubcodeIdent"};
  DiagCondition descriptorOfOtherConnection{"HY024", u"ExplAppDescHandleNotFromSameConn"};
  // DiagManager::SetODBCVersion throws this before it stores anything, so the previous version
  // stays in effect.
  DiagCondition invalidValue{"HY024", u"InvalidAttrVal"};
  DiagCondition unknownEncoding{"HY024", u"InvalidEncodingType"};
  DiagCondition catalogNameTooLong{"HY090", u"CatalogNameTooLong"};
  DiagCondition columnNameTooLong{"HY090", u"ColumnNameTooLong"};
  DiagCondition invalidLength{"HY090", u"InvalidStrOrBuffLen"};
  DiagCondition procedureNameTooLong{"HY090", u"ProcNameTooLong"};
  DiagCondition schemaNameTooLong{"HY090", u"SchemaNameTooLong"};
  DiagCondition tableNameTooLong{"HY090", u"TableNameTooLong"};
  DiagCondition noSuchColumnAttribute{"HY091", u"InvalidColAttrFieldIdent"};
  DiagCondition noSuchField{"HY091", u"InvalidDescFieldIdent"};
  DiagCondition readOnlyField{"HY091", u"ReadOnlyDescField"};
  DiagCondition readOnlyAttribute{"HY092", u"CannotSetReadOnlyAttr"};
  DiagCondition noSuchAttribute{"HY092", u"InvalidAttrIdent"};
  DiagCondition unknownFreeOption{"HY092", u"InvalidFreeStmtOptionIdent"};
  DiagCondition cannotSetNamed{"HY092", u"DescUnnamedNotAllowed"};
  DiagCondition noSuchInfoType{"HY096", u"GetInfoPropNotFound"};
  DiagCondition invalidPrecision{"HY104", u"InvalidPrecision"};
  DiagCondition unknownDirection{"HY105", u"InvalidParameterType"};
  DiagCondition fetchTypeUnsupported{"HY106", u"FetchTypeNotSupported"};
  DiagCondition invalidCursorPosition{"HY109", u"InvalidCursorPos"};
  DiagCondition noPositionedUpdates{"HY109", u"InvalidForwardSetPosOper"};
  DiagCondition parametersNotDescribed{"HYC00", u"AutoPopIpdNotSupported"};
  DiagCondition catalogsUnsupported{"HYC00", u"CatalogNameNotSupported"};
  DiagCondition schemasUnsupported{"HYC00", u"SchemaNotSupported"};
  DiagCondition bookmarksUnsupported{"HYC00", u"BookmarkColumnNotSupported"};
  DiagCondition asyncUnsupported{"HYC00", u"SetAsyncEnabNotSupported"};
  DiagCondition cTypeUnsupported{"HYC00", u"SqlCTypeNotSupported"};
  DiagCondition transactionsUnsupported{"HYC00", u"TransNotSupported"};
  // SQLGetDiagField reports ODBC rather than ISO 9075 as the class origin of this error, because
  // its SQLSTATE starts with IM.
  DiagCondition dataSourceNotFound{"IM002", u"InvalidDSN"};
};
// Since this is an inline constant, all source files share one object, and a wrong SQLSTATE in the
// struct breaks the build.
inline constexpr Errors kErrors;

// Short names for the state tables of connections and statements. kRuns means that the call is allowed.
inline constexpr DiagCondition kRuns, kSequence = kErrors.functionSequence,
                                      kTooLate = kErrors.attributeTooLate;

}  // namespace Kovra::ODBC
