#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>

#include "Support/EncodingType.h"
#include "Support/TypedDataWrapper/TDWGuid.h"
#include "Support/kovra_wstring.h"

namespace Kovra::DSI {

// Comparers, hashers and matchers take strings as bytes, in the encoding for which ICollation created them.
// Their creator owns them.

// Compares strings. Only one thread at a time may use it.
class IComparer {
 public:
  virtual ~IComparer() = default;
  // Returns a negative number, zero or a positive number if `left` sorts before, equal to or after `right`.
  virtual int Compare(std::string_view left, std::string_view right) = 0;
};

// Hashes values so that equal values have equal hashes. Only one thread at a time may use it.
class IHasher {
 public:
  virtual ~IHasher() = default;
  virtual std::uint64_t Hash(const void* value, std::size_t length) = 0;
  void SetSeed(std::uint32_t seed) { m_seed = seed; }

 protected:
  std::uint32_t m_seed = 0;
};

// Matches strings against one LIKE pattern. It is immutable, so threads may share it.
class ILikeMatcher {
 public:
  virtual ~ILikeMatcher() = default;
  virtual bool Match(std::string_view value) const = 0;
};

// Defines how the strings of a column are compared, hashed and matched against patterns. A collation lives at
// least as long as the driver, and any thread may use it.
class ICollation {
 public:
  virtual ~ICollation() = default;

  virtual Support::kovra_wstring GetName() const = 0;
  virtual Support::TDWGuid GetIdentifier() const = 0;
  bool IsEqual(const ICollation& other) const { return GetIdentifier() == other.GetIdentifier(); }

  virtual std::unique_ptr<IComparer> CreateComparer(Support::EncodingType encoding) const = 0;
  virtual std::unique_ptr<IHasher> CreateHasher(Support::EncodingType encoding) const = 0;
  // Compiles a LIKE pattern. An empty `escape` means no escape character. Throws 22019 for an invalid escape
  // character and 22025 for an invalid escape sequence.
  virtual std::unique_ptr<ILikeMatcher> CreateLikeMatcher(std::string_view pattern, std::string_view escape,
                                                          Support::EncodingType encoding) const = 0;
};

// Returns "BINARY", the default collation of columns. It compares bytes and ignores trailing blanks.
const ICollation& GetBinaryCollation();

}  // namespace Kovra::DSI
