#pragma once

#include <cstdint>
#include <exception>
#include <functional>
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

// Locates one parameter set in the application's buffers. The offsets that it returns are added to the bound
// addresses. It handles column-wise binding, and row-wise binding with structures of `bindType` bytes.
struct SetLocation {
  std::uintptr_t GetLengthOffset() const { return GetDataOffset(sizeof(SQLLEN)); }
  std::uintptr_t GetDataOffset(std::size_t size) const {
    return offset + index * (bindType == SQL_PARAM_BIND_BY_COLUMN ? size : bindType);
  }

  std::uintptr_t offset;  // the APD's bind offset
  SQLULEN bindType;
  std::uint64_t index;  // the set's index in the application's arrays
};

// Converts parameter values between the application's buffers and the data source, one parameter set at a
// time. It reuses its converters for later executions until the APD or the IPD changes. QueryExecutor owns
// it, and it is used under the statement lock.
//
// It takes the APD's lock in shared mode when it first reads or writes a set, and holds it until
// UnlockBindings. The application can therefore change the APD between executions and between SQLPutData
// calls, but not while sets are converted.
//
// A "pushed" value is a data-at-execution value, which the application sends with SQLPutData.
// ParameterSetStatuses.h explains how parameter sets are numbered.
class ParameterTransfer {
 public:
  struct PushedValue {
    std::uint64_t set;
    std::uint16_t parameter;
  };

  // The arguments must outlive the object.
  ParameterTransfer(const TypeFactoryProvider& types, DiagManager& diagnostics);
  ParameterTransfer(const ParameterTransfer&) = delete;
  ParameterTransfer& operator=(const ParameterTransfer&) = delete;

  // Returns whether any of the first `count` parameters is currently marked as data-at-execution in any set.
  static bool WillPushValues(const AppDescriptor& apd, std::uint16_t count);

  // Begins an execution with the first `count` parameters. Throws 07002 if one of them isn't bound or
  // described, and 07006 if its C type and SQL type can't be converted.
  void Start(const AppDescriptor& apd, const ImplParamDescriptor& ipd, std::uint16_t count);
  // Prepares for output values that arrive after the results. They are written to the current bindings of
  // `apd`.
  void Continue(const AppDescriptor& apd);
  // Writes the output values of the current set. This happens automatically when the data source moves to the
  // next set, so the caller must do it only for the last set.
  void WriteOutputs();
  // Writes the output values of the current set after a failed execution, if that set succeeded.
  void WriteOutputsOfSuccessfulSet();
  // Runs `call`, which calls the data source's executor. Errors and warnings that come from the data source
  // have its own set numbers, which are translated. If an input value can't be read, the error is thrown even
  // if the data source has caught it.
  void CallDataSource(const std::function<void()>& call);
  // Releases the APD's lock, if it is held.
  void UnlockBindings() { m_lock = {}; }

  DSI::ParameterSets GetSets() { return {m_inputs, m_outputs, m_statuses}; }
  const ParameterSetStatuses& GetStatuses() const { return m_statuses; }
  void SetError(std::uint64_t set) { m_statuses.SetError(set); }
  void AddWarning(std::uint64_t set) { m_statuses.AddWarning(set); }

  // Returns the data-at-execution values, ordered by set and then by parameter.
  std::span<const PushedValue> GetPushedValues() const { return m_pushed; }
  // Returns the binding of a data-at-execution parameter. Throws HY010 if the APD has changed since Start.
  Binding GetPushedBinding(const AppDescriptor& apd, std::uint16_t number) const;
  std::uint64_t GetBindingGeneration() const { return m_generation; }
  const DSI::DSIParameter& GetDescription(std::uint16_t number) const { return m_descriptions[number - 1]; }

 private:
  struct Input {
    ParameterSource source;
    Binding binding;
    std::size_t elementSize;  // bytes of one value in a column-wise array
    SqlCData buffer;
    std::unique_ptr<ICToSqlConverter> converter;
  };
  struct Output {
    ParameterSource source;
    Binding binding;
    std::size_t elementSize;
    std::optional<ValueWriter> writer;
  };

  void Describe(const ImplParamDescriptor& ipd, std::uint16_t count);
  void LockBindings();
  void Bind();
  void FindPushedValues();
  SetLocation GetLocation(std::uint64_t set) const;

  bool ReadNextSet();
  void Read(Input& input);
  bool MoveToNextOutputSet();
  void Write(Output& output);

  // Lets the data source iterate over the sets, either to read their inputs or to write their outputs.
  template <class Parameter, bool (ParameterTransfer::*kMove)()>
  struct Iterator final : DSI::IParameterSetIterator {
    explicit Iterator(ParameterTransfer& owner) : owner(owner) {}
    bool MoveToNextSet() override { return (owner.*kMove)(); }
    std::span<DSI::IParameterSource* const> GetParameters() const override { return sources; }

    ParameterTransfer& owner;
    std::vector<std::unique_ptr<Parameter>> parameters;
    std::vector<DSI::IParameterSource*> sources;  // points to the `source` of each parameter
    std::uint64_t set = 0;                        // the current set; 0 before the first
  };

  const TypeFactoryProvider& m_types;
  DiagManager& m_diagnostics;

  std::vector<DSI::DSIParameter> m_descriptions;
  std::uint64_t m_descriptionGeneration = 0;  // the IPD generation that m_descriptions were read from
  Iterator<Input, &ParameterTransfer::ReadNextSet> m_inputs{*this};
  Iterator<Output, &ParameterTransfer::MoveToNextOutputSet> m_outputs{*this};
  bool m_hasUnwrittenOutputs = false;  // the current output set hasn't been written yet
  ParameterSetStatuses m_statuses;

  const AppDescriptor* m_apd = nullptr;
  std::uint64_t m_generation = 0;  // the APD generation that the converters were created for
  std::shared_lock<LightMutex> m_lock;
  std::uintptr_t m_offset = 0;
  SQLULEN m_bindType = SQL_BIND_BY_COLUMN;

  std::exception_ptr m_readError;
  std::vector<PushedValue> m_pushed;
  std::size_t m_nextPushed = 0;
};

}  // namespace Kovra::ODBC
