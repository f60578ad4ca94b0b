#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

#include "Support/Tools/NeverDestroyed.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlData.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::Support {
namespace {

// The standard objects have no state, so one of each is enough. They are never destroyed, because an
// application may run a query from the destructor of a global object.
template <class T>
const T& GetStandard() {
  static NeverDestroyed<T> object;
  return *object;
}

}  // namespace

const SqlConverterFactory& TypeFactoryProvider::GetSqlConverterFactory() const {
  return GetStandard<SqlConverterFactory>();
}
const SqlDataFactory& TypeFactoryProvider::GetSqlDataFactory() const { return GetStandard<SqlDataFactory>(); }
const SqlTypeUtilities& TypeFactoryProvider::GetSqlTypeUtilities() const {
  return GetStandard<SqlTypeUtilities>();
}
const SqlTypeMetadataFactory& TypeFactoryProvider::GetSqlTypeMetadataFactory() const {
  return GetStandard<SqlTypeMetadataFactory>();
}
const SqlCTypeUtilities& TypeFactoryProvider::GetSqlCTypeUtilities() const {
  return GetStandard<SqlCTypeUtilities>();
}
const SqlCTypeMetadataFactory& TypeFactoryProvider::GetSqlCTypeMetadataFactory() const {
  return GetStandard<SqlCTypeMetadataFactory>();
}

}  // namespace Kovra::Support
