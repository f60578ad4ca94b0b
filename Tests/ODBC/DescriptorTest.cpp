#include <thread>

#include "CursorFixture.h"
#include "ODBC/Descriptor/ImplParamDescriptor.h"
#include "ODBC/Descriptor/ImplRowDescriptor.h"

namespace Kovra::ODBC {
namespace {

class DescriptorTest : public CursorFixture {
 protected:
  DescriptorTest() {
    m_descriptors["ARD"] = m_ard;
    m_descriptors["APD"] = MakeDescriptor(AppDescriptor::Kind::Parameter);
    m_descriptors["explicit"] = MakeDescriptor(AppDescriptor::Kind::Explicit);
    m_descriptors["IPD"] = HandleMap::Create<ImplParamDescriptor>(m_owner);
    m_descriptors["IRD"] = m_ird = HandleMap::Create<ImplRowDescriptor>(m_owner);
  }

  SQLHANDLE GetHandle(const std::string& name) { return m_descriptors.at(name)->GetHandle(); }

  // Reads a numeric field and returns "VALUE:SIZE", where SIZE is the reported size in bytes. If the call
  // doesn't succeed, it returns the SQLSTATE or "NO_DATA".
  std::string Get(const std::string& name, SQLSMALLINT record, SQLSMALLINT field) {
    std::int64_t value = 0;
    SQLINTEGER length = 0;
    const SQLRETURN result = SQLGetDescField(GetHandle(name), record, field, &value, 0, &length);
    if (result != SQL_SUCCESS) return GetOutcome(result, name);
    if (length == 2) value = static_cast<std::int16_t>(value);
    if (length == 4) value = static_cast<std::int32_t>(value);
    return std::to_string(value) + ":" + std::to_string(length);
  }
  std::string GetText(const std::string& name, SQLSMALLINT record, SQLSMALLINT field) {
    char value[100] = "";
    const SQLRETURN result = SQLGetDescField(GetHandle(name), record, field, value, sizeof value, nullptr);
    return result == SQL_SUCCESS ? value : GetOutcome(result, name);
  }
  std::string Set(const std::string& name, SQLSMALLINT record, SQLSMALLINT field, void* value) {
    return GetOutcome(SQLSetDescField(GetHandle(name), record, field, value, 0), name);
  }
  std::string Set(const std::string& name, SQLSMALLINT record, SQLSMALLINT field, SQLLEN value) {
    return Set(name, record, field, reinterpret_cast<void*>(value));
  }
  std::string GetOutcome(SQLRETURN result, const std::string& name) {
    if (result == SQL_NO_DATA) return "NO_DATA";
    return GetRecords(SQL_HANDLE_DESC, GetHandle(name), false);
  }

