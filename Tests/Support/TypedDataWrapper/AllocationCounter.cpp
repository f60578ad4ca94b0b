/*
 * Replaces the global operator new and delete, so that a test can count allocations as the
 * difference between two CountAllocations calls.
 */
#include "AllocationCounter.h"

#include <atomic>
#include <cstdlib>
#include <new>

static std::atomic<std::size_t> g_allocations{0};

std::size_t CountAllocations() { return g_allocations; }

void* operator new(std::size_t size) {
  ++g_allocations;
  // malloc(0) may return null, which would look like a failure.
  void* memory = std::malloc(size ? size : 1);
  if (!memory) throw std::bad_alloc();
  return memory;
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
