#pragma once

#include <cstddef>
#include <cstdint>

#include "ODBC/DataProcessing/SimpleDataRetriever.h"
#include "ODBC/Descriptor/AppDescriptorRecord.h"

namespace Kovra::ODBC {

// A result column that the application has bound. It holds a copy of the ARD record, so the cursor rebuilds
// it whenever the ARD changes.
struct BoundColumn {
  void GoToNextRow() {
    data += dataStride;
    length = reinterpret_cast<SQLLEN*>(reinterpret_cast<std::uintptr_t>(length) + lengthStride);
    indicator = reinterpret_cast<SQLLEN*>(reinterpret_cast<std::uintptr_t>(indicator) + indicatorStride);
  }

  SQLUSMALLINT number;  // counts from 1
  const SqlTypeMetadata* sqlType;
  Binding binding;
  std::size_t elementSize;  // bytes of one value in a column-wise array
  SimpleDataRetriever retriever;

  // The row-by-row fetch writes the current row to these addresses. The strides are the distances to the next
  // row in bytes; a null pointer has a stride of 0, so it stays null.
  std::byte* data = nullptr;
  SQLLEN* length = nullptr;
  SQLLEN* indicator = nullptr;
  std::size_t dataStride = 0, lengthStride = 0, indicatorStride = 0;
};

}  // namespace Kovra::ODBC
