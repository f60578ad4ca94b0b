#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCBulkConverter.h"

#include <sql.h>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

std::uint32_t SqlToCBulkConverterBase::Convert(const SqlToCBulkSource& source, const BulkTarget& target,
                                               IBulkConversionListener& listener) {
  if (source.layout >= BULK_LAYOUT_CUSTOM) return ConvertCustom(source, target, listener);
  switch (source.layout) {
    case BULK_LAYOUT_STRIDED: {
      const auto& column = static_cast<const StridedBulkSource&>(source);
      return ConvertRows(
          {static_cast<const std::byte*>(column.data), column.dataStride, false,
           reinterpret_cast<const std::byte*>(column.lengths), column.lengthStride, column.rowCount},
          target, listener);
    }
    case BULK_LAYOUT_PAIRS: {
      using Pair = PairedBulkSource::Pair;
      const auto* pairs =
          reinterpret_cast<const std::byte*>(static_cast<const PairedBulkSource&>(source).pairs);
      return ConvertRows({pairs + offsetof(Pair, data), sizeof(Pair), true, pairs + offsetof(Pair, length),
                          sizeof(Pair), source.rowCount},
                         target, listener);
    }
  }
  KOVRA_THROW(
      InvalidArgumentException(QK_ERR_INVALID_ARG, {"SqlToCBulkConverter.cpp", std::to_string(__LINE__)}));
}

std::uint32_t SqlToCBulkConverterBase::ConvertCustom(const SqlToCBulkSource&, const BulkTarget&,
                                                     IBulkConversionListener&) {
  KOVRA_THROW(InvalidOperationException(QK_ERR_INVALID_OPR,
                                        {__func__, "SqlToCBulkConverter.cpp", std::to_string(__LINE__)}));
}

bool SqlToCBulkConverterBase::HasValue(std::int32_t& length, std::byte* lengthTarget,
                                       IBulkConversionListener& listener) {
  if (length == kBulkNull) {
    WriteLength(lengthTarget, SQL_NULL_DATA);
    return false;
  }
  if (length <= kLastBulkMarker) {
    listener.Post(*ConversionResult::Get({CONV_INVALID_MULTI_FIELD_INTERVAL_CONVERSION_BULK}));
    return false;
  }
  length = -length;
  return true;
}

void SqlToCBulkConverterBase::PostResult(Report report, bool isPartial, IBulkConversionListener& listener) {
  if (report.IsGood() && isPartial) report = MAKE_STRING_RIGHT_TRUNCATION();
  if (!report.IsGood()) listener.Post(*ConversionResult::Get(report));
}

}  // namespace Kovra::Support
