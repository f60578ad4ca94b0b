#include <algorithm>

#include "DSI/Client/Metadata/LikeMatcher.h"
#include "DSI/Types/ICollation.h"
#include "Support/PlatformAbstraction/ICU/TrailingBlankTrimmer.h"
#include "Support/Tools/NeverDestroyed.h"
#include "Support/TypedDataWrapper/MurmurHash3.h"

namespace Kovra::DSI {
namespace {

using Support::EncodingType;

class BinaryComparer final : public IComparer {
 public:
  explicit BinaryComparer(EncodingType encoding) : m_left(encoding), m_right(encoding) {}
  int Compare(std::string_view left, std::string_view right) override {
    return m_left.Trim(left).compare(m_right.Trim(right));
  }

 private:
  Support::TrailingBlankTrimmer m_left, m_right;
};

class BinaryHasher final : public IHasher {
 public:
  explicit BinaryHasher(EncodingType encoding) : m_trimmer(encoding) {}
  std::uint64_t Hash(const void* value, std::size_t length) override {
    const std::string_view text = m_trimmer.Trim({static_cast<const char*>(value), length});
    return Support::MurmurHash3_x64_128(text.data(), text.size(), m_seed);
  }

 private:
  Support::TrailingBlankTrimmer m_trimmer;
};

class DSIBinaryCollation final : public ICollation {
 public:
  Support::kovra_wstring GetName() const override { return u"BINARY"; }
  Support::TDWGuid GetIdentifier() const override {
    return {0x2AD49772, 0x9E07, 0x4671, {0x8B, 0x5E, 0x95, 0x7A, 0x00, 0xEA, 0x36, 0xC7}, true};
  }
  std::unique_ptr<IComparer> CreateComparer(EncodingType encoding) const override {
    return std::make_unique<BinaryComparer>(encoding);
  }
  std::unique_ptr<IHasher> CreateHasher(EncodingType encoding) const override {
    return std::make_unique<BinaryHasher>(encoding);
  }
  std::unique_ptr<ILikeMatcher> CreateLikeMatcher(std::string_view pattern, std::string_view escape,
                                                  EncodingType encoding) const override {
    return std::make_unique<LikeMatcher>(pattern, escape, encoding);
  }
};

}  // namespace

const ICollation& GetBinaryCollation() {
  static Support::NeverDestroyed<DSIBinaryCollation> collation;
  return *collation;
}

}  // namespace Kovra::DSI
