#pragma once

#include <cstddef>

// Returns the number of calls to operator new so far. The test program must link the allocationCounter
// library.
std::size_t CountAllocations();
