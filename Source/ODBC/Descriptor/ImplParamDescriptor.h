#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#include "DSI/Execution/IQueryExecutor.h"
#include "ODBC/Descriptor/AppDescriptor.h"
#include "ODBC/Descriptor/Descriptor.h"
#include "ODBC/Descriptor/ImplParamDescriptorRecord.h"

namespace Kovra::ODBC {

// A statement's implementation parameter descriptor: the SQL type and the direction of each parameter, as the
// application says them or the data source does.
class ImplParamDescriptor final : public Descriptor, public DSI::IParameterRegistrar {
 public:
  explicit ImplParamDescriptor(std::shared_ptr<Connection> connection);

  // What SQLBindParameter says of a parameter, which isn't stored yet.
  ImplParamDescriptorRecord MakeRecord(const DSI::ParameterBinding& binding,
                                       const SqlCTypeMetadata& buffer) const;
  void StoreRecord(SQLUSMALLINT number, const ImplParamDescriptorRecord& record);

  // Forgets what was said of parameters that aren't bound, also for another query.
  void DropUnboundRecords(const AppDescriptor& apd);

  // Lets a prepared query describe its parameters: all that it knows, or nothing when it throws. What the
  // application has said of others stays.
  void Populate(DSI::IQueryExecutor& executor);

  // For SQLDescribeParam: throws 07009 for a parameter that nobody has described.
  AttributeData GetParameterField(SQLUSMALLINT number, SQLSMALLINT field) const;

  // Changes with every record; no two states have the same.
  std::uint64_t GetGeneration() const { return m_generation; }

  std::optional<DSI::DSIParameter> GetParameter(std::uint16_t number) const override;
  void RegisterParameter(std::uint16_t number, DSI::DSIParameter parameter) override;

 private:
  using Records = std::map<SQLSMALLINT, ImplParamDescriptorRecord>;

  SQLSMALLINT GetCount() const override { return m_count; }
  void SetCount(SQLSMALLINT count) override;
  AttributeData GetRecordField(SQLSMALLINT number, SQLSMALLINT field) const override;
  void SetRecordField(SQLSMALLINT number, SQLSMALLINT field, const AttributeData& value) override;
  AttributeData GetCustomField(SQLSMALLINT number, SQLSMALLINT field) const override;
  void CopyRecordsFrom(const Descriptor& source) override;

  const TypeFactoryProvider& GetTypes() const;
  ImplParamDescriptorRecord FindRecord(SQLSMALLINT number) const;
  void Store(SQLSMALLINT number, const ImplParamDescriptorRecord& record);

  SQLSMALLINT m_count = 0;
  Records m_records;  // those that were ever set; others are as new ones
  std::atomic<std::uint64_t> m_generation = 1;
};

}  // namespace Kovra::ODBC
