#include "Support/PlatformAbstraction/ConfigurationWriter.h"

#include <fstream>
#include <iterator>
#include <sstream>
#include <string_view>
#include <vector>

#include "Support/StringUtils.h"

namespace Kovra::Support {
namespace {

std::string ReadText(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return std::string(std::istreambuf_iterator(file), {});
}

bool WriteText(const std::string& path, const std::string& text) {
  std::ofstream file(path, std::ios::binary);
  file << text;
  return static_cast<bool>(file.flush());
}

std::size_t FindComment(std::string_view line) { return std::min(line.find_first_of("#;"), line.size()); }

// What stands between the brackets, or nothing.
std::string_view GetSectionName(std::string_view line) {
  line = StringUtils::Trim(line.substr(0, FindComment(line)));
  const bool isHeader = line.size() > 2 && line.front() == '[' && line.back() == ']';
  return isHeader ? line.substr(1, line.size() - 2) : std::string_view();
}

bool IsSameName(std::string_view a, std::string_view b) {
  return Utf8ToWString(a).IsEqual(Utf8ToWString(b), false);
}

// In quotes where the value would lose something without them.
std::string Quote(const std::string& value) {
  const bool isPlain = value.empty() || value.find_first_of("\"' \t") != 0;
  const char quote = value.find('"') == value.npos ? '"' : '\'';
  return isPlain ? value : quote + value + quote;
}

std::vector<std::string> ReadLines(const std::string& path) {
  std::istringstream text(ReadText(path));
  std::vector<std::string> lines;
  for (std::string line; std::getline(text, line);) lines.push_back(line);
  return lines;
}

}  // namespace

bool HasSection(const std::string& path, const std::string& section) {
  for (const std::string& line : ReadLines(path)) {
    if (IsSameName(GetSectionName(line), section)) return true;
  }
  return false;
}

bool WriteConfiguration(const std::string& path, const std::string& section, const SettingMap& changed) {
  std::vector<std::string> lines = ReadLines(path);
  SettingMap missing = changed;
  std::size_t end = 0;  // behind the last line of the section that says something
  bool isInside = false;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    std::string& line = lines[i];
    const std::string_view name = GetSectionName(line);
    if (!name.empty()) isInside = IsSameName(name, section);
    if (!isInside || StringUtils::Trim(line).empty()) continue;
    end = i + 1;
    const std::size_t comment = FindComment(line), equals = line.find('=');
    if (equals >= comment) continue;
    const auto setting =
        changed.find(Utf8ToWString(StringUtils::Trim(std::string_view(line).substr(0, equals))));
    if (setting == changed.end()) continue;
    line = line.substr(0, equals + 1) + Quote(setting->second.GetStringValue()) +
           (comment < line.size() ? " " + line.substr(comment) : "");
    missing.erase(setting->first);
  }
  std::vector<std::string> added;
  if (end == 0) {
    if (!lines.empty()) added.emplace_back();
    added.push_back("[" + section + "]");
    end = lines.size();
  }
  for (const auto& [key, value] : missing)
    added.push_back(key.GetAsUtf8() + "=" + Quote(value.GetStringValue()));
  lines.insert(lines.begin() + static_cast<std::ptrdiff_t>(end), added.begin(), added.end());

  std::string text;
  for (const std::string& line : lines) text += line + "\n";
  const std::string before = ReadText(path);
  if (WriteText(path, text)) return true;
  if (!before.empty()) WriteText(path, before);  // the disk may be full
  return false;
}

}  // namespace Kovra::Support
