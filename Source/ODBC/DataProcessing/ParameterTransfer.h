#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <span>
#include <vector>

#include "DSI/Execution/IQueryExecutor.h"
#include "ODBC/DataProcessing/ParameterSetStatuses.h"
#include "ODBC/DataProcessing/ParameterSource.h"
#include "ODBC/DataProcessing/SimpleDataRetriever.h"
#include "ODBC/Descriptor/AppDescriptor.h"
#include "ODBC/Descriptor/ImplParamDescriptor.h"
#include "Support/TypedDataWrapper/Conversion/ICToSqlConverter.h"

namespace Kovra::ODBC {

// Where the application has the elements of one parameter set: in arrays of their own, or side by side in
// structures of `bindType` bytes.
struct SetPlace {
  std::uintptr_t GetLengthOffset() const { return GetDataOffset(sizeof(SQLLEN)); }
  std::uintptr_t GetDataOffset(std::size_t size) const {
    return offset + index * (bindType == SQL_PARAM_BIND_BY_COLUMN ? size : bindType);
  }

  std::uintptr_t offset;
  SQLULEN bindType;
  std::uint64_t index;  // of the set in the arrays
};

// Moves the parameters of one statement between the application's buffers and its data source, one set after
// the other. What it has prepared for a query and its bindings serves the next executions, too. QueryExecutor
// owns it, and it is used under the statement's lock.
//
// Nobody changes the bindings from the first set that is read to the last; in between executions, and while
// the application sends values, everybody may.
class ParameterTransfer {
 public:
  using PushedValue = DSI::IQueryExecutor::PushedValue;

  // Both must outlive the object.
  ParameterTransfer(const TypeFactoryProvider& types, DiagManager& diagnostics);
  ParameterTransfer(const ParameterTransfer&) = delete;
  ParameterTransfer& operator=(const ParameterTransfer&) = delete;

  // Whether the application is going to send values of the first `count` parameters in pieces, should it
  // execute now.
  static bool WillPushValues(const AppDescriptor& apd, std::uint16_t count);

  // Begins an execution with the first `count` parameters. Throws 07002 when one of them isn't bound or not
  // described, and 07006 when a value can't be converted as it is bound.
  void Start(const AppDescriptor& apd, const ImplParamDescriptor& ipd, std::uint16_t count);
  // For output values that come after the results: writes them as the parameters are bound now.
  void Continue(const AppDescriptor& apd);
  // Writes the output values of the current set. The data source's move to the next set does this for all
  // sets but its last one.
  void WriteOutputs();
  // Like WriteOutputs after the execution has failed, unless the current set is the one that failed.
  void WriteOutputsOfSuccessfulSet();
  // Throws the error of an input value again, in case the data source has caught it.
  void RethrowReadError() const;
  // Lets the application change its bindings again.
  void Release() { m_lock = {}; }

  DSI::ParameterSets GetSets() { return {m_inputs, m_outputs, m_statuses}; }
  bool HasReadError() const { return m_readError != nullptr; }  // which names the application's set
  const ParameterSetStatuses& GetStatuses() const { return m_statuses; }
  void SetError(std::uint64_t set) { m_statuses.SetStatus(set, ParameterSetStatuses::Status::Error); }
  void AddWarning(std::uint64_t set) { m_statuses.AddWarning(set); }

  // The values that the application sends in pieces, by set and parameter.
  std::span<const PushedValue> GetPushedValues() const { return m_pushed; }
  // Of one of these parameters. Throws HY010 when the bindings aren't those any more with which this began.
  Binding GetPushedBinding(const AppDescriptor& apd, std::uint16_t number) const;
  std::uint64_t GetBindingGeneration() const { return m_generation; }
  const DSI::DSIParameter& GetDescription(std::uint16_t number) const { return m_descriptions[number - 1]; }

 private:
  struct Input {
    ParameterSource source;
    Binding binding;
    std::size_t size;  // of one value, in an array of them
    SqlCData buffer;
    std::unique_ptr<ICToSqlConverter> converter;
  };
  struct Output {
    ParameterSource source;
    Binding binding;
    std::size_t size;
    std::optional<ValueWriter> writer;
  };

  void Describe(const ImplParamDescriptor& ipd, std::uint16_t count);
  void Hold();
  void Bind();
  void FindPushedValues();
  SetPlace GetPlace(std::uint64_t set) const;

  bool ReadNextSet();
  void Read(Input& input, const SetPlace& place);
  bool MoveToNextOutputSet();
  void Write(Output& output, const SetPlace& place);

  // What the data source goes through, one way or the other.
  template <class Parameter, bool (ParameterTransfer::*kMove)()>
  struct Iterator final : DSI::IParameterSetIterator {
    explicit Iterator(ParameterTransfer& owner) : owner(owner) {}
    bool MoveToNextSet() override { return (owner.*kMove)(); }
    std::span<DSI::IParameterSource* const> GetParameters() const override { return sources; }

    ParameterTransfer& owner;
    std::vector<std::unique_ptr<Parameter>> parameters;
    std::vector<DSI::IParameterSource*> sources;  // theirs
    std::uint64_t set = 0;                        // the current one; 0 before the first
  };

  const TypeFactoryProvider& m_types;
  DiagManager& m_diagnostics;

  std::vector<DSI::DSIParameter> m_descriptions;
  std::uint64_t m_descriptionGeneration = 0;
  Iterator<Input, &ParameterTransfer::ReadNextSet> m_inputs{*this};
  Iterator<Output, &ParameterTransfer::MoveToNextOutputSet> m_outputs{*this};
  bool m_hasUnwrittenOutputs = false;  // in the current set of m_outputs
  ParameterSetStatuses m_statuses;

  const AppDescriptor* m_apd = nullptr;
  std::uint64_t m_generation = 0;  // of the bindings in use
  std::shared_lock<LightMutex> m_lock;
  std::uintptr_t m_offset = 0;
  SQLULEN m_bindType = SQL_BIND_BY_COLUMN;

  std::exception_ptr m_readError;
  std::vector<PushedValue> m_pushed;
  std::size_t m_nextPushed = 0;
};

}  // namespace Kovra::ODBC
