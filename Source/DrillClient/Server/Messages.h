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

/// What a message asks or answers. Names and numbers are the protocol's.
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

/// A message as it came. Whoever keeps its memory may change it.
struct Message {
  MessageMode mode = MessageMode::Request;
  std::int32_t id = 0;  ///< who asks chooses it, and finds it in the answer
  RpcType type = RpcType::Handshake;
  std::string_view body;
  std::span<char> data;  ///< what a QueryData carries beside its body
  std::shared_ptr<char[]> memory;
};

std::string EncodeMessage(MessageMode mode, std::int32_t id, RpcType type, std::string_view body);
/// The body that says no more than yes.
std::string_view Acknowledgement();

/// Cuts the server's bytes into messages.
class MessageAssembler {
 public:
  /// Where the next bytes belong; never empty once next() has found no more messages.
  std::span<char> getRoom();
  /// So many have come there.
  void add(std::size_t size) { (m_memory ? m_size : m_end) += size; }
  /// The next message that is whole. Throws a DamagedMessage.
  std::optional<Message> next();
  /// Whether next() has returned every byte that was added.
  bool isEmpty() const { return !m_memory && m_begin == m_end; }
  /// The number of bytes received of a message that isn't complete yet.
  std::size_t getIncompleteSize() const { return m_memory ? m_size : 0; }

 private:
  void beginMessage();
  void enlarge(std::size_t capacity);

  // Where messages begin.
  std::array<char, 16 << 10> m_staging;
  std::size_t m_begin = 0, m_end = 0;
  // A message that has begun. From then on its bytes go to their place at once, for which there is never much
  // more memory than bytes have come.
  std::shared_ptr<char[]> m_memory;
  std::size_t m_length = 0, m_size = 0, m_capacity = 0;
  std::size_t m_longest = 64 << 10;  // of the messages so far
};

/// Why reading a connection failed.
std::string DescribeLoss(const std::exception& error);

// ---- Bodies ----

struct QueryId {
  std::int64_t part1 = 0, part2 = 0;
  auto operator<=>(const QueryId&) const = default;
};
void ReadMessage(std::string_view bytes, QueryId& id);
std::string Encode(const QueryId& id);

/// What went wrong at the server, in its own words.
struct ServerError {
  std::string message;
  std::string exception;
};
void ReadMessage(std::string_view bytes, ServerError& error);
std::string ToText(const std::vector<ServerError>& errors);
/// Why the server refused a request.
std::string ReadFailure(const Message& answer);

enum class QueryState : std::int32_t { Completed = 2, Cancelled = 3, Failed = 4 };

/// A QueryData (as far as it isn't a matter of the batch) or a QueryResult.
struct QueryNews {
  QueryId id;
  QueryState state{};
  std::vector<ServerError> errors;
};
QueryNews ReadQueryNews(const Message& message);

}  // namespace Drill
