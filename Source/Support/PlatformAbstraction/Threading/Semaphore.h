#pragma once

#include <semaphore.h>

#include <cstdint>

namespace Kovra::Support {

// A counting semaphore that wraps POSIX sem_t. Any thread may call it.
class Semaphore {
 public:
  explicit Semaphore(std::uint32_t initialCount = 0);
  ~Semaphore() { sem_destroy(&m_semaphore); }
  Semaphore(const Semaphore&) = delete;
  Semaphore& operator=(const Semaphore&) = delete;

  void Wait();  // Blocks until the count is positive, and then decrements it.
  void Post();

 private:
  sem_t m_semaphore;
};

}  // namespace Kovra::Support
