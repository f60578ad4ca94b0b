/*
 * Feeds hand-made record batches to a BatchReader and compares the rows and diagnostics that come
 * out as one text. MakeBatch turns columns of raw bytes into a batch, DescribeColumns derives the
 * result columns, and Rows connects the reader to the fetch loop of Session. Most cases describe
 * the columns from one batch and then read another, because later batches of a query may differ
 * from the first. The text lists the rows first and the posted warnings or errors after them.
 */
#include "Halvo/DataEngine/BatchReader.h"

#include <gmock/gmock.h>
#include <sql.h>
#include <sqlext.h>
#include <sys/resource.h>

#include "DSI/Client/DSISimpleResultSet.h"
#include "DrillClient/VectorBuilder.h"
#include "Session.h"

namespace Kovra::Halvo {
namespace {

using Drill::DataMode;
using Drill::FieldMetadata;
using Drill::MinorType;
using testing::AllOf;
using testing::HasSubstr;
using testing::ResultOf;
using testing::StartsWith;

// One field with its values, each given as the raw bytes that the vector stores. The number of
// strings is the number of rows, and nothing here checks that the columns of a batch agree on it.
struct Column {
  Column(const char* name, MinorType type, std::vector<std::string> values,
         DataMode mode = DataMode::Optional)
      : field{name, type, mode}, values(std::move(values)) {}

  FieldMetadata field;
  std::vector<std::string> values;
};

// Copies the object's memory, so the width of the argument's type matters: Bytes(7) has four
// bytes, and a BIGINT value needs Bytes(std::int64_t{7}).
template <class T>
std::string Bytes(T value) {
  return {reinterpret_cast<const char*>(&value), sizeof(value)};
}

// Builds one vector per column in the given order. Columns of unequal length are accepted, which
// one test uses to produce a damaged batch.
Drill::RecordBatch MakeBatch(const std::vector<Column>& columns) {
  std::vector<FieldMetadata> fields;
  std::vector<Drill::ValueVector> vectors;
  for (const auto& [field, values] : columns) {
    fields.push_back(field);
    Drill::VectorBuilder builder(field.minorType);
    for (const std::string& value : values) builder.append(value);
    vectors.push_back(builder.take());
  }
  return {std::make_shared<const std::vector<FieldMetadata>>(std::move(fields)), std::move(vectors)};
}

// A result set that reads the batches that a test supplies.
class Rows : public DSI::DSISimpleResultSet {
 public:
  // The columns are copied into m_columns first, because the body moves the parameter into the
  // reader.
  Rows(Session& session, ResultColumns columns)
      : m_columns(columns), m_reader(session.GetStatement(), LongValues::Truncate) {
    m_reader.SetColumns(std::move(columns));
  }
  std::string Read(const Drill::RecordBatch& batch) {
    m_reader.SetBatch(batch);
    // Move increments before it compares, so SIZE_MAX wraps to 0 and the first call lands on the
    // first row. Resetting it here lets one object read several batches in turn.
    m_row = SIZE_MAX;
    m_rowCount = batch.getNumRecords();
    return Session::Fetch(*this);
  }

  ResultColumns GetSelectColumns() const override { return m_columns; }
  bool Move() override {
    // Receives the index of the row being entered. After the last row this equals the row count,
    // so the reader is called once more before the fetch loop ends.
    m_reader.WarnOfTruncations(++m_row);
    return m_row < m_rowCount;
  }
  void RetrieveData(std::uint16_t column, Support::SqlData& target) override {
    m_reader.Read(m_row, column, target);
  }
  void CloseCursor() override {}

