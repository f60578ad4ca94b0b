#pragma once

#include <memory>

namespace Kovra::Support {

template <class T>
using OwningPtr = std::unique_ptr<T>;

}  // namespace Kovra::Support
