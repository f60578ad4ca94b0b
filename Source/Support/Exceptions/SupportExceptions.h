#pragma once

#include "Support/Exceptions/ErrorException.h"

namespace Kovra::Support {

// An exception that is built from a SupportError. Its subclasses add no members; they only let callers catch
// one kind of error.
class SupportException : public ErrorException {
 public:
  explicit SupportException(const SupportError& error, MessageParameters parameters = {})
      : ErrorException(error.diagState, COMPONENT_SUPPORT, Utf8ToWString(error.messageKey),
                       std::move(parameters)) {}
  explicit SupportException(SupportErrorId id, MessageParameters parameters = {})
      : SupportException(SupportError(id), std::move(parameters)) {}
};

class InvalidOperationException : public SupportException {
  using SupportException::SupportException;
};
class InvalidArgumentException : public SupportException {
  using SupportException::SupportException;
};
class InvalidTypeConversionException : public SupportException {
  using SupportException::SupportException;
};
class BadTypeMetadataException : public SupportException {
  using SupportException::SupportException;
};
class BadPrecisionException : public BadTypeMetadataException {
  using BadTypeMetadataException::BadTypeMetadataException;
};
class BadScaleException : public BadTypeMetadataException {
  using BadTypeMetadataException::BadTypeMetadataException;
};

// A general error (HY000) of the support library that is identified only by its message key.
class ProductException : public ErrorException {
 public:
  explicit ProductException(kovra_wstring key, MessageParameters parameters = {})
      : ErrorException(DIAG_GENERAL_ERROR, COMPONENT_SUPPORT, std::move(key), std::move(parameters)) {}
};

class NumberConversionException : public ProductException {
  using ProductException::ProductException;
};
class NumberConversionInvalidDataException : public NumberConversionException {
  using NumberConversionException::NumberConversionException;
};
class NumberConversionOutOfRangeException : public NumberConversionException {
  using NumberConversionException::NumberConversionException;
};
class StartupInitException : public ProductException {
  using ProductException::ProductException;
};

}  // namespace Kovra::Support
