/*
 * Ties each error or warning of the ODBC layer to a SQLSTATE and a message key, with the SQLSTATE
 * checked while compiling. Code picks a member of kErrors and calls Throw, or takes a Refusal from
 * a table and calls Enforce, which throws only if there is a key. The constructor turns the
 * SQLSTATE's text into a DiagState by its position in kSqlStates, so the order of that array and
 * of the enumeration must agree. kErrors and the constants after it are constexpr, so they need no
 * locking.
 */
#pragma once

#include <algorithm>
#include <source_location>
#include <string_view>

#include "Support/Exceptions/ErrorException.h"

namespace Kovra::ODBC {

// Why a call is refused, or what it warns of: a SQLSTATE and the key of a message. The SQLSTATE is looked up
// by the compiler, which knows no others than kSqlStates. The state 02000 stands for SQL_NO_DATA, without a
// diagnostic; a refusal without a key refuses nothing.
struct Refusal {
  // Leaves the key null, so Enforce returns without throwing. kRuns at the end is such a value,
  // the entry for a call that may go ahead.
  constexpr Refusal() = default;
  consteval Refusal(std::string_view sqlState, const char16_t* messageKey)
      : isNoData(sqlState == "02000"), key(messageKey) {
    // kSqlStates has no 02000, so the search below would stop the build. Check isNoData before
    // using the state, which keeps its default DIAG_GENERAL_ERROR here.
    if (isNoData) return;
    const auto found = std::ranges::find(Support::kSqlStates, sqlState);
    // A throw can't be part of a constant expression, so reaching it is a compile error and never
    // an exception at run time.
    if (found == Support::kSqlStates.end()) throw "no such SQLSTATE";
    // The position becomes the enumerator's value, which works only while DiagState counts from 0
    // in the order of kSqlStates. For 01004, the fifth entry, found - begin is 4 and so is the
    // state.
    state = static_cast<Support::DiagState>(found - Support::kSqlStates.begin());
  }

  Support::DiagState state = Support::DIAG_GENERAL_ERROR;
  bool isNoData = false;
  // Also the switch for Enforce: null means there is nothing to refuse. Only the pointer is
  // stored, so the text must outlive the object, as a string literal does.
  const char16_t* key = nullptr;

