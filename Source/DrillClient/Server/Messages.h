#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "DrillClient/DrillClient.h"

namespace Drill {

enum class MessageMode : std::int32_t { Request, Response, Failure, Ping, Pong };

/// The type of a request or response, with the protocol's numbers.
enum class RpcType : std::int32_t {
  Handshake = 0,
  Acknowledge = 1,
  RunQuery = 3,
  CancelQuery = 4,
  QueryData = 6,
  QueryHandle = 7,
  GetServerMeta = 8,
  QueryResult = 10,
  GetCatalogs = 14,
  GetSchemas = 15,
  GetTables = 16,
  GetColumns = 17,
  CreatePreparedStatement = 22,
  SaslMessage = 24,
};

/// A received message. `body` and `data` point into `memory`, and the message's owner may modify `data` in
/// place.
struct Message {
  MessageMode mode = MessageMode::Request;
  std::int32_t id = 0;  ///< the coordination id, which matches a response to its request
  RpcType type = RpcType::Handshake;
  std::string_view body;
  std::span<char> data;  ///< the raw data of a QueryData message
  std::shared_ptr<char[]> memory;
  std::size_t size = 0;  ///< the size of `memory` in bytes
};

/// Returns a complete message, including its length prefix.
std::string EncodeMessage(MessageMode mode, std::int32_t id, RpcType type, std::string_view body);
/// Returns the body of an Ack message whose `ok` field is true.
std::string_view Acknowledgement();

/// Splits the byte stream from the server into messages. It isn't thread-safe.
class MessageAssembler {
 public:
  /// Returns the buffer for the next received bytes. It is never empty after next() has returned nullopt.
  std::span<char> getFreeSpace();
  /// Records that `size` bytes were written to the buffer from getFreeSpace().
  void add(std::size_t size) { (m_memory ? m_size : m_end) += size; }
  /// Returns the next complete message, or nullopt if more bytes are needed. Throws a protozero::exception if
  /// the message is malformed.
  std::optional<Message> next();
  /// Returns true if next() has consumed every byte that was added.
  bool isEmpty() const { return !m_memory && m_begin == m_end; }
  /// Returns the number of bytes received so far of an incomplete message.
  std::size_t getIncompleteSize() const { return m_memory ? m_size : 0; }

 private:
  void beginMessage();
  void enlarge(std::size_t capacity);

  // Bytes arrive in this buffer until the length of their message is known.
  std::array<char, 16 << 10> m_staging;
  std::size_t m_begin = 0, m_end = 0;
  // The incomplete message, whose remaining bytes are received directly into this buffer. The buffer grows
  // with the bytes that arrive, so a forged length can't cause a huge allocation.
  std::shared_ptr<char[]> m_memory;
  std::size_t m_length = 0, m_size = 0, m_capacity = 0;
  std::size_t m_longestMessage = 64 << 10;  // limits the initial size of m_memory
};

/// Returns the reason for a lost connection, as a clause for an error message.
std::string DescribeReadError(const std::exception& error);

// ---- Bodies ----

struct QueryId {
  std::int64_t part1 = 0, part2 = 0;
  auto operator<=>(const QueryId&) const = default;
};
void ReadMessage(std::string_view bytes, QueryId& id);
std::string Encode(const QueryId& id);

/// Throws a DrillClientError if `message` describes more than kMaxColumns columns. Each column is a field
/// with the given number. Call this function before reading the columns, because a description of two bytes
/// takes hundreds of bytes of memory.
void CheckColumnCount(std::string_view message, std::uint32_t field);

/// The errors that the server reported for a request.
struct ServerErrors {
  std::string reason;  ///< the first message in the errors; empty if they have none
};
/// Reads one error. Call this function for each error, in their order.
void ReadMessage(std::string_view bytes, ServerErrors& errors);
/// Returns the reason, or a fixed sentence if there is none.
std::string ToString(const ServerErrors& errors);
/// Returns the error message in a response whose mode is Failure.
std::string ReadFailure(const Message& response);

/// The final states of a query. The server may report other states before them.
enum class QueryState : std::int32_t { Completed = 2, Canceled = 3, Failed = 4 };

/// The content of a QueryResult message. For a QueryData message, only `id` is set.
struct QueryUpdate {
  QueryId id;
  QueryState state{};
  ServerErrors errors;
};
QueryUpdate ReadQueryUpdate(const Message& message);

}  // namespace Drill
