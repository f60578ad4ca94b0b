#include "AllocationCounter.h"

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <new>

static std::atomic<std::size_t> g_allocations{0};

std::size_t CountAllocations() { return g_allocations; }

// The state of the FailingAllocations object. A thread may still be in MustFail while the next object is
// created.
static std::atomic<bool> g_isFailing{false};
static std::atomic<std::size_t> g_seen;  // the allocations of the given threads
static std::atomic<std::size_t> g_first, g_count;
static std::atomic<pthread_t> g_thread;
static std::atomic<AllocatingThreads> g_threads;

FailingAllocations::FailingAllocations(AllocatingThreads threads, std::size_t first, std::size_t count) {
  g_seen = 0;
  g_first = first;
  g_count = count;
  g_thread = pthread_self();
  g_threads = threads;
  g_isFailing = true;
}
FailingAllocations::~FailingAllocations() { g_isFailing = false; }
bool FailingAllocations::HaveFailed() const { return g_seen > g_first; }

// Counts an allocation, and returns whether it must fail.
static bool MustFail() {
  ++g_allocations;
  if (!g_isFailing) return false;
  const bool isCurrent = pthread_equal(pthread_self(), g_thread) != 0;
  if (isCurrent != (g_threads == AllocatingThreads::Current)) return false;
  const std::size_t index = g_seen++;
  return index >= g_first && index - g_first < g_count;
}

void* operator new(std::size_t size) {
  // AddressSanitizer would abort the program on such a size instead of failing the allocation.
  if (MustFail() || size > PTRDIFF_MAX) throw std::bad_alloc();
  void* memory = std::malloc(size ? size : 1);
  if (!memory) throw std::bad_alloc();
  return memory;
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

// The default versions of these operators call the ones above, but AddressSanitizer's versions don't.
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
  return MustFail() ? nullptr : std::malloc(size ? size : 1);
}
void* operator new[](std::size_t size) { return operator new(size); }
void operator delete[](void* memory) noexcept { std::free(memory); }
void operator delete[](void* memory, std::size_t) noexcept { std::free(memory); }
