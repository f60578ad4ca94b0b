#pragma once

#include <memory>
#include <vector>

#include "DSI/Results/IBulkColumn.h"
#include "ODBC/Descriptor/AppDescriptorRecord.h"
#include "Support/Exceptions/ErrorException.h"
#include "Support/TypedDataWrapper/Conversion/ISqlToCBulkConverter.h"

namespace Kovra::ODBC {

// The rowset that columns are written to. Rows count from 0.
class IBulkRowset {
 public:
  virtual ~IBulkRowset() = default;
  // Called before each part of a column: gives the columns their buffers, which stay until the rowset ends.
  virtual void PrepareBuffers() = 0;
  virtual void Report(SQLULEN row, SQLUSMALLINT column, const ConversionResult& result) = 0;
  virtual void Report(SQLULEN row, SQLUSMALLINT column, ErrorException& error) = 0;
};

// Writes whole columns of a result into the buffers that one column is bound to.
class SqlToCBulkConverterWrapper final : public DSI::IBulkColumn, private IBulkConversionListener {
 public:
  SqlToCBulkConverterWrapper(IBulkRowset& rowset, SQLUSMALLINT column) : m_rowset(rowset), m_column(column) {}

  // Those of the rowset's first element, and the bytes from one row to the next.
  struct Buffers {
    std::byte* data;
    std::size_t size;
    std::size_t stride;
    SQLLEN* length;
    SQLLEN* indicator;
    std::size_t lengthStride;
  };
  // Without a converter nothing is written.
  void SetConverter(std::unique_ptr<ISqlToCBulkConverter> converter) { m_converter = std::move(converter); }
  void SetBuffers(const Buffers& buffers, SQLULEN rows) {
    m_buffers = buffers;
    m_room = rows;
  }

  void BeginRowset() { m_row = 0; }
  SQLULEN GetRowCount() const { return m_row; }  // written since then

  std::uint16_t GetColumnIndex() const override { return static_cast<std::uint16_t>(m_column - 1); }
  std::uint32_t Convert(const SqlToCBulkSource& source) override;

 private:
  void Post(const ConversionResult& result) override { m_rowset.Report(m_row, m_column, result); }
  std::uint32_t* GetRowNumberAddress() override { return &m_row; }

  // As nearly all applications have it.
  bool IsOneArray() const { return m_buffers.length && m_buffers.length == m_buffers.indicator; }
  template <class Source>
  void ConvertRows(Source source, std::uint32_t first);
  void ConvertPart(const SqlToCBulkSource& source, std::uint32_t first);
  void WriteLengths(std::uint32_t first);

  IBulkRowset& m_rowset;
  const SQLUSMALLINT m_column;
  std::unique_ptr<ISqlToCBulkConverter> m_converter;
  Buffers m_buffers{};
  SQLULEN m_room = 0;
  std::uint32_t m_row = 0;
  std::vector<SQLLEN> m_lengths;  // for applications that want them apart from the indicators, or not at all
};

}  // namespace Kovra::ODBC
