#include "AllocationCounter.h"

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <new>

static std::atomic<std::size_t> g_allocations{0};

std::size_t CountAllocations() { return g_allocations; }

void* operator new(std::size_t size) {
  ++g_allocations;
  // AddressSanitizer would abort the program on such a size instead of failing the allocation.
  if (size > PTRDIFF_MAX) throw std::bad_alloc();
  void* memory = std::malloc(size ? size : 1);
  if (!memory) throw std::bad_alloc();
  return memory;
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

// The default versions of these operators call the ones above, but AddressSanitizer's versions don't.
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
  ++g_allocations;
  return std::malloc(size ? size : 1);
}
void* operator new[](std::size_t size) { return operator new(size); }
void operator delete[](void* memory) noexcept { std::free(memory); }
void operator delete[](void* memory, std::size_t) noexcept { std::free(memory); }
