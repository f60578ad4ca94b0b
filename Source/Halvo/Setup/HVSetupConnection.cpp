/*
 * Opens a connection through the driver itself and lists the names of its catalogs or schemas. The
 * constructor connects and the destructor disconnects, so the connection lasts as long as the
 * object. Both public queries use the same pair of List methods: one runs the catalog function and
 * collects a column, the other wraps it to translate errors.
 */
#include "Halvo/Setup/HVSetupConnection.h"

#include "DSI/Core/IDriver.h"
#include "DSI/Core/IStatement.h"
#include "DSI/Core/SharedSingletonManager.h"
#include "DSI/Execution/IDataEngine.h"
#include "Halvo/Core/HVException.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::Halvo {

namespace {

// The indexes of TABLE_CAT and TABLE_SCHEM in the result of SQLTables.
constexpr std::uint16_t kCatalogColumn = 0, kSchemaColumn = 1;

}  // namespace

// The connection is created from the environment, so the class must declare m_environment before
// m_connection. If Connect throws, the destructor doesn't run, and Disconnect isn't called.
HVSetupConnection::HVSetupConnection(const DSI::DSIConnSettingRequestMap& settings)
    : m_environment(DSI::GetCurrentDriver()->CreateEnvironment()),
      m_connection(m_environment->CreateConnection()) {
  DSI::DSIConnSettingResponseMap missing;  // ignored, because Connect reports missing settings
  m_connection->UpdateConnectionSettings(settings, missing);
  m_connection->Connect(settings);
}

HVSetupConnection::~HVSetupConnection() { m_connection->Disconnect(); }

std::vector<std::string> HVSetupConnection::GetCatalogs() {
  // In ODBC, "%" as the catalog with an empty schema and table asks for the list of catalogs.
  // GetSchemas does the same with "%" as the schema.
  return List({DSI::CatalogFunction::Catalogs, {u"%", u"", u"", u""}}, kCatalogColumn,
              HVErrors::kCatalogListFailed);
}

std::vector<std::string> HVSetupConnection::GetSchemas() {
  return List({DSI::CatalogFunction::Schemas, {u"", u"%", u"", u""}}, kSchemaColumn,
              HVErrors::kSchemaListFailed);
}

std::vector<std::string> HVSetupConnection::List(DSI::CatalogCall call, std::uint16_t column,
                                                 const HVError& failure) {
  try {
    // The other overload does the work. An ErrorException from it becomes the failure that the
    // caller chose, with the original message as its parameter, while exceptions of other types
    // pass through unchanged.
    return List(std::move(call), column);
  } catch (Support::ErrorException& error) {
    const std::string locale = Support::KovraSettingReader::GetDriverLocale();
    KOVRA_THROW(HVException(failure, {error.GetMessageText(&m_connection->GetMessageSource(), locale)}));
  }
}

std::vector<std::string> HVSetupConnection::List(DSI::CatalogCall call, std::uint16_t column) {
  const auto statement = m_connection->CreateStatement();
  const auto dataEngine = statement->CreateDataEngine();
  const auto executor = dataEngine->PrepareCatalogFunction(std::move(call));
  executor->Execute({});
  DSI::IResult& result = *executor->GetResults().GetCurrentResult();
  const auto columns = result.GetSelectColumns();
  // One cell, created to match the column's metadata, is reused for all rows.
  const auto cell = Support::SqlDataFactory().CreateNewSqlData(columns->GetColumn(column).GetMetadata());
  std::vector<std::string> names;
  while (result.Move()) {
    // The null state is reset for each row, so that a NULL in one row can't carry over to the
    // next.
    cell->SetNull(false);
    result.RetrieveData(column, *cell);
    names.push_back(Support::kovra_wstring(*cell).GetAsUtf8());
  }
  return names;
}

}  // namespace Kovra::Halvo
