#pragma once

#include <memory>
#include <utility>

#include "DSI/Execution/IParameterSource.h"
#include "ODBC/ODBCDiagnostics/ODBCExceptions.h"
#include "Support/TypedDataWrapper/SqlData.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

// A parameter as the data source sees it: its description, and either its input value or its output value. An
// input/output parameter has one object for each direction. It is used under the statement lock.
class ParameterSource final : public DSI::IParameterSource {
 public:
  enum class State {
    Input,    // The object holds an input value.
    Default,  // The application passed SQL_DEFAULT_PARAM.
    Pushed,   // The application sends the value with SQLPutData.
    Output,   // The data source may write an output value.
    Written,  // The data source has called GetOutputData.
  };

  ParameterSource(std::uint16_t number, DSI::DSIParameter description, const TypeFactoryProvider& types)
      : m_number(number),
        m_description(std::move(description)),
        m_value(types.GetSqlDataFactory().CreateNewSqlData(*m_description.type)) {}

  SqlData& GetValue() const { return *m_value; }
  State GetState() const { return m_state; }
  void SetState(State state) { m_state = state; }
  // Marks the value as SQL_DEFAULT_PARAM. GetInputData then throws 07S01 to the data source, with
  // `setNumber`, the data source's number of the parameter set, as the row number.
  void SetDefault(std::uint64_t setNumber) {
    m_state = State::Default;
    m_defaultSet = static_cast<std::int32_t>(setNumber);
  }

  std::uint16_t GetParameterNumber() const override { return m_number; }
  const DSI::DSIParameter& GetDescription() const override { return m_description; }
  bool IsPushedValue() const override { return m_state == State::Pushed; }
  bool IsDefaultValue() const override { return m_state == State::Default; }

  const SqlData& GetInputData() const override {
    if (m_state != State::Input) ThrowNoInput();
    return *m_value;
  }
  SqlData& GetOutputData() override {
    if (m_state < State::Output) kErrors.inputTakesNoOutput.Throw();
    m_state = State::Written;
    m_value->SetNull(false);
    return *m_value;
  }

 private:
  [[noreturn]] void ThrowNoInput() const {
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
