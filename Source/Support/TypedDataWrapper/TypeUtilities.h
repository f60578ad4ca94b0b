#pragma once

#include <cstdint>
#include <optional>

#include "Support/TypedDataWrapper/TypeTables.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {

class SqlCTypeMetadata;
class SqlTypeMetadata;

// Classifies ODBC type codes for callers that have no metadata object. It is stateless, so any thread may
// call it. A data source with custom types overrides the virtual functions.
class TypeUtilities {
 public:
  virtual ~TypeUtilities() = default;

  virtual std::uint16_t GetTypeClasses(std::int16_t code) const = 0;  // TypeClass flags
  virtual bool IsCustomType(std::int16_t /*code*/) const { return false; }

  bool IsCharacterType(std::int16_t code) const { return Is(code, TypeClass::Character); }  // narrow
  bool IsWideCharacterType(std::int16_t code) const { return Is(code, TypeClass::Wide); }
  bool IsBinaryType(std::int16_t code) const { return Is(code, TypeClass::Binary); }
  bool IsCharacterOrBinaryType(std::int16_t code) const {
    return Is(code, TypeClass::Character | TypeClass::Wide | TypeClass::Binary);
  }
  bool IsLongDataType(std::int16_t code) const { return Is(code, TypeClass::LongData); }
  bool IsIntegerType(std::int16_t code) const { return Is(code, TypeClass::Integer); }
  bool IsExactNumericType(std::int16_t code) const { return Is(code, TypeClass::Exact); }
  bool IsApproximateType(std::int16_t code) const { return Is(code, TypeClass::Approximate); }
  bool IsDatetimeType(std::int16_t code) const { return Is(code, TypeClass::DateTime); }
  bool IsTimeOrTimestampType(std::int16_t code) const { return Is(code, TypeClass::Time); }
  bool IsIntervalType(std::int16_t code) const { return Is(code, TypeClass::Interval); }

 private:
  bool Is(std::int16_t code, int classes) const { return (GetTypeClasses(code) & classes) != 0; }
};

// Classifies and names SQL type codes.
class SqlTypeUtilities : public TypeUtilities {
 public:
  std::uint16_t GetTypeClasses(std::int16_t code) const override;
  virtual kovra_wstring GetSqlTypeName(std::int16_t code) const;  // such as "SQL_VARCHAR", or "UNKNOWN"
  bool IsSupportedType(std::int16_t code) const { return FindSqlType(code) || IsCustomType(code); }
};

// Classifies and names C type codes.
class SqlCTypeUtilities : public TypeUtilities {
 public:
  std::uint16_t GetTypeClasses(std::int16_t code) const override;
  virtual kovra_wstring GetTypeName(std::int16_t code) const;  // such as "SQL_C_CHAR", or the code in digits
  bool IsSupportedType(std::int16_t code) const { return FindCType(code) || IsCustomType(code); }
  // Returns true if an integer parameter is unsigned, false if it is signed, and nullopt if its C type and
  // SQL type don't determine this.
  virtual std::optional<bool> GetParameterSignedness(const SqlCTypeMetadata& cType,
                                                     const SqlTypeMetadata& sqlType) const;
};

}  // namespace Kovra::Support
