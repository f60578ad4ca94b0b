#include "Support/PlatformAbstraction/ICU/IcuConverter.h"

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

IcuConverter OpenIcuConverter(EncodingType encoding) {
  const char* name = EncodingTraits::GetEncodingName(encoding);
  UErrorCode status = U_ZERO_ERROR;
  IcuConverter converter(ucnv_open(name, &status));
  if (U_FAILURE(status)) KOVRA_THROW(ProductException(u"ICUCreateUConverterErr", {Utf8ToWString(name)}));
  return converter;
}

}  // namespace Kovra::Support
