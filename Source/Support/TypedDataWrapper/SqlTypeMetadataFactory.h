#pragma once

#include <cstdint>
#include <memory>

#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::Support {

// Makes the metadata of columns and parameters. Cheap to construct, without state after that and usable from
// any thread. A product derives from it to add types or to change what new metadata starts with.
class SqlTypeMetadataFactory {
 public:
  virtual ~SqlTypeMetadataFactory() = default;

  // The standard metadata of one of ODBC's SQL type codes; code 0 stands for "no type yet". `isUnsigned`
  // counts for integers, `isAttached` for character and binary types. Throws a SupportException for a code
  // that isn't a type.
  std::unique_ptr<SqlTypeMetadata> CreateNewSqlTypeMetadata(std::int16_t code, bool isUnsigned = false,
                                                            bool isAttached = false) const;

  // Makes existing metadata one of another type, keeping what the application chose and the new type can
  // have.
  void ApplyTypeDefaults(std::int16_t code, SqlTypeMetadata& metadata) const;

 protected:
  // For a product's own types, which have rows of their own; asked first. Null and false leave the type to
  // the standard.
  virtual std::unique_ptr<SqlTypeMetadata> CreateNewCustomSqlTypeMetadata(std::int16_t /*code*/,
                                                                          bool /*isUnsigned*/,
                                                                          bool /*isAttached*/) const {
    return nullptr;
  }
  virtual bool SetCustomTypeDefaults(std::int16_t /*code*/, SqlTypeMetadata&) const { return false; }
  virtual bool IsUnsignedByDefault(std::int16_t code) const { return code == -6; }  // SQL_TINYINT
};

}  // namespace Kovra::Support
