#pragma once

#include <cstddef>

// Counts the calls to operator new, or lets them fail. The test program must link the allocationCounter
// library. The driver then uses these operators too, if the program loads it.

// Returns the number of calls so far.
std::size_t CountAllocations();

enum class AllocatingThreads { Current, Others };

// Lets allocations throw std::bad_alloc: the one with the index `first` and the following ones, `count` in
// all. Only the allocations of the given threads are counted. At most one object may exist at a time.
class FailingAllocations {
 public:
  FailingAllocations(AllocatingThreads threads, std::size_t first, std::size_t count);
  ~FailingAllocations();
  FailingAllocations(const FailingAllocations&) = delete;
  FailingAllocations& operator=(const FailingAllocations&) = delete;

  // Returns whether any allocation has failed.
  bool HaveFailed() const;
};
