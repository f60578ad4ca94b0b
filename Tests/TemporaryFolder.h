#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

namespace Kovra {

// Creates an empty folder, and deletes it with its contents when the object is destroyed.
class TemporaryFolder {
 public:
  explicit TemporaryFolder(const std::filesystem::path& parent = std::filesystem::temp_directory_path()) {
    std::string path = parent / "halvo-test-XXXXXX";
    m_path = mkdtemp(path.data());
  }
  ~TemporaryFolder() { std::filesystem::remove_all(m_path); }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  std::string GetPath(const std::string& name) const { return m_path + '/' + name; }

  // Writes a file into the folder and returns its path.
  std::string Write(const std::string& name, const std::string& content) const {
    std::ofstream(GetPath(name), std::ios::binary) << content;
    return GetPath(name);
  }
  std::string Read(const std::string& name) const {
    std::ostringstream content;
    content << std::ifstream(GetPath(name), std::ios::binary).rdbuf();
    return content.str();
  }

 private:
  std::string m_path;
};

}  // namespace Kovra
