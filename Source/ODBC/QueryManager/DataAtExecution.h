#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>

#include "ODBC/DataProcessing/ParameterTransfer.h"
#include "Support/PlatformAbstraction/ICU/StreamConverter.h"
#include "Support/TypedDataWrapper/Conversion/Rules/HexParser.h"

namespace Kovra::ODBC {

// Receives the data-at-execution values of one execution (SQLParamData and SQLPutData). It converts their
// parts as they arrive and passes them to the data source. QueryExecutor owns it, and it is used under the
// statement lock.
class DataAtExecution {
 public:
  // The arguments must outlive the object. Strings that need transcoding are passed on in chunks of at most
  // `chunkSize` bytes.
  DataAtExecution(ParameterTransfer& transfer, DSI::IQueryExecutor& executor,
                  const TypeFactoryProvider& types, DiagManager& diagnostics, std::size_t chunkSize);

  // Finishes the current value and moves to the next one. Returns false if the data source needs no more
  // values.
  bool MoveToNextValue(const AppDescriptor& apd);
  // Returns the parameter set of the current value.
  std::uint64_t GetSet() const;
  // Returns the data pointer that is bound for the current value, which SQLParamData returns to the
  // application.
  SQLPOINTER GetToken() const;

  // Adds a part to the current value. Throws HY019 if the value's type can't be sent in parts, HY020 if NULL
  // or SQL_DEFAULT_PARAM is combined with other parts, and HY090 for an invalid length. Conversion errors are
  // thrown too.
  void PutData(const AppDescriptor& apd, void* data, SQLLEN length);

 private:
  class Value;

  template <class Step>
  void RunOnValue(Step&& step);
  std::optional<ParameterTransfer::PushedValue> FindNextValue();

  ParameterTransfer& m_transfer;
  DSI::IQueryExecutor& m_dsiExecutor;
  const TypeFactoryProvider& m_types;
  DiagManager& m_diagnostics;
  const std::size_t m_chunkSize;
  // With DataInputMode::BeforeExecution, the index of the next value in ParameterTransfer::GetPushedValues.
  std::size_t m_nextValue = 0;
  // With DataInputMode::DuringExecution, the sets that the data source has yet to request for each parameter.
  std::map<std::uint16_t, std::deque<std::uint64_t>> m_pendingSets;
  std::shared_ptr<Value> m_value;
};

}  // namespace Kovra::ODBC
