#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "DSI/Client/Metadata/DSIMetadataSource.h"

namespace Kovra::Halvo {

// Pairs a column of a catalog result with the function that fills it from a record.
template <class Record>
struct MetadataCell {
  DSI::MetadataColumnTag tag;
  void (*read)(const Record& record, Support::SqlData& cell);
};

// A sortable view of a vector of records. It keeps their owner alive, so the records are never copied.
template <class Record>
class Records {
 public:
  // `list` must stay valid as long as `owner` is alive.
  Records(std::shared_ptr<const void> owner, const std::vector<Record>& list) : m_owner(std::move(owner)) {
    m_list.reserve(list.size());
    for (const Record& record : list) m_list.push_back(&record);
  }

  // Sorts the records by the key that `getKey` returns. The sort is stable.
  void Sort(auto getKey) {
    const auto getKeyOf = [&](const Record* record) { return getKey(*record); };
    if (!std::ranges::is_sorted(m_list, {}, getKeyOf)) std::ranges::stable_sort(m_list, {}, getKeyOf);
  }

  std::size_t GetSize() const { return m_list.size(); }
  const Record& operator[](std::size_t index) const { return *m_list[index]; }

 private:
  std::shared_ptr<const void> m_owner;
  std::vector<const Record*> m_list;
};

// Presents records as the rows of a catalog result. The catalog result set owns it.
template <class Record>
class RecordMetadataSource : public DSI::DSIMetadataSource {
 public:
  RecordMetadataSource(Records<Record> records, std::span<const MetadataCell<Record>> cells)
      : m_records(std::move(records)), m_cells(cells) {}

  bool Move() override { return m_next < m_records.GetSize() && ++m_next; }
  void CloseCursor() override { m_next = 0; }
  void GetMetadata(DSI::MetadataColumnTag tag, Support::SqlData& cell) override {
    const auto found = std::ranges::find(m_cells, tag, &MetadataCell<Record>::tag);
    if (found == m_cells.end()) DSI::ThrowUnknownTag(tag);
    found->read(m_records[m_next - 1], cell);
  }

 private:
  const Records<Record> m_records;
  const std::span<const MetadataCell<Record>> m_cells;
  std::size_t m_next = 0;  // the index of the row after the current one
};

// Fills a cell from `kGetter`, which is a member of the record or a function of it.
template <class Record, auto kGetter>
void ReadValue(const Record& record, Support::SqlData& cell) {
  DSI::SetCell(cell, std::invoke(kGetter, record));
}
// Fills a cell with the same value in every row.
template <class Record, auto kValue>
void ReadConstant(const Record&, Support::SqlData& cell) {
  DSI::SetCell(cell, kValue);
}

}  // namespace Kovra::Halvo
