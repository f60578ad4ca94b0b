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

// The values that an application sends with SQLPutData, one after the other. Converts them and hands them to
// the data source piece by piece, as they come.
class DataAtExecution {
 public:
  // All must outlive the object.
  DataAtExecution(ParameterTransfer& transfer, DSI::IQueryExecutor& executor,
                  const TypeFactoryProvider& types, DiagManager& diagnostics, std::size_t pieceSize);

  // Ends the current value and goes to the next one. False when the data source has all that it needs.
  bool MoveToNextValue(const AppDescriptor& apd);
  std::uint64_t GetSet() const;  // of the current value
  SQLPOINTER GetToken() const;   // what the application has bound for it

  // Throws HY019, HY020 and HY090 for what can't follow, and what is wrong with the value.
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
  const std::size_t m_pieceSize;
  std::size_t m_nextValue = 0;                                   // if all come before the execution
  std::map<std::uint16_t, std::deque<std::uint64_t>> m_waiting;  // if the data source asks for them
  std::shared_ptr<Value> m_value;
};

}  // namespace Kovra::ODBC
