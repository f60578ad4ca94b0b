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

// An executor that echoes its parameters. The result has one row for each parameter set, and its columns have
// the types of the parameters. An output parameter receives the value of the preceding parameter, or NULL if
// their types differ. An input/output parameter receives its own value.
//
// The SQL statement is a script. Each "?" is a parameter, and these words change the behavior:
//   describe 4 3p10s2 12l20;
//               describes the parameters: an ODBC type code each, optionally followed by p (precision),
//               s (scale), l (length), e (encoding) or u1 (unsigned)
//   streaming   executes first, then requests the data-at-execution values, last parameter first
//   fail=2;     reports an error for the second set; may be repeated for other sets
//   warn=2;     reports a warning for the second set
//   stop=2;     throws when it reaches the second set
//   post        catches the error of an invalid input value and posts it
//   replace     catches the error of an invalid input value and throws its own
//   late        delivers the statuses and output values after the last result
//   count       returns the number of successful sets as a row count, instead of rows
//   strict      doesn't support default values (SQL_DEFAULT_PARAM)
//   again       returns the rows of this thread's previous execution; takes no parameters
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
      std::istringstream attributes(word);
      std::int16_t code = 0, value = 0;
      attributes >> code;
      auto type = Support::SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(code);
      if (type->IsCharacterOrBinaryType()) type->SetLengthOrIntervalPrecision(0);
      for (char attribute; attributes >> attribute >> value;) {
        if (attribute == 'l') type->SetLengthOrIntervalPrecision(value);
        if (attribute == 'p') type->SetPrecision(value);
        if (attribute == 's') type->SetScale(value);
        if (attribute == 'e') type->SetEncoding(static_cast<Support::EncodingType>(value));
        if (attribute == 'u') type->SetUnsigned(value != 0);
      }
      DSIParameter parameter;
      parameter.type = std::move(type);
      registrar.RegisterParameter(++number, std::move(parameter));
    }
  }

  void ExecuteSets(const ParameterSets& sets, std::stop_token stop) override {
    using enum IParameterSetStatuses::Status;
    m_results.Clear();
    if (HasWord("again")) {
      sets.statuses.SetAllStatuses(Success);
      return m_results.AddResult(std::make_unique<Result>(s_last));
    }
    m_rows = std::make_shared<Rows>();
    m_requests.clear();
    const auto columns = std::make_shared<DSIResultSetColumns>();
    for (const IParameterSource* parameter : sets.inputs.GetParameters()) {
      const auto& type = parameter->GetDescription().type;
      columns->AddColumn({type, MakeColumn(type->GetLength())});
    }
    std::uint64_t rowCount = 0;
    for (std::uint64_t set = 1; MoveToNextSet(sets.inputs, set); ++set) {
      if (stop.stop_requested()) throw DSIException(Support::DIAG_HY008, u"FuncNotSupported");
      if (HasWord("stop", set)) throw MakeError(Support::DIAG_23000, set);
      m_rows->emplace_back();
      for (const IParameterSource* parameter : sets.inputs.GetParameters())
        m_rows->back().push_back(Receive(set, *parameter));
      if (!HasWord("late")) FinishSet(sets, set);
      if (!HasWord("fail", set)) ++rowCount;
    }
    s_last = {m_rows, columns};
    if (HasWord("count"))
      m_results.AddResult(std::make_unique<DSIRowCountResult>(rowCount));
    else if (!m_rows->empty() && columns->GetColumnCount() > 0)
      m_results.AddResult(std::make_unique<Result>(s_last));
  }

  Outcome GetOutcome() override { return HasWord("late") ? Outcome::Pending : Outcome::Known; }
  void ContinueSets(const ParameterSets& sets) override {
    if (m_results.GetCurrentResult()) return;
    for (std::uint64_t set = 1; set <= m_rows->size(); ++set) FinishSet(sets, set);
  }

  DataInputMode GetDataInputMode() override {
    return HasWord("streaming") ? DataInputMode::DuringExecution : DataInputMode::BeforeExecution;
  }
  std::optional<PushedValue> GetNextPushedParamRequested() override {
    if (m_requests.empty()) return std::nullopt;
    const PushedValue next = m_requests.front();
    m_requests.erase(m_requests.begin());
    return next;
  }
  void PushParamData(std::uint64_t set, const IParameterSource& part) override {
    Value& value = HasWord("streaming") ? m_rows->at(set - 1).at(part.GetParameterNumber() - 1)
                                        : m_pushed[{set, part.GetParameterNumber()}];
    const Value more = Copy(part);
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

  bool HasWord(const char* word) const { return m_script.find(word) != std::string::npos; }
  bool HasWord(const char* word, std::uint64_t set) const {
    return HasWord((word + ("=" + std::to_string(set)) + ";").c_str());
  }

  Value Copy(const IParameterSource& parameter) const {
    const Support::TDWType type = parameter.GetDescription().type->GetTDWType();
    if (parameter.IsDefaultValue() && !HasWord("strict"))
      return {type, false, parameter.GetDescription().type->IsCharacterType() ? "default" : ""};
    const Support::SqlData& value = parameter.GetInputData();
    if (value.IsNull()) return {type, true, {}};
    return {type, false, std::string(static_cast<const char*>(value.GetBuffer()), value.GetLength())};
  }
  Value Receive(std::uint64_t set, const IParameterSource& parameter) {
    if (!parameter.IsPushedValue()) return Copy(parameter);
    if (!HasWord("streaming")) return m_pushed.at({set, parameter.GetParameterNumber()});
    // The sets stay in order, but the parameters within a set are requested in reverse.
    auto position = m_requests.end();
    while (position != m_requests.begin() && std::prev(position)->set == set) --position;
    m_requests.insert(position, {set, parameter.GetParameterNumber()});
    return {};
  }

  static Support::ErrorException MakeError(Support::DiagState state, std::uint64_t set) {
    return {state, Support::COMPONENT_DSI, u"FuncNotSupported", {}, static_cast<std::int32_t>(set), 1};
  }

  bool MoveToNextSet(IParameterSetIterator& inputs, std::uint64_t set) const {
    try {
      return inputs.MoveToNextSet();
    } catch (const Support::ErrorException& error) {
      if (HasWord("replace")) throw MakeError(Support::DIAG_23000, set);
      if (!HasWord("post")) throw;
      m_warnings.GetWarningListener()->PostError(error);
      return false;
    }
  }

  void FinishSet(const ParameterSets& sets, std::uint64_t set) {
    using enum IParameterSetStatuses::Status;
    const bool fails = HasWord("fail", set), warns = HasWord("warn", set);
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
  std::vector<PushedValue> m_requests;
  std::map<std::pair<std::uint64_t, std::uint16_t>, Value> m_pushed;
};

}  // namespace Kovra::DSI
