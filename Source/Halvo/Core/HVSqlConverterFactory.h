#pragma once

#include "Support/ILogger.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::Halvo {

// Creates the converters for UseCustomSqlToCConverter, which format a DOUBLE with 16 significant digits, like
// "%.16g", instead of the usual 15.
class HVSqlConverterFactory : public Support::SqlConverterFactory {
 public:
  explicit HVSqlConverterFactory(Support::ILogger& log) : m_log(log) {}

 protected:
  std::unique_ptr<Support::ISqlToCConverter> CreateNewCustomSqlToCConverter(
      const Support::SqlTypeMetadata& source, const Support::SqlCTypeMetadata& target) const override;

 private:
  Support::ILogger& m_log;
};

// Provides an HVSqlConverterFactory. Each HVConnection owns one, and uses it if UseCustomSqlToCConverter is
// on.
class HVTypeFactoryProvider : public Support::TypeFactoryProvider {
 public:
  explicit HVTypeFactoryProvider(Support::ILogger& log) : m_converters(log) {}
  const Support::SqlConverterFactory& GetSqlConverterFactory() const override { return m_converters; }

 private:
  const HVSqlConverterFactory m_converters;
};

}  // namespace Kovra::Halvo
