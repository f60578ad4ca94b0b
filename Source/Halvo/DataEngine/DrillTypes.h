#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "DSI/Core/DSIProperties.h"
#include "DrillClient/DrillClient.h"
#include "Halvo/DataEngine/ColumnReader.h"

namespace Kovra::Halvo {

// What the driver knows of one of Drill's types.
struct DrillType {
  Drill::MinorType type;
  std::string_view name;     // as the rows of a result have it
  std::string_view sqlName;  // as queries and INFORMATION_SCHEMA have it; several types may share one
  std::int16_t sqlType;      // ODBC's code
  ColumnReader::Function* read;
  std::uint32_t convertBit = 0;       // SQLGetInfo's bit for conversions to it
  DSI::UInt32Property conversions{};  // SQLGetInfo's answer to what it can be converted to
  bool isUnsigned = false;
  bool isOpen = false;  // only the rows tell what values a column has that SQL says is of this type
};

std::span<const DrillType> GetDrillTypes();

// For types that the driver doesn't know it is one that reads nothing.
inline constexpr Drill::MinorType kUnknownMinorType{-1};
const DrillType& GetDrillType(Drill::MinorType type);
// By its name in SQL, in capitals, such as CHARACTER VARYING. Null for others.
const DrillType* FindDrillType(std::string_view sqlName);
// ODBC's code for such a name; 0 for others.
std::int16_t MapStringToSQLType(std::string_view sqlName);

}  // namespace Kovra::Halvo
