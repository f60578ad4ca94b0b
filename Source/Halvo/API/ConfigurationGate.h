#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>

namespace Kovra::Halvo {

// For something that many use at a time but that has only one configuration. Lets those in together who want
// the same one, and makes the others wait until all have left.
template <class Configuration>
class ConfigurationGate {
 public:
  // `apply` puts the configuration into force.
  template <class Apply>
  void Enter(const Configuration& wanted, Apply apply) {
    std::unique_lock lock(m_lock);
    m_changed.wait(lock, [&] { return m_inside == 0 || (m_entries < kMaxEntries && m_inForce == wanted); });
    if (m_inside == 0) m_entries = 0;
    if (m_inForce != wanted) {
      m_inForce.reset();
      apply(wanted);
      m_inForce = wanted;
    }
    ++m_inside;
    ++m_entries;
  }
  void Leave() {
    const std::lock_guard lock(m_lock);
    if (--m_inside == 0) m_changed.notify_all();
  }

  // After so many, the next has to wait until all have left, so that the others get their turn.
  static constexpr int kMaxEntries = 1000;

 private:
  std::mutex m_lock;  // guards everything below
  std::condition_variable m_changed;
  std::optional<Configuration> m_inForce;
  int m_inside = 0;
  int m_entries = 0;  // since nobody was inside
};

}  // namespace Kovra::Halvo
