#pragma once

#include <optional>
#include <string>
#include <utility>

namespace Kovra::Support {

// A handle to a child process. Destroying the handle doesn't stop the process. One thread at a time may use
// it.
class ChildProcess {
 public:
  // Starts a program without arguments and passes `input` as its standard input. Returns nullopt on failure.
  static std::optional<ChildProcess> Start(const std::string& path, const std::string& input);

  ChildProcess(ChildProcess&& other) noexcept
      : m_id(other.m_id), m_descriptor(std::exchange(other.m_descriptor, -1)) {}
  ChildProcess& operator=(ChildProcess&& other) noexcept {
    std::swap(m_id, other.m_id);
    std::swap(m_descriptor, other.m_descriptor);
    return *this;
  }
  ~ChildProcess();

  int GetId() const { return m_id; }
  bool IsRunning() const;

 private:
  ChildProcess(int id, int descriptor) : m_id(id), m_descriptor(descriptor) {}

  int m_id;
  int m_descriptor;  // A pidfd, which still refers to this process if its id is reused.
};

}  // namespace Kovra::Support
