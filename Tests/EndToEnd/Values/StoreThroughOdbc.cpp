/*
 * Store passes each value to a Sender that lives as long as the process, so successive conversions
 * share one connection and one statement handle. Send binds the value, refines the descriptor
 * record that the binding created, and then prepares, executes and fetches. The returned text is
 * the fetched column, with the SQLSTATE after it if execution gave a warning, or the SQLSTATE
 * alone if execution failed.
 */
#include "Store.h"

#include <sql.h>

#include <algorithm>

#include "EndToEnd/Application.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

// Implements Store through the ODBC API, so that the parameter conversion tests also run end to end. Each
// value is bound as a parameter of the test driver, which returns what its data source received.
namespace Kovra::Support {
namespace {

class Sender {
 public:
  std::string Send(std::int16_t cType, std::string value, std::int16_t sqlType, const StoreOptions& options) {
    SQLHSTMT const statement = m_application.statement;
    const auto type = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(sqlType);
    const int precision = options.precision >= 0 ? options.precision : type->GetPrecision();
    const bool isData = type->IsCharacterOrBinaryType(), isExact = type->IsExactNumericType();
    // A negative length means that none was given and becomes 0 for character and binary types.
    // Other types pass their precision here.
    const SQLULEN columnSize = isData ? std::max(options.length, 0) : precision;
    const auto digits = static_cast<SQLSMALLINT>(isExact ? std::max(options.scale, 0) : precision);

    // Taken before the padding byte is inserted, so it counts only the value itself.
    SQLLEN length = static_cast<SQLLEN>(value.size());
    value.insert(0, " ");  // misaligns the value
    Check(SQLBindParameter(statement, 1, SQL_PARAM_INPUT, cType, sqlType, columnSize, digits,
                           value.data() + 1, length, &length));
    // Has to follow SQLBindParameter, which fills the same descriptor record and would overwrite
    // these fields.
    SetBufferType(value.data() + 1, options);
    // SQLBindParameter cannot specify an encoding, a signedness or a leading precision, so the statement
    // makes the test data source describe the parameter.
    std::string sql = "?";
    const bool isUnusual = type->IsCharacterData() && options.encoding != EncodingType::Utf8;
    if (options.isUnsigned || isUnusual || (type->IsIntervalType() && options.length >= 0) ||
        type->IsIntegerType()) {
      // For example, an unsigned SQL_INTEGER (4) without a length gives "? describe 4u1;".
      sql += " describe " + std::to_string(sqlType);
      if (type->IsCharacterData()) sql += "e" + std::to_string(static_cast<int>(options.encoding));
      if (options.length >= 0) sql += "l" + std::to_string(options.length);
      if (type->IsIntervalType()) sql += "p" + std::to_string(precision);
      if (options.isUnsigned) sql += "u1";
      sql += ";";
    }
    Check(SQLPrepare(statement, ToSql(sql), SQL_NTS));
    const SQLRETURN result = SQLExecute(statement);
    // Read before SQLFetch, because the next call on the statement replaces its diagnostics.
    const std::string state = m_application.GetError().substr(0, 5);
    if (!SQL_SUCCEEDED(result)) return state;
    Check(SQLFetch(statement));
    const std::string text = m_application.GetText(1);
    // Closes the cursor so that the next call can execute the shared statement again.
    SQLFreeStmt(statement, SQL_CLOSE);
    return text + (result == SQL_SUCCESS_WITH_INFO ? " " + state : "");
  }

 private:
  void Check(SQLRETURN result) { EXPECT_EQ(result, SQL_SUCCESS) << m_application.GetError(); }

  void SetBufferType(void* value, const StoreOptions& options) {
    SQLHDESC descriptor = nullptr;
    SQLGetStmtAttr(m_application.statement, SQL_ATTR_APP_PARAM_DESC, &descriptor, 0, nullptr);
    const auto set = [&](SQLSMALLINT field, int number) {
      // A negative number means that the test doesn't specify the field, which then keeps what the
      // binding gave it.
      if (number < 0) return;
      EXPECT_EQ(SQLSetDescField(descriptor, 1, field, SQLPOINTER(SQLLEN(number)), 0), SQL_SUCCESS);
    };
    set(SQL_DESC_DATETIME_INTERVAL_PRECISION, options.cLeadingPrecision);
    set(SQL_DESC_PRECISION, options.cPrecision);
    set(SQL_DESC_SCALE, options.cScale);
    // Changing a field of a bound record unbinds it, so the data pointer is set again, and last.
    EXPECT_EQ(SQLSetDescField(descriptor, 1, SQL_DESC_DATA_PTR, value, 0), SQL_SUCCESS);
  }

  Application m_application{"DRIVER=TestDriver"};
};

}  // namespace

std::string Store(std::int16_t cType, std::string_view bytes, std::int16_t sqlType,
                  const StoreOptions& options) {
  static Sender sender;
  std::string value(bytes);
  if (cType == SQL_C_WCHAR)
    value = WideStringConverter::ConvertFromWString(kovra_wstring(value).GetView(), EncodingType::Utf16LE);
  return sender.Send(cType, std::move(value), sqlType, options);
}

}  // namespace Kovra::Support
