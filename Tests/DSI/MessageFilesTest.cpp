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

// The component of a message key: that of its layer, unless the code names another or makes an exception that
// belongs to one.
const std::map<std::string, std::int32_t> kLayers = {
    {"Support", 3}, {"DSI", 2}, {"ODBC", 1}, {"DriverSupport", 110}, {"Halvo", 101}};
const std::map<std::string, std::int32_t> kComponents = {
    {"COMPONENT_ODBC", 1},
    {"COMPONENT_DSI", 2},
    {"COMPONENT_SUPPORT", 3},
    {"COMPONENT_PRODUCT", 101},
    {"COMPONENT_DRIVER_SUPPORT", 110},
    {"DSIException", 2},
    {"ProductException", 3},
    {"SupportException", 3},
    {"NumberConversionException", 3},
    {"NumberConversionInvalidDataException", 3},
    {"NumberConversionOutOfRangeException", 3},
};

std::string Read(const fs::path& path) {
  std::ostringstream content;
  content << std::ifstream(path).rdbuf();
  return content.str();
}

// The message keys of the code, with their components. They are the texts in a piece of a statement or table
// that makes an exception or a diagnostic; parameters stand in braces, and so in another piece.
std::set<std::pair<std::int32_t, std::string>> FindKeys(std::int32_t layerComponent, std::string code) {
  static const std::regex comment("//.*");
  static const std::regex diagnostic("Exception\\b|DIAG_|PostWarning|PostError");
  static const std::regex text("\"([^\"]*)\"");
  static const std::regex key("[A-Z][A-Za-z0-9]*[a-z][A-Za-z0-9]*");
  static const std::regex word("\\w+");
  code = std::regex_replace(code, comment, "");
  std::set<std::pair<std::int32_t, std::string>> keys;
  for (std::size_t begin = 0, end; begin < code.size(); begin = end + 1) {
    end = std::min(code.find_first_of(";{}", begin), code.size());
    const std::string piece = code.substr(begin, end - begin);
    if (!std::regex_search(piece, diagnostic)) continue;
    std::int32_t component = layerComponent;
    const std::sregex_iterator last;
    for (std::sregex_iterator found(piece.begin(), piece.end(), word); found != last; ++found) {
      const auto entry = kComponents.find(found->str());
      if (entry != kComponents.end()) component = entry->second;
    }
    // A log call begins with a namespace, which is no key.
    for (std::sregex_iterator found(piece.begin(), piece.end(), text); found != last; ++found) {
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
    if (!fs::exists(sources)) continue;
    for (const auto& file : fs::recursive_directory_iterator(sources)) {
      if (!file.is_regular_file()) continue;
      for (const auto& [component, key] : FindKeys(layerComponent, Read(file.path()))) {
        const MessagePackage& messages = component == 101 ? product : component == 110 ? driverSupport : odbc;
        EXPECT_NE(messages.Find(component, key), nullptr) << component << " " << key << ", " << file.path();
        ++count;
      }
    }
  }
  EXPECT_GT(count, 100u);
}

TEST(MessageFiles, HaveEveryKeyOfTheTablesOfErrors) {
  const MessagePackage messages(PROJECT_FOLDER "/Resources/ErrorMessages/", "en-US", "ODBCMessages");
  using Conditions = std::array<ODBC::DiagCondition, sizeof(ODBC::Errors) / sizeof(ODBC::DiagCondition)>;
  for (const ODBC::DiagCondition& condition : std::bit_cast<Conditions>(ODBC::kErrors)) {
    const std::string key = Support::kovra_wstring(condition.key).GetAsUtf8();
    EXPECT_NE(messages.Find(Support::COMPONENT_ODBC, key), nullptr) << key;
  }
  for (const Support::SupportError& error : Support::kSupportErrors)
    EXPECT_NE(messages.Find(Support::COMPONENT_SUPPORT, error.messageKey), nullptr) << error.messageKey;
}

TEST(MessageFiles, AreWholeAndHaveEachCodeOnce) {
  for (const auto& file : fs::recursive_directory_iterator(PROJECT_FOLDER "/Resources/ErrorMessages")) {
    if (!file.is_regular_file()) continue;
    const std::string locale = file.path().parent_path().filename(), name = file.path().stem();
    const MessagePackage package(PROJECT_FOLDER "/Resources/ErrorMessages/", locale, name);
    EXPECT_NE(package.GetProblem().find("not found"), std::string::npos) << package.GetProblem();

    const std::string content = Read(file.path());
    std::set<std::string> codes;
    static const std::regex code("NativeErrorCode=\"([0-9]+)\"");
    for (std::sregex_iterator found(content.begin(), content.end(), code), last; found != last; ++found)
      EXPECT_TRUE(codes.insert((*found)[1]).second) << (*found)[1];
  }
}

}  // namespace
}  // namespace Kovra::DSI
