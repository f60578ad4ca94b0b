#include "Halvo/API/ClientErrorCode.h"

#include <algorithm>
#include <charconv>

namespace Kovra::Halvo {

ClientErrorCode ParseClientErrorCode(std::string_view message) {
  message.remove_prefix(std::min(message.find_first_not_of(" \t\n\v\f\r"), message.size()));
  const std::size_t closingBracket = message.find(']');
  if (!message.starts_with('[') || closingBracket == message.npos) return ClientErrorCode::None;
  const char* const end = message.data() + closingBracket;
  std::int32_t code = 0;
  const auto [parsedEnd, error] = std::from_chars(message.data() + 1, end, code);
  return error == std::errc() && parsedEnd == end ? ClientErrorCode{code} : ClientErrorCode::Malformed;
}

bool IsConnectionFailure(ClientErrorCode code) {
  // These are all of Drill's codes for connection failures. The client library uses only some of them today.
  static constexpr std::int32_t kConnectionFailures[] = {30001, 30002, 30003, 30004, 30005, 30007, 30008,
                                                         30009, 30014, 30015, 30018, 30019, 30022, 30028};
  return std::ranges::count(kConnectionFailures, static_cast<std::int32_t>(code)) != 0;
}

}  // namespace Kovra::Halvo
