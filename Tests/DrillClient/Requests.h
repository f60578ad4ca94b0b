/*
 * Turns the client's listener callbacks into results that a test can read in a simple loop. Result
 * queues the batches that arrive on the request's thread and hands them to the test's thread, with
 * one mutex and one condition variable for both directions. RunQuery() builds on it to return a
 * whole result as text, using FormatValue() for the single values. `status` and `error` are
 * meaningful only once next() has returned null.
 */
#pragma once

#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "DrillClient/DrillClient.h"

namespace Drill {

struct FreeBatch {
  void operator()(RecordBatch* batch) const { DrillClient::freeRecordBatch(batch); }
};
using Batch = std::unique_ptr<RecordBatch, FreeBatch>;

/// Returns a value as a string, or "NULL".
inline std::string FormatValue(const RecordBatch& batch, std::size_t column, std::size_t row) {
  const ValueVector& vector = batch.getVector(column);
  // This has to come first, since the cases below read a value of the type's full size.
  if (vector.isNull(row)) return "NULL";
  // The layout has fixed positions, which DATE and TIME rely on: in "2024-02-29 10:20:30.500" the
  // date is the first 10 characters and the time starts at index 11.
  const auto dateTime = [](const DateTimeHolder& value) {
    char text[64];
    std::snprintf(text, sizeof(text), "%04d-%02u-%02u %02u:%02u:%02u.%03u", value.year, value.month,
                  value.day, value.hour, value.minute, value.second, value.millisecond);
    return std::string(text);
  };
  switch (batch.getFieldMetadata(column).minorType) {
    case MinorType::BIT:
    case MinorType::TINYINT:
      return std::to_string(vector.get<std::int8_t>(row));
    case MinorType::SMALLINT:
      return std::to_string(vector.get<std::int16_t>(row));
    case MinorType::INT:
      return std::to_string(vector.get<std::int32_t>(row));
    case MinorType::BIGINT:
      return std::to_string(vector.get<std::int64_t>(row));
    case MinorType::UINT1:
      return std::to_string(vector.get<std::uint8_t>(row));
    case MinorType::UINT2:
      return std::to_string(vector.get<std::uint16_t>(row));
    case MinorType::UINT4:
      return std::to_string(vector.get<std::uint32_t>(row));
    case MinorType::UINT8:
      return std::to_string(vector.get<std::uint64_t>(row));
    case MinorType::FLOAT4:
    case MinorType::FLOAT8: {
      // 9 digits for a float and 17 for a double are enough to tell any two values apart, while %g
      // still prints 1.5 as "1.5".
      const bool isFloat = batch.getFieldMetadata(column).minorType == MinorType::FLOAT4;
      char text[64];
      std::snprintf(text, sizeof(text), "%.*g", isFloat ? 9 : 17,
                    isFloat ? vector.get<float>(row) : vector.get<double>(row));
      return text;
    }
    case MinorType::DATE:
      return dateTime(DateTimeHolder(vector.get<std::int64_t>(row))).substr(0, 10);
    case MinorType::TIME:
      return dateTime(DateTimeHolder(vector.get<std::int32_t>(row))).substr(11);
    case MinorType::TIMESTAMP:
      return dateTime(DateTimeHolder(vector.get<std::int64_t>(row)));
    case MinorType::TIMETZ:
    case MinorType::TIMESTAMPTZ: {
      // The value is 12 bytes long: 8 bytes of milliseconds, then an offset of 4 bytes in seconds.
      // They are copied because the address needn't be aligned for an integer. An offset of 7200
      // prints as "UTC2".
      const char* const value = vector.getValue(row).data();
      std::int64_t milliseconds;
      std::int32_t offset;
      std::memcpy(&milliseconds, value, sizeof(milliseconds));
      std::memcpy(&offset, value + sizeof(milliseconds), sizeof(offset));
      return dateTime(DateTimeHolder(milliseconds)) + " UTC" + std::to_string(offset / 3600);
    }
    case MinorType::VARBINARY: {
      std::string text = "x";
      // The bytes must be unsigned: a negative char would be widened to an int and print as
      // FFFFFFFF instead of FF.
      for (const unsigned char byte : vector.getValue(row)) {
        char digits[3];
        std::snprintf(digits, sizeof(digits), "%02X", byte);
        text += digits;
      }
      return text;
    }
    // Decimals and intervals also end here, because their vectors already hold text.
    default:
      return std::string(vector.getValue(row));
  }
}

/// Collects the result of one query, like an application that reads up to `maxQueued` batches ahead. The
/// request's thread calls listen(); the test's thread calls the other functions.
class Result {
 public:
  explicit Result(std::size_t maxQueued = 5) : m_maxQueued(maxQueued) {}

