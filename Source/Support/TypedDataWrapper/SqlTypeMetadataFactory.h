#pragma once

#include <cstdint>
#include <memory>

#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::Support {

// Creates the metadata of columns and parameters. It is stateless, so any thread may call it. A data source
// derives from it to add custom types or to change the defaults.
class SqlTypeMetadataFactory {
 public:
  virtual ~SqlTypeMetadataFactory() = default;

  // Returns the default metadata for an ODBC SQL type code; code 0 means that the type is not known yet.
  // `isUnsigned` applies only to integers, and `isAttached` only to character and binary types. Throws
  // SupportException for an unknown code.
  std::unique_ptr<SqlTypeMetadata> CreateNewSqlTypeMetadata(std::int16_t code, bool isUnsigned = false,
                                                            bool isAttached = false) const;

  // Changes the type of existing metadata. Depending on the new type, the length, precision and scale are
  // kept or reset to their defaults. Throws SupportException for an unknown code.
  void ApplyTypeDefaults(std::int16_t code, SqlTypeMetadata& metadata) const;

 protected:
  // These two functions let a data source define custom SQL types. They are called before the standard types
  // are looked up, and return null or false for a code that they don't handle.
  virtual std::unique_ptr<SqlTypeMetadata> CreateNewCustomSqlTypeMetadata(std::int16_t /*code*/,
                                                                          bool /*isUnsigned*/,
                                                                          bool /*isAttached*/) const {
    return nullptr;
  }
  virtual bool SetCustomTypeDefaults(std::int16_t /*code*/, SqlTypeMetadata&) const { return false; }
  virtual bool IsUnsignedByDefault(std::int16_t code) const { return code == SQL_TINYINT; }
};

}  // namespace Kovra::Support
