/*
 * Computes a column's size, creates hashers for its values and logs it. CreateValueHasher leaves
 * character columns to their collation, which decides what counts as equal text, and picks the
 * hasher of another standard type from a table by type code.
 */
#include "DSI/Results/DSIColumn.h"

#include <array>
#include <utility>

#include "Support/ILogger.h"
#include "Support/TypedDataWrapper/MurmurHash3.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlValueTypes.h"

namespace Kovra::DSI {
namespace {

using namespace Support;

template <class T>
class ValueHasher final : public IHasher {
 public:
  std::uint64_t Hash(const void* value, std::size_t length) override {
    // Only Bytes uses the length passed in; the other branches take the size from T or leave it to
    // GetHashCode. A GUID is hashed up to isValid, so that flag doesn't affect the result.
    if constexpr (std::is_same_v<T, Bytes>)
      return MurmurHash3_x64_128(value, length, m_seed);
    else if constexpr (requires(const T& plain) { plain.GetHashCode(m_seed); })
      return static_cast<const T*>(value)->GetHashCode(m_seed);
    else if constexpr (std::is_same_v<T, TDWTime>)  // skips the fraction and the padding before it
      return MurmurHash3_x64_128(value, offsetof(TDWTime, second) + sizeof(TDWTime::second), m_seed);
    else if constexpr (std::is_same_v<T, TDWGuid>)
      return MurmurHash3_x64_128(value, offsetof(TDWGuid, isValid), m_seed);
    else
      return MurmurHash3_x64_128(value, sizeof(T), m_seed);
  }
};

template <class T>
std::unique_ptr<IHasher> MakeHasher() {
  return std::make_unique<ValueHasher<T>>();
}
// Holds one factory for each entry of SqlValueTypes, in the same order, so a type code minus
// TDW_SQL_CHAR is the index. The codes and the tuple must change together, or values are hashed as
// the wrong type.
constexpr auto kMakeHasher = []<std::size_t... I>(std::index_sequence<I...>) {
  return std::array{&MakeHasher<std::tuple_element_t<I, SqlValueTypes>>...};
}
(std::make_index_sequence<std::tuple_size_v<SqlValueTypes>>());

}  // namespace

std::size_t DSIColumn::GetColumnSize() const { return m_type->GetColumnSize(m_metadata.columnLength); }

std::unique_ptr<IHasher> DSIColumn::CreateValueHasher(std::uint32_t seed) const {
  const TDWType type = m_type->GetTDWType();
  if (type < TDW_SQL_CHAR || type > TDW_SQL_GUID) return nullptr;
  const bool isText = m_type->IsCharacterData();
  auto hasher = isText ? m_metadata.collation.get().CreateHasher(m_type->GetEncoding())
                       : kMakeHasher[type - TDW_SQL_CHAR]();
  // Neither way of creating the hasher takes a seed, so it is set here for both.
  hasher->SetSeed(seed);
  return hasher;
}

void DSIColumn::LogColumn(ILogger* log) const {
  if (!log) return;
  log->LogFunctionEntrance("Kovra::DSI", "DSIColumn", "LogColumn");
  KOVRA_LOG(*log, LogLevel::Trace, "Kovra::DSI", "DSIColumn", "LogColumn", "\tName: %s",
            m_metadata.name.GetAsUtf8().c_str());
  KOVRA_LOG(*log, LogLevel::Trace, "Kovra::DSI", "DSIColumn", "LogColumn", "\tType: %s",
            m_type->GetTypeName().GetAsUtf8().c_str());
}

}  // namespace Kovra::DSI
