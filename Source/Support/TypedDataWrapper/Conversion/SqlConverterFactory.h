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

// Creates converters from SQL types to C types, from C types to SQL types, and between SQL types. Its tables
// are constants, so it is cheap to construct, and several threads may call it concurrently. A converter may
// outlive the factory. A data source derives from this class to replace or add converters.
class SqlConverterFactory {
 public:
  virtual ~SqlConverterFactory() = default;

  // Creates a converter for fetching single values. SQL_C_DEFAULT selects the default C type of the SQL type.
  // Throws InvalidTypeConversionException if the conversion is unsupported.
  std::unique_ptr<ISqlToCConverter> CreateNewSqlToCConverter(const SqlTypeMetadata& source,
                                                             const SqlCTypeMetadata& target) const;
  // Creates a converter for bulk fetch. Returns null if the conversion is unsupported, or if the data source
  // has a custom converter for these types, which handles only single values. A data source with a custom
  // column layout overrides this function.
  virtual std::unique_ptr<ISqlToCBulkConverter> CreateNewSqlToCBulkConverter(
      const SqlTypeMetadata& source, const SqlCTypeMetadata& target) const;

  // Creates a converter for parameter values. Throws InvalidTypeConversionException if the conversion is
  // unsupported.
  std::unique_ptr<ICToSqlConverter> CreateNewCToSqlConverter(const SqlCTypeMetadata& source,
                                                             const SqlTypeMetadata& target) const;

  // Creates a converter between two SQL types. Throws InvalidTypeConversionException if the conversion is
  // unsupported.
  std::unique_ptr<ISqlToSqlConverter> CreateNewSqlToSqlConverter(const SqlTypeMetadata& source,
                                                                 const SqlTypeMetadata& target) const;

  // Returns true if a standard converter from `source` to `target` exists.
  static bool CanConvert(TDWType source, TDWType target);

  // These are the counterparts of CanConvert for a data source's custom C types, which have no TDWType of
  // their own. A data source that supplies converters for such a type overrides them, because they are called
  // first: by SQLBindParameter for a parameter, and by CreateNewSqlToCConverter for a result.
  virtual bool CanConvertCustomCToSql(std::int16_t /*cType*/, TDWType /*sqlType*/) const { return false; }
  virtual bool CanConvertSqlToCustomC(TDWType /*sqlType*/, std::int16_t /*cType*/) const { return false; }

  // Sets the source of the type names in error messages; the default is TypeConversionInfo::GetStandard().
  // Call it before the factory is used.
  void SetTypeConversionInfo(const TypeConversionInfo* info) { m_typeConversionInfo = info; }

 protected:
  // These functions let a data source supply custom converters. They return null to use the standard
  // converter.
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
