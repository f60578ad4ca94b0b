#pragma once

#include <memory>
#include <vector>

#include "DSI/Results/IBulkColumn.h"
#include "ODBC/Descriptor/AppDescriptorRecord.h"
#include "Support/Exceptions/ErrorException.h"
#include "Support/TypedDataWrapper/Conversion/ISqlToCBulkConverter.h"

namespace Kovra::ODBC {

// The interface through which each column's SqlToCBulkConverterWrapper reaches the rowset of a bulk fetch.
// Rows count from 0, and columns from 1.
class IBulkRowset {
 public:
  virtual ~IBulkRowset() = default;
  // Gives every column its buffers, which stay valid until the rowset ends. A column calls this before it
  // converts each chunk.
  virtual void PrepareBuffers() = 0;
  // These functions report a warning or an error in one value.
  virtual void Report(SQLULEN row, SQLUSMALLINT column, const ConversionResult& result) = 0;
  virtual void Report(SQLULEN row, SQLUSMALLINT column, ErrorException& error) = 0;
};

// Writes one column of a bulk fetch into the application's bound buffers. The result passes the column's
// values to Convert in one or more chunks. BulkFetcher owns it, and it is used under the statement lock.
class SqlToCBulkConverterWrapper final : public DSI::IBulkColumn, private IBulkConversionListener {
 public:
  SqlToCBulkConverterWrapper(IBulkRowset& rowset, SQLUSMALLINT column) : m_rowset(rowset), m_column(column) {}

  // The addresses of the rowset's first row. The strides are the distances to the next row in bytes.
  struct Buffers {
    std::byte* data;
    std::size_t elementSize;
    std::size_t dataStride;
    SQLLEN* length;
    SQLLEN* indicator;
    std::size_t lengthStride;
  };
  // Sets the converter. If it is null, Convert counts the rows but writes nothing.
  void SetConverter(std::unique_ptr<ISqlToCBulkConverter> converter) { m_converter = std::move(converter); }
  void SetBuffers(const Buffers& buffers, SQLULEN rowCapacity) {
    m_buffers = buffers;
    m_rowCapacity = rowCapacity;
  }

  void BeginRowset() { m_row = 0; }
  SQLULEN GetRowCount() const { return m_row; }  // the number of rows since BeginRowset

  std::uint16_t GetColumnIndex() const override { return static_cast<std::uint16_t>(m_column - 1); }
  std::uint32_t Convert(const SqlToCBulkSource& source) override;

 private:
  void Post(const ConversionResult& result) override { m_rowset.Report(m_row, m_column, result); }
  std::uint32_t* GetRowNumberAddress() override { return &m_row; }

  // Returns whether lengths and indicators share one array, as they do in nearly all applications.
  bool HasSharedLengthArray() const { return m_buffers.length && m_buffers.length == m_buffers.indicator; }
  template <class Source>
  void ConvertRows(Source source, std::uint32_t first);
  void ConvertChunk(const SqlToCBulkSource& source, std::uint32_t first);
  void WriteLengths(std::uint32_t first);

  IBulkRowset& m_rowset;
  const SQLUSMALLINT m_column;
  std::unique_ptr<ISqlToCBulkConverter> m_converter;
  Buffers m_buffers{};
  SQLULEN m_rowCapacity = 0;
  std::uint32_t m_row = 0;
  // Converters write one combined length/indicator for each row. If the application has no such shared array,
  // they write here, and WriteLengths copies the values to the application's buffers.
  std::vector<SQLLEN> m_lengths;
};

}  // namespace Kovra::ODBC
