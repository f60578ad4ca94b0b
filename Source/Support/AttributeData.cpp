#include "Support/AttributeData.h"

#include <type_traits>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

std::uint64_t AttributeData::GetUIntNativeValue() const {
  if (const auto* pointer = std::get_if<void*>(&m_value)) return reinterpret_cast<std::uintptr_t>(*pointer);
  if (const auto* number = std::get_if<std::uint32_t>(&m_value)) return *number;
  return Get<std::uint64_t>("GetUIntNativeValue");
}

std::int64_t AttributeData::GetIntegerValue() const {
  return std::visit(
      [](const auto& value) -> std::int64_t {
        if constexpr (std::is_integral_v<std::remove_cvref_t<decltype(value)>>) {
          return static_cast<std::int64_t>(value);
        } else {
          ThrowWrongType("GetIntegerValue");
        }
      },
      m_value);
}

void AttributeData::ThrowWrongType(const char* getter) {
  KOVRA_THROW(
      InvalidOperationException(QK_ERR_INVALID_OPR, {getter, "AttributeData.cpp", std::to_string(__LINE__)}));
}

}  // namespace Kovra::Support
