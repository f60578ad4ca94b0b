/*
 * Checks what a forward-only cursor writes to application buffers, through rowset fetches into
 * bound columns and through SQLGetData on the current row. A test usually builds a Table, binds
 * buffers in the descriptor m_ard, opens a cursor and fetches, then compares values, lengths, row
 * statuses and the SQLSTATEs that were posted or thrown. Tests with a batch size parameter put the
 * row-by-row path and the bulk path through the same expectations, which branch on the parameter
 * only where the two differ. Buffers prefilled with marker values reveal writes that shouldn't
 * happen. The descriptor holds plain pointers, so bound buffers must outlive the last fetch that
 * uses them.
 */
#include "CursorFixture.h"

#include <algorithm>
#include <thread>

#include "AllocationCounter.h"

namespace Kovra::ODBC {
namespace {

using namespace std::string_literals;

// Fills memory that the cursor shouldn't write. It is neither zero nor a byte of the expected
// data, so a stray terminator, length or digit shows up as a difference.
constexpr char kUntouched = '\x5A';

// Application memory together with its expected content. Every byte is compared, including the gaps between
// elements.
class Memory {
 public:
  // m_expected copies m_bytes, so m_bytes must stay the first of the two members: they are
  // initialized in the order of their declaration.
  explicit Memory(std::size_t size) : m_bytes(size, kUntouched), m_expected(m_bytes) {}

  // The address stays valid for the whole test, because Check refills the string in place and
  // nothing resizes it. The bindings can therefore be made once, before the first fetch.
  char* GetAddress(std::size_t offset) { return &m_bytes[offset]; }
  void Expect(std::size_t offset, const std::string& bytes) {
    // The range must lie inside the memory. Otherwise replace would lengthen the expectation, and
    // Check, which stops at the end of the shorter string, wouldn't compare the excess.
    m_expected.replace(offset, bytes.size(), bytes);
  }
  // Returns the offset of the first wrong byte, or -1 if there is none. It then resets the memory and the
  // expectation.
  std::ptrdiff_t Check() {
    const auto wrong = std::ranges::mismatch(m_bytes, m_expected).in1;
    const std::ptrdiff_t offset = wrong == m_bytes.end() ? -1 : wrong - m_bytes.begin();
    std::ranges::fill(m_bytes, kUntouched);
    std::ranges::fill(m_expected, kUntouched);
    return offset;
  }

