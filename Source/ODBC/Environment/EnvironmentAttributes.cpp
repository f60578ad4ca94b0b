/*
 * Reads and writes the attributes of an ODBC environment handle. Both directions first enforce the
 * call order, then look the attribute up in AttributeTables::kEnvironment, whose entry decides
 * whether the value lives in the data source's environment or in the local map. Setting the
 * version also informs the DiagManager and, once the value is in place, opens the other attributes
 * to the application.
 */
#include "ODBC/Environment/EnvironmentAttributes.h"

#include "ODBC/Attributes/AttributeInfo.h"
#include "ODBC/ODBCDiagnostics/DiagCondition.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/Tools/Trace.h"

namespace Kovra::ODBC {

namespace {

// Returns the value of kAttrDriverUnicodeType.
std::uint32_t GetDriverUnicodeType() {
  constexpr std::uint32_t kUtf16 = 1, kUtf8 = 2, kUtf32 = 3;
  // The size of one code unit is enough to tell the encodings apart: 2 bytes match
  // sizeof(char16_t) and give 1, while a size other than 1 or 2 gives 3.
  switch (EncodingTraits::GetCodeUnitSize(kovra_wstring::GetDriverManagerEncoding())) {
    case sizeof(char8_t):
      return kUtf8;
    case sizeof(char16_t):
      return kUtf16;
    default:
      return kUtf32;
  }
}

}  // namespace

EnvironmentAttributes::EnvironmentAttributes(DSI::IEnvironment& environment, DiagManager& diagnostics)
    : m_environment(environment),
      m_diagnostics(diagnostics),
      m_values{{SQL_ATTR_CONNECTION_POOLING, AttributeData(std::uint32_t{SQL_CP_OFF})},
               {SQL_ATTR_CP_MATCH, AttributeData(std::uint32_t{SQL_CP_STRICT_MATCH})},
               {kAttrDriverUnicodeType, AttributeData(GetDriverUnicodeType())}} {}

void EnvironmentAttributes::CheckFunctionSequenceError(SQLINTEGER attribute) const {
  if (attribute != SQL_ATTR_ODBC_VERSION && !m_isVersionSet) kSequence.Enforce();
}

AttributeData EnvironmentAttributes::GetAttribute(SQLINTEGER attribute) const {
  CheckFunctionSequenceError(attribute);
  const AttributeInfo* info = FindAttribute(AttributeTables::kEnvironment, attribute);
  // An unknown attribute counts as "no data" on a read, but raises HY000 in SetAttribute.
  if (!info) kErrors.attributeNotSet.Throw();
  if (info->property != AttributeInfo::kStored) return m_environment.GetProperty(info->property);
  const std::lock_guard lock(m_lock);
  return m_values.at(attribute);
}

void EnvironmentAttributes::SetAttribute(SQLINTEGER attribute, const ValueIn& value) {
  CheckFunctionSequenceError(attribute);
  const AttributeInfo* info = FindAttribute(AttributeTables::kEnvironment, attribute);
  // A read-only attribute gets the same error as an unknown one.
  if (!info || info->access == AttributeInfo::Access::ReadOnly) kErrors.noSuchEnvironmentAttribute.Throw();

  // SetODBCVersion throws for an invalid version, so the data source never sees one.
  if (attribute == SQL_ATTR_ODBC_VERSION) {
    const auto version = value.GetNumber<SQLINTEGER>();
    KOVRA_LOG(m_environment.GetLog(), LogLevel::Info, "Kovra::ODBC", "EnvironmentAttributes", "SetAttribute",
              "Setting ODBC version to: %d", version);
    m_diagnostics.SetODBCVersion(version);
  }

  AttributeData data = value.GetData(info->type);
  if (info->property != AttributeInfo::kStored) {
    m_environment.SetProperty(info->property, std::move(data));
  } else {
    const std::lock_guard lock(m_lock);
    m_values[attribute] = std::move(data);
  }
  // This comes last, so that if the first attempt to set the version throws, other attributes
  // still fail with HY010.
  if (attribute == SQL_ATTR_ODBC_VERSION) m_isVersionSet = true;
}

}  // namespace Kovra::ODBC
