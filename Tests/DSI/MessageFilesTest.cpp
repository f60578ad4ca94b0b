/*
 * Checks that the message files in the resources fit the source code. One test scans the sources
 * for the keys of exceptions and diagnostics and looks each up in the message package of its
 * component. Another does the same for the keys in the error tables, and the last parses each
 * message file and looks for duplicate codes. The scan works on plain text with regular
 * expressions, so it depends on how the code creates its errors.
 */
#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <set>
#include <sstream>

#include "DSI/Client/MessagePackage.h"
#include "ODBC/ODBCDiagnostics/DiagCondition.h"
#include "Support/Exceptions/SupportError.h"

namespace Kovra::DSI {
namespace {

namespace fs = std::filesystem;
using Support::COMPONENT_DRIVER_SUPPORT;
using Support::COMPONENT_DSI;
using Support::COMPONENT_ODBC;
using Support::COMPONENT_PRODUCT;
using Support::COMPONENT_SUPPORT;

// A message key belongs to the component of its layer (kLayers), unless the statement that uses it names a
// component or an exception class from kComponents.
const std::map<std::string, std::int32_t> kLayers = {{"Support", COMPONENT_SUPPORT},
                                                     {"DSI", COMPONENT_DSI},
                                                     {"ODBC", COMPONENT_ODBC},
                                                     {"DriverSupport", COMPONENT_DRIVER_SUPPORT},
                                                     {"Halvo", COMPONENT_PRODUCT}};
// Maps words in a statement to the component whose messages it uses. The name alone can mislead:
// ProductException takes its messages from the Support component.
const std::map<std::string, std::int32_t> kComponents = {
    {"COMPONENT_ODBC", COMPONENT_ODBC},
    {"COMPONENT_DSI", COMPONENT_DSI},
    {"COMPONENT_SUPPORT", COMPONENT_SUPPORT},
    {"COMPONENT_PRODUCT", COMPONENT_PRODUCT},
    {"COMPONENT_DRIVER_SUPPORT", COMPONENT_DRIVER_SUPPORT},
    {"DSIException", COMPONENT_DSI},
    {"ProductException", COMPONENT_SUPPORT},
    {"SupportException", COMPONENT_SUPPORT},
    {"NumberConversionException", COMPONENT_SUPPORT},
    {"NumberConversionInvalidDataException", COMPONENT_SUPPORT},
    {"NumberConversionOutOfRangeException", COMPONENT_SUPPORT},
};

std::string Read(const fs::path& path) {
  std::ostringstream content;
  // A file that can't be opened gives an empty string, not an error.
  content << std::ifstream(path).rdbuf();
  return content.str();
}

// Returns the message keys that the source code uses, with their components. It splits the code at ";", "{"
// and "}", and takes the string literals of each fragment that creates an exception or a diagnostic. Message
// parameters are in braces, so they fall into another fragment.
std::set<std::pair<std::int32_t, std::string>> FindKeys(std::int32_t layerComponent, std::string code) {
  // The dot doesn't match a line break, so this removes the text from "//" to the end of the line.
  static const std::regex comment("//.*");
  static const std::regex diagnostic("Exception\\b|DIAG_|PostWarning|PostError");
  static const std::regex text("\"([^\"]*)\"");
  // A key has only letters and digits, starts with a capital and has a lowercase letter later on.
  // "InvalidColumnName" is a key; "HY000" and "Kovra::ODBC" are not.
  static const std::regex key("[A-Z][A-Za-z0-9]*[a-z][A-Za-z0-9]*");
  static const std::regex word("\\w+");
  code = std::regex_replace(code, comment, "");
  std::set<std::pair<std::int32_t, std::string>> keys;
  // For example, DSIException(u"InvalidColumnName", {u"n%s"}) is split at the braces. The first
  // fragment names an exception and yields the key for COMPONENT_DSI; the second holds only the
  // parameter and is skipped.
  for (std::size_t begin = 0, end; begin < code.size(); begin = end + 1) {
    // Without another separator find_first_of returns npos, and the minimum makes the rest of the
    // code the last fragment.
    end = std::min(code.find_first_of(";{}", begin), code.size());
    const std::string fragment = code.substr(begin, end - begin);
    if (!std::regex_search(fragment, diagnostic)) continue;
    std::int32_t component = layerComponent;
    const std::sregex_iterator last;
    // If several words of the fragment are in the table, the last one decides.
    for (std::sregex_iterator found(fragment.begin(), fragment.end(), word); found != last; ++found) {
      const auto entry = kComponents.find(found->str());
      if (entry != kComponents.end()) component = entry->second;
    }
    // The first string of a log call is a namespace, which doesn't match `key` and ends the search.
    for (std::sregex_iterator found(fragment.begin(), fragment.end(), text); found != last; ++found) {
      if (!std::regex_match((*found)[1].str(), key)) break;
      keys.emplace(component, (*found)[1]);
    }
  }
  return keys;
}

TEST(MessageFiles, HaveEveryKeyThatTheCodeThrows) {
  const std::string folder = PROJECT_FOLDER "/Resources/ErrorMessages/";
  const MessagePackage odbc(folder, "en-US", "ODBCMessages"), product(folder, "en-US", "HVMessages"),
      driverSupport(folder, "en-US", "DSMessages");
  std::size_t count = 0;
  for (const auto& [layer, layerComponent] : kLayers) {
    const fs::path sources = PROJECT_FOLDER "/Source/" + layer;
    // A layer without a source folder is skipped, so the test also runs on a tree that has only
    // some of the layers.
    if (!fs::exists(sources)) continue;
    for (const auto& file : fs::recursive_directory_iterator(sources)) {
      if (!file.is_regular_file()) continue;
      for (const auto& [component, key] : FindKeys(layerComponent, Read(file.path()))) {
        // The ODBC, DSI and Support components share one file; the other two have their own.
        const MessagePackage& messages = component == COMPONENT_PRODUCT          ? product
                                         : component == COMPONENT_DRIVER_SUPPORT ? driverSupport
                                                                                 : odbc;
        EXPECT_NE(messages.Find(component, key), nullptr) << component << " " << key << ", " << file.path();
        ++count;
      }
    }
  }
  // Guards against a scan that finds nothing, for example because of a wrong folder, and would
  // pass without checking a key. A key counts once for each file and component that uses it.
  EXPECT_GT(count, 100u);
}

TEST(MessageFiles, HaveEveryKeyOfTheErrorTables) {
  const MessagePackage messages(PROJECT_FOLDER "/Resources/ErrorMessages/", "en-US", "ODBCMessages");
  using Conditions = std::array<ODBC::DiagCondition, sizeof(ODBC::Errors) / sizeof(ODBC::DiagCondition)>;
  // Views the struct of conditions as an array, so that a new condition is tested without being
  // listed here. This needs a struct that consists of DiagCondition members only; bit_cast itself
  // checks just the size and that both types can be copied as bytes.
  for (const ODBC::DiagCondition& condition : std::bit_cast<Conditions>(ODBC::kErrors)) {
    const std::string key = Support::kovra_wstring(condition.key).GetAsUtf8();
    EXPECT_NE(messages.Find(Support::COMPONENT_ODBC, key), nullptr) << key;
  }
  for (const Support::SupportError& error : Support::kSupportErrors)
    EXPECT_NE(messages.Find(Support::COMPONENT_SUPPORT, error.messageKey), nullptr) << error.messageKey;
}

TEST(MessageFiles, AreWellFormedAndHaveUniqueCodes) {
  for (const auto& file : fs::recursive_directory_iterator(PROJECT_FOLDER "/Resources/ErrorMessages")) {
    if (!file.is_regular_file()) continue;
    // The package is found by folder and file name: en-US/ODBCMessages.xml gives the locale
    // "en-US" and the name "ODBCMessages".
    const std::string locale = file.path().parent_path().filename(), name = file.path().stem();
    const MessagePackage package(PROJECT_FOLDER "/Resources/ErrorMessages/", locale, name);
    // No key has been looked up, so a readable file has only "not found" to report. A broken file
    // gives a parse error instead, and even "no element found" doesn't contain the expected words.
    EXPECT_NE(package.GetProblem().find("not found"), std::string::npos) << package.GetProblem();

    const std::string content = Read(file.path());
    // The set is created for each file, so two files may use the same code.
    std::set<std::string> codes;
    static const std::regex code("NativeErrorCode=\"([0-9]+)\"");
    for (std::sregex_iterator found(content.begin(), content.end(), code), last; found != last; ++found)
      EXPECT_TRUE(codes.insert((*found)[1]).second) << (*found)[1];
  }
}

}  // namespace
}  // namespace Kovra::DSI
