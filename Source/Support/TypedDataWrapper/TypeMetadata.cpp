#include "Support/TypedDataWrapper/TypeMetadata.h"

#include <string>
#include <utility>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/NeverDestroyed.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {
namespace {

[[noreturn]] void ThrowInvalidOperation(const char* function, int line) {
  KOVRA_THROW(
      InvalidOperationException(QK_ERR_INVALID_OPR, {function, "TypeMetadata.cpp", std::to_string(line)}));
}

}  // namespace

void TypeMetadata::DefineField(std::int16_t field, AttributeData initialValue) {
  auto fields = std::make_shared<FieldMap>(GetFieldMap());
  fields->insert_or_assign(field, std::move(initialValue));
  m_fields = std::move(fields);
}

const TypeMetadata::FieldMap& TypeMetadata::GetFieldMap() const {
  static NeverDestroyed<FieldMap> noFields;
  return m_fields ? *m_fields : *noFields;
}

const AttributeData& TypeMetadata::GetField(std::int16_t field) const {
  if (!GetFieldMap().contains(field)) ThrowInvalidOperation("TypeMetadata::GetField", __LINE__);
  return m_fields->at(field);
}

void TypeMetadata::SetField(std::int16_t field, AttributeData value) {
  if (!GetFieldMap().contains(field) || m_fields->at(field).GetType() != value.GetType())
    ThrowInvalidOperation("TypeMetadata::SetField", __LINE__);
  DefineField(field, std::move(value));
}

}  // namespace Kovra::Support
