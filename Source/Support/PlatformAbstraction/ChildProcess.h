#pragma once

#include <optional>
#include <string>
#include <utility>

namespace Kovra::Support {

// Another program that this process has started. It goes on when this object goes.
class ChildProcess {
 public:
  // The program gets no arguments, and `input` as its whole standard input. Nothing if it can't be started.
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
  int m_descriptor;  // tells this process from a later one with the same id
};

}  // namespace Kovra::Support
