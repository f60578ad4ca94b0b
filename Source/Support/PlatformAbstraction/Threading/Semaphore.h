#pragma once

#include <semaphore.h>

#include <cstdint>

namespace Kovra::Support {

// A count that threads wait for.
class Semaphore {
 public:
  explicit Semaphore(std::uint32_t initialCount = 0);
  ~Semaphore() { sem_destroy(&m_semaphore); }
  Semaphore(const Semaphore&) = delete;
  Semaphore& operator=(const Semaphore&) = delete;

  void Wait();  // until the count is above 0, then takes one
  void Post();

 private:
  sem_t m_semaphore;
};

}  // namespace Kovra::Support
