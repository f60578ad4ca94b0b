#pragma once

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "DSI/Client/DSIRowCountResult.h"
#include "DSI/Client/DSISimpleResultSet.h"
#include "DSI/Core/DSIException.h"
#include "DSI/Core/IWarningSource.h"
#include "DSI/Execution/IQueryExecutor.h"
#include "Support/TypedDataWrapper/SqlData.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::DSI {

// Takes parameters and gives back what it has received: a row for each set, whose columns have the types of
// the parameters. An output parameter gets the value of the parameter before it, or NULL if that has another
// type; one for both directions gets its own. Each "?" of the SQL is a parameter. Other words:
//   describe 4 3p10s2 12l20;   it knows the types of its parameters, each with a precision, a scale, a
//   length;
//               e1 is an encoding, u1 makes a number unsigned
//   streaming   executes first, and then asks for the values that come in pieces, the last parameter's first
//   fail=2;     has an error in the second set; may be said of several
//   warn=2;     has something to say of it
//   stop=2;     gives up there
//   late        outcomes and output values come after the last result
//   count       gives the number of sets that don't fail as a row count, instead of rows
//   strict      has no default values
//   again       without parameters: the rows of the last execution
class ParameterExecutor : public IQueryExecutor {
 public:
  ParameterExecutor(std::string script, IWarningSource& warnings)
      : m_script(std::move(script)), m_warnings(warnings) {}

  void Execute(std::stop_token) override { throw DSIException(u"FuncNotSupported"); }
  DSIResults& GetResults() override { return m_results; }

  std::uint16_t GetNumParams() override {
    return static_cast<std::uint16_t>(std::count(m_script.begin(), m_script.end(), '?'));
  }
  void PopulateParameters(IParameterRegistrar& registrar) override {
    const std::size_t begin = m_script.find("describe ");
    if (begin == std::string::npos) return;
    std::istringstream types(m_script.substr(begin + 9, m_script.find(';', begin) - begin - 9));
    std::uint16_t number = 0;
    for (std::string word; types >> word;) {
      std::istringstream facts(word);
      std::int16_t code = 0, value = 0;
      facts >> code;
      auto type = Support::SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(code);
      if (type->IsCharacterOrBinaryType()) type->SetLengthOrIntervalPrecision(0);
      for (char fact; facts >> fact >> value;) {
        if (fact == 'l') type->SetLengthOrIntervalPrecision(value);
        if (fact == 'p') type->SetPrecision(value);
        if (fact == 's') type->SetScale(value);
        if (fact == 'e') type->SetEncoding(static_cast<Support::EncodingType>(value));
        if (fact == 'u') type->SetUnsigned(value != 0);
      }
      DSIParameter parameter;
      parameter.type = std::move(type);
      registrar.RegisterParameter(++number, std::move(parameter));
    }
  }

  void ExecuteSets(const ParameterSets& sets, std::stop_token stop) override {
    using enum IParameterSetStatuses::Status;
    m_results.Clear();
    if (Says("again")) {
      sets.statuses.SetAllStatuses(Success);
      return m_results.AddResult(std::make_unique<Result>(s_last));
    }
    m_rows = std::make_shared<Rows>();
    m_wanted.clear();
    const auto columns = std::make_shared<DSIResultSetColumns>();
    for (const IParameterSource* parameter : sets.inputs.GetParameters()) {
      const auto& type = parameter->GetDescription().type;
      columns->AddColumn({type, MakeColumn(type->GetLength())});
    }
    std::uint64_t rowCount = 0;
    for (std::uint64_t set = 1; sets.inputs.MoveToNextSet(); ++set) {
      if (stop.stop_requested()) throw DSIException(Support::DIAG_HY008, u"FuncNotSupported");
      if (Says("stop", set)) throw MakeError(Support::DIAG_23000, set);
      m_rows->emplace_back();
      for (const IParameterSource* parameter : sets.inputs.GetParameters())
        m_rows->back().push_back(Receive(set, *parameter));
      if (!Says("late")) Answer(sets, set);
      if (!Says("fail", set)) ++rowCount;
    }
    s_last = {m_rows, columns};
    if (Says("count"))
      m_results.AddResult(std::make_unique<DSIRowCountResult>(rowCount));
    else if (!m_rows->empty() && columns->GetColumnCount() > 0)
      m_results.AddResult(std::make_unique<Result>(s_last));
  }

  Outcome GetOutcome() override { return Says("late") ? Outcome::Pending : Outcome::Known; }
  void ContinueSets(const ParameterSets& sets) override {
    if (m_results.GetCurrentResult()) return;
    for (std::uint64_t set = 1; set <= m_rows->size(); ++set) Answer(sets, set);
  }

