#pragma once

#include <memory>
#include <utility>

#include "DSI/Execution/IParameterSource.h"
#include "ODBC/ODBCDiagnostics/ODBCExceptions.h"
#include "Support/TypedDataWrapper/SqlData.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

// A parameter as the data source sees it: its description, and a value that goes one way.
class ParameterSource final : public DSI::IParameterSource {
 public:
  enum class State { Input, Default, Pushed, Output, Written };

  ParameterSource(std::uint16_t number, DSI::DSIParameter description, const TypeFactoryProvider& types)
      : m_number(number),
        m_description(std::move(description)),
        m_value(types.GetSqlDataFactory().CreateNewSqlData(*m_description.type)) {}

  SqlData& GetValue() const { return *m_value; }
  State GetState() const { return m_state; }
  void SetState(State state) { m_state = state; }
  // The set number is for the 07S01 that a data source without default values gets from GetInputData.
  void SetDefault(std::uint64_t set) {
    m_state = State::Default;
    m_defaultSet = static_cast<std::int32_t>(set);
  }

  std::uint16_t GetParameterNumber() const override { return m_number; }
  const DSI::DSIParameter& GetDescription() const override { return m_description; }
  bool IsPushedValue() const override { return m_state == State::Pushed; }
  bool IsDefaultValue() const override { return m_state == State::Default; }

  const SqlData& GetInputData() const override {
    if (m_state != State::Input) RefuseInput();
    return *m_value;
  }
  SqlData& GetOutputData() override {
    if (m_state < State::Output) kErrors.inputTakesNoOutput.Throw();
    m_state = State::Written;
    m_value->SetNull(false);
    return *m_value;
  }

 private:
  [[noreturn]] void RefuseInput() const {
    if (m_state == State::Default) throw ODBCException(kErrors.noDefaultValue, {}, m_defaultSet, m_number);
    (m_state == State::Pushed ? kErrors.valueIsSentInParts : kErrors.outputHasNoInput).Throw();
  }

  std::uint16_t m_number;
  DSI::DSIParameter m_description;
  std::unique_ptr<SqlData> m_value;
  State m_state = State::Input;
  std::int32_t m_defaultSet = 0;
};

}  // namespace Kovra::ODBC
