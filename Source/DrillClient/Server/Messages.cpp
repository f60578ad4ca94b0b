/*
 * Wraps outgoing bodies in length-prefixed protobuf envelopes, and cuts received bytes back into
 * messages whose bodies are then parsed into plain structs. A receiver asks MessageAssembler for
 * free space, fills it, reports the size with add() and calls next() until it returns nothing.
 * Whether m_memory is set decides where bytes go: into the staging buffer while a length is
 * awaited, or else directly into the message. A finished message takes that buffer with it, so its
 * views stay valid without the assembler.
 */
#include "DrillClient/Server/Messages.h"

#include <algorithm>
#include <cstring>
#include <protozero/pbf_writer.hpp>

#include "DrillClient/Server/Fields.h"
#include "DrillClient/Server/Protocol.h"

namespace Drill {

// The length prefix can only be written once the message is complete, hence the second string.
std::string EncodeMessage(MessageMode mode, std::int32_t id, RpcType type, std::string_view body) {
  std::string message;
  protozero::pbf_writer writer(message);
  {
    // The destructor of this writer fills in the header's length, so its scope must end before the
    // body is added to the outer writer.
    protozero::pbf_writer header(writer, Protocol::Envelope::kHeader);
    header.add_enum(Protocol::Header::kMode, static_cast<std::int32_t>(mode));
    header.add_int32(Protocol::Header::kCoordinationId, id);
    header.add_enum(Protocol::Header::kRpcType, static_cast<std::int32_t>(type));
  }
  writer.add_message(Protocol::Envelope::kBody, body.data(), body.size());

  std::string framed;
  protozero::write_varint(std::back_inserter(framed), message.size());
  return framed += message;
}

std::string_view Acknowledgement() {
  // A protobuf key is the field number shifted by three bits, plus the wire type, which is 0 for a bool.
  static constexpr char kBody[] = {Protocol::Ack::kOk << 3, true};
  return {kBody, sizeof(kBody)};
}

std::span<char> MessageAssembler::getFreeSpace() {
  if (!m_memory) return std::span(m_staging).subspan(m_end);
  // A full buffer doubles up to the message's length: 200 KiB arrive in buffers of 64, 128 and
  // finally 200 KiB, if no longer message came before.
  if (m_size == m_capacity) enlarge(2 * m_capacity);
  return {m_memory.get() + m_size, m_capacity - m_size};
}

void MessageAssembler::enlarge(std::size_t capacity) {
  capacity = std::min(capacity, m_length);
  const auto memory = std::make_shared_for_overwrite<char[]>(capacity);
  if (m_size != 0) std::memcpy(memory.get(), m_memory.get(), m_size);
  m_memory = memory;
  m_capacity = capacity;
}

// Starts a message if the staging buffer holds its whole length prefix. Otherwise m_memory stays
// null and next() reports that more bytes are needed.
void MessageAssembler::beginMessage() {
  const std::string_view bytes(m_staging.data() + m_begin, m_end - m_begin);
  const auto isLast = [](char byte) { return (byte & 0x80) == 0; };
  const auto last = std::find_if(bytes.begin(), bytes.end(), isLast);
  if (last == bytes.end()) {
    // Five bytes suffice for a 32-bit length, so a prefix that is still unfinished after them is
    // refused.
    if (bytes.size() >= 5) throw DamagedMessage();
    // The partial prefix moves to the front to free the rest of the buffer. With no bytes left,
    // this just resets both positions to 0.
    std::memmove(m_staging.data(), bytes.data(), bytes.size());
    m_begin = 0;
    m_end = bytes.size();
    return;
  }
  const char* at = bytes.data();
  // The low seven bits come first: AC 02 is 44 + 2 * 128 = 300.
  const std::uint64_t length = protozero::decode_varint(&at, bytes.data() + bytes.size());
  if (length == 0 || length > INT32_MAX) throw DamagedMessage();

  m_begin = at - m_staging.data();
  m_length = length;
  // Must precede enlarge(), which would otherwise copy the old size from a null buffer.
  m_size = 0;
  enlarge(m_longestMessage);
  // These bytes fit, because m_longestMessage starts at 64 KiB and never shrinks, while the
  // staging buffer has 16 KiB. Bytes of a following message stay there for the next call.
  m_size = std::min(m_length, m_end - m_begin);
  std::memcpy(m_memory.get(), at, m_size);
  m_begin += m_size;
}

std::optional<Message> MessageAssembler::next() {
  if (!m_memory) beginMessage();
  if (!m_memory || m_size < m_length) return std::nullopt;

  // Only complete messages count here, so an announced length alone doesn't raise the initial
  // allocation.
  m_longestMessage = std::max(m_longestMessage, m_length);
  Message message;
  // This leaves m_memory null, so the next call looks for a new prefix, even if parsing throws
  // below.
  message.memory = std::move(m_memory);
  message.size = m_length;
  std::string_view header, data;
  ReadFields({message.memory.get(), m_length}, Field{Protocol::Envelope::kHeader, header},
             Field{Protocol::Envelope::kBody, message.body}, Field{Protocol::Envelope::kRawData, data});
  ReadFields(header, Field{Protocol::Header::kMode, message.mode},
             Field{Protocol::Header::kCoordinationId, message.id},
             Field{Protocol::Header::kRpcType, message.type});
  // The parsed view is read-only, so its offset is applied to the writable buffer. Without raw
  // data there may be no pointer into it to subtract from.
  if (!data.empty())
    message.data = {message.memory.get() + (data.data() - message.memory.get()), data.size()};
  return message;
}

std::string DescribeReadError(const std::exception& error) {
  if (dynamic_cast<const protozero::exception*>(&error)) return "the server sent a damaged message";
  if (dynamic_cast<const std::bad_alloc*>(&error)) return "there was no memory for a message";
  return error.what();
}

// ---- Bodies ----

void ReadMessage(std::string_view bytes, QueryId& id) {
  ReadFields(bytes, Field{Protocol::QueryId::kPart1, id.part1}, Field{Protocol::QueryId::kPart2, id.part2});
}

std::string Encode(const QueryId& id) {
  std::string bytes;
  protozero::pbf_writer writer(bytes);
  writer.add_sfixed64(Protocol::QueryId::kPart1, id.part1);
  writer.add_sfixed64(Protocol::QueryId::kPart2, id.part2);
  return bytes;
}

void CheckColumnCount(std::string_view message, std::uint32_t field) {
  std::size_t columns = 0;
  // Each field is skipped undecoded, so counting takes no memory per column.
  for (protozero::pbf_reader reader(message.data(), message.size()); reader.next(); reader.skip())
    columns += reader.tag() == field;
  if (columns > kMaxColumns) throw MakeTooManyColumnsError(columns);
}

void ReadMessage(std::string_view bytes, ServerErrors& errors) {
  std::string_view message, exception, exceptionMessage;
  ReadFields(bytes, Field{Protocol::Error::kMessage, message}, Field{Protocol::Error::kException, exception});
  ReadFields(exception, Field{Protocol::Exception::kMessage, exceptionMessage});
  // A later error never replaces a reason that was found. One without any text leaves it empty, so
  // the next error can supply it.
  if (errors.reason.empty()) errors.reason = message.empty() ? exceptionMessage : message;
}

std::string ToString(const ServerErrors& errors) {
  return errors.reason.empty() ? "The server gave no reason." : errors.reason;
}

// Any type other than QueryData is parsed as a QueryResult, so callers must pass only these two.
QueryUpdate ReadQueryUpdate(const Message& message) {
  QueryUpdate update;
  if (message.type == RpcType::QueryData) {
    ReadFields(message.body, Field{Protocol::QueryData::kQueryId, update.id});
  } else {
    ReadFields(message.body, Field{Protocol::QueryResult::kState, update.state},
               Field{Protocol::QueryResult::kQueryId, update.id},
               Field{Protocol::QueryResult::kError, update.errors});
  }
  return update;
}

// The body of a failure is itself one error, whereas a QueryResult holds its errors in a field.
std::string ReadFailure(const Message& response) {
  ServerErrors errors;
  ReadMessage(response.body, errors);
  return ToString(errors);
}

}  // namespace Drill