  // The default argument is evaluated where Throw is called, so `where` names the caller's line.
  // Pass parameters here if the message needs them, because Enforce sends none.
  [[noreturn]] void Throw(Support::MessageParameters parameters = {},
                          std::source_location where = std::source_location::current()) const;
  // Passes `where` on, because otherwise Throw would take its default here and name this header as
  // the source. As an example, kRuns.Enforce() returns, while kSequence.Enforce() throws the
  // functionSequence refusal, HY010.
  void Enforce(std::source_location where = std::source_location::current()) const {
    if (key) Throw({}, where);
  }
};

// Every error and warning of this layer, by SQLSTATE. It holds nothing but refusals, so that a test can walk
// them and look for their messages.
struct Errors {
  // Each member except those with 02000 is looked up in kSqlStates as it is initialized, so a
  // mistyped SQLSTATE fails the build. The key isn't checked here.
  Refusal rowCountLeftOut{"01000", u"SQLRowcountTruncation"};
  Refusal textCut{"01004", u"StrRightTruncWarn"};
  Refusal valueReplaced{"01S02", u"OptAttrValChangedWarn"};
  Refusal cancelClosedCursor{"01S05", u"CancelTreatedAsCloseWarn"};
  // The 02000 entries carry a key although no diagnostic shows it, since Enforce would let the
  // call go ahead without one.
  Refusal noValueYet{"02000", u"AttrValNotFound"};
  Refusal noDescriptorRecord{"02000", u"DescRecNotFound"};
  Refusal noColumnsToDescribe{"02000", u"InvalidDescCount"};
  Refusal noRecord{"02000", u"InvalidDescIndex"};
  Refusal noMoreResults{"02000", u"NoMoreDataToFetch"};
  Refusal parametersNotBound{"07002", u"DescRecNotSeq"};
  Refusal noColumns{"07005", u"PreparedStmtNotCursorSpec"};
  Refusal cannotConvert{"07006", u"DataConvNotSupported"};
  // Shares its key with bookmarksUnsupported, which has HYC00, so a key alone doesn't tell which
  // refusal was raised.
  Refusal noBookmarkColumn{"07009", u"BookmarkColumnNotSupported"};
  Refusal noColumnInResult{"07009", u"InvalidColNumInResultSet"};
  Refusal noSuchColumn{"07009", u"InvalidDescIndex"};
  Refusal columnsGoRightward{"07009", u"NotAllowedToGetSpecifiedColumn"};
  Refusal noDefaultValue{"07S01", u"InvalidDefaultParam"};
  Refusal settingsRefused{"08001", u"UnableToEstConn"};
  Refusal connected{"08002", u"ConnAlreadyEst"};
  Refusal notConnected{"08003", u"NoEstConn"};
  Refusal escapeTooLong{"22019", u"InvalidArgumentValue"};
  Refusal notOnRow{"24000", u"InvalidCursorPos"};
  Refusal wrongCursorState{"24000", u"InvalidCursorState"};
  Refusal catalogInUse{"24000", u"InvalidCursorStateSetCatalog"};
  Refusal transactionAtDisconnect{"25000", u"OutstandingTransDuringDisconn"};
  Refusal credentialsMissing{"28000", u"CredentialMissing"};
  Refusal cursorNameReserved{"34000", u"CursorNameBeginWithReservedPrefix"};
  Refusal cursorNameTooLong{"34000", u"CursorNameTooLong"};
  Refusal cursorNameTaken{"3C000", u"DuplicateCursorName"};
  Refusal notOfEnvironment{"HY000", u"AllocNonConnInEnv"};
  Refusal attributeTypeUnsupported{"HY000", u"AttrTypeNotSupported"};
  Refusal noSuchEnvironmentAttribute{"HY000", u"CannotFindAttrType"};
  Refusal typeChangedWithinValue{"HY000", u"ChangeTypesInMultipartSQLGetDataNotSupported"};
  Refusal settingAskedAgain{"HY000", u"DataSourceDidNotGiveProperResp"};
  Refusal fieldNotSettable{"HY000", u"DescFieldNotSupported"};
  Refusal unknownFieldValue{"HY000", u"DescFieldValueNotSupported"};
  Refusal settingAlreadyGiven{"HY000", u"ConnAttrAlreadyPresent"};
  Refusal settingNotAsked{"HY000", u"NonRequestedConnAttr"};
  Refusal settingWithoutName{"HY000", u"EmptyKeyNameInSettings"};
  Refusal failure{"HY000", u"GenErr1"};
  Refusal notAConnection{"HY000", u"InvalidConn"};
  Refusal invalidConnectionString{"HY000", u"InvalidConnStr"};
  Refusal noSuchRecordField{"HY000", u"InvalidDescFieldIdent"};
  Refusal notAStatement{"HY000", u"InvalidStmt"};
  Refusal wrongRowCount{"HY000", u"BulkRowCountMismatch"};
  Refusal transactionOpen{"HY000", u"InvalidTransState"};
  Refusal oneTransactionOnly{"HY000", u"MultipleTransNotSupported"};
  // QueryExecutor::GetReturnCode throws this when an execution has failed but no error record is
  // there to explain it.
  Refusal noSetSucceeded{"HY000", u"NoParameterSetSucceeded"};
  Refusal noSuchParameterSet{"HY000", u"NoSuchParameterSet"};
  Refusal valueNotExpected{"HY000", u"NoDataAtExecParameter"};
  Refusal outputHasNoInput{"HY000", u"CannotReadFromOutputParam"};
  Refusal valueComesInPieces{"HY000", u"CannotReadFromPushedParam"};
  Refusal inputTakesNoOutput{"HY000", u"WriteToInputParam"};
  Refusal outOfMemory{"HY001", u"MemAllocErr"};
  Refusal unknownCType{"HY003", u"IllegalDescConciseType"};
  Refusal unknownBufferType{"HY003", u"SqlCTypeNotSupported"};
  Refusal unknownSqlType{"HY004", u"SqlTypeNotSupported"};
  Refusal notPrepared{"HY007", u"StmtNotPrep"};
  Refusal canceled{"HY008", u"OperationCanceled"};
  Refusal catalogNameMissing{"HY009", u"InvalidNullCatalogName"};
  Refusal columnNameMissing{"HY009", u"InvalidNullColumnName"};
  Refusal procedureNameMissing{"HY009", u"InvalidNullProcName"};
  Refusal nullPointer{"HY009", u"InvalidNullPtr"};
  Refusal schemaNameMissing{"HY009", u"InvalidNullSchemaName"};
  Refusal tableNameMissing{"HY009", u"InvalidNullTableName"};
  Refusal functionSequence{"HY010", u"FuncSeqErr"};
  // Raised by DataAtExecution::PutData if the APD's generation no longer matches the transfer's
  // binding generation.
  Refusal bindingsChanged{"HY010", u"BindingsChangedDuringDataAtExec"};
  Refusal attributeTooLate{"HY011", u"AttrCantBeSetNow"};
  Refusal unknownCompletionType{"HY012", u"InvalidTransType"};
  Refusal tooManyHandles{"HY014", u"TooManyHandles"};
  Refusal rowDescriptorReadOnly{"HY016", u"CannotModImpRowDesc"};
  Refusal implementationDescriptorFixed{"HY017", u"CannotSetImpDescHandle"};
  Refusal descriptorOfStatement{"HY017", u"FreeImplicitAppDesc"};
  Refusal descriptorOfOtherStatement{"HY017", u"ImplicitAppDescHandleNotOrig"};
  Refusal valueIsWhole{"HY019", u"SendNonCharBinaryConcatData"};
  Refusal nothingFollowsNull{"HY020", u"SendConcatDataForDefaultOrNullParam"};
  Refusal unknownConciseType{"HY021", u"IllegalDescConciseType"};
  Refusal inconsistentType{"HY021", u"IllegalDescType"};
  Refusal noDatetimeCode{"HY021", u"InvalidDatetimeCodeIdent"};
  Refusal unknownDatetimeCode{"HY021", u"InvalidDatetimeSubcodeIdent"};
  Refusal noIntervalCode{"HY021", u"InvalidIntervalCode"};
  Refusal unknownIntervalCode{"HY021", u"InvalidIntevalSubcodeIdent"};
  Refusal descriptorOfOtherConnection{"HY024", u"ExplAppDescHandleNotFromSameConn"};
  Refusal invalidValue{"HY024", u"InvalidAttrVal"};
  Refusal unknownEncoding{"HY024", u"InvalidEncodingType"};
  Refusal catalogNameTooLong{"HY090", u"CatalogNameTooLong"};
  Refusal columnNameTooLong{"HY090", u"ColumnNameTooLong"};
  Refusal invalidLength{"HY090", u"InvalidStrOrBuffLen"};
  Refusal procedureNameTooLong{"HY090", u"ProcNameTooLong"};
  Refusal schemaNameTooLong{"HY090", u"SchemaNameTooLong"};
  Refusal tableNameTooLong{"HY090", u"TableNameTooLong"};
  Refusal noSuchColumnAttribute{"HY091", u"InvalidColAttrFieldIdent"};
  Refusal noSuchField{"HY091", u"InvalidDescFieldIdent"};
  Refusal readOnlyField{"HY091", u"ReadOnlyDescField"};
  Refusal readOnlyAttribute{"HY092", u"CannotSetReadOnlyAttr"};
  Refusal noSuchAttribute{"HY092", u"InvalidAttrIdent"};
  Refusal unknownFreeOption{"HY092", u"InvalidFreeStmtOptionIdent"};
  Refusal namedByName{"HY092", u"DescUnnamedNotAllowed"};
  Refusal noSuchInfoType{"HY096", u"GetInfoPropNotFound"};
  Refusal invalidPrecision{"HY104", u"InvalidPrecision"};
  Refusal unknownDirection{"HY105", u"InvalidParameterType"};
  Refusal onlyFetchesNext{"HY106", u"FetchTypeNotSupported"};
  Refusal rowUnusable{"HY109", u"InvalidCursorPos"};
  Refusal noPositionedUpdates{"HY109", u"InvalidForwardSetPosOper"};
  Refusal parametersNotDescribed{"HYC00", u"AutoPopIpdNotSupported"};
  Refusal catalogsUnsupported{"HYC00", u"CatalogNameNotSupported"};
  Refusal schemasUnsupported{"HYC00", u"SchemaNotSupported"};
  Refusal bookmarksUnsupported{"HYC00", u"BookmarkColumnNotSupported"};
  Refusal asyncUnsupported{"HYC00", u"SetAsyncEnabNotSupported"};
  Refusal cTypeUnsupported{"HYC00", u"SqlCTypeNotSupported"};
  Refusal transactionsUnsupported{"HYC00", u"TransNotSupported"};
  Refusal dataSourceNotFound{"IM002", u"InvalidDSN"};
};
// Being constexpr, it lets kSequence and kTooLate copy its members at compile time.
inline constexpr Errors kErrors;

// For the tables that say what each state answers.
inline constexpr Refusal kRuns, kSequence = kErrors.functionSequence, kTooLate = kErrors.attributeTooLate;

}  // namespace Kovra::ODBC
