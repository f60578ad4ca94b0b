#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace Drill {

// These functions append a value to a JSON text in the format in which a Drill server writes it.

void AppendJsonString(std::string& json, std::string_view utf8);
void AppendJsonNumber(std::string& json, double value);
void AppendJsonNumber(std::string& json, float value);
/// Appends a decimal in the format of DecimalToString. Drill uses an exponent for small numbers: "1E-7".
void AppendJsonDecimal(std::string& json, std::string_view decimal);
void AppendJsonBinary(std::string& json, std::string_view bytes);

void AppendJsonDate(std::string& json, std::int64_t epochMilliseconds);
void AppendJsonTime(std::string& json, std::int64_t millisecondsOfDay);
void AppendJsonTimestamp(std::string& json, std::int64_t epochMilliseconds);
/// Appends an ISO 8601 duration: "P14M3DT37230.500S".
void AppendJsonInterval(std::string& json, std::int64_t months, std::int64_t days, std::int64_t milliseconds);

}  // namespace Drill
