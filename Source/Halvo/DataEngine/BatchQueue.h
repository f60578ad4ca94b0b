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

// A bounded queue that carries a query's batches from the client library's thread to the application's
// thread. HVResultSet owns it. Any thread may close it, which wakes both the producer and the consumer.
//
// After fork(), the producer thread doesn't exist in the child, but may still be registered as a waiter or
// hold the mutex. In the child the queue therefore uses neither the mutex nor the condition variables, and
// Pop returns an error.
class BatchQueue {
 public:
  struct Item {
    RecordBatchPtr batch;  // null at the end of the result; `status` then gives the outcome
    Drill::status_t status = Drill::QRY_SUCCESS;
    std::string errorText;
  };

  // Creates a closed queue.
  explicit BatchQueue(std::size_t capacity) : m_capacity(capacity) {}
  ~BatchQueue() {
    // Leak the condition variable in a child process: its destructor would wait for the missing producer.
    if (IsInherited()) m_hasRoom.release();
  }

  // Appends an item, waiting while the queue is full. Returns false and discards the item if the queue is
  // closed.
  bool Push(Item item) {
    if (IsInherited()) return false;
    std::unique_lock lock(m_lock);
    m_hasRoom->wait(lock, [this] { return m_isClosed || m_items.size() < m_capacity; });
    if (m_isClosed) return false;
    m_items.push_back(std::move(item));
    m_hasItem.notify_one();
    return true;
  }

  // Removes the oldest item, waiting while the queue is empty. Returns nullopt if the queue is closed.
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
  // Closes the queue and discards its items.
  void Close() {
    if (IsInherited()) return;
    std::deque<Item> dropped;  // freed after the lock is released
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
