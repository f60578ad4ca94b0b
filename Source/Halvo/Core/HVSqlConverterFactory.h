#pragma once

#include "Support/ILogger.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::Halvo {

// Lets DOUBLE values that are read as text have 16 digits, as "%.16g" writes them, instead of 15.
class HVSqlConverterFactory : public Support::SqlConverterFactory {
 public:
  explicit HVSqlConverterFactory(Support::ILogger& log) : m_log(log) {}

 protected:
  std::unique_ptr<Support::ISqlToCConverter> CreateNewCustomSqlToCConverter(
      const Support::SqlTypeMetadata& source, const Support::SqlCTypeMetadata& target) const override;

 private:
  Support::ILogger& m_log;
};

// Brings that factory, for the connections that want it.
class HVTypeFactoryProvider : public Support::TypeFactoryProvider {
 public:
  explicit HVTypeFactoryProvider(Support::ILogger& log) : m_converters(log) {}
  const Support::SqlConverterFactory& GetSqlConverterFactory() const override { return m_converters; }

 private:
  const HVSqlConverterFactory m_converters;
};

}  // namespace Kovra::Halvo
