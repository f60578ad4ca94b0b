#pragma once

#include "Support/TypedDataWrapper/TypeConversionInfo.h"

namespace Kovra::Support {

class SqlCTypeMetadataFactory;
class SqlDataFactory;
class SqlTypeMetadataFactory;

// Provides the factories for a connection's type metadata, values and converters. By default they are shared,
// process-wide objects. A data source with custom types or conversions overrides the corresponding getters.
// Any thread may call it.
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
