/*
 * Runs SQL on the sample databases within the test process and returns rows, warnings or an error
 * as one text that a test can compare. The constructor connects, creates the statement and
 * registers the session as its warning listener. Run then prepares, executes and fetches inside
 * Describe, which collects the posted warnings in m_warnings and turns a thrown error into text.
 * Tests that need the steps separately can call Prepare, Execute and Fetch themselves.
 */
#pragma once

#include <gtest/gtest.h>

#include "DSI/Execution/IDataEngine.h"
#include "Halvo/Core/HVStatement.h"
#include "Product.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/SqlCData.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::Halvo {

// A connection to the embedded sample databases, with one statement. `settings` has the form
// "Key=value|Key=value".
class Session : private DSI::IWarningListener {
 public:
  using Purpose = DSI::IDataEngine::Purpose;

  explicit Session(const std::string& settings = {}) {
    // A failed connection is reported but doesn't end the constructor, so the lines below still
    // run.
    EXPECT_EQ(m_connection.TryToConnect(kSample + settings), "");
    m_statement = m_connection.CreateStatement();
    m_statement->RegisterWarningListener(this);
  }

  // The cast is unchecked and relies on the connection creating an HVStatement.
  HVStatement& GetStatement() { return static_cast<HVStatement&>(*m_statement); }

  std::unique_ptr<DSI::IQueryExecutor> Prepare(const Support::kovra_wstring& sql,
                                               Purpose purpose = Purpose::Prepare) {
    // The member keeps the engine alive after this method returns. The next call replaces and
    // destroys it, so finish with one executor before preparing another statement.
    m_dataEngine = m_statement->CreateDataEngine();
    return m_dataEngine->Prepare(sql, purpose, {});
  }

  // Executes a statement. Returns its rows followed by its warnings, or its error as "SQLSTATE message".
  std::string Run(const Support::kovra_wstring& sql, Purpose purpose = Purpose::DirectExecute) {
    return Describe([&] { return Execute(*Prepare(sql, purpose)); });
  }
  std::string Execute(DSI::IQueryExecutor& executor) {
    executor.Execute({});
    return Fetch(*executor.GetResults().GetCurrentResult());
  }

  // Fetches rows as SQL_C_CHAR and returns them in the form "1|x\n2|NULL\n".
  static std::string Fetch(DSI::IResult& result, std::size_t maxRows = SIZE_MAX);
  // Returns the columns in the form "name TYPE(size) NOT NULL, ...", or "unknown" for null.
  static std::string DescribeColumns(const DSI::DSIResultSetColumns* columns);

  // Calls `body`. Returns its result followed by the warnings that it posted, or the error that it threw.
  template <class Body>
  std::string Describe(Body body) {
    // Drops warnings from earlier calls, so that the text covers only this one.
    m_warnings.clear();
    try {
      const std::string text = body();
      return text + m_warnings;
    } catch (Support::ErrorException& error) {
      // Picks the private overload, since a non-template is preferred for an equal match. Warnings
      // posted before the error are not part of the text.
      return Describe(error);
    }
  }

 private:
  std::string Describe(Support::ErrorException& error) {
    return std::string(error.GetSqlState()) + ' ' +
           error.GetMessageText(&m_statement->GetMessageSource(), "en-US").GetAsUtf8();
  }
  void PostError(const Support::ErrorException& error) override { PostWarning(error); }
  void PostWarning(const Support::ErrorException& warning) override {
    // The copy is needed because the overload for errors takes a non-const reference. A const
    // argument would select the template instead, which would try to call it.
    Support::ErrorException copy = warning;
    m_warnings += Describe(copy) + "\n";
  }

  // The order of these members matters: the environment is created from the product and the
  // connection from the environment. Destruction runs the other way, with the engine and the
  // statement going before the connection.
  Product m_product;
  std::unique_ptr<DSI::IEnvironment> m_environment = m_product.CreateEnvironment();
  TestConnection m_connection{*m_environment};
  std::unique_ptr<DSI::IStatement> m_statement;
  std::unique_ptr<DSI::IDataEngine> m_dataEngine;
  std::string m_warnings;
};

inline std::string Session::Fetch(DSI::IResult& result, std::size_t maxRows) {
  const auto columns = result.GetSelectColumns();
  std::vector<std::unique_ptr<Support::SqlData>> values;
  std::vector<std::unique_ptr<Support::ISqlToCConverter>> converters;
  char buffer[300];
  const Support::SqlCTypeMetadataFactory factory;
  Support::SqlCData text(factory, 1);
  // The length must be set before the loop below, which creates the converters from this metadata.
  text.GetMetadata().SetOctetLength(sizeof(buffer));
  text.SetDataPointer(buffer);
  for (std::uint16_t i = 0; i < columns->GetColumnCount(); ++i) {
    const Support::SqlTypeMetadata& type = columns->GetColumn(i).GetMetadata();
    values.push_back(Support::SqlDataFactory().CreateNewSqlData(type));
    converters.push_back(Support::SqlConverterFactory().CreateNewSqlToCConverter(type, text.GetMetadata()));
  }
  std::string rows;
  // The limit is checked before Move, so a call with maxRows = 2 leaves the result on the second
  // row and a later call continues with the third.
  for (; maxRows > 0 && result.Move(); --maxRows) {
    for (std::uint16_t i = 0; i < values.size(); ++i) {
      // The value objects are reused for each row, so a NULL from the row before must be cleared
      // first.
      values[i]->SetNull(false);
      result.RetrieveData(i, *values[i]);
      // A NULL isn't converted, and the buffer, which all columns share, then still holds an
      // earlier value. That is why the next line checks for NULL again.
      if (!values[i]->IsNull()) converters[i]->Convert(*values[i], text);
      rows += (i == 0 ? "" : "|") + std::string(values[i]->IsNull() ? "NULL" : buffer);
    }
    rows += "\n";
  }
  return rows;
}

inline std::string Session::DescribeColumns(const DSI::DSIResultSetColumns* columns) {
  if (!columns) return "unknown";
  std::string text;
  for (std::uint16_t i = 0; i < columns->GetColumnCount(); ++i) {
    const DSI::DSIColumn& column = columns->GetColumn(i);
    text += (i == 0 ? "" : ", ") + column.GetColumnMetadata().name.GetAsUtf8() + " " +
            column.GetMetadata().GetLocalTypeName().GetAsUtf8() + "(" +
            std::to_string(column.GetColumnSize()) + ")";
    // Zero is SQL_NO_NULLS. Columns that are nullable or of unknown nullability get no suffix.
    if (column.GetColumnMetadata().nullable == 0) text += " NOT NULL";
  }
  return text;
}

}  // namespace Kovra::Halvo
