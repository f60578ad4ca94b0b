// The helpers that need no application. Only Store has another meaning in this program.
#define Store StoreDirectly
#include "Support/Conversion/Fetch.cpp"
#include "Support/Conversion/Store.cpp"
