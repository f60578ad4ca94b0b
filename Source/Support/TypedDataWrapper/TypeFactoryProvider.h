#pragma once

#include "Support/TypedDataWrapper/TypeConversionInfo.h"

namespace Kovra::Support {

class SqlCTypeMetadataFactory;
class SqlDataFactory;
class SqlTypeMetadataFactory;

// What describes, holds and converts the values of a connection. A product that adds types or conversions
// overrides the getter of what it has derived. Used from any thread.
class TypeFactoryProvider {
 public:
  virtual ~TypeFactoryProvider() = default;

  virtual const SqlConverterFactory& GetSqlConverterFactory() const;
  virtual const SqlDataFactory& GetSqlDataFactory() const;
  virtual const SqlTypeUtilities& GetSqlTypeUtilities() const;
  virtual const SqlTypeMetadataFactory& GetSqlTypeMetadataFactory() const;
  virtual const SqlCTypeUtilities& GetSqlCTypeUtilities() const;
  virtual const SqlCTypeMetadataFactory& GetSqlCTypeMetadataFactory() const;

  TypeConversionInfo GetTypeConversionInfo() const {
    return {GetSqlCTypeUtilities(), GetSqlTypeUtilities(), GetSqlConverterFactory()};
  }
};

}  // namespace Kovra::Support
