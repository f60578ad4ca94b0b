#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <string>

#include "Halvo/API/HalvoClient.h"

namespace Kovra::Halvo {

// What a query delivers on its way from the Drill client's thread to the application's: some batches ahead,
// then the server has to wait. Closing it, from any thread, ends both waits.
class BatchQueue {
 public:
  struct Item {
    RecordBatchPtr batch;  // none: the result ends here, and the others say how
    Drill::status_t status = Drill::QRY_SUCCESS;
    std::string errorText;
  };

  // Born closed.
  explicit BatchQueue(std::size_t capacity) : m_capacity(capacity) {}

  // Waits for room. False: the queue is closed, and the item is gone.
  bool Push(Item item) {
    std::unique_lock lock(m_lock);
    m_hasRoom.wait(lock, [this] { return m_isClosed || m_items.size() < m_capacity; });
    if (m_isClosed) return false;
    m_items.push_back(std::move(item));
    m_hasItem.notify_one();
    return true;
  }

  // Waits for an item. None: the queue is closed.
  std::optional<Item> Pop() {
    std::unique_lock lock(m_lock);
    m_hasItem.wait(lock, [this] { return m_isClosed || !m_items.empty(); });
    if (m_isClosed) return std::nullopt;
    std::optional<Item> item(std::move(m_items.front()));
    m_items.pop_front();
    m_hasRoom.notify_one();
    return item;
  }

  void Open() {
    const std::lock_guard lock(m_lock);
    m_isClosed = false;
  }
  // Drops what is in it.
  void Close() {
    std::deque<Item> dropped;
    const std::lock_guard lock(m_lock);
    m_isClosed = true;
    m_items.swap(dropped);
    m_hasRoom.notify_all();
    m_hasItem.notify_all();
  }

 private:
  const std::size_t m_capacity;
  std::mutex m_lock;  // guards everything below
  std::condition_variable m_hasRoom, m_hasItem;
  std::deque<Item> m_items;
  bool m_isClosed = true;
};

}  // namespace Kovra::Halvo
