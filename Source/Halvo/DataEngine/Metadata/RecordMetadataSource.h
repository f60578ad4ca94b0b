#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "DSI/Client/Metadata/DSIMetadataSource.h"

namespace Kovra::Halvo {

// How records of one kind fill a column of a catalog result.
template <class Record>
struct MetadataCell {
  DSI::MetadataColumnTag tag;
  void (*read)(const Record& record, Support::SqlData& cell);
};

// Shows records as the rows of a catalog result.
template <class Record>
class RecordMetadataSource : public DSI::DSIMetadataSource {
 public:
  RecordMetadataSource(std::shared_ptr<const std::vector<Record>> records,
                       std::span<const MetadataCell<Record>> cells)
      : m_records(std::move(records)), m_cells(cells) {}

  bool Move() override { return m_next < m_records->size() && ++m_next; }
  void CloseCursor() override { m_next = 0; }
  void GetMetadata(DSI::MetadataColumnTag tag, Support::SqlData& cell) override {
    const auto found = std::ranges::find(m_cells, tag, &MetadataCell<Record>::tag);
    if (found == m_cells.end()) DSI::ThrowUnknownTag(tag);
    found->read((*m_records)[m_next - 1], cell);
  }

 private:
  const std::shared_ptr<const std::vector<Record>> m_records;
  const std::span<const MetadataCell<Record>> m_cells;
  std::size_t m_next = 0;  // the row after the current one
};

// A member of the record, or a function of it.
template <class Record, auto kGetter>
void ReadValue(const Record& record, Support::SqlData& cell) {
  DSI::SetCell(cell, std::invoke(kGetter, record));
}
// The same for all rows.
template <class Record, auto kValue>
void ReadConstant(const Record&, Support::SqlData& cell) {
  DSI::SetCell(cell, kValue);
}

}  // namespace Kovra::Halvo
