#include "DSI/Client/Metadata/DSIMetadataSource.h"

#include <cstring>

#include "DSI/Core/DSIException.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DSI {

void SetCell(Support::SqlData& cell, std::string_view utf8) {
  if (cell.GetMetadata().GetEncoding() != Support::EncodingType::Utf8)
    return SetCell(cell, Support::Utf8ToWString(utf8));
  cell.SetLength(utf8.size());
  std::memcpy(cell.GetBuffer(), utf8.data(), utf8.size());
}

void SetCell(Support::SqlData& cell, const Support::kovra_wstring& text) {
  if (text.IsNull()) return cell.SetNull(true);
  const Support::EncodingType encoding = cell.GetMetadata().GetEncoding();
  const std::size_t length = Support::WideStringConverter::GetEncodedLength(text.GetView(), encoding);
  cell.SetLength(length);
  Support::WideStringConverter::ConvertFromWString(text.GetView(), cell.GetBuffer(), length, encoding);
}

void ThrowUnknownTag(MetadataColumnTag tag) {
  KOVRA_THROW(DSIException(u"InvalidColumnTag", {std::to_string(tag)}));
}

}  // namespace Kovra::DSI
