#pragma once

#include <cstddef>

// The allocations of this test program so far.
std::size_t CountAllocations();