 private:
  ResultColumns m_columns;
  BatchReader m_reader;
  std::size_t m_row = 0, m_rowCount = 0;
};

// Describes and reads the same batch, for tests in which the columns don't change. Both steps run
// inside Describe, so diagnostics from either one end up in the text.
std::string Read(Session& session, const Drill::RecordBatch& batch) {
  return session.Describe([&] {
    return Rows(session, DescribeColumns(batch, session.GetStatement().GetSettings())).Read(batch);
  });
}

TEST(BatchReader, WarnsWhenFieldsDifferFromTheColumns) {
  const Column number("a", MinorType::INT, {Bytes(7)}), text("b", MinorType::VARCHAR, {"x"});
  const auto good = MakeBatch({number, text});
  // Fields are matched by name, regardless of position and case, but an exact match wins: with A=8
  // and a=7, column a reads 7. A missing field reads as NULL without a warning, while a surplus
  // one is reported as late-appearing. In the last case, b has one value and a has none, so the
  // batch is rejected before any row is returned.
  const struct {
    Drill::RecordBatch batch;
    const char* rows;
    const char* warning;
  } cases[] = {
      {MakeBatch({number, text}), "7|x\n", ""},
      {MakeBatch({number}), "7|NULL\n", ""},
      {MakeBatch({number, text, text}), "7|x\n", "Late-appearing"},
      {MakeBatch({text, {"A", MinorType::INT, {Bytes(7)}}}), "7|x\n", ""},
      {MakeBatch({{"A", MinorType::INT, {Bytes(8)}}, number, text}), "7|x\n", "Late-appearing"},
      {MakeBatch({{"c", MinorType::INT, {Bytes(8)}}, text}), "NULL|x\n", "Late-appearing"},
      {MakeBatch({{"a", MinorType::INT, {Bytes(7)}, DataMode::Repeated}, text}), "NULL|x\n",
       "Column 1 a: [Data Mode = REPEATED, Minor Types = INT]"},
      {MakeBatch({text, {"a", MinorType::INT, {}}}), "", "damaged"},
  };
  Session session;
  for (const auto& [batch, rows, warning] : cases) {
    const auto columns = DescribeColumns(good, session.GetStatement().GetSettings());
    Rows result(session, columns);
    // The matching batch is read first and outside Describe, so the output below belongs to the
    // changed batch alone.
    EXPECT_EQ(result.Read(good), "7|x\n");
    const std::string output = session.Describe([&] { return result.Read(batch); });
    if (warning[0] == '\0') {
      EXPECT_EQ(output, rows);
    } else {
      EXPECT_THAT(output, AllOf(StartsWith(rows), HasSubstr(warning)));
    }
  }

  // With this property off, a missing column is reported too. The check reuses cases[1], the batch
  // without b, so that entry has to keep its position.
  Session withoutJson("AdvancedProperties=UseComplexTypeToJson=0");
  Rows result(withoutJson, DescribeColumns(good, withoutJson.GetStatement().GetSettings()));
  EXPECT_EQ(result.Read(good), "7|x\n");
  EXPECT_THAT(withoutJson.Describe([&] { return result.Read(cases[1].batch); }),
              HasSubstr("late-disappearing"));
}

// A batch of a few kilobytes can claim thousands of columns with 65,536 rows each.
TEST(BatchReader, ColumnsWithoutValuesTakeNoMemoryPerRow) {
  // 3000 columns of 65,536 rows are 196,608,000 values. Even one byte for each would take about
  // 192,000 kilobytes, well above the limit of 100,000 checked below.
  constexpr std::size_t kColumns = 3000, kRows = 65'536;
  const auto makeBatch = [&](MinorType type) {
    std::vector<FieldMetadata> fields;
    for (std::size_t i = 0; i < kColumns; ++i) fields.push_back({"c" + std::to_string(i), type});
    Drill::VectorBuilder nulls(type, kRows);
    for (std::size_t i = 0; i < kRows; ++i) nulls.appendNull();
    return Drill::RecordBatch(std::make_shared<const std::vector<FieldMetadata>>(std::move(fields)),
                              std::vector(kColumns, nulls.take()));
  };
  // The peak never falls, so memory that SetBatch allocates and frees again is still counted.
  const auto getPeak = [] {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;  // in kilobytes
  };
  Session session;
  BatchReader reader(session.GetStatement(), LongValues::Truncate);
  // The columns are described as INT, so that the BIGINT batch below changes the type of every
  // column.
  reader.SetColumns(DescribeColumns(makeBatch(MinorType::INT), session.GetStatement().GetSettings()));
  const auto before = getPeak();
  reader.SetBatch(makeBatch(MinorType::BIGINT));
  // This batch is given a row count but no fields, which covers absent columns as well as changed
  // ones.
  reader.SetBatch(Drill::RecordBatch(kRows));
  EXPECT_LT(getPeak() - before, 100'000);
}

TEST(BatchReader, ConvertsAChangedTypeOnlyWithoutLoss) {
  using enum MinorType;
  // kDay is 24 * 60 * 60 * 1000 milliseconds. kFirstInexact is 2^53 + 1, the smallest positive
  // integer that a double can't represent.
  constexpr std::int64_t kDay = 86'400'000, kFirstInexact = (std::int64_t{1} << 53) + 1;
  // `first` is the type that the column was described with, and `later` is the type that the batch
  // delivers. A value is kept only if the column can express it exactly: 2^31 is one too large for
  // INT, the double 0.1 differs from the nearest float, and kDay + 1 has a millisecond that DATE
  // can't hold. Text becomes a number only in its usual spelling, so "12" is kept and "007" is
  // lost.
  const struct {
    MinorType first, later;
    std::string value;
    const char* expected;  // null if the value is lost
  } cases[] = {
      {INT, BIGINT, Bytes(std::int64_t{7}), "7"},
      {INT, BIGINT, Bytes(std::int64_t{1} << 31), nullptr},
      {INT, UINT4, Bytes(UINT32_MAX), nullptr},
      {UINT4, INT, Bytes(-1), "-1"},
      {FLOAT8, BIGINT, Bytes(std::int64_t{1}), "1"},
      {FLOAT8, BIGINT, Bytes(kFirstInexact), nullptr},
      {BIGINT, FLOAT8, Bytes(2.0), "2"},
      {BIGINT, FLOAT8, Bytes(2.5), nullptr},
      {FLOAT4, FLOAT8, Bytes(0.5), "0.5"},
      {FLOAT4, FLOAT8, Bytes(0.1), nullptr},
      {VARDECIMAL, INT, Bytes(7), "7"},
      {VARDECIMAL, FLOAT8, Bytes(1.25), "1.25"},
      {VARDECIMAL, FLOAT8, Bytes(1.255), nullptr},
      {INT, VARDECIMAL, "7.00", "7"},
      {FLOAT8, VARDECIMAL, "0.10", "0.1"},
      {VARCHAR, BIGINT, Bytes(std::int64_t{1}), "1"},
      {VARCHAR, FLOAT8, Bytes(0.1 + 0.2), "0.30000000000000004"},
      {VARCHAR, DATE, Bytes(kDay), "1970-01-02"},
      {VARCHAR, VARBINARY, "x", nullptr},
      {VARCHAR, INTERVALYEAR, "1-2", "1-02"},
      {BIGINT, VARCHAR, "12", "12"},
      {BIGINT, VARCHAR, "007", nullptr},
      {BIGINT, VARCHAR, "", nullptr},
      {BIGINT, VARCHAR, "x", nullptr},
      {BIT, INT, Bytes(2), nullptr},
      {TIMESTAMP, DATE, Bytes(kDay), "1970-01-02 00:00:00"},
      {DATE, TIMESTAMP, Bytes(kDay), "1970-01-02"},
      {DATE, TIMESTAMP, Bytes(kDay + 1), nullptr},
      {TIMESTAMP, TIME, Bytes(1000), nullptr},
      {TIMESTAMP, DATE, Bytes(INT64_MAX), nullptr},
      {DATE, INT, Bytes(1), nullptr},
      {INT, INTERVALYEAR, "1-2", nullptr},
  };
  const auto makeBatch = [](MinorType type, std::vector<std::string> values) {
    Column column("a", type, std::move(values));
    // Five digits with two after the point: 1.25 fits, while 1.255 would need a third decimal and
    // is lost.
    if (type == VARDECIMAL) std::tie(column.field.precision, column.field.scale) = std::pair(5, 2);
    return MakeBatch({column});
  };
  Session session;
  for (const auto& [first, later, value, expected] : cases) {
    SCOPED_TRACE(testing::Message() << int(later) << " as " << int(first) << ": "
                                    << testing::PrintToString(value));
    // An empty batch is enough to describe the column, and the reader never sees a value of the
    // first type.
    Rows result(session, DescribeColumns(makeBatch(first, {}), session.GetStatement().GetSettings()));
    const std::string output = session.Describe([&] { return result.Read(makeBatch(later, {value})); });
    if (expected) {
      // The whole output is compared, so a converted value must not cause a warning either.
      EXPECT_EQ(output, std::string(expected) + '\n');
    } else {
      EXPECT_THAT(output, AllOf(StartsWith("NULL\nHY000"), HasSubstr("Column 1 a changed its type")));
    }
  }
}

// Text is measured in characters and binary data in bytes. "ẞẞẞẞ" has four characters in twelve
// bytes and stays whole, while "abcde" loses its fifth byte. Two values are shortened, so two
// warnings follow. The legacy setting returns both in full and posts nothing.
TEST(BatchReader, TruncatesValuesAtTheColumnLength) {
  const auto batch = MakeBatch({{"a", MinorType::VARCHAR, {"Grüß", "ẞẞẞẞ", "Grüße, 世界 🌍", ""}},
                                {"b", MinorType::VARBINARY, {"abcde", "abcd", "a", ""}}});
  constexpr char kWarning[] =
      "01004 [Kovra][Drill] (40027) The value was truncated to the column's maximum length of 4. Increase "
      "StringColumnLength in AdvancedProperties to read all of it.\n";
  Session truncating("AdvancedProperties=StringColumnLength=4");
  EXPECT_EQ(Read(truncating, batch),
            std::string("Grüß|61626364\nẞẞẞẞ|61626364\nGrüß|61\n|\n") + kWarning + kWarning);
  Session legacy("AdvancedProperties=StringColumnLength=4;UseLegacyBinaryAndCharacterRetrievalBehavior=1");
  EXPECT_EQ(Read(legacy, batch), "Grüß|6162636465\nẞẞẞẞ|61626364\nGrüße, 世界 🌍|61\n|\n");
}

TEST(BatchReader, ReadsUnsignedNumbersAndOldDates) {
  // One millisecond before the epoch has to become 23:59:59.999 of the previous day, so the
  // division into days and seconds must round down and not towards zero.
  constexpr std::int64_t kBefore1970 = -1;
  const auto batch = MakeBatch({{"a", MinorType::UINT1, {Bytes(std::uint8_t{UINT8_MAX})}},
                                {"b", MinorType::UINT2, {Bytes(std::uint16_t{UINT16_MAX})}},
                                {"c", MinorType::UINT4, {Bytes(UINT32_MAX)}},
                                {"d", MinorType::UINT8, {Bytes(UINT64_MAX)}},
                                {"e", MinorType::TIMESTAMP, {Bytes(kBefore1970)}},
                                {"f", MinorType::TIMESTAMPTZ, {Bytes(kBefore1970) + Bytes(3600)}},
                                {"g", MinorType::INTERVAL, {"-1-2-3 10:20:30.5"}}});
  // With UTC display, the 3600 stored after the TIMESTAMPTZ value doesn't shift the result:
  // columns e and f show the same time.
  Session session("AdvancedProperties=TimestampTZDisplayTimezone=utc");
  EXPECT_EQ(Read(session, batch),
            "255|65535|4294967295|18446744073709551615|1969-12-31 23:59:59.999|1969-12-31 23:59:59.999|-429 "
            "10:20:30.500000\n");
  // Values beyond the range of the ODBC structures must fail with a SQLSTATE instead of wrapping
  // around: 22008 for dates, 22015 for intervals.
  EXPECT_THAT(Read(session, MakeBatch({{"a", MinorType::DATE, {Bytes(INT64_MAX)}}})), HasSubstr("22008"));
  EXPECT_THAT(Read(session, MakeBatch({{"a", MinorType::INTERVAL, {"3000000-0-0 10:20:30"}}})),
              HasSubstr("22015"));
}

// Sets the time zone of the process for the lifetime of the object.
class TimeZone {
 public:
  // The variable belongs to the whole process, and tzset makes the C library read it again.
  explicit TimeZone(const char* name) {
    setenv("TZ", name, 1);
    tzset();
  }
  // Removes the variable instead of restoring an earlier value, so the lifetimes of two objects
  // must not overlap.
  ~TimeZone() {
    unsetenv("TZ");
    tzset();
  }
};

// A zoned value is eight bytes of milliseconds followed by four bytes for the zone, here 0.
std::string ReadZonedTime(Session& session, std::int64_t epochMilliseconds) {
  return Read(session, MakeBatch({{"a", MinorType::TIMESTAMPTZ, {Bytes(epochMilliseconds) + Bytes(0)}}}));
}

TEST(BatchReader, ConvertsZonedTimestampsToLocalTime) {
  // Midnight UTC on 1 January 10000, the first moment beyond the four-digit years. In New York it
  // is still 19:00 on 31 December 9999, so it can be returned there.
  constexpr std::int64_t kYear10000 = 253402300800000;
  Session session;
  {
    // Daylight saving time, standard time, and local mean time from before time zones were introduced.
    const TimeZone zone("America/New_York");
    EXPECT_EQ(ReadZonedTime(session, 1720000000123), "2024-07-03 05:46:40.123\n");
    EXPECT_EQ(ReadZonedTime(session, 1700000000000), "2023-11-14 17:13:20\n");
    EXPECT_EQ(ReadZonedTime(session, -3000000000001), "1874-12-07 13:43:57.999\n");
    EXPECT_EQ(ReadZonedTime(session, kYear10000), "9999-12-31 19:00:00\n");
    EXPECT_THAT(ReadZonedTime(session, INT64_MAX), HasSubstr("22008"));
  }
  // This zone is 14 hours ahead of UTC, so the last millisecond of 9999 in UTC already falls in
  // the year 10000 locally. The range has to be checked after the conversion to local time.
  const TimeZone zone("Pacific/Kiritimati");
  EXPECT_THAT(ReadZonedTime(session, kYear10000 - 1), HasSubstr("22008"));
}

TEST(BatchReader, WarnsOnceOfEachUnsupportedColumn) {
  const auto batch = MakeBatch({{"a", MinorType::INT, {Bytes(7)}, DataMode::Repeated},
                                {"b", MinorType::GENERIC_OBJECT, {"x"}},
                                {"c", MinorType{99}, {"x"}},
                                {"d", MinorType::INT, {Bytes(7)}}});
  Session session;
  // Four line ends are expected: one for the row and one for each of the three unsupported
  // columns. Column d shows that the others don't disturb it.
  EXPECT_THAT(Read(session, batch),
              AllOf(StartsWith("NULL|NULL|NULL|7\n"),
                    HasSubstr("Column 1 a: [Data Mode = REPEATED, Minor Types = INT]"),
                    HasSubstr("Column 2 b: [Data Mode = OPTIONAL, Minor Types = GENERIC_OBJECT]"),
                    HasSubstr("Column 3 c: [Data Mode = OPTIONAL, Minor Types = unknown]"),
                    ResultOf([](const std::string& text) { return std::ranges::count(text, '\n'); }, 4)));
}

TEST(BatchReader, HandlesIncompleteOrUnknownPreparedMetadata) {
  Drill::PreparedStatement statement;
  for (const char* type : {"TINYINT", "INTEGER", "GEOMETRY"}) {
    Drill::PreparedColumn& column = statement.columns.emplace_back();
    column.dataType = type;
    // No special handling is expected for 9: the column must report SQL_PRED_NONE and
    // SQL_ATTR_READWRITE_UNKNOWN instead of passing the number on.
    column.searchability = Drill::Searchability{9};
    column.updatability = Drill::Updatability{9};
  }
  Session session;
  const ResultColumns columns = DescribeColumns(statement, session.GetStatement().GetSettings());
  EXPECT_FALSE(columns->GetColumn(0).GetMetadata().IsUnsigned());
  EXPECT_FALSE(columns->GetColumn(1).GetMetadata().IsUnsigned());
  EXPECT_EQ(columns->GetColumn(0).GetColumnMetadata().searchable, SQL_PRED_NONE);
  EXPECT_EQ(columns->GetColumn(0).GetColumnMetadata().updatable, SQL_ATTR_READWRITE_UNKNOWN);
  // The warning is posted even if there are no rows.
  EXPECT_THAT(session.Describe([&] {
    // The object is created and dropped without a call to Read, so handing over the columns has to
    // be enough to post the warning. The name is empty because the prepared column has none.
    Rows(session, columns);
    return std::string();
  }),
              HasSubstr("Column 3 : [Data Mode = OPTIONAL, Minor Types = unknown]"));
}

TEST(BatchReader, KeepsThePreparedPositionsAndTakesTheTypesFromTheRows) {
  Drill::PreparedStatement statement;
  for (const auto& [name, type] :
       {std::pair{"c", "ANY"}, {"gone", "DECIMAL"}, {"c", "INTEGER"}, {"ä", "DATE"}}) {
    Drill::PreparedColumn& column = statement.columns.emplace_back();
    column.name = column.label = name;
    column.dataType = type;
    column.precision = 5;
    column.isNullable = false;
  }
  // The first c of the batch goes to the first prepared c and the second to the second, so they
  // become BIGINT and VARCHAR. Ä matches ä, which needs case folding beyond ASCII, and new is
  // appended at the end. The column gone keeps its prepared type, but it is nullable now because
  // it can only read as NULL.
  const auto batch = MakeBatch({{"new", MinorType::VARCHAR, {"n"}},
                                {"Ä", MinorType::INT, {Bytes(1)}, DataMode::Required},
                                {"c", MinorType::BIGINT, {Bytes(std::int64_t{7})}},
                                {"c", MinorType::VARCHAR, {"x"}}});
  Session session;
  const HVConnectionSettings& settings = session.GetStatement().GetSettings();
  const ResultColumns columns = DescribeColumns(batch, settings, *DescribeColumns(statement, settings));
  EXPECT_EQ(Session::DescribeColumns(columns.get()),
            "c SBIGINT(19), gone DECIMAL(5), c VARCHAR(65536), ä SINTEGER(10) NOT NULL, new VARCHAR(65536)");
  EXPECT_EQ(session.Describe([&] { return Rows(session, columns).Read(batch); }), "7|NULL|x|1|n\n");
}

}  // namespace
}  // namespace Kovra::Halvo
