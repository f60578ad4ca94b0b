/*
 * Tests how a message source turns a key, a component and parameters into the text of an error.
 * Each test writes its own XML files into a temporary folder that the ErrorMessagesPath setting
 * names, and loads messages through one source. The tests cover prefixes and placeholders, the
 * choice of locale, a change of the folder, and what the caller and the log get if a file or a
 * message is unusable. Loading never fails for the caller in these cases: a replacement text takes
 * the place of a missing message.
 */
#include <gtest/gtest.h>

#include "DSI/Client/DSIFileLogger.h"
#include "DSI/Client/DSIMessageSource.h"
#include "DSI/Core/DSIException.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "TemporaryFolder.h"
#include "TestDataSource.h"

namespace Kovra::DSI {
namespace {

using Support::COMPONENT_ODBC;
using Support::COMPONENT_SUPPORT;
using Support::kovra_wstring;

// The package ID is the component that a message is looked up by. The second "Plain" of package 1
// must lose to the first, and "Swapped" has a Component attribute that replaces the default name
// in the prefix.
constexpr char kFile[] = R"(<?xml version="1.0" encoding="UTF-8"?>
<Messages>
  <Package ID="1" DefaultComponent="ODBC">
    <Error Key="Plain" NativeErrorCode="10001">Grüße &amp; 🚀</Error>
    <Error Key="Plain" NativeErrorCode="10009">a second text of the same key</Error>
    <Error Key="Swapped" NativeErrorCode="10002" Component="Other">%2% and %1%, %1%</Error>
    <Error Key="Percent" NativeErrorCode="10003">100% of %1%, 50% %x% %3%</Error>
  </Package>
  <Package ID="3" DefaultComponent="Support">
    <Error Key="Plain" NativeErrorCode="-5">another component</Error>
  </Package>
</Messages>
)";

// The order of the members matters: the library's settings contain the path of the folder, so the
// folder must be created first and removed last. Level 3 lets warnings into driver.log, which one
// of the tests reads.
class Messages : public testing::Test {
 protected:
  Messages()
      : m_library("LogLevel=3\nLogPath=" + m_folder.GetPath("") +
                  "\nErrorMessagesPath=" + m_folder.GetPath("") + "\n") {
    // Files may be in a folder for each locale or have the locale in their name. The tests use
    // both, and the first form needs this folder.
    std::filesystem::create_directory(m_folder.GetPath("en-US"));
  }

  std::string Load(const char16_t* key, std::int32_t component, std::vector<kovra_wstring> parameters = {},
                   const std::string& locale = "en-US") {
    return m_source.LoadMessage(locale, key, component, parameters).text.GetAsUtf8();
  }

