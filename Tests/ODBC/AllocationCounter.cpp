// This test program counts its allocations, too.
#include "Support/TypedDataWrapper/AllocationCounter.cpp"
