#include "DrillClient/Server/WrapSequence.h"

#include <algorithm>

#include "DrillClient/Server/Fields.h"
#include "DrillClient/Server/Transport.h"

namespace Drill {
namespace {

constexpr std::size_t kLengthSize = 4, kHeaderSize = 16;
constexpr std::string_view kTokenId = "\x05\x04";
// A token in the old format (RFC 1964) starts with a tag byte and a length byte, followed by the Kerberos OID
// and the token id.
constexpr std::size_t kOldOidOffset = 2;
constexpr std::string_view kOldOidAndTokenId = "\x06\x09\x2a\x86\x48\x86\xf7\x12\x01\x02\x02\x02\x01";

std::uint32_t ReadBigEndian(std::string_view bytes) {
  std::uint32_t number = 0;
  for (const char byte : bytes) number = number << 8 | static_cast<unsigned char>(byte);
  return number;
}

// Returns the lower half of the token's 64-bit sequence number, because the server's Java runtime counts with
// 32 bits. A token that starts with the old format's prefix is rejected. Kerberos would accept it, so an
// attacker could add that prefix to make this function read the wrong bytes.
std::uint32_t ReadNumber(std::string_view token) {
  if (token.size() < kHeaderSize || !token.starts_with(kTokenId)) throw DamagedMessage();
  return ReadBigEndian(token.substr(kHeaderSize - sizeof(std::uint32_t), sizeof(std::uint32_t)));
}

}  // namespace

std::optional<WrapSequence> WrapSequence::startAfter(std::string_view token) {
  if (token.size() > kOldOidOffset && token.substr(kOldOidOffset).starts_with(kOldOidAndTokenId))
    return std::nullopt;
  return WrapSequence(ReadNumber(token));
}

void WrapSequence::check(std::string_view bytes) {
  for (;;) {
    const std::size_t skipped = std::min(m_bodyLeft, bytes.size());
    m_bodyLeft -= skipped;
    const std::string_view part = bytes.substr(skipped, kLengthSize + kHeaderSize - m_prefix.size());
    m_prefix += part;
    bytes.remove_prefix(skipped + part.size());
    if (m_prefix.size() < kLengthSize + kHeaderSize) return;

    const std::string_view prefix = m_prefix;
    const std::size_t length = ReadBigEndian(prefix.substr(0, kLengthSize));
    if (ReadNumber(prefix.substr(kLengthSize, length)) != ++m_number)
      throw ConnectionLost("an encrypted message arrived out of sequence");
    m_bodyLeft = length - kHeaderSize;
    m_prefix.clear();
  }
}

}  // namespace Drill
