#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>

#include "Support/EncodingType.h"
#include "Support/TypedDataWrapper/TDWGuid.h"
#include "Support/kovra_wstring.h"

namespace Kovra::DSI {

// Texts come as bytes of the encoding that these were made for. Each belongs to one thread at a time, but for
// matchers.

class IComparer {
 public:
  virtual ~IComparer() = default;
  // Below 0, 0 or above 0, as `left` stands before, beside or behind `right`.
  virtual int Compare(std::string_view left, std::string_view right) = 0;
};

class IHasher {
 public:
  virtual ~IHasher() = default;
  virtual std::uint64_t Hash(const void* value, std::size_t length) = 0;
  void SetSeed(std::uint32_t seed) { m_seed = seed; }

 protected:
  std::uint32_t m_seed = 0;
};

class ILikeMatcher {
 public:
  virtual ~ILikeMatcher() = default;
  virtual bool Match(std::string_view value) const = 0;
};

// How the texts of a column compare, hash and match patterns. Lives as long as the driver; any thread may use
// it.
class ICollation {
 public:
  virtual ~ICollation() = default;

  virtual Support::kovra_wstring GetName() const = 0;
  virtual Support::TDWGuid GetIdentifier() const = 0;
  bool IsEqual(const ICollation& other) const { return GetIdentifier() == other.GetIdentifier(); }

  virtual std::unique_ptr<IComparer> CreateComparer(Support::EncodingType encoding) const = 0;
  virtual std::unique_ptr<IHasher> CreateHasher(Support::EncodingType encoding) const = 0;
  // For the pattern of a LIKE. An empty `escape` is none. Throws 22019 or 22025 for what can't be one.
  virtual std::unique_ptr<ILikeMatcher> CreateLikeMatcher(std::string_view pattern, std::string_view escape,
                                                          Support::EncodingType encoding) const = 0;
};

// The collation that columns have unless their data source says otherwise: "BINARY", the order of the bytes,
// without the blanks at the end.
const ICollation& GetBinaryCollation();

}  // namespace Kovra::DSI
