#include "Support/PlatformAbstraction/ConfigurationWriter.h"

#include <algorithm>
#include <fstream>
#include <optional>
#include <sstream>
#include <string_view>
#include <utility>
#include <vector>

#include "Support/PlatformAbstraction/FileUpdate.h"
#include "Support/StringUtils.h"

namespace Kovra::Support {
namespace {

using StringUtils::Trim;

struct Line {
  std::string text;
  std::size_t commentStart;  // Equals text.size() if the line has no comment.
  bool isInSection;          // True for the header and the lines of the section being edited.

  std::string_view GetContent() const { return Trim(std::string_view(text).substr(0, commentStart)); }
};

std::size_t FindComment(std::string_view line, IniSyntax syntax) {
  const std::size_t start = std::min(line.find_first_of("#;"), line.size());
  return syntax == IniSyntax::DriverSettings || Trim(line.substr(0, start)).empty() ? start : line.size();
}

// Returns the section name, or nullopt if the line is not a section header.
std::optional<std::string_view> GetSectionName(std::string_view content, IniSyntax syntax) {
  if (!content.starts_with('[')) return std::nullopt;
  content.remove_prefix(1);
  if (syntax == IniSyntax::OdbcIni) return Trim(content.substr(0, content.find(']')));
  if (!content.ends_with(']')) return std::nullopt;
  return content.substr(0, content.size() - 1);
}

// libodbcinst ignores case only for ASCII letters, so "Ärzte" and "ärzte" are different data sources.
bool IsSameName(std::string_view a, std::string_view b, IniSyntax syntax) {
  return syntax == IniSyntax::OdbcIni ? StringUtils::EqualsIgnoringCase(a, b)
                                      : Utf8ToWString(a).IsEqual(Utf8ToWString(b), false);
}

std::vector<Line> ReadLines(std::istream&& input, const std::string& section, IniSyntax syntax) {
  std::vector<Line> lines;
  bool isInSection = false;
  for (std::string text; std::getline(input, text);) {
    Line& line = lines.emplace_back(Line{text, FindComment(text, syntax), false});
    if (const auto name = GetSectionName(line.GetContent(), syntax))
      isInSection = IsSameName(*name, section, syntax);
    line.isInSection = isInSection;
  }
  return lines;
}

// Quotes a value that starts with a quote or a blank, because IniFileConfigurationReader would otherwise
// remove that character. Values in odbc.ini are never quoted.
std::string FormatValue(const Variant& setting, IniSyntax syntax) {
  const std::string value = setting.GetStringValue();
  if (syntax == IniSyntax::OdbcIni || value.find_first_of("\"' \t") != 0) return value;
  const char quote = value.find('"') == value.npos ? '"' : '\'';
  return quote + value + quote;
}

}  // namespace

std::string SetEntries(const std::string& text, const std::string& section, const SettingMap& changed,
                       IniSyntax syntax) {
  std::string result;
  SettingMap missing = changed;
  std::size_t insertAt = 0;  // The offset in `result` after the section's last entry.
  bool hasSectionEnded = false;
  for (const Line& line : ReadLines(std::istringstream(text), section, syntax)) {
    const std::string_view content = line.GetContent();
    // If a section occurs twice, libodbcinst reads only the first.
    if (syntax == IniSyntax::OdbcIni && insertAt > 0 && content.starts_with('[')) hasSectionEnded = true;
    const bool isEdited = line.isInSection && !hasSectionEnded && !content.empty();
    const std::string key(Trim(content.substr(0, content.find('='))));
    const auto setting = isEdited ? changed.find(Utf8ToWString(key)) : changed.end();
    if (setting == changed.end()) {
      result += line.text;
    } else {
      result += key + "=" + FormatValue(setting->second, syntax);
      if (line.commentStart < line.text.size()) result += " " + line.text.substr(line.commentStart);
      missing.erase(setting->first);
    }
    result += '\n';
    if (isEdited) insertAt = result.size();
  }
  if (insertAt == 0) {
    if (!result.empty() && !result.ends_with("\n\n")) result += '\n';
    result += "[" + section + "]\n";
    insertAt = result.size();
  }
  std::string added;
  for (const auto& [key, value] : missing) added += key.GetAsUtf8() + "=" + FormatValue(value, syntax) + "\n";
  return result.insert(insertAt, added);
}

std::string RemoveSection(const std::string& text, const std::string& section, IniSyntax syntax) {
  std::string result;
  // Comments after the section's last entry usually describe the next section, so they are kept.
  std::string trailing;
  for (const Line& line : ReadLines(std::istringstream(text), section, syntax)) {
    if (!line.isInSection) {
      result += std::exchange(trailing, {}) + line.text + '\n';
    } else if (!line.GetContent().empty()) {
      trailing.clear();
    } else if (!Trim(line.text).empty()) {
      trailing += line.text + '\n';
    }
  }
  return result + trailing;
}

void WriteConfiguration(const std::string& path, const std::string& section, const SettingMap& changed) {
  FileUpdate(path, [&](const std::string& text) {
    return SetEntries(text, section, changed, IniSyntax::DriverSettings);
  }).Commit();
}

std::vector<std::string> ReadSectionLines(const std::string& path, const std::string& section,
                                          IniSyntax syntax) {
  std::ifstream file(path);
  if (!file) RequireFileDescriptor(path);
  std::vector<std::string> result;
  bool hasSection = false;
  for (const Line& line : ReadLines(std::move(file), section, syntax)) {
    if (line.GetContent().empty()) continue;
    hasSection |= line.text.starts_with('[');
    // unixODBC ignores a file that has an entry or a byte order mark before its first section.
    if (syntax == IniSyntax::OdbcIni && !hasSection) return {};
    if (line.isInSection) result.push_back(line.text);
  }
  return result;
}

}  // namespace Kovra::Support