  std::map<std::string, std::shared_ptr<Descriptor>> m_descriptors;
  std::shared_ptr<ImplRowDescriptor> m_ird;
};

TEST_F(DescriptorTest, FieldsReflectTheBindings) {
  EXPECT_EQ(Get("ARD", 0, SQL_DESC_ALLOC_TYPE), "1:2");
  EXPECT_EQ(Get("explicit", 0, SQL_DESC_ALLOC_TYPE), "2:2");
  EXPECT_EQ(Get("ARD", 0, SQL_DESC_ARRAY_SIZE), "1:8");
  EXPECT_EQ(Get("ARD", 0, SQL_DESC_BIND_TYPE), "0:4");  // an SQLINTEGER, unlike its statement attribute
  EXPECT_EQ(Get("ARD", 0, SQL_DESC_COUNT), "0:2");
  EXPECT_EQ(Get("ARD", 0, SQL_DESC_CONCISE_TYPE), "99:2");
  EXPECT_EQ(Get("ARD", 1, SQL_DESC_CONCISE_TYPE), "NO_DATA");

  char buffer[20];
  SQLLEN length;
  m_ard->Bind(3, SQL_C_CHAR, buffer, sizeof buffer, &length);
  EXPECT_EQ(Get("ARD", 0, SQL_DESC_COUNT), "3:2");
  EXPECT_EQ(Get("ARD", 2, SQL_DESC_CONCISE_TYPE), "99:2");
  EXPECT_EQ(Get("ARD", 3, SQL_DESC_CONCISE_TYPE), "1:2");
  EXPECT_EQ(Get("ARD", 3, SQL_DESC_OCTET_LENGTH), "20:8");
  EXPECT_EQ(Get("ARD", 3, SQL_DESC_LENGTH), "1:8");
  EXPECT_EQ(Get("ARD", 3, SQL_DESC_NUM_PREC_RADIX), "0:4");
  EXPECT_EQ(Get("ARD", 3, SQL_DESC_DATA_PTR), std::to_string(reinterpret_cast<std::intptr_t>(buffer)) + ":8");
  m_ard->DropRecord(3);
  EXPECT_EQ(Get("ARD", 0, SQL_DESC_COUNT), "0:2");
}

TEST_F(DescriptorTest, EachKindRejectsInvalidFieldsAndValues) {
  struct Case {
    const char* descriptor;
    SQLSMALLINT record, field;
    SQLLEN value;
    const char* get;
    const char* set;
  };
  const Case cases[] = {
      {"ARD", -1, SQL_DESC_COUNT, 0, "07009", "07009"},
      {"ARD", 0, SQL_DESC_COUNT, -1, "0:2", "07009"},
      {"ARD", 0, SQL_DESC_ALLOC_TYPE, 1, "1:2", "HY091"},
      {"ARD", 0, SQL_DESC_ROWS_PROCESSED_PTR, 0, "HY091", "HY091"},
      {"ARD", 0, SQL_DESC_NUM_PREC_RADIX, 10, "0:4", "HY091"},
      {"ARD", 0, 4711, 0, "HY091", "HY091"},
      {"ARD", 0, SQL_DESC_CONCISE_TYPE, SQL_VARCHAR, "99:2", "HY021"},
      {"ARD", 0, SQL_DESC_TYPE, SQL_TYPE_DATE, "99:2", "HY021"},
      {"ARD", 0, SQL_DESC_OCTET_LENGTH, -1, "0:8", "HY090"},
      {"APD", 0, SQL_DESC_TYPE, SQL_C_CHAR, "07009", ""},
      {"IPD", 1, SQL_DESC_TYPE, SQL_C_DEFAULT, "07009", "HY021"},
      {"IPD", 0, SQL_DESC_TYPE, SQL_VARCHAR, "07009", "07009"},
      {"IPD", 0, SQL_DESC_COUNT, 1, "0:2", ""},
      {"IPD", 1, SQL_DESC_PARAMETER_TYPE, SQL_PARAM_INPUT_OUTPUT_STREAM, "1:2", "HY105"},
      {"IPD", 1, SQL_DESC_UNNAMED, SQL_NAMED, "1:2", "HY092"},
      {"IPD", 0, SQL_DESC_ARRAY_SIZE, 1, "HY091", "HY091"},
      {"IPD", 1, SQL_DESC_UNSIGNED, 1, "1:2", "HY091"},
      {"IRD", 0, SQL_DESC_COUNT, 1, "HY007", "HY016"},
      {"IRD", 1, SQL_DESC_NAME, 1, "HY007", "HY016"},
      {"IRD", 0, SQL_DESC_ARRAY_SIZE, 1, "HY091", "HY016"},
      {"IRD", 0, SQL_DESC_ROWS_PROCESSED_PTR, 0, "0:8", ""},
  };
  for (const Case& test : cases) {
    const auto label = std::string(test.descriptor) + " " + std::to_string(test.field);
    EXPECT_EQ(Get(test.descriptor, test.record, test.field), test.get) << label;
    EXPECT_EQ(Set(test.descriptor, test.record, test.field, test.value), test.set) << label;
  }
  // No kind of descriptor supports these fields.
  for (const SQLSMALLINT field : {SQL_DESC_MAXIMUM_SCALE, SQL_DESC_MINIMUM_SCALE, SQL_DESC_ROWVER}) {
    for (const auto& [name, descriptor] : m_descriptors) EXPECT_EQ(Get(name, 1, field), "HY091") << name;
  }
}

TEST_F(DescriptorTest, TypeAndIntervalCodeStayConsistent) {
  EXPECT_EQ(Set("ARD", 1, SQL_DESC_TYPE, SQL_INTERVAL), "HY021");
  EXPECT_EQ(Get("ARD", 0, SQL_DESC_COUNT), "0:2");
  EXPECT_EQ(Set("ARD", 1, SQL_DESC_DATETIME_INTERVAL_CODE, SQL_CODE_DAY), "");
  EXPECT_EQ(Set("ARD", 1, SQL_DESC_TYPE, SQL_INTERVAL), "");
  EXPECT_EQ(Get("ARD", 1, SQL_DESC_CONCISE_TYPE), "103:2");
  // A new code must update the concise type, or the buffer would be written as the old interval type.
  EXPECT_EQ(Set("ARD", 1, SQL_DESC_DATETIME_INTERVAL_CODE, SQL_CODE_DAY_TO_SECOND), "");
  EXPECT_EQ(Get("ARD", 1, SQL_DESC_CONCISE_TYPE), "110:2");
  EXPECT_EQ(Set("ARD", 1, SQL_DESC_DATETIME_INTERVAL_CODE, SQLLEN{0}), "");
  EXPECT_EQ(Set("ARD", 1, SQL_DESC_DATA_PTR, this), "HY021");

  EXPECT_EQ(Set("ARD", 1, SQL_DESC_CONCISE_TYPE, SQL_C_NUMERIC), "");
  EXPECT_EQ(Set("ARD", 1, SQL_DESC_PRECISION, -5), "");
  EXPECT_EQ(Set("ARD", 1, SQL_DESC_DATA_PTR, this), "HY104");
}

TEST_F(DescriptorTest, SetDescRecAndGetDescRecRoundTrip) {
  const SQLHANDLE ard = GetHandle("ARD");
  SQLLEN length = 0, indicator = 0;
  ASSERT_EQ(SQLSetDescRec(ard, 1, SQL_DATETIME, SQL_CODE_TIMESTAMP, 16, 3, 0, this, &length, &indicator),
            SQL_SUCCESS);
  SQLSMALLINT type = 0, subType = 0, precision = 0, scale = 0, nullable = 77;
  ASSERT_EQ(
      SQLGetDescRec(ard, 1, nullptr, 0, nullptr, &type, &subType, &length, &precision, &scale, &nullable),
      SQL_SUCCESS);
  EXPECT_EQ((std::array{type, subType, precision, nullable}), (std::array<SQLSMALLINT, 4>{9, 3, 3, 77}));
  EXPECT_EQ(length, 16);
  EXPECT_EQ(m_ard->GetBindings().at(0).second.indicator, &indicator);

  EXPECT_EQ(SQLSetDescRec(GetHandle("APD"), 0, SQL_C_CHAR, 0, 1, 0, 0, nullptr, nullptr, nullptr), SQL_ERROR);
  EXPECT_EQ(GetOutcome(SQL_ERROR, "APD"), "07009");
  EXPECT_EQ(SQLSetDescRec(GetHandle("IRD"), 1, SQL_C_CHAR, 0, 1, 0, 0, nullptr, nullptr, nullptr), SQL_ERROR);
  EXPECT_EQ(GetOutcome(SQL_ERROR, "IRD"), "HY016");
}

TEST_F(DescriptorTest, DescribesTheColumnsOfAResult) {
  const auto columns = std::make_shared<DSI::DSIResultSetColumns>();
  const auto add = [&](SQLSMALLINT type, std::size_t length, const char16_t* name, auto change) {
    auto metadata = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(type);
    change(*metadata);
    DSI::DSIColumnMetadata columnMetadata;
    columnMetadata.columnLength = length;
    columnMetadata.name = columnMetadata.label = name;
    columnMetadata.isUnnamed = !*name;
    columns->AddColumn({std::move(metadata), std::move(columnMetadata)});
  };
  add(SQL_WVARCHAR, 10, u"wide", [](auto&) {});
  add(SQL_VARCHAR, 65'536, u"text", [](auto&) {});
  add(SQL_DECIMAL, 0, u"price", [](auto& type) { type.SetPrecision(10), type.SetScale(2); });
  add(SQL_TYPE_TIMESTAMP, 0, u"", [](auto& type) { type.SetPrecision(3); });
  add(SQL_DOUBLE, 0, u"real", [](auto&) {});

  struct Case {
    SQLSMALLINT field;
    std::array<const char*, 5> values;
  };
  const Case cases[] = {
      {SQL_DESC_CONCISE_TYPE, {"-9:2", "12:2", "3:2", "93:2", "8:2"}},
      {SQL_DESC_TYPE, {"-9:2", "12:2", "3:2", "9:2", "8:2"}},
      {SQL_DESC_LENGTH, {"10:8", "65536:8", "10:8", "23:8", "15:8"}},
      {SQL_DESC_OCTET_LENGTH, {"20:8", "262144:8", "12:8", "16:8", "8:8"}},
      {SQL_DESC_PRECISION, {"10:2", "32767:2", "10:2", "3:2", "53:2"}},
      {SQL_DESC_SCALE, {"0:2", "0:2", "2:2", "3:2", "0:2"}},
      {SQL_DESC_DISPLAY_SIZE, {"40:8", "65536:8", "12:8", "23:8", "24:8"}},
      {SQL_COLUMN_PRECISION, {"10:4", "65536:4", "10:4", "23:4", "15:4"}},
      {SQL_DESC_NULLABLE, {"2:2", "2:2", "2:2", "2:2", "2:2"}},
      {SQL_DESC_UNNAMED, {"0:2", "0:2", "0:2", "1:2", "0:2"}},
      {SQL_DESC_NUM_PREC_RADIX, {"0:4", "0:4", "10:4", "0:4", "2:4"}},
  };
  m_ird->SetColumns(columns);
  EXPECT_EQ(m_ird->GetColumnCount(), 5);
  for (const Case& test : cases) {
    for (SQLSMALLINT i = 0; i < 5; ++i)
      EXPECT_EQ(Get("IRD", i + 1, test.field), test.values[i]) << test.field << " of column " << i + 1;
  }
  EXPECT_EQ(GetText("IRD", 1, SQL_DESC_NAME), "wide");
  EXPECT_EQ(GetText("IRD", 4, SQL_DESC_NAME), "");
  EXPECT_EQ(GetText("IRD", 2, SQL_DESC_TYPE_NAME), "VARCHAR");
  EXPECT_EQ(Get("IRD", 0, SQL_DESC_TYPE), "07009");
  EXPECT_EQ(Get("IRD", 6, SQL_DESC_TYPE), "NO_DATA");
  EXPECT_EQ(StateOf([&] { m_ird->GetColumnField(6, SQL_DESC_TYPE); }), "07009");

  // A query without columns differs from no query at all.
  m_ird->SetColumns(nullptr);
  EXPECT_EQ(Get("IRD", 0, SQL_DESC_COUNT), "NO_DATA");
  m_ird->ClearColumns();
  EXPECT_EQ(Get("IRD", 0, SQL_DESC_COUNT), "HY007");
}

TEST_F(DescriptorTest, CopiesAreIndependent) {
  std::int64_t buffer;
  SQLLEN length, offset;
  m_ard->Bind(2, SQL_C_TYPE_TIMESTAMP, &buffer, 0, &length);
  Set("ARD", 0, SQL_DESC_BIND_OFFSET_PTR, &offset);
  const SQLHANDLE ard = GetHandle("ARD"), other = GetHandle("explicit");
  ASSERT_EQ(SQLCopyDesc(ard, other), SQL_SUCCESS);
  m_ard->DropRecords();
  for (const SQLSMALLINT field : {SQL_DESC_DATA_PTR, SQL_DESC_INDICATOR_PTR, SQL_DESC_OCTET_LENGTH_PTR})
    EXPECT_NE(Get("explicit", 2, field), "0:8");
  EXPECT_EQ(Get("explicit", 2, SQL_DESC_PRECISION), "6:2");
  EXPECT_EQ(Get("explicit", 0, SQL_DESC_ALLOC_TYPE), "2:2");
  EXPECT_EQ(Get("explicit", 0, SQL_DESC_COUNT), "2:2");
  EXPECT_NE(Get("explicit", 0, SQL_DESC_BIND_OFFSET_PTR), "0:8");
  EXPECT_EQ(SQLCopyDesc(other, other), SQL_SUCCESS);
  EXPECT_EQ(Get("explicit", 0, SQL_DESC_COUNT), "2:2");

  // An IRD can be copied to an application descriptor if its SQL type codes are also valid C type codes.
  const auto copy = [&](Table& table) {
    m_ird->SetColumns(table.GetSelectColumns());
    return GetOutcome(SQLCopyDesc(GetHandle("IRD"), other), "explicit");
  };
  Table numbers({TableColumn{SQL_INTEGER}, TableColumn{SQL_DOUBLE}}), texts({TableColumn{SQL_VARCHAR}});
  EXPECT_EQ(copy(numbers), "");
  EXPECT_EQ(Get("explicit", 2, SQL_DESC_TYPE), "8:2");
  EXPECT_EQ(Get("explicit", 2, SQL_DESC_DATA_PTR), "0:8");
  EXPECT_EQ(copy(texts), "HY021");
  EXPECT_EQ(GetOutcome(SQLCopyDesc(ard, GetHandle("IRD")), "IRD"), "HY016");
  m_ird->ClearColumns();
  EXPECT_EQ(GetOutcome(SQLCopyDesc(GetHandle("IRD"), other), "explicit"), "HY007");
}

// Two threads copy descriptors in opposite directions, while a third binds columns and a fourth fetches.
TEST_F(DescriptorTest, ThreadsMayShareDescriptors) {
  constexpr int kRounds = 2'000;
  std::int64_t buffer = 0;
  const SQLHANDLE ard = GetHandle("ARD"), other = GetHandle("explicit");
  const auto repeat = [](auto body) {
    return std::thread([body] {
      for (int i = 0; i < kRounds; ++i) body(i);
    });
  };
  const TableColumn column{SQL_BIGINT, std::vector<Cell>(kRounds, BytesOf(5L))};
  Table table({column, column, column});
  const auto cursor = Open(table);
  std::thread threads[] = {
      repeat([&](int) { SQLCopyDesc(ard, other); }),
      repeat([&](int) { SQLCopyDesc(other, ard); }),
      repeat([&](int i) {
        m_ard->Bind(static_cast<SQLUSMALLINT>(1 + i % 3), SQL_C_SBIGINT, &buffer, 0, nullptr);
        if (i % 10 == 0) m_ard->DropRecords();
      }),
      repeat(
          [&](int) { EXPECT_EQ(cursor->Fetch(SQL_FETCH_NEXT, 1, *m_ard, nullptr, nullptr), SQL_SUCCESS); }),
  };
  for (std::thread& thread : threads) thread.join();
  EXPECT_LE(m_ard->GetBindings().size(), 3u);
}

}  // namespace
}  // namespace Kovra::ODBC
