#pragma once

#include <unistd.h>

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "Halvo/API/HalvoClient.h"

namespace Kovra::Halvo {

// What a query delivers on its way from the Drill client's thread to the application's: some batches ahead,
// then the server has to wait. Closing it, from any thread, ends both waits.
//
// In a child process the Drill client's thread is missing, but may still count as a waiter or hold the lock.
// There the queue uses neither, and Pop reports that the connection was inherited.
class BatchQueue {
 public:
  struct Item {
    RecordBatchPtr batch;  // none: the result ends here, and the others say how
    Drill::status_t status = Drill::QRY_SUCCESS;
    std::string errorText;
  };

  // Born closed.
  explicit BatchQueue(std::size_t capacity) : m_capacity(capacity) {}
  ~BatchQueue() {
    if (IsInherited()) m_hasRoom.release();  // Its destructor would wait for the missing thread.
  }

  // Waits for room. False: the queue is closed, and the item is gone.
  bool Push(Item item) {
    if (IsInherited()) return false;
    std::unique_lock lock(m_lock);
    m_hasRoom->wait(lock, [this] { return m_isClosed || m_items.size() < m_capacity; });
    if (m_isClosed) return false;
    m_items.push_back(std::move(item));
    m_hasItem.notify_one();
    return true;
  }

  // Waits for an item. None: the queue is closed.
  std::optional<Item> Pop() {
    if (IsInherited()) return Item{nullptr, Drill::QRY_COMM_ERROR, Drill::kInheritedConnectionError};
    std::unique_lock lock(m_lock);
    m_hasItem.wait(lock, [this] { return m_isClosed || !m_items.empty(); });
    if (m_isClosed) return std::nullopt;
    std::optional<Item> item(std::move(m_items.front()));
    m_items.pop_front();
    m_hasRoom->notify_one();
    return item;
  }

  void Open() {
    if (IsInherited()) return;
    const std::lock_guard lock(m_lock);
    m_isClosed = false;
  }
  // Drops what is in it.
  void Close() {
    if (IsInherited()) return;
    std::deque<Item> dropped;
    const std::lock_guard lock(m_lock);
    m_isClosed = true;
    m_items.swap(dropped);
    m_hasRoom->notify_all();
    m_hasItem.notify_all();
  }

 private:
  bool IsInherited() const { return m_process != getpid(); }

  const pid_t m_process = getpid();
  const std::size_t m_capacity;
  std::mutex m_lock;  // guards everything below
  std::unique_ptr<std::condition_variable> m_hasRoom = std::make_unique<std::condition_variable>();
  std::condition_variable m_hasItem;
  std::deque<Item> m_items;
  bool m_isClosed = true;
};

}  // namespace Kovra::Halvo
