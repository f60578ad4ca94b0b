#include "Support/TypedDataWrapper/TypeUtilities.h"

#include <string>

#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::Support {

std::uint16_t SqlTypeUtilities::GetTypeClasses(std::int16_t code) const {
  const SqlTypeRow* row = FindSqlType(code);
  return row ? row->classes : 0;
}

kovra_wstring SqlTypeUtilities::GetSqlTypeName(std::int16_t code) const {
  const SqlTypeRow* row = FindSqlType(code);
  return row ? kovra_wstring(u"SQL_") + row->GetTypeName() : u"UNKNOWN";
}

std::uint16_t SqlCTypeUtilities::GetTypeClasses(std::int16_t code) const {
  const SqlCTypeRow* row = FindCType(code);
  return row ? row->classes : 0;
}

kovra_wstring SqlCTypeUtilities::GetTypeName(std::int16_t code) const {
  const SqlCTypeRow* row = FindCType(code);
  return row ? kovra_wstring(u"SQL_C_") + row->name : std::to_string(code);
}

std::optional<bool> SqlCTypeUtilities::GetParameterSignedness(const SqlCTypeMetadata& cType,
                                                              const SqlTypeMetadata& sqlType) const {
  if (!cType.IsIntegerType()) return std::nullopt;
  if (FindCType(cType.GetTDWType())->IsUnsigned()) return true;
  // If the signed C type is wider than the SQL type, it can hold both the signed and the unsigned range of
  // that type, so the signedness is unknown.
  const SqlTypeRow* row = FindSqlType(sqlType.GetTDWType());
  if (!row || row->octetLength < cType.GetFixedSize()) return std::nullopt;
  return false;
}

}  // namespace Kovra::Support
