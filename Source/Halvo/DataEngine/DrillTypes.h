#pragma once

#include <sql.h>
#include <sqlext.h>

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "DSI/Core/DSIProperties.h"
#include "DrillClient/DrillClient.h"
#include "Halvo/DataEngine/ColumnReader.h"

namespace Kovra::Halvo {

// Describes one of Drill's data types. Result sets, SQLColumns, SQLGetTypeInfo and SQLGetInfo all use the
// table in DrillTypes.cpp, which has one row for each type.
struct DrillType {
  // The type's rows in the result of SQLGetTypeInfo.
  struct TypeInfo {
    std::int32_t columnSize = 0;  // 0 if the type isn't listed
    const char* createParams = nullptr;
    std::int16_t maximumScale = 0;
    std::array<std::string_view, 2> names = {};  // set only if the type is listed under two names
  };
  // How the type appears in SQLGetInfo's SQL_CONVERT_* information types.
  struct Conversions {
    std::uint32_t targetBit = 0;           // the SQL_CVT_* bit for conversions to this type, if any
    DSI::UInt32Property sourceProperty{};  // the property that lists the conversions from this type, if any
    // The SQL_CVT_* bits of conversions from this type that Drill reports, although it refuses them or
    // returns a meaningless value.
    std::uint32_t falseTargets = 0;
    std::uint32_t unreportedTargets = 0;  // conversions that Drill supports without reporting them
  };
  enum class Trait {
    None,
    Unsigned,
    Dynamic,  // a prepared column of this type gets its actual type from the first batch
  };

  Drill::MinorType type;
  std::string_view name;     // the name of the minor type, for messages
  std::string_view sqlName;  // the name in SQL and INFORMATION_SCHEMA; several types may share one
  std::int16_t sqlType;      // the ODBC 3 concise type
  ColumnReader::Function* read;
  TypeInfo typeInfo = {};
  Conversions conversions = {};
  Trait trait = Trait::None;
};

inline constexpr Drill::MinorType kUnknownMinorType{-1};

// The SQL_CVT_* bits of the numeric types to which Drill can cast a value.
inline constexpr std::uint32_t kToNumbers =
    SQL_CVT_DECIMAL | SQL_CVT_INTEGER | SQL_CVT_BIGINT | SQL_CVT_FLOAT | SQL_CVT_DOUBLE;

// Returns all types that the driver knows, in the order in which SQLGetTypeInfo lists them.
std::span<const DrillType> GetDrillTypes();

// Returns the description of a type. An unknown type is described as a VARCHAR whose values are all NULL.
const DrillType& GetDrillType(Drill::MinorType type);

// Looks up an upper-case SQL name such as "CHARACTER VARYING". Returns the first matching type, or null.
const DrillType* FindDrillType(std::string_view sqlName);

// Returns the ODBC type for an upper-case SQL name, or SQL_UNKNOWN_TYPE.
std::int16_t MapStringToSQLType(std::string_view sqlName);

}  // namespace Kovra::Halvo
