#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "Halvo/DataEngine/ColumnReader.h"

// Makes copies of a batch's column for the rare cases in which its values can't be read in place.
namespace Kovra::Halvo {

struct ConvertedColumn {
  Drill::ValueVector vector;
  ColumnReader::Function* read;
  bool hasLostValues;
};

// Converts the first `rows` values to the type `to`. A value that this type can't hold exactly becomes NULL.
ConvertedColumn ConvertColumn(const ColumnReader& source, std::size_t rows,
                              const Support::SqlTypeMetadata& from, const Support::SqlTypeMetadata& to);

struct TruncatedColumn {
  Drill::ValueVector vector;
  std::vector<std::size_t> rows;  // the rows whose values were truncated
};

// Truncates strings to `maxLength` characters, or binary values to that many bytes. Returns nullopt if all
// values fit.
std::optional<TruncatedColumn> TruncateColumn(const Drill::ValueVector& source, std::size_t maxLength,
                                              bool isBinary);

}  // namespace Kovra::Halvo
