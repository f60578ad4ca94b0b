#include "Support/PlatformAbstraction/Threading/Semaphore.h"

#include <cerrno>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ErrorText.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

Semaphore::Semaphore(std::uint32_t initialCount) {
  if (initialCount > SEM_VALUE_MAX) KOVRA_THROW(SupportException(QK_ERR_SEMAPHORE_MAX_VALUE));
  if (sem_init(&m_semaphore, 0, initialCount) != 0)
    KOVRA_THROW(SupportException(QK_ERR_SEM_INIT, {Utf8ToWString(GetErrorText(errno))}));
}

void Semaphore::Wait() {
  // sem_wait fails only if a signal handler interrupts it.
  while (sem_wait(&m_semaphore) != 0) {
  }
}

void Semaphore::Post() {
  if (sem_post(&m_semaphore) != 0) KOVRA_THROW(SupportException(QK_ERR_SEMAPHORE_MAX_VALUE));
}

}  // namespace Kovra::Support
