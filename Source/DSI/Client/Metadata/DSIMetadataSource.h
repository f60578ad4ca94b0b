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

// The rows of a catalog function. A data source makes one for each call, and the result owns it. A source
// that doesn't apply the restrictions itself relies on the driver property DSI_DRIVER_FILTER_CATALOG_RESULTS.
class DSIMetadataSource {
 public:
  virtual ~DSIMetadataSource() = default;

  // Goes to the next row; false after the last one. A new or closed source stands before the first.
  virtual bool Move() = 0;
  virtual void CloseCursor() = 0;
  // Puts the current row's value into `cell`, which has its own buffer and isn't NULL when it comes.
  virtual void GetMetadata(MetadataColumnTag tag, Support::SqlData& cell) = 0;
  // Not set when it isn't known.
  virtual std::optional<std::uint64_t> GetRowCount() const { return std::nullopt; }

  // Columns of its own, behind the standard ones. Their tags begin at 112.
  virtual void AddCustomColumns(std::vector<MetadataColumn>&) {}
  // May describe a standard column in another way.
  virtual void OverrideColumn(MetadataColumnTag, std::unique_ptr<Support::SqlTypeMetadata>& /*type*/,
                              DSIColumnMetadata&) {}
  // Tells of the filters that the rows will go through. Who can apply them sooner saves rows.
  virtual void SetFilters(const MetadataFilters&) {}
};

// For GetMetadata: these put a value into a cell, whatever type of its kind that has.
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
