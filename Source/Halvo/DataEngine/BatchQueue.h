#pragma once

#include <unistd.h>

#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "Halvo/API/HalvoClient.h"

namespace Kovra::Halvo {

// A bounded queue that carries a query's batches from the client library's thread to the application's
// thread. It is full when it holds `capacity` batches or kFullSize bytes. HVResultSet owns it. Any thread may
// close it, which wakes both the producer and the consumer. Only Push and Pop allocate memory, so a query can
// always be ended.
//
// After fork(), the producer thread doesn't exist in the child, but may still be registered as a waiter or
// hold the mutex. In the child the queue therefore uses neither the mutex nor the condition variables, and
// Pop returns an error.
class BatchQueue {
 public:
  struct Item {
    RecordBatchPtr batch;  // null at the end of the result, which the other members describe
    Drill::status_t status = Drill::QRY_SUCCESS;
    std::string errorText;
  };

  // Creates a closed queue.
  explicit BatchQueue(std::size_t capacity) : m_capacity(capacity) {}
  ~BatchQueue() {
    // Leak the condition variable in a child process: its destructor would wait for the missing producer.
    if (IsInherited()) m_hasRoom.release();
  }

  // Appends a batch, waiting while the queue is full. Returns false and frees the batch if the queue is
  // closed.
  bool Push(RecordBatchPtr batch) {
    if (IsInherited()) return false;
    std::unique_lock lock(m_lock);
    m_hasRoom->wait(lock, [this] { return m_isClosed || !IsFull(); });
    if (m_isClosed) return false;
    m_batches.push_back(std::move(batch));
    m_hasItem.notify_one();
    return true;
  }
  // Ends the result after the batches in the queue. `error` is null unless the query failed, and must stay
  // valid until the queue is closed.
  void PushEnd(Drill::status_t status, const Drill::DrillClientError* error) noexcept {
    if (IsInherited()) return;
    const std::lock_guard lock(m_lock);
    if (m_isClosed) return;
    m_end = {status, error};
    m_hasItem.notify_one();
  }

  // Returns the oldest batch, or the end of the result after the last one. Waits while there is neither, and
  // returns an end with the status QRY_TIMEOUT at the deadline. Returns nullopt if the queue is closed.
  std::optional<Item> Pop(StatementDeadline deadline) {
    if (IsInherited()) return Item{nullptr, Drill::QRY_COMM_ERROR, Drill::kInheritedConnectionError};
    std::unique_lock lock(m_lock);
    const auto isReady = [this] { return m_isClosed || m_end || !m_batches.empty(); };
    if (!m_hasItem.wait_until(lock, deadline.value_or(kNoDeadline), isReady))
      return Item{nullptr, Drill::QRY_TIMEOUT, {}};
    if (m_isClosed) return std::nullopt;
    if (m_batches.empty()) return Item{nullptr, m_end->status, m_end->error ? m_end->error->msg : ""};
    Item item;
    item.batch = std::move(m_batches.front());
    m_batches.pop_front();
    m_hasRoom->notify_one();
    return item;
  }

  void Open() {
    if (IsInherited()) return;
    const std::lock_guard lock(m_lock);
    m_isClosed = false;
  }
  // Closes the queue and frees its batches.
  void Close() noexcept {
    if (IsInherited()) return;
    std::list<RecordBatchPtr> dropped;  // freed after the lock is released
    const std::lock_guard lock(m_lock);
    m_isClosed = true;
    m_batches.swap(dropped);
    m_end.reset();
    m_hasRoom->notify_all();
    m_hasItem.notify_all();
  }

 private:
  struct End {
    Drill::status_t status;
    const Drill::DrillClientError* error;
  };

  bool IsInherited() const { return m_process != getpid(); }
  bool IsFull() const {
    std::size_t size = 0;
    for (const RecordBatchPtr& batch : m_batches) size += batch->getDataSize();
    return m_batches.size() >= m_capacity || size >= kFullSize;
  }

  static constexpr std::size_t kFullSize = 4 << 20;

  const pid_t m_process = getpid();
  const std::size_t m_capacity;
  std::mutex m_lock;  // guards everything below
  std::unique_ptr<std::condition_variable> m_hasRoom = std::make_unique<std::condition_variable>();
  std::condition_variable m_hasItem;
  std::list<RecordBatchPtr> m_batches;  // unlike a deque, an empty list needs no memory
  std::optional<End> m_end;
  bool m_isClosed = true;
};

}  // namespace Kovra::Halvo
