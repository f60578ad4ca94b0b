#include "Support/PlatformAbstraction/ICU/IcuConverter.h"

#include <algorithm>
#include <atomic>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {
namespace {

// A lock-free cache of up to four unused converters for each encoding. The destructor only empties the slots,
// so the cache stays usable for threads that still convert while the process exits.
struct IdleConverters {
  std::atomic<UConverter*> slots[kEncodingCount][4]{};

  auto& Get(EncodingType encoding) { return slots[static_cast<std::size_t>(encoding)]; }

  ~IdleConverters() {
    for (auto& encodingSlots : slots) {
      for (auto& slot : encodingSlots) ucnv_close(slot.exchange(nullptr));
    }
  }
};

constinit IdleConverters g_idle;

// ICU limits the size of the buffers in one call, so longer strings are converted in chunks.
constexpr std::size_t kMaxChunkSize = 1 << 30;

// Calls ucnv_toUnicode or ucnv_fromUnicode. From and To are the code unit types of the source and the target.
template <class From, class To, class Function>
bool Convert(Function function, UConverter* converter, SourceBytes& source, TargetBytes& target,
             bool isLast) {
  for (;;) {
    const std::size_t sourceSize = std::min(source.GetSize(), kMaxChunkSize);
    const std::size_t targetSize = std::min(target.GetSize(), kMaxChunkSize);
    const bool isLastChunk = sourceSize == source.GetSize();
    const auto* from = reinterpret_cast<const From*>(source.next);
    auto* to = reinterpret_cast<To*>(target.next);
    UErrorCode status = U_ZERO_ERROR;
    function(converter, &to, to + targetSize / sizeof(To), &from, from + sourceSize / sizeof(From), nullptr,
             isLast && isLastChunk, &status);
    source.next = reinterpret_cast<const unsigned char*>(from);
    target.next = reinterpret_cast<unsigned char*>(to);
    if (U_FAILURE(status) && status != U_BUFFER_OVERFLOW_ERROR) {
      KOVRA_THROW(ProductException(u"ICUConvErrNotRecog"));
    }
    if (status == U_BUFFER_OVERFLOW_ERROR && target.GetSize() < sizeof(To)) return false;
    if (status != U_BUFFER_OVERFLOW_ERROR && isLastChunk) return true;
  }
}

}  // namespace

void IcuConverterRecycler::operator()(UConverter* converter) const {
  ucnv_reset(converter);
  for (auto& slot : g_idle.Get(encoding)) {
    UConverter* none = nullptr;
    if (slot.compare_exchange_strong(none, converter)) return;
  }
  ucnv_close(converter);
}

IcuConverter GetIcuConverter(EncodingType encoding) {
  const char* name = EncodingTraits::GetEncodingName(encoding);
  for (auto& slot : g_idle.Get(encoding)) {
    if (UConverter* converter = slot.exchange(nullptr)) return {converter, {encoding}};
  }
  UErrorCode status = U_ZERO_ERROR;
  UConverter* converter = ucnv_open(name, &status);
  if (U_FAILURE(status)) KOVRA_THROW(ProductException(u"ICUCreateUConverterErr", {Utf8ToWString(name)}));
  return {converter, {encoding}};
}

bool Decode(UConverter* converter, SourceBytes& source, TargetBytes& target, bool isLast) {
  return Convert<char, char16_t>(ucnv_toUnicode, converter, source, target, isLast);
}

bool Encode(UConverter* converter, SourceBytes& source, TargetBytes& target, bool isLast) {
  return Convert<char16_t, char>(ucnv_fromUnicode, converter, source, target, isLast);
}

}  // namespace Kovra::Support