  // Wraps the raw batch at once, so it is freed on each path through take(), also when it is
  // rejected.
  static status_t listen(QueryHandle handle, RecordBatch* batch, const DrillClientError* error) {
    return static_cast<Result*>(DrillClient::getApplicationContext(handle))
        ->take(handle, Batch(batch), error);
  }

  /// Waits for the next batch. Returns null after the listener's last call.
  Batch next() {
    std::unique_lock lock(m_mutex);
    // The queue is checked before the end is reported, so batches that arrived before the last
    // call are still handed out.
    m_changed.wait(lock, [&] { return !m_batches.empty() || m_lastCalls != 0; });
    if (m_batches.empty()) return nullptr;
    Batch batch = std::move(m_batches.front());
    m_batches.erase(m_batches.begin());
    // Wakes a listener that waits in take() for room in the queue.
    m_changed.notify_all();
    return batch;
  }

  /// Makes the listener reject further batches, which cancels the query.
  void close() {
    const std::lock_guard lock(m_mutex);
    m_isClosed = true;
    m_changed.notify_all();
  }

  std::size_t countQueued() {
    const std::lock_guard lock(m_mutex);
    return m_batches.size();
  }
  int countLastCalls() {
    const std::lock_guard lock(m_mutex);
    return m_lastCalls;
  }

  // The client writes it through the pointer given at submission. take() checks that this happened
  // before the first callback.
  QueryHandle handle = nullptr;
  // The listener's last call sets these members. Read them after next() has returned null.
  status_t status = QRY_UNKNOWN_QUERY;
  std::string error;

 private:
  status_t take(QueryHandle given, Batch batch, const DrillClientError* failure) {
    std::unique_lock lock(m_mutex);
    // A call without a batch is the last one, whether the query succeeded or failed.
    if (!batch) {
      status = DrillClient::getQueryStatus(given);
      if (failure != nullptr) error = failure->msg;
      if (given != handle) error = "The handle wasn't set before the listener was called.";
      ++m_lastCalls;
    }
    // Blocks the request's thread while the queue is full, which is how a slow reader holds a
    // query back. With `maxQueued` 1, a second batch waits until next() takes the first. The last
    // call brings no batch and doesn't wait, so the end is recorded even when the queue is full.
    m_changed.wait(lock, [&] { return m_isClosed || !batch || m_batches.size() < m_maxQueued; });
    if (m_isClosed) return QRY_CANCELED;
    if (batch) m_batches.push_back(std::move(batch));
    m_changed.notify_all();
    return failure == nullptr ? QRY_SUCCESS : failure->status;
  }

  const std::size_t m_maxQueued;
  std::mutex m_mutex;
  std::condition_variable m_changed;
  std::vector<Batch> m_batches;
  int m_lastCalls = 0;
  bool m_isClosed = false;
};

/// Runs a query and returns its rows in the form "1|x\n2|y\n", or its status and error message.
inline std::string RunQuery(DrillClient& client, const std::string& sql) {
  Result result;
  client.submitQuery(QueryType::SQL, sql, Result::listen, &result, &result.handle);
  std::string text;
  while (const Batch batch = result.next()) {
    for (std::size_t row = 0; row < batch->getNumRecords(); ++row) {
      for (std::size_t column = 0; column < batch->getNumFields(); ++column)
        text += (column == 0 ? "" : "|") + FormatValue(*batch, column, row);
      text += "\n";
    }
  }
  // Rows that arrived before a failure are dropped, so a caller sees either a complete result or
  // an error.
  if (result.status != QRY_COMPLETED) text = "Error " + std::to_string(result.status) + ": " + result.error;
  client.freeQueryResources(result.handle);
  return text;
}

}  // namespace Drill
