#pragma once

#include <cstdint>
#include <memory>

#include "Support/TypedDataWrapper/Conversion/ICToSqlConverter.h"
#include "Support/TypedDataWrapper/Conversion/ISqlToCBulkConverter.h"
#include "Support/TypedDataWrapper/Conversion/ISqlToCConverter.h"
#include "Support/TypedDataWrapper/Conversion/ISqlToSqlConverter.h"

namespace Kovra::Support {

enum TDWType : std::int32_t;
class SqlCTypeMetadata;
class SqlTypeMetadata;
class TypeConversionInfo;
class TypeMetadata;

// Makes the converter for a column or a parameter and the C type that it is bound to, or between two SQL
// types. The facts are constants, so that a factory costs nothing; every connection has its own, and a
// product may derive one to replace converters. Any number of threads may ask at once. The converters don't
// refer to it.
class SqlConverterFactory {
 public:
  virtual ~SqlConverterFactory() = default;

  // Throws an InvalidTypeConversionException when nothing converts the one type into the other.
  // SQL_C_DEFAULT stands for the default C type of the column's type.
  std::unique_ptr<ISqlToCConverter> CreateNewSqlToCConverter(const SqlTypeMetadata& source,
                                                             const SqlCTypeMetadata& target) const;
  // The same for whole columns. Null when nothing does it, or when the product converts these types itself:
  // its converter knows single values only. A product whose columns have a layout of their own overrides
  // this.
  virtual std::unique_ptr<ISqlToCBulkConverter> CreateNewSqlToCBulkConverter(
      const SqlTypeMetadata& source, const SqlCTypeMetadata& target) const;

  // The same for the values of a parameter.
  std::unique_ptr<ICToSqlConverter> CreateNewCToSqlConverter(const SqlCTypeMetadata& source,
                                                             const SqlTypeMetadata& target) const;

  // Between values of the data source.
  std::unique_ptr<ISqlToSqlConverter> CreateNewSqlToSqlConverter(const SqlTypeMetadata& source,
                                                                 const SqlTypeMetadata& target) const;

  // Whether a converter exists between two types, in this direction.
  static bool CanConvert(TDWType source, TDWType target);

  // The same for the C types of a product, which have no TDWType.
  virtual bool CanConvertCustomCToSql(std::int16_t /*cType*/, TDWType /*sqlType*/) const { return false; }
  virtual bool CanConvertSqlToCustomC(TDWType /*sqlType*/, std::int16_t /*cType*/) const { return false; }

  // Whom to ask for the names of types in errors; without it the process-wide one. Set before use.
  void SetTypeConversionInfo(const TypeConversionInfo* info) { m_typeConversionInfo = info; }

 protected:
  // A product's own converter for these types; null leaves the pair to this class.
  virtual std::unique_ptr<ISqlToCConverter> CreateNewCustomSqlToCConverter(
      const SqlTypeMetadata& source, const SqlCTypeMetadata& target) const;
  virtual std::unique_ptr<ICToSqlConverter> CreateNewCustomCToSqlConverter(
      const SqlCTypeMetadata& source, const SqlTypeMetadata& target) const;
  virtual std::unique_ptr<ISqlToSqlConverter> CreateNewCustomSqlToSqlConverter(
      const SqlTypeMetadata& source, const SqlTypeMetadata& target) const;

 private:
  [[noreturn]] void ThrowUnsupportedConversionException(const TypeMetadata& source,
                                                        const TypeMetadata& target) const;

  const TypeConversionInfo* m_typeConversionInfo = nullptr;
};

}  // namespace Kovra::Support