  TemporaryFolder m_folder;
  StartedLibrary m_library;
  DSIMessageSource m_source;
};

TEST_F(Messages, HaveTheirPrefixesAndParameters) {
  m_folder.Write("en-US/ODBCMessages.xml", kFile);
  EXPECT_EQ(Load(u"Plain", COMPONENT_ODBC), "[Kovra][ODBC] (10001) Grüße & 🚀");
  EXPECT_EQ(Load(u"Plain", COMPONENT_SUPPORT), "[Kovra][Support] (-5) another component");
  // Parameters are inserted in one pass: the second one is the text "%1%" and stays as it is.
  EXPECT_EQ(Load(u"Swapped", COMPONENT_ODBC, {u"A", u"%1%"}), "[Kovra][Other] (10002) %1% and A, A");
  // Only a number between percent signs is a placeholder. "%3%" has no parameter here and is kept.
  EXPECT_EQ(Load(u"Percent", COMPONENT_ODBC, {u"A"}), "[Kovra][ODBC] (10003) 100% of A, 50% %x% %3%");
  // The new name must also apply to messages that the source has already loaded.
  m_source.SetVendorName(u"Maker");
  EXPECT_EQ(Load(u"Plain", COMPONENT_SUPPORT), "[Maker][Support] (-5) another component");
  EXPECT_EQ(m_source.LoadMessage("en-US", u"Plain", COMPONENT_SUPPORT, {}).nativeErrorCode, -5);
}

TEST_F(Messages, UseTheRequestedLocaleOrFallBackToEnglish) {
  m_folder.Write("ODBCMessages_en-US.xml", kFile);
  m_folder.Write(
      "ODBCMessages_de.xml",
      R"(<Messages><Package ID="3" DefaultComponent="S"><Error Key="Plain" NativeErrorCode="1">deutsch</Error>
                    </Package></Messages>)");
  EXPECT_EQ(Load(u"Plain", COMPONENT_SUPPORT, {}, "de"), "[Kovra][S] (1) deutsch");
  // Unknown and empty locales, and those with path parts, all lead to the English text.
  for (const char* locale : {"fr", "", "../de", "en-US/../de"})
    EXPECT_EQ(Load(u"Plain", COMPONENT_SUPPORT, {}, locale), "[Kovra][Support] (-5) another component")
        << locale;
  // The fallback works for each message: the German file is there but has no package 1.
  EXPECT_EQ(Load(u"Plain", COMPONENT_ODBC, {}, "de"), "[Kovra][ODBC] (10001) Grüße & 🚀");

  DSIFileLogger log("german.log");
  log.SetLocale("de");
  // The exception belongs to the Support component, whose "Plain" is the only message in the
  // German file.
  log.LogException("", "C", "F", Support::ProductException(u"Plain"));
  EXPECT_NE(m_folder.Read("german.log").find("deutsch"), std::string::npos);
}

TEST_F(Messages, AreReloadedWhenTheFolderSettingChanges) {
  m_folder.Write("ODBCMessages_en-US.xml", kFile);
  const TemporaryFolder other;
  other.Write(
      "ODBCMessages_en-US.xml",
      R"(<Messages><Package ID="3" DefaultComponent="S"><Error Key="Plain" NativeErrorCode="1">moved</Error>
                 </Package></Messages>)");
  // Loads the first file, so that the source has something to replace once the setting changes.
  EXPECT_EQ(Load(u"Plain", COMPONENT_SUPPORT), "[Kovra][Support] (-5) another component");
  Support::KovraSettingReader::SetSetting("ErrorMessagesPath", other.GetPath(""));
  EXPECT_EQ(Load(u"Plain", COMPONENT_SUPPORT), "[Kovra][S] (1) moved");
}

// The caller still gets a message in each of these cases.
TEST_F(Messages, LogMalformedFilesAndParameterMismatches) {
  m_folder.Write("ODBCMessages_en-US.xml", kFile);
  // The missing ID is reported before the parser reaches the wrong end tag.
  m_folder.Write("ODBCMessages_de.xml", "<Messages><Package></Messages>");
  // The message has no placeholder, so its parameter goes unused, which is logged with the index
  // 0.
  EXPECT_EQ(Load(u"Plain", COMPONENT_SUPPORT, {u"A"}, "de"), "[Kovra][Support] (-5) another component");
  // One parameter for "%2% and %1%, %1%" causes two entries: %2% has no parameter, and %1%, which
  // is index 0 in the log, is used twice.
  EXPECT_EQ(Load(u"Swapped", COMPONENT_ODBC, {u"A"}), "[Kovra][Other] (10002) %2% and A, A");
  const std::string log = m_folder.Read("driver.log");
  for (const char* line : {"ODBCMessages_de.xml\" is broken: line 1: the attribute \"ID\" is missing.",
                           "index = 0 has not been used in error message [Kovra][Support] (-5).",
                           "more placeholders than parameters in error message [Kovra][Other] (10002).",
                           "index = 0 has been used multiple times in error message [Kovra][Other] (10002)."})
    EXPECT_NE(log.find(line), log.npos) << line << '\n' << log;
}

// If a message can't be loaded, the replacement names the key and the reason.
TEST_F(Messages, ExplainWhyAMessageIsMissing) {
  // There is no file yet, so the text lists both places where one was expected.
  EXPECT_EQ(Load(u"Key", COMPONENT_ODBC, {u"a", u"b"}),
            "[Kovra][DSI] An error occurred while attempting to retrieve the error message for key 'Key' "
            "with message "
            "parameters ['a', 'b'] and component ID 1: Could not open error message files - Check that \"" +
                m_folder.GetPath("en-US/ODBCMessages.xml") + "\" or \"" +
                m_folder.GetPath("ODBCMessages_en-US.xml") + "\" exists and is accessible.");
  EXPECT_NE(Load(u"Key", 77).find("Invalid source component ID: 77"), std::string::npos);
  // The earlier failure must not be remembered: the same source finds the file once it exists.
  m_folder.Write("ODBCMessages_en-US.xml", kFile);
  EXPECT_EQ(Load(u"Plain", COMPONENT_SUPPORT), "[Kovra][Support] (-5) another component");

  // Each file stops at a different point: no content, a missing attribute, an ID that isn't a
  // number, an element in the wrong place, and a readable file without the message.
  const struct {
    const char *name, *content, *problem;
  } files[] = {
      {"A", "", "line 1: no element found"},
      {"B", "<Messages><Package ID='5' DefaultComponent='X'>\n<Error Key='K'/>",
       "line 2: the attribute \"NativeErrorCode\" is missing"},
      {"C", "<Messages><Package ID='x' DefaultComponent='X'/></Messages>",
       "the attribute \"ID\" is not a number"},
      {"D", "<Messages><Package ID='5' DefaultComponent='X'><Error Key='K' NativeErrorCode='1'><b/>",
       "the element \"b\" is not allowed here"},
      {"E", "<Messages></Messages>", "Message not found in file"},
  };
  // Each file gets a component of its own, from 201 to 205, so that no lookup can be answered by
  // another file.
  std::int32_t component = 200;
  for (const auto& file : files) {
    m_folder.Write(std::string("en-US/") + file.name + ".xml", file.content);
    m_source.RegisterMessages(file.name, ++component);
    EXPECT_NE(Load(u"Key", component).find(file.problem), std::string::npos) << Load(u"Key", component);
    // A replacement text has the native error code -1.
    EXPECT_EQ(m_source.LoadMessage("en-US", u"Key", component, {}).nativeErrorCode, -1);
  }
  // The name is new, but component 205 is already taken by the last file.
  EXPECT_THROW(m_source.RegisterMessages("F", component), DSIException);
}

}  // namespace
}  // namespace Kovra::DSI
