#pragma once

#include <cstddef>
#include <memory>
#include <span>

#include "ODBC/ODBCTypes.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::ODBC {

// Delivers text or bytes in pieces, as many as the application's buffers make necessary. The pieces join to
// the whole value. Text that is re-encoded is cut between characters.
class OutputDataStrategy {
 public:
  virtual ~OutputDataStrategy() = default;

  // The one for a column and a type of buffer. Null when one of them is neither text nor bytes: such values
  // are delivered as a whole.
  static std::unique_ptr<OutputDataStrategy> Create(const SqlTypeMetadata& source,
                                                    const SqlCTypeMetadata& target);

  // Begins with another value, whose bytes must stay until it is delivered.
  void Start(std::span<const std::byte> value) {
    m_divided = {};
    SetSource(value);
  }

  // Writes the next piece, and behind text a terminator. A piece is empty only when there is no room for one
  // code unit, or nothing left.
  struct Piece {
    std::size_t length;  // in bytes, without the terminator
    bool hasMore;
  };
  Piece Convert(std::byte* target, std::size_t capacity);

 protected:
  OutputDataStrategy(std::size_t unitSize, bool isTerminated)
      : m_unitSize(unitSize), m_isTerminated(isTerminated) {}

  virtual void SetSource(std::span<const std::byte> value) = 0;
  // Writes as much as there is room for in whole characters, and answers its length. `room` is at least one
  // code unit; one more may be overwritten if there are terminators.
  virtual std::size_t Fill(std::byte* target, std::size_t room) = 0;
  virtual bool HasMore() const = 0;

  const std::size_t m_unitSize;

 private:
  const bool m_isTerminated;
  std::byte m_buffer[64];
  std::span<const std::byte> m_divided;  // what is left of characters that were too long for a whole piece
};

}  // namespace Kovra::ODBC
