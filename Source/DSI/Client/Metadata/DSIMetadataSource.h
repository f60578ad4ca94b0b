#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "DSI/Client/Metadata/DSIMetadataFilter.h"
#include "DSI/Client/Metadata/MetadataColumns.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::DSI {

// Supplies the rows of a catalog function. A data source creates one for each call. The result owns it and
// calls it under the statement lock. A source must apply the restrictions itself unless
// DSI_DRIVER_FILTER_CATALOG_RESULTS is 1.
class DSIMetadataSource {
 public:
  virtual ~DSIMetadataSource() = default;

  // Advances to the next row. Returns false after the last one. A new or closed source is positioned before
  // the first row.
  virtual bool Move() = 0;
  virtual void CloseCursor() = 0;
  // Stores a value of the current row in `cell`. The cell owns its buffer, and the caller clears its NULL
  // flag beforehand.
  virtual void GetMetadata(MetadataColumnTag tag, Support::SqlData& cell) = 0;
  // Returns the number of rows, or nullopt if it is unknown.
  virtual std::optional<std::uint64_t> GetRowCount() const { return std::nullopt; }

  // Appends driver-specific columns to the standard ones. Their tags must be greater than MCT_COLUMN_USAGE.
  virtual void AddCustomColumns(std::vector<MetadataColumn>&) {}
  // Lets the source change the type and the attributes of a standard column.
  virtual void OverrideColumn(MetadataColumnTag, std::unique_ptr<Support::SqlTypeMetadata>& /*type*/,
                              DSIColumnMetadata&) {}
  // Passes the filters that the result will apply, so that the source can skip rows early.
  virtual void SetFilters(const MetadataFilters&) {}
};

// These helpers for GetMetadata store a value in a cell. Strings are converted to the cell's encoding, and
// integers to its width.
void SetCell(Support::SqlData& cell, std::string_view utf8);
void SetCell(Support::SqlData& cell, const Support::kovra_wstring& text);
void SetCell(Support::SqlData& cell, const std::convertible_to<std::string_view> auto& utf8) {
  SetCell(cell, std::string_view(utf8));
}
void SetCell(Support::SqlData& cell, std::integral auto number) {
  const std::int64_t value{number};
  switch (cell.GetLength()) {
    case 1:
      cell.GetValue<std::uint8_t>() = static_cast<std::uint8_t>(value);
      break;
    case 2:
      cell.GetValue<std::int16_t>() = static_cast<std::int16_t>(value);
      break;
    case 4:
      cell.GetValue<std::int32_t>() = static_cast<std::int32_t>(value);
      break;
    default:
      cell.GetValue<std::int64_t>() = value;
  }
}
inline void SetCell(Support::SqlData& cell, std::nullopt_t) { cell.SetNull(true); }
template <class T>
void SetCell(Support::SqlData& cell, const std::optional<T>& value) {
  value ? SetCell(cell, *value) : cell.SetNull(true);
}
[[noreturn]] void ThrowUnknownTag(MetadataColumnTag tag);

}  // namespace Kovra::DSI