 private:
  std::string m_bytes;
  std::string m_expected;
};

// Describes how the application binds its three columns.
struct Layout {
  SQLULEN rowsetSize;
  bool isByRow;  // kByRow or kByColumn
  // Number of bytes that the cursor adds to every bound address, for values, lengths and
  // indicators alike. It reaches the cursor through SQL_DESC_BIND_OFFSET_PTR.
  SQLLEN offset;
  std::size_t batchSize = 0;  // the table's batch size for bulk fetch; 0 fetches row by row
};

constexpr bool kByRow = true, kByColumn = false;

class RowsetTest : public CursorFixture, public testing::WithParamInterface<Layout> {};

TEST_P(RowsetTest, WritesOnlyToTheBoundBuffers) {
  // The descriptor receives the address of `offset`, not its value, so this copy has to live until
  // the last fetch.
  const auto [rowsetSize, isByRow, offset, batchSize] = GetParam();
  // Not a multiple of 3 or 1000, so the larger rowsets end with a partial one: 2500 = 833 * 3 + 1
  // = 2 * 1000 + 500.
  constexpr std::size_t kRows = 2'500;
  TableColumn numbers{SQL_BIGINT}, texts{SQL_VARCHAR}, wideTexts{SQL_WVARCHAR};
  for (std::size_t i = 0; i < kRows; ++i) {
    // The products soon exceed 32 bits (row 2499 has about 2.5 * 10^12), so a value cut to four
    // bytes would be noticed.
    numbers.cells.push_back(BytesOf(i * 1'000'000'007));
    // Rows 4, 9, 14 and so on are NULL in this column.
    texts.cells.push_back(i % 5 == 4 ? Cell() : "text " + std::to_string(i));
    // The prefix is the euro sign, three bytes in UTF-8 but a single UTF-16 code unit, so source
    // and target lengths differ.
    wideTexts.cells.push_back("\xE2\x82\xAC" + std::to_string(i));
  }
  Table table({numbers, texts, wideTexts}, batchSize);

  // Each Array locates the elements of one binding. The values take 8, 11 and 14 bytes. Every column has a
  // length, and the last column also has a separate indicator.
  struct Array {
    // Element i begins at start + i * step, before the bind offset is added.
    std::size_t start, step;
  };
  // Must exceed the extent of one row. The seven fields take 65 bytes and the six gaps between
  // them 18, so a row ends after 83 bytes and 7 unused bytes precede the next one.
  constexpr std::size_t kRowSize = 90;
  // Each call reserves the next free place, so the order of the calls decides the layout. By row,
  // only one element is reserved and the step is the row size. By column, the whole array is
  // reserved and the elements are adjacent. The 3 bytes after each reservation serve as a gap that
  // must stay untouched, and they also leave most fields unaligned.
  auto place = [&, next = std::size_t{16}](std::size_t size) mutable {
    const Array array{next, isByRow ? kRowSize : size};
    next += (isByRow ? size : size * rowsetSize) + 3;
    return array;
  };
  const Array values[] = {place(8), place(11), place(14)};
  const Array lengths[] = {place(8), place(8), place(8)}, indicator = place(8);
  // Large enough for both layouts: by row, 90 bytes per row are needed, and by column 65 bytes per
  // row plus 21 for the gaps. The rest is a margin in which overruns are detected.
  Memory memory(16 + 100 * (rowsetSize + 1) + offset);

  SQLHANDLE const ard = m_ard->GetHandle();
  // The C-style cast lets one lambda pass integers as well as pointers, including pointers to
  // const. A failed ASSERT in it leaves only the lambda, not the test.
  const auto set = [&](SQLSMALLINT record, SQLSMALLINT field, auto value) {
    ASSERT_EQ(SQLSetDescField(ard, record, field, (SQLPOINTER)(value), 0), SQL_SUCCESS);
  };
  set(0, SQL_DESC_BIND_TYPE, isByRow ? kRowSize : SQL_BIND_BY_COLUMN);
  set(0, SQL_DESC_BIND_OFFSET_PTR, &offset);
  // The buffer lengths leave room for the longest values, so nothing is truncated: "text 2499"
  // needs 10 bytes with its terminator, and the euro sign with four digits needs 12. By column
  // they are also the distance between elements, so they must equal the sizes given to `place`.
  const std::pair<SQLSMALLINT, SQLLEN> types[] = {{SQL_C_SBIGINT, 0}, {SQL_C_CHAR, 11}, {SQL_C_WCHAR, 14}};
  for (SQLUSMALLINT i = 0; i < 3; ++i) {
    m_ard->Bind(i + 1, types[i].first, memory.GetAddress(values[i].start), types[i].second,
                reinterpret_cast<SQLLEN*>(memory.GetAddress(lengths[i].start)));
  }
  set(3, SQL_DESC_INDICATOR_PTR, memory.GetAddress(indicator.start));

  const auto cursor = Open(table);
  // The additional last element is a guard. It must still be 99 after each fetch.
  std::vector<SQLUSMALLINT> status(rowsetSize + 1, 99);
  for (std::size_t first = 0; first < kRows; first += rowsetSize) {
    const std::size_t count = std::min(rowsetSize, kRows - first);
    for (std::size_t i = 0; i < count; ++i) {
      const std::size_t row = first + i;
      const auto expect = [&](Array array, const std::string& bytes) {
        // For example, with 1000 rows by column and an offset of 24, the texts start at 16 + 8000
        // + 3 = 8019, so the text of row 1 is expected at 24 + 8019 + 11 = 8054.
        memory.Expect(offset + array.start + i * array.step, bytes);
      };
      expect(values[0], BytesOf(std::int64_t(row * 1'000'000'007)));
      expect(lengths[0], BytesOf(SQLLEN{8}));
      // A NULL leaves the value's bytes as they were, and only its length is written. Bytes behind
      // the terminator of a shorter text aren't written either, since they have no expectation.
      if (row % 5 != 4) expect(values[1], "text " + std::to_string(row) + '\0');
      expect(lengths[1],
             BytesOf(row % 5 == 4 ? SQLLEN{SQL_NULL_DATA} : SQLLEN(5 + std::to_string(row).size())));
      const std::string digits = std::to_string(row);
      const std::u16string wide = u"\u20AC" + std::u16string(digits.begin(), digits.end());
      expect(values[2], BytesOf(wide + u'\0'));
      // The length counts bytes and leaves out the terminator. Row 12 has three code units, which
      // gives 6.
      expect(lengths[2], BytesOf(SQLLEN(wide.size() * 2)));
      // With a separate indicator, the byte count goes to the length buffer, and the indicator
      // only tells that the value isn't NULL.
      expect(indicator, BytesOf(SQLLEN{0}));
    }
    SQLULEN fetched = 99;
    ASSERT_EQ(cursor->Fetch(SQL_FETCH_NEXT, rowsetSize, *m_ard, status.data(), &fetched), SQL_SUCCESS)
        << TakeDiagnostics();
    ASSERT_EQ(fetched, count);
    // Check also resets both strings, so each rowset starts with untouched memory. In the partial
    // last rowset, this proves that the elements of the missing rows weren't written.
    ASSERT_EQ(memory.Check(), -1) << "after row " << first;
    for (std::size_t i = 0; i < rowsetSize; ++i)
      ASSERT_EQ(status[i], i < count ? SQL_ROW_SUCCESS : SQL_ROW_NOROW);
    ASSERT_EQ(status[rowsetSize], 99);
  }
  // The fetch after the last row must set the count to 0 and leave the bound memory alone.
  SQLULEN fetched = 99;
  EXPECT_EQ(cursor->Fetch(SQL_FETCH_NEXT, rowsetSize, *m_ard, status.data(), &fetched), SQL_NO_DATA);
  EXPECT_EQ(fetched, 0u);
  EXPECT_EQ(memory.Check(), -1);
}

// The batch sizes don't divide evenly into the rowsets, so a rowset has to continue in another
// batch. With batches of 4 and rowsets of 3, the second rowset takes row 3 from the first batch
// and rows 4 and 5 from the second.
INSTANTIATE_TEST_SUITE_P(Layouts, RowsetTest,
                         testing::Values(Layout{1, kByColumn, 0}, Layout{3, kByColumn, 0},
                                         Layout{1000, kByColumn, 24}, Layout{1, kByRow, 40},
                                         Layout{3, kByRow, 0}, Layout{1000, kByRow, 13},
                                         Layout{3, kByColumn, 0, 4}, Layout{1000, kByColumn, 24, 700},
                                         Layout{3, kByRow, 0, 1}, Layout{1000, kByRow, 13, 700}),
                         [](const auto& info) {
                           // GoogleTest requires unique names. The suffix separates layouts such
                           // as 3 by column with and without bulk fetch. The offset isn't part of
                           // the name, so a layout that differs only in it would need another
                           // suffix.
                           return (info.param.isByRow ? "ByRow" : "ByColumn") +
                                  std::to_string(info.param.rowsetSize) +
                                  (info.param.batchSize > 0 ? "Bulk" : "");
                         });

// A value that is read with several SQLGetData calls. `joined` is the expected concatenation of its parts.
struct PartsCase {
  const char* name;
  std::int16_t sqlType;
  std::string value;
  std::int16_t cType;
  std::string joined;
  // Bytes per code unit of the result, 1 or 2. It is also the size of the terminator, except for
  // SQL_C_BINARY, which has none.
  std::size_t unitSize;
  EncodingType encoding = EncodingType::Utf8;
};

class GetDataPartsTest : public CursorFixture, public testing::WithParamInterface<PartsCase> {};

TEST_P(GetDataPartsTest, PartsAddUpToTheValueForEveryBufferSize) {
  const PartsCase& param = GetParam();
  // Each capacity reads a row of its own. The longest result has 24 bytes, so capacities 1 to 29
  // use 29 of the 60 rows. A much longer case needs more rows.
  Table table({{param.sqlType, {60, param.value}, 5, param.encoding, param.value.size() % 2 == 0}});
  const auto cursor = Open(table);
  const std::string terminator(param.cType == SQL_C_BINARY ? 0 : param.unitSize, '\0');
  for (std::size_t capacity = 1; capacity <= param.joined.size() + 5; ++capacity) {
    ASSERT_EQ(cursor->Fetch(SQL_FETCH_NEXT, 1, *m_ard, nullptr, nullptr), SQL_SUCCESS);
    // A part makes progress only if at least one unit fits next to the terminator, which takes 4
    // bytes for UTF-16.
    const bool hasRoom = capacity >= param.unitSize + terminator.size();
    std::string joined;
    for (bool hasMore = true; hasMore;) {
      // The last 8 bytes lie beyond the capacity that GetData is told, and they must stay
      // untouched.
      std::string buffer(capacity + 8, kUntouched);
      SQLLEN length = 0;
      ASSERT_EQ(cursor->GetData(1, param.cType, buffer.data(), SQLLEN(capacity), &length, *m_ard),
                SQL_SUCCESS);
      // The reported length is what remained before this call, not what the call returned. It
      // therefore shrinks by the size of each part.
      ASSERT_EQ(length, SQLLEN(param.joined.size() - joined.size()));
      hasMore = TakeDiagnostics() == "01004 1/1";
      // The terminator counts too: "plain" is truncated at a capacity of 5 and complete at 6.
      ASSERT_EQ(hasMore, length + terminator.size() > capacity);
      ASSERT_EQ(buffer.substr(capacity), std::string(8, kUntouched));
      // Applies to UTF-16 with a capacity of 1. Not even the terminator fits, so there is no part
      // to look for.
      if (capacity < terminator.size()) break;
      // The terminator shows where a truncated part ends.
      std::size_t size = 0;
      // Steps by whole units, because the zero high byte of a UTF-16 letter next to another zero
      // byte could pass for a terminator. Without a terminator, a binary part is taken to fill the
      // capacity.
      while (size < capacity &&
             (terminator.empty() || buffer.compare(size, terminator.size(), terminator) != 0))
        size += param.unitSize;
      ASSERT_LE(size + terminator.size(), capacity);
      // The last part may be shorter than the buffer, and binary data has no terminator to show
      // its end, so its size comes from the length.
      joined += buffer.substr(0, hasMore ? size : length);
      // Without room for a unit, each call would return an empty part and the loop would never
      // end.
      if (!hasRoom) break;
      // Applications assume that a truncated part fills the buffer. A gap may remain only because a code
      // unit, or the pair of hexadecimal digits of a byte, is never split.
      const std::size_t gap = capacity - terminator.size() - size;
      // Hexadecimal text may leave a gap of one digit. With a capacity of 4, three digits would
      // fit beside the terminator, and a part of two digits is accepted.
      const std::size_t step = param.sqlType == SQL_VARBINARY ? 2 * param.unitSize : param.unitSize;
      ASSERT_TRUE(size > 0 && (!hasMore || gap < step)) << size << " of " << capacity;
    }
    ASSERT_EQ(joined, hasRoom ? param.joined : "") << capacity;
    // A value that was read completely has nothing left. If no unit ever fitted, the value is
    // still unread and the call succeeds.
    const SQLRETURN end = hasRoom ? SQL_NO_DATA : SQL_SUCCESS;
    EXPECT_EQ(cursor->GetData(1, param.cType, nullptr, 0, nullptr, *m_ard), end);
    // Anything that the last call posted would otherwise be mixed with the diagnostics of the next
    // capacity.
    m_diagnostics->Clear();
  }
}

// Contains UTF-8 sequences of one to four bytes, so small buffers cut it inside characters of each
// size. The literal is split before the "e", which would otherwise be read as another digit of the
// hexadecimal escape.
const std::string kMixedText =
    "Gr\xC3\xBC\xC3\x9F"
    "e \xF0\x9F\x91\x8B\xF0\x9F\x91\x8B \xE4\xB8\x96";
// The same text has 12 UTF-16 code units, because each of the two emoji takes a surrogate pair.
const std::string kWideText = BytesOf(u"Gr\u00FC\u00DFe \U0001F44B\U0001F44B \u4E16"s);

// Values with a zero byte need the suffix s, since a plain literal would end at that byte. In
// "ByDefault" the C type follows from the SQL type, and the expected result is UTF-16.
INSTANTIATE_TEST_SUITE_P(
    Kinds, GetDataPartsTest,
    testing::Values(
        PartsCase{"SameEncoding", SQL_VARCHAR, kMixedText, SQL_C_CHAR, kMixedText, 1},
        PartsCase{"ToWide", SQL_WVARCHAR, kMixedText, SQL_C_WCHAR, kWideText, 2},
        PartsCase{"ByDefault", SQL_WVARCHAR, kMixedText, SQL_C_DEFAULT, kWideText, 2},
        PartsCase{"WideToWide", SQL_WVARCHAR, kWideText, SQL_C_WCHAR, kWideText, 2, EncodingType::Utf16LE},
        PartsCase{"FromWide", SQL_WVARCHAR, kWideText, SQL_C_CHAR, kMixedText, 1, EncodingType::Utf16LE},
        PartsCase{"FromAscii", SQL_VARCHAR, "plain", SQL_C_CHAR, "plain", 1, EncodingType::UsAscii},
        PartsCase{"BytesToText", SQL_VARBINARY, "\x01\xAB\x00\xFF"s, SQL_C_CHAR, "01AB00FF", 1},
        PartsCase{"BytesToWide", SQL_VARBINARY, "\x01\xAB\xFF"s, SQL_C_WCHAR, BytesOf(u"01ABFF"s), 2},
        PartsCase{"Bytes", SQL_LONGVARBINARY, "\x01\xAB\x00\xFF"s, SQL_C_BINARY, "\x01\xAB\x00\xFF"s, 1},
        PartsCase{"TextToBytes", SQL_LONGVARCHAR, kMixedText, SQL_C_BINARY, kMixedText, 1}),
    [](const auto& info) { return std::string(info.param.name); });

using CursorTest = CursorFixture;

// The application's buffers for one column: five values of 8 bytes, and their lengths.
struct Buffers {
  // Also holds text: with a buffer length of 8, each element is the buffer of one row.
  std::array<std::int64_t, 5> values{};
  std::array<SQLLEN, 5> lengths{};
};

// Tests behavior that the row-by-row fetch and the bulk fetch share. The parameter is the table's batch size
// for bulk fetch, or 0 to fetch row by row.
class FetchModeTest : public CursorFixture, public testing::WithParamInterface<std::size_t> {};
// With batches of 2, a rowset of five rows spans three batches.
INSTANTIATE_TEST_SUITE_P(Batches, FetchModeTest, testing::Values(0, 2));

TEST_P(FetchModeTest, AnInvalidValueFailsOnlyItsRow) {
  // Row 2 has a number that overflows SQL_C_SLONG and invalid UTF-8, row 3 a NULL, row 4 a text
  // that is too long, and row 5 a failure in the last column that depends on the fetch mode.
  Table table({{SQL_BIGINT, {BytesOf(1L), BytesOf(1L << 40), {}, BytesOf(4L), BytesOf(5L)}},
               {SQL_VARCHAR, {"a", "b", "c", "much too long", "e"}},
               {SQL_WVARCHAR, {"a", "\xFF", "c", "d", GetParam() > 0 ? "\xFF" : kUnreadable}}},
              GetParam());
  Buffers numbers, texts, wideTexts;
  // The 9 is a marker: where a conversion fails, neither length nor indicator may be written.
  std::array<SQLLEN, 5> indicators{9, 9, 9, 9, 9};
  wideTexts.lengths.fill(9);
  m_ard->Bind(3, SQL_C_WCHAR, wideTexts.values.data(), 8, wideTexts.lengths.data());
  SQLSetDescField(m_ard->GetHandle(), 3, SQL_DESC_INDICATOR_PTR, indicators.data(), 0);
  std::array<SQLUSMALLINT, 5> status{};
  SQLULEN fetched = 0;
  m_ard->Bind(1, SQL_C_SLONG, numbers.values.data(), 0, nullptr);  // without an indicator, NULL is an error
  m_ard->Bind(2, SQL_C_CHAR, texts.values.data(), 8, texts.lengths.data());
  EXPECT_EQ(Open(table)->Fetch(SQL_FETCH_NEXT, 5, *m_ard, status.data(), &fetched), SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(fetched, 5u);
  // Truncation is only a warning for its row. A row with at least one failed column counts as an
  // error, even though its other columns are converted.
  EXPECT_EQ(status, (std::array<SQLUSMALLINT, 5>{SQL_ROW_SUCCESS, SQL_ROW_ERROR, SQL_ROW_ERROR,
                                                 SQL_ROW_SUCCESS_WITH_INFO, SQL_ROW_ERROR}));
  // Each entry is an SQLSTATE with row/column. The order is by row and then by column in both
  // modes, and both errors of row 2 are listed.
  EXPECT_EQ(TakeDiagnostics(), std::string("22003 2/1, HY000 2/3, 22002 3/1, 01004 4/2, ") +
                                   (GetParam() > 0 ? "HY000" : "22018") + " 5/3");
  // Row 4 reports the full 13 bytes, not the truncated size. Rows 2, 3 and 5 have lengths too,
  // because an error in another column doesn't stop this one.
  EXPECT_EQ(texts.lengths, (std::array<SQLLEN, 5>{1, 1, 1, 13, 1}));
  EXPECT_EQ(wideTexts.lengths, (std::array<SQLLEN, 5>{2, 9, 2, 2, 9}));
  EXPECT_EQ(indicators, (std::array<SQLLEN, 5>{0, 9, 0, 0, 9}));
  EXPECT_STREQ(reinterpret_cast<char*>(&texts.values[3]), "much to");

  // The fetch returns SQL_ERROR if every row has an error.
  table.CloseCursor();
  const auto cursor = Open(table);
  EXPECT_EQ(cursor->Fetch(SQL_FETCH_NEXT, 1, *m_ard, nullptr, nullptr), SQL_SUCCESS);
  // Rows 2 and 3 both fail. The rowset above contained rows without errors, so it returned
  // SQL_SUCCESS_WITH_INFO instead.
  EXPECT_EQ(cursor->Fetch(SQL_FETCH_NEXT, 2, *m_ard, nullptr, nullptr), SQL_ERROR);
}

TEST_P(FetchModeTest, LengthAndIndicatorMayBeBoundSeparately) {
  const TableColumn column{SQL_INTEGER, {BytesOf(1), {}, BytesOf(3)}};
  Table table({column, column, column}, GetParam());
  std::array<SQLINTEGER, 3> values[3]{};
  std::array<SQLLEN, 3> length{9, 9, 9}, indicator{9, 9, 9};
  for (SQLUSMALLINT i = 0; i < 3; ++i) m_ard->Bind(i + 1, SQL_C_SLONG, values[i].data(), 0, nullptr);
  // Column 1 gets only a length, column 2 only an indicator, and column 3 neither. The NULL in row
  // 2 can be reported just through the indicator, so columns 1 and 3 fail with 22002.
  SQLSetDescField(m_ard->GetHandle(), 1, SQL_DESC_OCTET_LENGTH_PTR, length.data(), 0);
  SQLSetDescField(m_ard->GetHandle(), 2, SQL_DESC_INDICATOR_PTR, indicator.data(), 0);
  EXPECT_EQ(Open(table)->Fetch(SQL_FETCH_NEXT, 3, *m_ard, nullptr, nullptr), SQL_SUCCESS_WITH_INFO);
  for (const auto& written : values) EXPECT_EQ(written, (std::array<SQLINTEGER, 3>{1, 0, 3}));
  // The NULL leaves the length at its marker 9, and the other rows report the 4 bytes of an
  // integer.
  EXPECT_EQ(length, (std::array<SQLLEN, 3>{4, 9, 4}));
  EXPECT_EQ(indicator, (std::array<SQLLEN, 3>{0, SQL_NULL_DATA, 0}));
  EXPECT_EQ(TakeDiagnostics(), "22002 2/1, 22002 2/3");
}

TEST_P(FetchModeTest, RowsetsOfAnySizeReturnEveryRowOnce) {
  TableColumn column{SQL_INTEGER};
  for (int i = 0; i < 1500; ++i) column.cells.push_back(BytesOf(i));
  Table table({column}, GetParam() * 300);
  std::array<SQLINTEGER, 1000> values{};
  m_ard->Bind(1, SQL_C_SLONG, values.data(), 0, nullptr);
  const auto cursor = Open(table);
  int next = 0;
  // The first five sizes add up to 1006, so the last rowset is partial and returns the remaining
  // 494 rows.
  for (const SQLULEN size : {1, 3, 1000, 1, 1, 1000}) {
    SQLULEN fetched = 0;
    const std::size_t allocations = CountAllocations();
    EXPECT_EQ(cursor->Fetch(SQL_FETCH_NEXT, size, *m_ard, nullptr, &fetched), SQL_SUCCESS);
    // `next` is still the first row of this rowset. From row 1004 on, after one fetch of each
    // size, fetching must not allocate any more. In bulk mode, with batches of 600, this includes
    // the change of batch at row 1200.
    EXPECT_TRUE(next < 1004 || CountAllocations() == allocations);
    // The row number is that of the rowset's first row, counted from 1.
    EXPECT_EQ(cursor->GetRowNumber(), SQLULEN(next + 1));
    for (SQLULEN i = 0; i < fetched; ++i) ASSERT_EQ(values[i], next++);
  }
  EXPECT_EQ(next, 1500);
  EXPECT_EQ(cursor->Fetch(SQL_FETCH_NEXT, 2, *m_ard, nullptr, nullptr), SQL_NO_DATA);
}

TEST_P(FetchModeTest, BindingsMayChangeWhileWaitingForTheFirstRow) {
  const TableColumn column{SQL_INTEGER, {BytesOf(1), BytesOf(2), BytesOf(3)}};
  Table table({column, column}, GetParam());
  std::array<SQLINTEGER, 3> old{}, unbound{};
  std::array<SQLBIGINT, 3> values{};
  m_ard->Bind(1, SQL_C_SLONG, old.data(), 0, nullptr);
  m_ard->Bind(2, SQL_C_SLONG, unbound.data(), 0, nullptr);
  // The table calls this while the fetch waits for its first row. Bindings taken before the wait
  // would write to `old` and `unbound`, so the fetch has to use the state of the descriptor after
  // it.
  table.m_onWait = [&] {
    m_ard->Bind(1, SQL_C_SBIGINT, values.data(), 0, nullptr);
    m_ard->DropRecord(2);
  };
  EXPECT_EQ(Open(table)->Fetch(SQL_FETCH_NEXT, 3, *m_ard, nullptr, nullptr), SQL_SUCCESS);
  EXPECT_EQ(values, (std::array<SQLBIGINT, 3>{1, 2, 3}));
  EXPECT_EQ(old, unbound);
  EXPECT_EQ(old, (std::array<SQLINTEGER, 3>{}));
}

TEST_F(CursorTest, BulkSupportIsCheckedOncePerBindingChange) {
  const TableColumn column{SQL_INTEGER, std::vector<Cell>(100, BytesOf(1))};
  Table table({column, column});
  std::array<SQLINTEGER, 10> values{};
  const auto cursor = Open(table);
  // Returns the running total of checks, so an unchanged number means that the fetch reused an
  // earlier answer or didn't need one.
  const auto fetch = [&](SQLULEN size) {
    EXPECT_EQ(cursor->Fetch(SQL_FETCH_NEXT, size, *m_ard, nullptr, nullptr), SQL_SUCCESS);
    return table.m_bulkCheckCount;
  };
  EXPECT_EQ(fetch(10), 0);  // nothing is bound
  m_ard->Bind(1, SQL_C_SLONG, values.data(), 0, nullptr);
  // A rowset of one row doesn't ask about bulk support, and neither does the one after the second
  // Bind. The check waits for the next larger rowset.
  EXPECT_EQ(fetch(1), 0);
  EXPECT_EQ(fetch(10), 1);
  EXPECT_EQ(fetch(10), 1);
  m_ard->Bind(2, SQL_C_SLONG, values.data(), 0, nullptr);
  EXPECT_EQ(fetch(1), 1);
  EXPECT_EQ(fetch(10), 2);
}

TEST_F(CursorTest, BulkFetchFailsIfTheResultMiscountsItsRows) {
  Table table({{SQL_INTEGER, std::vector<Cell>(10, BytesOf(1))}}, 5);
  // Has one element more than the rowset, so a surplus row would show up here instead of
  // overwriting other memory.
  std::array<SQLINTEGER, 4> values{};
  m_ard->Bind(1, SQL_C_SLONG, values.data(), 0, nullptr);
  // The previous cursor has to be closed before the table is opened again with the other row
  // count.
  const auto fetch = [&](std::ptrdiff_t extraRows) {
    table.CloseCursor();
    table.m_extraRows = extraRows;
    return StateOf([&] { (void)Open(table)->Fetch(SQL_FETCH_NEXT, 3, *m_ard, nullptr, nullptr); });
  };
  EXPECT_EQ(fetch(1), "HY000");
  EXPECT_EQ(values, (std::array<SQLINTEGER, 4>{}));
  EXPECT_EQ(fetch(-1), "HY000");
  // With one row too few, the two rows that did arrive were already written before the error. With
  // one too many, nothing was.
  EXPECT_EQ(values, (std::array<SQLINTEGER, 4>{1, 1, 0, 0}));
}

// The truncated values alternate between two columns.
TEST_P(FetchModeTest, EveryTruncationIsReported) {
  std::vector<TableColumn> columns(2, {SQL_VARCHAR});
  std::string expected;
  for (int row = 1; row <= 150; ++row) {
    // Odd rows are truncated in column 2 and even rows in column 1, so the list starts "01004 1/2,
    // 01004 2/1". It fails if the warnings come out column by column or if any is dropped.
    const int column = 1 + row % 2;
    for (int number : {1, 2}) columns[number - 1].cells.push_back(number == column ? "too long" : "ok");
    expected += (row > 1 ? ", 01004 " : "01004 ") + std::to_string(row) + "/" + std::to_string(column);
  }
  Table table(columns, GetParam());
  std::vector<char> first(150 * 4), second(150 * 4);
  m_ard->Bind(1, SQL_C_CHAR, first.data(), 4, nullptr);
  m_ard->Bind(2, SQL_C_CHAR, second.data(), 4, nullptr);
  EXPECT_EQ(Open(table)->Fetch(SQL_FETCH_NEXT, 150, *m_ard, nullptr, nullptr), SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(TakeDiagnostics(), expected);
}

TEST_F(CursorTest, CursorsOnOneDescriptorSeeEveryChange) {
  // A call of `fetch` moves both cursors by one row. The first cursor reads seven rows in total,
  // so further steps need a larger table.
  const TableColumn column{SQL_BIGINT, std::vector<Cell>(9, BytesOf(7L))};
  Table tables[] = {Table({column, column}), Table({column, column})};
  const auto ard = MakeDescriptor(AppDescriptor::Kind::Explicit);
  const std::unique_ptr<ForwardOnlyCursor> cursors[] = {Open(tables[0]), Open(tables[1])};
  // Clears the buffers before each cursor's fetch, and returns what the two cursors wrote.
  const auto fetch = [&](std::int64_t& first, std::int64_t& second) {
    std::string written;
    for (const auto& cursor : cursors) {
      // Without the reset, a value written for the previous cursor could pass for one of this
      // cursor. "70 " means that only the first buffer was written.
      first = second = 0;
      EXPECT_EQ(cursor->Fetch(SQL_FETCH_NEXT, 1, *ard, nullptr, nullptr), SQL_SUCCESS);
      written += std::to_string(first) + std::to_string(second) + " ";
    }
    return written;
  };
  const auto buffers = std::make_unique<std::array<std::int64_t, 2>>();
  auto& [first, second] = *buffers;
  EXPECT_EQ(fetch(first, second), "00 00 ");
  ard->Bind(1, SQL_C_SBIGINT, &first, 0, nullptr);
  EXPECT_EQ(fetch(first, second), "70 70 ");
  ard->Bind(2, SQL_C_SBIGINT, &second, 0, nullptr);
  EXPECT_EQ(fetch(first, second), "77 77 ");
  // Changing a descriptor field that describes the C type unbinds the column.
  EXPECT_EQ(SQLSetDescField(ard->GetHandle(), 1, SQL_DESC_OCTET_LENGTH, nullptr, 0), SQL_SUCCESS);
  EXPECT_EQ(fetch(first, second), "07 07 ");
  // Lowering the count removes record 2, and record 1 is already unbound, so nothing is written
  // any more.
  EXPECT_EQ(SQLSetDescField(ard->GetHandle(), 0, SQL_DESC_COUNT, SQLPOINTER(1), 0), SQL_SUCCESS);
  EXPECT_EQ(fetch(first, second), "00 00 ");
  // A cursor that switches to another descriptor doesn't keep the bindings of the previous one.
  std::int64_t other = 0;
  m_ard->Bind(1, SQL_C_SBIGINT, &other, 0, nullptr);
  EXPECT_EQ(cursors[0]->Fetch(SQL_FETCH_NEXT, 1, *m_ard, nullptr, nullptr), SQL_SUCCESS);
  EXPECT_EQ(other, 7);
  EXPECT_EQ(fetch(first, second), "00 00 ");
}

TEST_F(CursorTest, ArraysOfFixedTypesNeedNoBufferLength) {
  // The cells have 17 bytes, of which only the first 16 are expected in the SQLGUID.
  const std::string guids[] = {std::string(16, '\1') + '\1', std::string(16, '\2') + '\1'};
  Table table({{SQL_GUID, {guids[0], guids[1]}}, {SQL_INTEGER, {BytesOf(1), BytesOf(2)}}});
  SQLGUID ids[2]{};
  SQLINTEGER numbers[2]{};
  // The buffer length is 0 for both columns, so the distance between elements must come from the C
  // type. For SQL_C_DEFAULT, that type first has to be derived from the SQL type.
  m_ard->Bind(1, SQL_C_GUID, ids, 0, nullptr);
  m_ard->Bind(2, SQL_C_DEFAULT, numbers, 0, nullptr);
  EXPECT_EQ(Open(table)->Fetch(SQL_FETCH_NEXT, 2, *m_ard, nullptr, nullptr), SQL_SUCCESS);
  EXPECT_EQ(BytesOf(ids[0]) + BytesOf(ids[1]), guids[0].substr(0, 16) + guids[1].substr(0, 16));
  EXPECT_EQ(numbers[0] * 10 + numbers[1], 12);
}

TEST_F(CursorTest, NoConversionWritesPastItsBuffer) {
  const SQL_TIMESTAMP_STRUCT time{2024, 12, 31, 23, 59, 59, 123'456'789};
  const std::pair<SQLSMALLINT, std::string> values[] = {{SQL_BIGINT, BytesOf(-1234567890123L)},
                                                        {SQL_DOUBLE, BytesOf(-1.0 / 3)},
                                                        {SQL_TYPE_TIMESTAMP, BytesOf(time)},
                                                        {SQL_GUID, std::string(17, '\1')},
                                                        {SQL_VARCHAR, "-12345.678"},
                                                        {SQL_WVARCHAR, "2024-12-31"},
                                                        {SQL_VARBINARY, std::string(30, '\7')}};
  for (const auto& [sqlType, value] : values) {
    for (SQLSMALLINT cType = -30; cType < 120; ++cType) {
      // The loop runs over a range of numbers, and codes that aren't C types give null, which ends
      // the capacity loop at once.
      const SqlCTypeRow* const type = FindCType(cType);
      for (std::size_t capacity = 0; type && cType != SQL_C_DEFAULT && capacity < 35; ++capacity) {
        Table table({{sqlType, {value}}});
        const auto cursor = Open(table);
        // A type of fixed size ignores the buffer length, so its own size is the limit even at a
        // capacity of 0.
        const std::size_t size = type->size ? type->size : capacity;
        std::string bound(size + 8, kUntouched), read = bound;
        SQLLEN length = 0;
        const auto fetch = [&] { (void)cursor->Fetch(SQL_FETCH_NEXT, 1, *m_ard, nullptr, nullptr); };
        // The descriptor still points to the buffers of the previous iteration, which are gone, so
        // this has to come before the fetch.
        m_ard->Bind(1, cType, bound.data(), SQLLEN(capacity), &length);
        if (StateOf(fetch) == "07006") break;  // These types can't be converted.
        // Reads the same value again through the other path. Errors such as overflow are ignored
        // here, because only the guard bytes matter.
        StateOf([&] { (void)cursor->GetData(1, cType, read.data(), SQLLEN(capacity), &length, *m_ard); });
        EXPECT_EQ(bound.substr(size) + read.substr(size), std::string(16, kUntouched))
            << sqlType << " as " << cType << " into " << capacity << " bytes";
        m_diagnostics->Clear();
      }
    }
  }
}

TEST_P(FetchModeTest, RowLimitEndsTheResult) {
  m_statement->Set(DSI::DSI_STMT_MAX_ROWS, 5);
  Table table({{SQL_INTEGER, std::vector<Cell>(10, BytesOf(1))}}, GetParam());
  std::array<SQLINTEGER, 2> values{};
  m_ard->Bind(1, SQL_C_SLONG, values.data(), 0, nullptr);
  const auto cursor = Open(table);
  std::string counts;
  std::array<SQLUSMALLINT, 2> status{};
  SQLULEN fetched = 99;
  // The limit of 5 cuts the third rowset to one row, which is still a success. The entry "1@5"
  // means one row, starting at row 5.
  while (cursor->Fetch(SQL_FETCH_NEXT, 2, *m_ard, status.data(), &fetched) == SQL_SUCCESS)
    counts += std::to_string(fetched) + "@" + std::to_string(cursor->GetRowNumber()) + " ";
  EXPECT_EQ(counts, "2@1 2@3 1@5 ");
  EXPECT_EQ(fetched, 0u);
  EXPECT_EQ(status[1], SQL_ROW_NOROW);
  // Behind the last row there is no current row, so asking for its number is an error.
  EXPECT_EQ(StateOf([&] { cursor->GetRowNumber(); }), "24000");
}

TEST_F(CursorTest, GetDataReadsEachValueOnce) {
  Table table({{SQL_BIGINT, {BytesOf(1L << 40), {}}}, {SQL_VARCHAR, {"Hello", ""}}});
  const auto cursor = Open(table);
  std::int64_t buffer = 0;
  SQLLEN length = 99;
  // Calls GetData, and returns its return code, the length, and the SQLSTATE that was posted or thrown.
  const auto get = [&](SQLUSMALLINT column, SQLSMALLINT cType, SQLLEN capacity) {
    // Reset for each call: a 99 in the result shows that the call didn't write a length.
    length = 99;
    SQLRETURN result = SQL_ERROR;
    const std::string thrown =
        StateOf([&] { result = cursor->GetData(column, cType, &buffer, capacity, &length, *m_ard); });
    const std::string posted = TakeDiagnostics().substr(0, 5);
    return std::to_string(result) + " " + std::to_string(length) + " " + thrown + posted;
  };
  const auto fetch = [&](SQLULEN size) {
    return cursor->Fetch(SQL_FETCH_NEXT, size, *m_ard, nullptr, nullptr);
  };

  // Before the first fetch there is no current row. The errors that follow it must not consume the
  // value either, since both columns are read successfully further down.
  EXPECT_EQ(get(1, SQL_C_SBIGINT, 0), "-1 99 24000");
  EXPECT_EQ(fetch(1), SQL_SUCCESS);
  EXPECT_EQ(get(0, SQL_C_SBIGINT, 0), "-1 99 07009");
  EXPECT_EQ(get(3, SQL_C_SBIGINT, 0), "-1 99 07009");
  EXPECT_EQ(get(1, 1234, 0), "-1 99 HY003");
  EXPECT_EQ(get(1, SQL_C_TYPE_DATE, 0), "-1 99 07006");
  // SQL_ARD_TYPE takes the C type from the descriptor, which has no record for this column.
  EXPECT_EQ(get(1, SQL_ARD_TYPE, 0), "-1 99 07009");
  EXPECT_EQ(get(2, SQL_C_CHAR, -1), "-1 99 HY090");
  // A value that overflows one C type can still be read as another.
  EXPECT_EQ(get(1, SQL_C_SLONG, 0).substr(0, 2), "-1");
  // 2^40 is 1099511627776, which has 13 digits.
  EXPECT_EQ(get(1, SQL_C_CHAR, 0), "0 13 01004");
  EXPECT_EQ(get(1, SQL_C_SBIGINT, 0), "0 8 ");
  EXPECT_EQ(buffer, 1L << 40);
  EXPECT_EQ(get(1, SQL_C_SBIGINT, 0), "100 99 ");
  // A buffer length of 0 returns only the length. Once a part has been read, the C type can't change.
  EXPECT_EQ(get(2, SQL_C_WCHAR, 0), "0 10 01004");
  // Returns "Hel" and the terminator, and reports all 5 bytes. The following calls see the 2 bytes
  // of "lo" that remain.
  EXPECT_EQ(get(2, SQL_C_CHAR, 4), "0 5 01004");
  EXPECT_EQ(get(2, SQL_C_WCHAR, 8), "-1 99 HY000");
  EXPECT_EQ(get(2, SQL_C_CHAR, 0), "0 2 01004");
  // The default C type of a VARCHAR is SQL_C_CHAR, so this continues the value and doesn't count
  // as a change of type.
  EXPECT_EQ(get(2, SQL_C_DEFAULT, 8), "0 2 ");
  EXPECT_STREQ(reinterpret_cast<char*>(&buffer), "lo");
  EXPECT_EQ(get(2, SQL_C_CHAR, 8), "100 99 ");
  // Reading another column in between restarts the value.
  EXPECT_EQ(get(1, SQL_C_SBIGINT, 0), "0 8 ");
  EXPECT_EQ(get(2, SQL_C_CHAR, 8), "0 5 ");

  EXPECT_EQ(fetch(1), SQL_SUCCESS);
  // NULL and, below, the empty string are also delivered once before SQL_NO_DATA.
  EXPECT_EQ(get(1, SQL_C_CHAR, 8), "0 -1 ");
  EXPECT_EQ(get(1, SQL_C_CHAR, 8), "100 99 ");
  EXPECT_EQ(get(2, SQL_C_CHAR, 8), "0 0 ");
  EXPECT_EQ(get(2, SQL_C_CHAR, 8), "100 99 ");
  EXPECT_EQ(fetch(1), SQL_NO_DATA);
  EXPECT_EQ(get(1, SQL_C_CHAR, 8), "-1 99 24000");
}

TEST_F(CursorTest, GetDataRepeatsTheErrorForInvalidUtf8) {
  Table table({{SQL_VARCHAR, {"good \xFF bad"}}});
  const auto cursor = Open(table);
  char16_t buffer[3];  // too small to reach the invalid byte
  SQLLEN length = 0;
  const auto get = [&] {
    return StateOf([&] { (void)cursor->GetData(1, SQL_C_WCHAR, buffer, sizeof buffer, &length, *m_ard); });
  };
  EXPECT_EQ(cursor->Fetch(SQL_FETCH_NEXT, 1, *m_ard, nullptr, nullptr), SQL_SUCCESS);
  const std::string error = get();
  EXPECT_NE(error, "");
  // The failed call must not count as reading a part, or the second call would continue behind the
  // error or return SQL_NO_DATA.
  EXPECT_EQ(get(), error);
}

TEST_F(CursorTest, AFailedIntervalConversionLeavesNoStaleFields) {
  Table table({{SQL_INTEGER, {BytesOf(-100)}}, {SQL_VARCHAR, {"100"}}});
  SQL_INTERVAL_STRUCT fromNumber, fromText;
  // Bytes of 0xFF stand for old content, so a field that the failed conversion skips differs from
  // the zeros expected below.
  std::memset(&fromNumber, 0xFF, sizeof fromNumber);
  std::memset(&fromText, 0xFF, sizeof fromText);
  m_ard->Bind(1, SQL_C_INTERVAL_DAY, &fromNumber, 0, nullptr);
  m_ard->Bind(2, SQL_C_INTERVAL_DAY, &fromText, 0, nullptr);
  // 100 has three digits, but the default precision of an interval's leading field is two. The
  // only row fails, so the whole fetch does.
  EXPECT_EQ(Open(table)->Fetch(SQL_FETCH_NEXT, 1, *m_ard, nullptr, nullptr), SQL_ERROR);
  SQL_INTERVAL_STRUCT expected{};
  EXPECT_EQ(BytesOf(fromText), BytesOf(expected));
  // The number fails after type and sign are set, but its day field must be zero. The text leaves
  // the entire structure zero.
  expected.interval_type = SQL_IS_DAY;
  expected.interval_sign = SQL_TRUE;
  EXPECT_EQ(BytesOf(fromNumber), BytesOf(expected));
}

TEST_P(FetchModeTest, GetDataWorksAgainAfterARowset) {
  Table table({{SQL_INTEGER, std::vector<Cell>(10, BytesOf(5))}}, GetParam());
  const auto cursor = Open(table);
  std::array<std::int32_t, 2> values{};
  m_ard->Bind(1, SQL_C_SLONG, values.data(), 0, nullptr);
  std::int32_t value = 0;
  const auto get = [&] { (void)cursor->GetData(1, SQL_C_SLONG, &value, 0, nullptr, *m_ard); };
  EXPECT_EQ(cursor->Fetch(SQL_FETCH_NEXT, 2, *m_ard, nullptr, nullptr), SQL_SUCCESS);
  // After a rowset of two rows, GetData is refused. The next fetch of a single row makes it
  // available again.
  EXPECT_EQ(StateOf(get), "HY109");
  EXPECT_EQ(cursor->Fetch(SQL_FETCH_NEXT, 1, *m_ard, nullptr, nullptr), SQL_SUCCESS);
  EXPECT_EQ(StateOf(get), "");
  EXPECT_EQ(value, 5);
}

TEST_F(CursorTest, SomeDataSourcesReadColumnsInOrderOnly) {
  static_cast<DSI::DSIDriver*>(DSI::GetCurrentDriver())->Set(DSI::DSI_DRIVER_FULL_GETDATA, 0);
  const TableColumn column{SQL_INTEGER, {BytesOf(5)}};
  Table table({column, column, column, column});
  std::int32_t value = 0;
  m_ard->Bind(1, SQL_C_SLONG, &value, 0, nullptr);
  const auto cursor = Open(table);
  const auto get = [&](SQLUSMALLINT number) {
    return StateOf([&] { (void)cursor->GetData(number, SQL_C_SLONG, &value, 0, nullptr, *m_ard); });
  };
  EXPECT_EQ(cursor->Fetch(SQL_FETCH_NEXT, 1, *m_ard, nullptr, nullptr), SQL_SUCCESS);
  // Column 1 is bound, and without the full support only columns behind the last bound one can be
  // read. Among those the order must rise, so 2 is refused after 3. The refusal doesn't move the
  // position, and 4 still works.
  EXPECT_EQ(get(1), "07009");
  EXPECT_EQ(get(3), "");
  EXPECT_EQ(get(2), "07009");
  EXPECT_EQ(get(4), "");
}

TEST_F(CursorTest, RejectsUnsupportedOrientationsAndConversions) {
  // There is a single row, so the last fetch can return the 5 only if the rejected ones didn't
  // advance the cursor.
  Table table({{SQL_INTEGER, {BytesOf(5)}}});
  const auto cursor = Open(table);
  std::int64_t buffer = 0;
  const auto fetch = [&](SQLSMALLINT orientation) {
    return StateOf([&] { (void)cursor->Fetch(orientation, 1, *m_ard, nullptr, nullptr); });
  };
  EXPECT_EQ(fetch(SQL_FETCH_PRIOR), "HY106");
  m_ard->Bind(1, SQL_C_TYPE_DATE, &buffer, 0, nullptr);
  EXPECT_EQ(fetch(SQL_FETCH_NEXT), "07006");
  EXPECT_EQ(fetch(SQL_FETCH_NEXT), "07006");  // The cursor hasn't moved.
  m_ard->Bind(1, SQL_C_SBIGINT, &buffer, 0, nullptr);
  EXPECT_EQ(fetch(SQL_FETCH_NEXT), "");
  EXPECT_EQ(buffer, 5);
}

}  // namespace
}  // namespace Kovra::ODBC
