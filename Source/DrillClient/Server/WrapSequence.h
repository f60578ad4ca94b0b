#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace Drill {

/// Checks that the wrap tokens of a Kerberos-encrypted stream (RFC 4121, 4.2.6.2) are numbered consecutively.
/// Cyrus SASL authenticates each token, including its number, but accepts repeated, missing and reordered
/// tokens. Without this check, an attacker could remove batches from a result.
class WrapSequence {
 public:
  /// Starts the sequence after the server's last login token. Returns nullopt for the token format of RC4 and
  /// DES keys, whose sequence numbers are encrypted. Throws a DamagedMessage if the format is unknown.
  static std::optional<WrapSequence> startAfter(std::string_view token);

  /// Checks the next bytes of the stream. Throws ConnectionLost if a token is out of sequence, and a
  /// DamagedMessage if it is malformed.
  void check(std::string_view bytes);

 private:
  explicit WrapSequence(std::uint32_t number) : m_number(number) {}

  std::uint32_t m_number;      // the sequence number of the current token
  std::size_t m_bodyLeft = 0;  // bytes of the current token that haven't arrived yet
  std::string m_prefix;        // the next token's length and header, as far as they have arrived
};

}  // namespace Drill