  DataInputMode GetDataInputMode() override {
    return Says("streaming") ? DataInputMode::DuringExecution : DataInputMode::BeforeExecution;
  }
  std::optional<PushedValue> GetNextPushedParamRequested() override {
    if (m_wanted.empty()) return std::nullopt;
    const PushedValue next = m_wanted.front();
    m_wanted.erase(m_wanted.begin());
    return next;
  }
  void PushParamData(std::uint64_t set, const IParameterSource& piece) override {
    Value& value = Says("streaming") ? m_rows->at(set - 1).at(piece.GetParameterNumber() - 1)
                                     : m_pushed[{set, piece.GetParameterNumber()}];
    const Value more = Copy(piece);
    value.type = more.type;
    value.isNull = more.isNull;
    value.bytes += more.bytes;
  }
  void ClearPushedParamData() override { m_pushed.clear(); }

 private:
  struct Value {
    Support::TDWType type = Support::TDW_SQL_NOTYPE;
    bool isNull = true;
    std::string bytes;
  };
  using Rows = std::vector<std::vector<Value>>;

  struct Table {
    std::shared_ptr<const Rows> rows;
    std::shared_ptr<const DSIResultSetColumns> columns;
  };
  inline static thread_local Table s_last;

  class Result : public DSISimpleResultSet {
   public:
    explicit Result(const Table& table) : m_rows(table.rows), m_columns(table.columns) {}

    std::shared_ptr<const DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
    bool Move() override { return m_row < m_rows->size() && ++m_row; }
    void RetrieveData(std::uint16_t column, Support::SqlData& target) override {
      Write(m_rows->at(m_row - 1).at(column), target);
    }
    void CloseCursor() override { m_row = 0; }

   private:
    const std::shared_ptr<const Rows> m_rows;
    const std::shared_ptr<const DSIResultSetColumns> m_columns;
    std::size_t m_row = 0;
  };

  static DSIColumnMetadata MakeColumn(std::size_t length) {
    DSIColumnMetadata column;
    column.columnLength = length;
    return column;
  }

  static void Write(const Value& value, Support::SqlData& target) {
    target.SetNull(value.isNull || value.type != target.GetMetadata().GetTDWType());
    if (target.IsNull()) return;
    target.SetLength(value.bytes.size());
    std::memcpy(target.GetBuffer(), value.bytes.data(), value.bytes.size());
  }

  bool Says(const char* word) const { return m_script.find(word) != std::string::npos; }
  bool Says(const char* word, std::uint64_t set) const {
    return Says((word + ("=" + std::to_string(set)) + ";").c_str());
  }

  Value Copy(const IParameterSource& parameter) const {
    const Support::TDWType type = parameter.GetDescription().type->GetTDWType();
    if (parameter.IsDefaultValue() && !Says("strict"))
      return {type, false, parameter.GetDescription().type->IsCharacterType() ? "default" : ""};
    const Support::SqlData& value = parameter.GetInputData();
    if (value.IsNull()) return {type, true, {}};
    return {type, false, std::string(static_cast<const char*>(value.GetBuffer()), value.GetLength())};
  }
  Value Receive(std::uint64_t set, const IParameterSource& parameter) {
    if (!parameter.IsPushedValue()) return Copy(parameter);
    if (!Says("streaming")) return m_pushed.at({set, parameter.GetParameterNumber()});
    // So that the sets stay in order, but not the parameters.
    auto place = m_wanted.end();
    while (place != m_wanted.begin() && std::prev(place)->set == set) --place;
    m_wanted.insert(place, {set, parameter.GetParameterNumber()});
    return {};
  }

  static Support::ErrorException MakeError(Support::DiagState state, std::uint64_t set) {
    return {state, Support::COMPONENT_DSI, u"FuncNotSupported", {}, static_cast<std::int32_t>(set), 1};
  }

  void Answer(const ParameterSets& sets, std::uint64_t set) {
    using enum IParameterSetStatuses::Status;
    const bool fails = Says("fail", set), warns = Says("warn", set);
    if (fails) m_warnings.GetWarningListener()->PostError(MakeError(Support::DIAG_23000, set));
    if (warns) m_warnings.PostWarning(MakeError(Support::DIAG_01000, set));
    sets.statuses.SetStatus(set, fails ? Error : warns ? SuccessWithInfo : Success);
    sets.outputs.MoveToNextSet();
    for (IParameterSource* parameter : sets.outputs.GetParameters()) {
      const bool isInput = parameter->GetDescription().IsInput();
      const std::size_t index = parameter->GetParameterNumber() - (isInput ? 1 : 2);
      const auto& row = m_rows->at(set - 1);
      if (index < row.size()) Write(row[index], parameter->GetOutputData());
    }
  }

  const std::string m_script;
  IWarningSource& m_warnings;
  DSIResults m_results;
  std::shared_ptr<Rows> m_rows;
  std::vector<PushedValue> m_wanted;
  std::map<std::pair<std::uint64_t, std::uint16_t>, Value> m_pushed;
};

}  // namespace Kovra::DSI
