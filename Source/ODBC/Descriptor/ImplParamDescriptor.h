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

// A statement's implementation parameter descriptor (IPD): the SQL type and the direction of each parameter,
// as described by the application or by the data source. Any thread may call it.
class ImplParamDescriptor final : public Descriptor, public DSI::IParameterRegistrar {
 public:
  explicit ImplParamDescriptor(std::shared_ptr<Connection> connection);

  // Builds a record from SQLBindParameter's arguments without storing it.
  ImplParamDescriptorRecord MakeRecord(const DSI::ParameterBinding& binding,
                                       const SqlCTypeMetadata& buffer) const;
  void StoreRecord(SQLUSMALLINT number, const ImplParamDescriptorRecord& record);

  // Removes the records of the parameters that `apd` doesn't bind.
  void DropUnboundRecords(const AppDescriptor& apd);

  // Stores the data source's descriptions of a prepared query's parameters. Records that the data source
  // doesn't describe are kept. If the data source throws, no record changes.
  void Populate(DSI::IQueryExecutor& executor);

  // Returns a field for SQLDescribeParam. Throws 07009 if `number` is 0 or greater than SQL_DESC_COUNT.
  AttributeData GetParameterField(SQLUSMALLINT number, SQLSMALLINT field) const;

  // Returns a number that increases whenever a record changes.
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

  ImplParamDescriptorRecord FindRecord(SQLSMALLINT number) const;
  void Store(SQLSMALLINT number, const ImplParamDescriptorRecord& record);

  SQLSMALLINT m_count = 0;
  Records m_records;  // sparse: a missing record has default values
  std::atomic<std::uint64_t> m_generation = 1;
};

}  // namespace Kovra::ODBC
