/*
 * Builds encoded query results by hand and checks what the client makes of them. A test describes
 * columns, encodes them as a message, lets a MessageAssembler put the bytes together again, and
 * reads the values with ReadBatch(). The same path serves intact data, data that must be refused
 * with a helpful error, and a million randomly damaged messages. DecimalToString() and
 * ConvertToJson() are also called directly where a test needs inputs or limits that a whole
 * message would hide.
 */
#include "DrillClient/Server/Batches.h"

#include <gtest/gtest.h>

#include <cstring>
#include <limits>
#include <random>

#include "DrillClient/Server/Fields.h"
#include "DrillClient/Server/NestedColumn.h"
#include "DrillClient/Server/Values.h"
#include "EncodedBatch.h"

namespace Drill {
namespace {

// Feeds the bytes to a MessageAssembler in chunks of at most `chunkSize`, and returns the messages.
std::vector<Message> Receive(std::string_view bytes, std::size_t chunkSize = SIZE_MAX) {
  MessageAssembler assembler;
  std::vector<Message> messages;
  while (!bytes.empty()) {
    const std::span<char> buffer = assembler.getFreeSpace();
    // The chunk is also limited by the assembler's free space. That space must never be empty, or
    // the loop would make no progress.
    const std::size_t size = std::min({chunkSize, buffer.size(), bytes.size()});
    std::memcpy(buffer.data(), bytes.data(), size);
    // One chunk can complete several messages, so they are all taken out before more bytes are
    // added. Bytes of an unfinished message at the end are dropped without an error.
    assembler.add(size);
    bytes.remove_prefix(size);
    while (std::optional<Message> message = assembler.next()) messages.push_back(std::move(*message));
  }
  return messages;
}

std::vector<std::string> ReadColumn(std::int32_t rows, const Column& column,
                                    NestedValues nestedValues = NestedValues::Null) {
  // at(0) throws if the bytes didn't form a complete message. By default, nested columns are read
  // as null; the tests for JSON pass another mode.
  const auto batch = ReadBatch(Receive(Encode(rows, {column})).at(0), nestedValues);
  std::vector<std::string> values;
  for (std::size_t row = 0; row < batch->getNumRecords(); ++row) {
    const ValueVector& vector = batch->getVector(0);
    values.push_back(vector.isNull(row) ? "NULL" : std::string(vector.getValue(row)));
  }
  return values;
}

using Values = std::vector<std::string>;

// Bits are stored with the lowest first and decoded to one byte per row: 0x05 0x02 sets rows 0, 2
// and 9. Decimals are big-endian two's complement integers. The bytes 80 00 are -32768, which the
// scale 2 turns into -327.68, and FB is -5, which the scale -2 turns into -500.
TEST(Batches, DecodesEachEncodingToItsDocumentedFormat) {
  using enum MinorType;
  // An INTERVALYEAR is a number of months, so 14 gives "1-2". When the parts of an INTERVAL have
  // opposite signs, months and years are turned into days: one month less 40 days is 30 - 40 = -10
  // days, and one year less an hour is 365 days less an hour, or 364 days and 23 hours.
  const struct {
    std::int32_t rows;
    Column column;
    // A column with rows but no data gives only nulls, even if its mode is Required. The same goes
    // for an unknown type and, in the default mode, for nested columns, whose bytes aren't read.
    Values values;
  } cases[] = {
      {2,
       {BIGINT, DataMode::Required, Bytes<std::int64_t>({INT64_MIN, INT64_MAX})},
       {Bytes<std::int64_t>({INT64_MIN}), Bytes<std::int64_t>({INT64_MAX})}},
      {3,
       Optional({1, 0, 1}, {INT, DataMode::Required, Bytes<std::int32_t>({INT32_MIN, 0, 7})}),
       {Bytes<std::int32_t>({INT32_MIN}), "NULL", Bytes<std::int32_t>({7})}},
      {10,
       {BIT, DataMode::Required, "\x05\x02"},
       {{1},
        std::string(1, 0),
        {1},
        std::string(1, 0),
        std::string(1, 0),
        std::string(1, 0),
        std::string(1, 0),
        std::string(1, 0),
        std::string(1, 0),
        {1}}},
      {4,
       Optional({1, 1, 0, 1}, VariableWidth(VARCHAR, {0, 3, 3, 3, 9}, "abcGr\xC3\xBC\xC3\x9F")),
       {"abc", "", "NULL", "Gr\xC3\xBC\xC3\x9F"}},
      {4,
       VariableWidth(VAR16CHAR, {0, 4, 8, 10, 12},
                     std::string("\0a\0\xFC\xD8\x3C\xDF\x0D\xD8\x3C\xDF\x0D", 12)),
       {"a\xC3\xBC", "\xF0\x9F\x8C\x8D", "\xEF\xBF\xBD", "\xEF\xBF\xBD"}},
      {2,  // Both strings end inside a code unit, and the second one also inside a pair of surrogates.
       VariableWidth(VAR16CHAR, {0, 3, 6}, std::string("\0a\0\xD8\x3C\xDF", 6)),
       {"a\xEF\xBF\xBD", "\xEF\xBF\xBD\xEF\xBF\xBD"}},
      {3,  // Only a leading U+FEFF is a byte order mark; a second one is a character.
       VariableWidth(VAR16CHAR, {0, 4, 8, 12}, std::string("\xFE\xFF\0a\xFF\xFEz\0\xFE\xFF\xFE\xFF", 12)),
       {"a", "z", "\xEF\xBB\xBF"}},
      {2, VariableWidth(VARDECIMAL, {0, 1, 2}, std::string("\xFB\0", 2), -2), {"-500", "0"}},
      {4,
       VariableWidth(VARDECIMAL, {0, 1, 2, 4, 5}, std::string("\x05\xFB\x80\0\0", 5), 2),
       {"0.05", "-0.05", "-327.68", "0.00"}},
      {3, {INTERVALYEAR, DataMode::Required, Bytes({14, -14, INT32_MIN})}, {"1-2", "-1-2", "-178956970-8"}},
      {2,
       {INTERVALDAY, DataMode::Required, Bytes({3, 37'230'500, 0, 1, -1000, 0})},
       {"3 10:20:30.500", "0 23:59:59.000"}},
      {2,
       {INTERVAL, DataMode::Required, Bytes({14, 3, 37'230'500, 0, 1, -40, 0, 0})},
       {"1-2-3 10:20:30.500", "-0-0-10 00:00:00.000"}},
      {2,  // a year without an hour, and its opposite
       {INTERVAL, DataMode::Required, Bytes({12, 0, -3'600'000, 0, -12, 0, 3'600'000, 0})},
       {"0-0-364 23:00:00.000", "-0-0-364 23:00:00.000"}},
      {0, {VARCHAR, DataMode::Required, ""}, {}},
      {2, {VARCHAR, DataMode::Optional, ""}, {"NULL", "NULL"}},  // absent from this batch
      {2, {BIGINT, DataMode::Required, ""}, {"NULL", "NULL"}},
      {2, {MAP, DataMode::Required, "whatever", {{LIST, DataMode::Repeated, "more"}}}, {"NULL", "NULL"}},
      {1, {INT, DataMode::Repeated, "whatever"}, {"NULL"}},
      {1, {MinorType(77), DataMode::Optional, ""}, {"NULL"}},
  };
  for (const auto& one : cases)
    EXPECT_EQ(ReadColumn(one.rows, one.column), one.values) << int(one.column.type);
}

Column Named(std::string name, Column column) {
  column.name = std::move(name);
  return column;
}
// Holds one more offset than there are rows. With {0, 2, 2, 3}, row 0 has the elements 0 and 1,
// row 1 has none, and row 2 has element 2.
Column Offsets(const std::vector<std::uint32_t>& offsets) {
  return Named("$offsets$", {MinorType::UINT4, DataMode::Required, Bytes(offsets)});
}
// Takes one byte per row, where 1 marks a value and 0 a null, unlike the packed bits of a BIT
// column.
Column Bits(const std::string& bits) { return Named("$bits$", {MinorType::UINT1, DataMode::Required, bits}); }

TEST(NestedColumns, ReturnMapsListsAndUnionsAsJson) {
  using enum MinorType;
  // Most cases share these two children. Row 1 of `texts` is null, and row 2 consists of a quote,
  // a line feed and a control character, all of which JSON has to escape.
  const Column numbers{INT, DataMode::Required, Bytes({1, 2, 3})};
  const Column texts = Optional({1, 0, 1}, VariableWidth(VARCHAR, {0, 1, 1, 4}, "a\"\n\x01"));
  // The server numbers a union's types by their position in its enumeration: 0 is NULL, 4 is INT, 35 is LIST.
  const Column list{
      LIST, DataMode::Optional, "", {Offsets({0, 0, 0, 2}), Bits({1, 0, 1}), Named("$data$", numbers)}};
  // Row 0 takes its value from the INT child, row 1 is null and row 2 comes from the list, whose
  // offsets give it the elements 1 and 2.
  const Column types{UINT1, DataMode::Required, {4, 0, 35}};
  // The cases fix how nulls appear: a null field is left out of its map, a null element of a list
  // is written as null, and a null list reads as "[ ]". For lists in lists, the outer offsets {0,
  // 1, 2, 2} select inner lists and the inner offsets {0, 3, 3} select numbers, so row 0 is "[ [
  // 1, 2, 3 ] ]" and row 1 is "[ [ ] ]".
  const struct {
    Column column;
    Values values;
  } cases[] = {
      {{MAP,
        DataMode::Required,
        "",
        {Named("n\n", numbers), Named("t", texts), Named("absent", {BIGINT, DataMode::Optional, ""})}},
       {"{\n  \"n\\n\" : 1,\n  \"t\" : \"a\"\n}", "{\n  \"n\\n\" : 2\n}",
        "{\n  \"n\\n\" : 3,\n  \"t\" : \"\\\"\\n\\u0001\"\n}"}},
      {{INT, DataMode::Repeated, "", {Offsets({0, 2, 2, 3}), numbers}}, {"[ 1, 2 ]", "[ ]", "[ 3 ]"}},
      {{MAP, DataMode::Repeated, "", {Offsets({0, 0, 1, 3}), Named("t", texts)}},
       {"[ ]", "[ {\n  \"t\" : \"a\"\n} ]", "[ { }, {\n  \"t\" : \"\\\"\\n\\u0001\"\n} ]"}},
      {{LIST,
        DataMode::Repeated,
        "",
        {Offsets({0, 1, 2, 2}), {INT, DataMode::Repeated, "", {Offsets({0, 3, 3}), numbers}}}},
       {"[ [ 1, 2, 3 ] ]", "[ [ ] ]", "[ ]"}},
      {{DICT, DataMode::Required, "", {Offsets({0, 0, 3, 3}), Named("key", numbers), Named("value", texts)}},
       {"[ ]",
        "[ {\n  \"key\" : 1,\n  \"value\" : \"a\"\n}, {\n  \"key\" : 2\n}, {\n  \"key\" : 3,\n"
        "  \"value\" : \"\\\"\\n\\u0001\"\n} ]",
        "[ ]"}},
      {{LIST, DataMode::Optional, "", {Offsets({0, 0, 3, 3}), Bits({0, 1, 1}), Named("$data$", texts)}},
       {"[ ]", "[ \"a\", null, \"\\\"\\n\\u0001\" ]", "[ ]"}},
      {{LIST,
        DataMode::Optional,
        "",
        {Offsets({0, 0, 1, 1}), Bits({0, 1, 1}), Named("$data$", {LATE, DataMode::Optional, ""})}},
       {"[ ]", "[ null ]", "[ ]"}},
      {{BIT, DataMode::Repeated, "", {Offsets({0, 0, 0, 10}), {BIT, DataMode::Required, "\x02\x01"}}},
       {"[ ]", "[ ]", "[ false, true, false, false, false, false, false, false, true, false ]"}},
      {{MAP,
        DataMode::Required,
        "",
        {Named("d", Optional({1, 1, 0}, VariableWidth(VARDECIMAL, {0, 1, 2, 2}, "\x19\xFB", 1)))}},
       {"{\n  \"d\" : 2.5\n}", "{\n  \"d\" : -0.5\n}", "{ }"}},
      {{UNION,
        DataMode::Optional,
        "",
        {{MAP, DataMode::Required, "", {types, Optional({1, 0, 0}, numbers), list}}}},
       {"1", "NULL", "[ 1, 2 ]"}},
  };
  for (const auto& one : cases)
    EXPECT_EQ(ReadColumn(3, one.column, NestedValues::Json), one.values) << int(one.column.type);

  // Older servers send the numbers of a union's types.
  const Column numbered{UINT1, DataMode::Required, {5, 0, 40}};
  // Here 5 selects the INT child and 40 the list, as 4 and 35 do above. The mode passed to
  // ReadColumn() decides which numbering applies.
  const Column oldUnion{UNION,
                        DataMode::Optional,
                        "",
                        {{MAP, DataMode::Required, "", {numbered, Optional({1, 0, 0}, numbers), list}}}};
  // The parentheses around Values keep the macro from splitting its braces at the commas.
  EXPECT_EQ(ReadColumn(3, oldUnion, NestedValues::JsonFromOldServer), (Values{"1", "NULL", "[ 1, 2 ]"}));
}

TEST(NestedColumns, RefuseDataThatIsHostileOrOverwritten) {
  using enum MinorType;
  Column deep{INT, DataMode::Required, Bytes({1})};
  // Each step wraps the column in one more map. A depth of 1100 must end in an error instead of
  // recursing ever deeper.
  for (int i = 0; i < 1100; ++i) deep = {MAP, DataMode::Required, "", {deep}};
  // A few bytes can claim a lot: the first case has two offsets that promise a billion maps
  // without any data. Others have offsets that decrease, a DICT without keys and values, and types
  // that have no JSON form. The expected fragments are the parts of each message that tell users
  // how to rewrite their query.
  const struct {
    Column column;
    const char* message;
  } cases[] = {
      {{MAP, DataMode::Repeated, "", {Offsets({0, 1'000'000'000})}}, "too many nested values"},
      {deep, "too many nested values"},
      {{INT, DataMode::Repeated, "", {Offsets({2, 0}), {INT, DataMode::Required, ""}}},
       "in a subquery before"},
      {{DICT, DataMode::Required, "", {Offsets({0, 1})}}, "FLATTEN"},
      {{MAP, DataMode::Required, "", {{MONEY, DataMode::Required, "1234"}}}, "CONVERT_TO"},
      {{MAP, DataMode::Required, "", {VariableWidth(VARDECIMAL, {0, 56}, std::string(56, '\x7F'))}},
       "CONVERT_TO"},
  };
  for (const auto& one : cases) {
    try {
      ReadColumn(1, one.column, NestedValues::Json);
      // Reached only if nothing was thrown. An exception of another type isn't caught here and
      // fails the test as well.
      ADD_FAILURE() << one.message;
    } catch (const DrillClientError& error) {
      EXPECT_NE(error.msg.find(one.message), std::string::npos) << error.msg;
    }
  }

  // Each value would be searched for in all fields.
  Column fields{MAP, DataMode::Required, "", {{UINT1, DataMode::Required, "\x01"}}};
  // Leaves the column of type numbers in front and adds 99 empty maps that a value could be
  // searched for in.
  fields.children.resize(100, {MAP, DataMode::Required, ""});
  const Column wideUnion{UNION, DataMode::Optional, "", {fields}};
  EXPECT_THROW(ReadColumn(1, wideUnion, NestedValues::Json), DamagedMessage);

  // The limit for the JSON applies to the whole batch. Each of these two columns has 160 MB, from a few
  // kilobytes. A batch of 8 MB may have that much.
  const Column flags{BIT, DataMode::Required, std::string(4000, '\0')};
  // The name is repeated in the JSON of every row: 32,000 rows with 5000 characters make 160 MB.
  // The 4000 bytes of `flags` supply exactly one bit for each of those rows.
  const Column longName = Named(std::string(5000, 'n'), {MAP, DataMode::Required, ""});
  const Column map{MAP, DataMode::Required, "", {longName, flags}};
  std::vector<Column> columns{map, map};
  EXPECT_THROW(ReadBatch(Receive(Encode(32'000, columns)).at(0), NestedValues::Json), DrillClientError);
  // The 31 new columns have 256,000 bytes each and bring the message to about 8 MB. The JSON of
  // the two maps is as large as before, so passing now shows that the limit grows with the size of
  // the batch.
  columns.resize(33, {BIGINT, DataMode::Required, std::string(32'000 * 8, '\0')});
  EXPECT_NO_THROW(ReadBatch(Receive(Encode(32'000, columns)).at(0), NestedValues::Json));

  // These elements take no bytes in the message.
  const Column nulls{
      LIST, DataMode::Optional, "", {Offsets({0, 1000}), Named("$data$", {LATE, DataMode::Optional, ""})}};
  const std::string definition = nulls.describe();
  std::string data = nulls.getData();
  // Calling ConvertToJson() directly allows a tiny limit. A thousand nulls written as text exceed
  // 100 bytes by far, although they have no data of their own.
  std::size_t maxSize = 100;
  EXPECT_THROW(ConvertToJson(ReadDefinition(definition), data, 1, NestedValues::Json, maxSize),
               DrillClientError);
}

// Without this limit, a BIT column would let a batch of 4 MB claim 33 million rows.
TEST(Batches, HaveAtMost65536Rows) {
  // 10,000 bytes hold 80,000 bits, enough for both row counts. The second call therefore fails
  // because of the limit and not because data is missing.
  const Column bits{MinorType::BIT, DataMode::Required, std::string(10'000, '\0')};
  EXPECT_EQ(ReadColumn(65'536, bits).size(), 65'536u);
  EXPECT_THROW(ReadColumn(65'537, bits), DamagedMessage);
}

TEST(Batches, DecimalsThatCannotBeRepresentedSuggestACast) {
  using enum MinorType;
  // Covers an old decimal type, numbers with too many digits, and scales that are out of range.
  // INT32_MIN is included because its opposite doesn't fit into 32 bits.
  for (const Column& column : {Column{DECIMAL9, DataMode::Required, "1234"},
                               VariableWidth(VARDECIMAL, {0, 56}, std::string(56, '\x7F')),  // 135 digits
                               VariableWidth(VARDECIMAL, {0, 1000}, std::string(1000, '\x80')),
                               VariableWidth(VARDECIMAL, {0, 1}, "\x01", 135),
                               VariableWidth(VARDECIMAL, {0, 1}, "\x01", INT32_MIN)}) {
    try {
      ReadColumn(1, column);
      ADD_FAILURE() << column.data.size() << " bytes with the scale " << column.scale;
    } catch (const DrillClientError& error) {
      EXPECT_NE(error.msg.find("CAST(... AS VARCHAR)"), std::string::npos) << error.msg;
    }
  }
}

// Encodes a random number for every precision and scale, and expects the original digits back.
TEST(Batches, DecimalsOfAllSizesKeepTheirDigits) {
  // The fixed seed produces the same numbers in every run, so a failure can be repeated.
  std::mt19937 random(1);
  // 134 digits must still work, while the test above expects 135 to be refused.
  for (int digits = 1; digits <= 134; ++digits) {
    for (int scale = 0; scale <= digits; ++scale) {
      for (const bool isNegative : {false, true}) {
        // The first digit is never 0, since a leading zero would be lost in the integer and
        // couldn't come back.
        std::string text(1, static_cast<char>('1' + random() % 9));
        while (text.size() < static_cast<std::size_t>(digits)) text += static_cast<char>('0' + random() % 10);

        // Convert the digits to a big-endian integer, then negate it if needed.
        std::string bytes(57, '\0');
        // Multiplies the whole number by ten and adds the next digit, starting at the last byte.
        // For "300", the step from 30 gives 300: the last byte becomes 0x2C and the carry of 1
        // goes into the byte before it. 57 bytes have room for 134 digits and the sign.
        for (const char digit : text) {
          int carry = digit - '0';
          for (auto byte = bytes.rbegin(); byte != bytes.rend(); ++byte) {
            carry += static_cast<unsigned char>(*byte) * 10;
            *byte = static_cast<char>(carry);
            carry >>= 8;
          }
        }
        int carry = isNegative;
        // Inverts all bytes and adds one, which is the initial carry: 00 05 becomes FF FA and then
        // FF FB. The loop doesn't run for positive numbers.
        for (auto byte = bytes.rbegin(); isNegative && byte != bytes.rend(); ++byte) {
          carry += static_cast<unsigned char>(~*byte);
          *byte = static_cast<char>(carry);
          carry >>= 8;
        }
        // Servers omit leading bytes that only repeat the sign.
        while (bytes.size() > 1 && bytes[0] == (isNegative ? -1 : 0) && ((bytes[0] ^ bytes[1]) & 0x80) == 0)
          bytes.erase(0, 1);

        // If all digits follow the point, a zero has to precede it: "25" with the scale 2 becomes
        // "025" and then "0.25".
        if (scale == digits) text.insert(0, "0");
        if (scale != 0) text.insert(text.size() - scale, ".");
        EXPECT_EQ(DecimalToString(bytes, scale), (isNegative ? "-" : "") + text);
      }
    }
  }
}

TEST(Messages, AreReassembledFromChunksOfAnySize) {
  std::string bytes;
  // Each message carries its size as its id, so the check below can derive the expected body from
  // the message itself. The sizes include an empty body and a tiny message between two large ones,
  // which tests the buffer after it has grown.
  for (const std::size_t size : {0, 1, 200, 20'000, 100'000, 3, 300'000})
    bytes += EncodeMessage(MessageMode::Response, static_cast<std::int32_t>(size), RpcType::Acknowledge,
                           std::string(size, 'x'));
  // Chunks of one byte split even the length prefix. SIZE_MAX fills whatever space the assembler
  // offers, so a chunk can hold several messages.
  for (const std::size_t chunkSize : {std::size_t(1), std::size_t(7), std::size_t(4096), SIZE_MAX}) {
    const std::vector<Message> messages = Receive(bytes, chunkSize);
    ASSERT_EQ(messages.size(), 7u);
    for (const Message& message : messages)
      EXPECT_EQ(message.body, std::string(static_cast<std::size_t>(message.id), 'x'));
  }
}

TEST(Messages, AForgedLengthCausesNoLargeAllocation) {
  MessageAssembler assembler;
  std::memcpy(assembler.getFreeSpace().data(), "\xFF\xFF\xFF\xFF\x07\x0A", 6);  // a length prefix of 2 GiB
  assembler.add(6);
  EXPECT_FALSE(assembler.next());
  // The free space must stay within 64 KiB, so memory follows the bytes that have arrived and not
  // the length that was claimed.
  EXPECT_LE(assembler.getFreeSpace().size(), 64u << 10);
}

// Reads every byte of every value, so that the sanitizers detect pointers outside the batch's memory.
std::size_t ReadAllValues(const RecordBatch& batch) {
  std::size_t sum = 0;
  for (std::size_t column = 0; column < batch.getNumFields(); ++column) {
    const ValueVector& vector = batch.getVector(column);
    for (std::size_t row = 0; row < vector.size(); ++row) {
      // Null rows are read too, so their values must also point to valid memory. Returning the sum
      // keeps the compiler from removing the reads.
      for (const char byte : vector.getValue(row)) sum += static_cast<unsigned char>(byte);
      sum += vector.isNull(row);
    }
  }
  return sum;
}

TEST(Messages, DamagedMessagesCauseNoOutOfBoundsReads) {
  using enum MinorType;
  // Mixes fixed and variable widths, packed bits, nulls and a type that isn't decoded. The data
  // sizes match three rows, such as 36 bytes for three INTERVALDAY values of 12 bytes.
  const std::string intact =
      Encode(3, {{BIGINT, DataMode::Required, std::string(24, 'b')},
                 Optional({1, 0, 1}, {BIT, DataMode::Required, "\x05"}),
                 Optional({1, 0, 1}, VariableWidth(VARCHAR, {0, 2, 2, 5}, "hello")),
                 VariableWidth(VARDECIMAL, {0, 1, 2, 18}, std::string(18, '\x7F'), 3),
                 Optional({0, 1, 1}, VariableWidth(VAR16CHAR, {0, 0, 2, 6}, "a b c ")),
                 {INTERVALDAY, DataMode::Required, std::string(36, '\x11')},
                 Optional({1, 1, 1}, {INTERVAL, DataMode::Required, std::string(48, '\x22')}),
                 {MONEY, DataMode::Required, "unread"}});
  // Reaches the conversion to JSON, with maps, repeated maps, a union, a DICT and a list, so that
  // damage also hits inner offsets and type numbers.
  const std::string nested =
      Encode(3, {{MAP,
                  DataMode::Required,
                  "",
                  {Optional({1, 0, 1}, {DATE, DataMode::Required, std::string(24, 'd')}),
                   {MAP,
                    DataMode::Repeated,
                    "",
                    {Offsets({0, 1, 1, 3}), {FLOAT8, DataMode::Required, std::string(24, 'f')}}},
                   {UNION,
                    DataMode::Optional,
                    "",
                    {{MAP,
                      DataMode::Required,
                      "",
                      {{UINT1, DataMode::Required, {4, 0, 23}},
                       Optional({1, 0, 0}, {INT, DataMode::Required, std::string(12, 'i')}),
                       Optional({0, 0, 1}, VariableWidth(VARCHAR, {0, 0, 0, 4}, "\xF0\x9F\x98\x80"))}}}}}},
                 {DICT,
                  DataMode::Required,
                  "",
                  {Offsets({0, 0, 2, 2}),
                   {BIT, DataMode::Required, "\x02"},
                   VariableWidth(VARDECIMAL, {0, 1, 9}, "123456789", 9)}},
                 {LIST,
                  DataMode::Optional,
                  "",
                  {Offsets({0, 1, 1, 2}), Bits({1, 0, 1}), {TIME, DataMode::Required, "12345678"}}}});
  std::mt19937 random(1);
  std::size_t readable = 0, sum = 0;
  for (int i = 0; i < 1'000'000; ++i) {
    std::string bytes = i % 2 == 0 ? intact : nested;
    // Makes one to three changes. A quarter of them cut off the end and a quarter remove up to
    // four bytes, which shifts everything behind them. The other half keep the length and alter
    // one byte.
    for (auto changes = 1 + random() % 3; changes > 0; --changes) {
      const std::size_t position = random() % bytes.size();
      switch (random() % 4) {
        case 0:
          bytes.resize(position + 1);
          break;
        case 1:
          bytes.erase(position, 1 + random() % 4);
          break;
        default:
          // Replaces the byte or flips a single bit. The shift binds tighter than the XOR, so
          // exactly one bit changes.
          bytes[position] =
              static_cast<char>(random() % 2 == 0 ? random() : bytes[position] ^ 1 << random() % 8);
      }
      // Erasing can leave nothing, and the next change would then compute a remainder by zero.
      if (bytes.empty()) bytes = "\x01";
    }
    // Refusing a message with one of these two exceptions is a valid outcome. Any other exception,
    // or a report by a sanitizer, fails the test.
    try {
      for (const Message& message : Receive(bytes)) {
        ReadQueryUpdate(message);
        sum += ReadAllValues(*ReadBatch(message, NestedValues::Json));
        ++readable;
      }
    } catch (const protozero::exception&) {
    } catch (const DrillClientError&) {
    }
  }
  // Guards against a test that passes because nearly all messages are refused early: more than a
  // tenth must get as far as having all their values read.
  EXPECT_GT(readable, 100'000u);
  EXPECT_GT(sum, 0u);
}

}  // namespace
}  // namespace Drill
