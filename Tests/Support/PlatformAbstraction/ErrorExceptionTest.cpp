/*
 * Checks how an exception turns a message key into text and how a caught value of unknown type is
 * described. The stub message source echoes its arguments, so an expected string such as
 * "de-DE/2/Key/1" shows which locale, component, key and parameter count reached it.
 * GetCurrentErrorException and DescribeCurrentException work on the exception being handled, so
 * they are called inside a catch block. A final case covers the type checks of AttributeData.
 */
#include <gtest/gtest.h>

#include "Support/AttributeData.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/IMessageSource.h"

namespace Kovra::Support {
namespace {

// Returns "locale/component/key/number of parameters" as the text of every message, with native error
// code 42.
struct MessageSource : IMessageSource {
  Message LoadMessage(const std::string& locale, const kovra_wstring& key, std::int32_t componentId,
                      const std::vector<kovra_wstring>& parameters) override {
    return {Utf8ToWString(locale + '/' + std::to_string(componentId) + '/' + key.GetAsUtf8() + '/' +
                          std::to_string(parameters.size())),
            42};
  }
};

TEST(ErrorExceptionTest, SupportErrorsCarryStateAndKey) {
  const struct {
    SupportErrorId id;
    const char* sqlState;
    const char16_t* key;
  } cases[] = {
      {QK_ERR_STR_RIGHT_TRUNC, "01004", u"StrRightTrunc"},
      {QK_ERR_FRACTIONAL_TRUNC, "01S07", u"FractionalTrunc"},
      {QK_ERR_INVALID_SINGLE_FIELD_INTERVAL_VALUE, "22007", u"InvalidSingleFieldIntervalValue"},
      {QK_ERR_INVALID_GUID_VALUE, "22018", u"InvalidGuidValue"},
      {QK_ERR_INVALID_ARG, "HY000", u"InvalidArgument"},
      {QK_ERR_INVALID_PARAM_SQL_DATA_TYPE, "HY004", u"InvalidParamSqlDataType"},
      {QK_ERR_OUT_OF_MEM_TO_SERIALIZE, "HY013", u"OutOfMemToSerialize"},
      {QK_ERR_CHECK_VALIDITY_FAILED, "HY000", u"CheckValidityFailed"},
  };
  for (const auto& [id, sqlState, key] : cases) {
    const SupportException exception(id);
    EXPECT_EQ(exception.GetSqlState(), sqlState);
    EXPECT_EQ(exception.GetMessageKey(), key);
    EXPECT_EQ(exception.GetComponentId(), COMPONENT_SUPPORT);
  }
}

TEST(ErrorExceptionTest, LoadsMessageOnceAndOnlyWithAMessageSource) {
  MessageSource source;
  ErrorException exception(DIAG_GENERAL_ERROR, COMPONENT_DSI, u"Key", {u"parameter"});
  // The calls with a null source must come first. They yield a fixed text and -1 without storing
  // them, so the source can still load the real message afterward.
  EXPECT_EQ(exception.GetMessageText(nullptr, "de-DE"),
            u"Cannot create a message with a NULL message source");
  EXPECT_EQ(exception.GetNativeErrorCode(nullptr, "de-DE"), -1);
  EXPECT_EQ(exception.GetMessageText(&source, "de-DE"), u"de-DE/2/Key/1");
  // The message loaded for "de-DE" is kept, so a later request for "en-US" gets the same text.
  EXPECT_EQ(exception.GetMessageText(&source, "en-US"), u"de-DE/2/Key/1");
  // A null source is fine by now, because the code 42 was stored together with the text.
  EXPECT_EQ(exception.GetNativeErrorCode(nullptr, "en-US"), 42);
}

TEST(ErrorExceptionTest, ToString) {
  EXPECT_EQ(
      ErrorException(DIAG_GENERAL_ERROR, COMPONENT_SUPPORT, u"X").ToString(),
      u"Unformatted ErrorException: {MessageKey=\"X\" ComponentID=3' RowNumber=UNKNOWN ColumnNumber=UNKNOWN "
      u"DiagState=63}");
  // A SqlState is printed as CustomState instead of DiagState. The quote inside a"b is escaped,
  // which keeps the parameter list unambiguous.
  EXPECT_EQ(ErrorException(SqlState("08P01"), COMPONENT_ODBC, u"X", {u"a\"b", u"c"}, 5, 6).ToString(),
            u"Unformatted ErrorException: {MessageKey=\"X\" ComponentID=1' RowNumber=5 ColumnNumber=6 "
            u"CustomState=\"08P01\" MessageParameters=[\"a\\\"b\", \"c\"]}");
}

// Throws the value, catches it and returns the result of DescribeCurrentException.
template <class Thrown>
kovra_wstring Describe(Thrown thrown) {
  // Thrown is deduced from a by-value parameter, so an array such as u"boom" decays and is thrown
  // as a pointer.
  try {
    throw thrown;
  } catch (...) {
    return DescribeCurrentException();
  }
}

TEST(ErrorExceptionTest, DescribesExceptionsOfAnyType) {
  char text[] = "boom";
  EXPECT_EQ(Describe(std::runtime_error("boom")), u"boom");
  EXPECT_EQ(Describe(std::string("boom")), u"boom");
  EXPECT_EQ(Describe(kovra_wstring(u"boom")), u"boom");
  EXPECT_EQ(Describe(static_cast<char*>(text)), u"boom");
  EXPECT_EQ(Describe(u"boom"), u"boom");
  EXPECT_EQ(Describe(1), u"Unknown exception.");
}

TEST(ErrorExceptionTest, KeepsLiteralTextAndWrapsTheCurrentException) {
  MessageSource source;
  auto exception = ErrorException::WithText(SqlState("08P01"), 7, u"server message", 3, 4);
  EXPECT_EQ(exception.GetSqlState(), "08P01");
  EXPECT_EQ(exception.GetMessageText(&source, "en-US"), u"server message");
  EXPECT_EQ(exception.GetNativeErrorCode(&source, "en-US"), 7);
  EXPECT_EQ(exception.GetColumnNumber(), 4);

  try {
    throw std::runtime_error("boom");
  } catch (...) {
    // The text of a foreign exception is taken literally. If the source were asked, the result
    // would start with "en-US/".
    EXPECT_EQ(GetCurrentErrorException().GetMessageText(&source, "en-US"), u"boom");
  }
  try {
    throw ErrorException(DIAG_22003, COMPONENT_DSI, u"Key");
  } catch (...) {
    // An exception that already is an ErrorException keeps its own state and key, so its message
    // is still loaded from the source.
    EXPECT_EQ(GetCurrentErrorException().GetDiagState(), DIAG_22003);
    EXPECT_EQ(DescribeCurrentException(&source, "en-US"), u"en-US/2/Key/0");
  }
}

TEST(AttributeDataTest, GettersCheckTheStoredType) {
  const AttributeData number(std::uint32_t{7});
  // A stored UInt32 may be read through the wider native getter.
  EXPECT_EQ(number.GetUIntNativeValue(), 7u);
  EXPECT_EQ(number.GetType(), AttributeData::Type::UInt32);
  try {
    // The check goes by the stored type and not by the value: 7 would fit into an Int32, but the
    // getter still throws and names itself in the first parameter.
    number.GetInt32Value();
    ADD_FAILURE();
  } catch (const InvalidOperationException& exception) {
    EXPECT_EQ(exception.GetMessageParams().at(0), u"GetInt32Value");
  }
  int target = 0;
  EXPECT_EQ(AttributeData(&target).GetUIntNativeValue(), reinterpret_cast<std::uintptr_t>(&target));
  EXPECT_EQ(AttributeData(std::uint64_t{1} << 40).GetType(), AttributeData::Type::UIntNative);
  EXPECT_EQ(AttributeData(u"text").GetType(), AttributeData::Type::WString);
}

}  // namespace
}  // namespace Kovra::Support
