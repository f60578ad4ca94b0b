/*
 * Moves parameter values between the application's buffers and the data source. Start describes
 * the parameters, binds their converters and lists the values that will be sent in parts. During
 * CallDataSource, ReadNextSet converts one input set at a time, while MoveToNextOutputSet writes
 * the outputs of one set and prepares the next; the two directions advance independently. The APD
 * is locked when bindings are needed and stays locked until UnlockBindings. Its generation tells
 * whether the converters still match the bindings.
 */
#include "ODBC/DataProcessing/ParameterTransfer.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"

namespace Kovra::ODBC {

namespace {

[[noreturn]] void ThrowForParameter(std::uint16_t number, const DiagCondition& condition) {
  throw ODBCException(condition, {}, /*row=*/0, number);
}

// Reads a length or an indicator, or returns `otherwise` if `source` is null. `source` need not be aligned.
SQLLEN ReadLength(const SQLLEN* source, SQLLEN otherwise) {
  if (source) std::memcpy(&otherwise, static_cast<const void*>(source), sizeof otherwise);
  return otherwise;
}

bool IsDataAtExecution(SQLLEN length) {
  // SQL_LEN_DATA_AT_EXEC(n) encodes a length as the offset minus n, so the comparison covers every
  // n from 0. With the offset of -100, a length of 20 becomes -120.
  return length == SQL_DATA_AT_EXEC || length <= SQL_LEN_DATA_AT_EXEC_OFFSET;
}

}  // namespace

ParameterTransfer::ParameterTransfer(const TypeFactoryProvider& types, DiagManager& diagnostics)
    : m_types(types), m_diagnostics(diagnostics) {}

// Preparing

void ParameterTransfer::Start(const AppDescriptor& apd, const ImplParamDescriptor& ipd, std::uint16_t count) {
  // A lock from the previous execution belongs to the old m_apd, so it must go before the pointer
  // changes.
  UnlockBindings();
  m_apd = &apd;
  m_inputs.set = m_outputs.set = 0;
  m_hasUnwrittenOutputs = false;
  m_readError = nullptr;
  // This must happen before LockBindings, which refuses changed bindings while values are still
  // listed here.
  m_pushed.clear();
  m_nextPushed = 0;
  m_statuses.Start(apd.GetArraySize(), apd.GetArrayStatusPtr());
  if (count != m_descriptions.size() || (count > 0 && m_descriptionGeneration != ipd.GetGeneration()))
    Describe(ipd, count);
  if (count == 0) return;  // A statement without parameters does not lock the APD.
  LockBindings();
  // m_lock is a member, so an exception would not release it. After the search the APD is free
  // again until the first set is read.
  try {
    FindPushedValues();
  } catch (...) {
    UnlockBindings();
    throw;
  }
  UnlockBindings();
}

void ParameterTransfer::Describe(const ImplParamDescriptor& ipd, std::uint16_t count) {
  // The new parameters have no converters yet. This makes the next LockBindings call Bind.
  m_generation = 0;
  m_inputs.parameters.clear();
  m_inputs.sources.clear();
  m_outputs.parameters.clear();
  m_outputs.sources.clear();
  m_descriptions.clear();
  m_descriptionGeneration = ipd.GetGeneration();
  for (std::uint16_t number = 1; number <= count; ++number) {
    const auto description = ipd.GetParameter(number);
    if (!description || description->type->GetConciseType() == 0) {
      // With no descriptions left, the next Start that has parameters describes them again, even
      // if the IPD hasn't changed.
      m_descriptions.clear();
      ThrowForParameter(number, kErrors.parametersNotBound);
    }
    const auto add = [&](auto& iterator, auto parameter) {
      // The pointer stays valid when the vectors grow, because each parameter is a heap object of
      // its own.
      iterator.sources.push_back(&parameter->source);
      iterator.parameters.push_back(std::move(parameter));
    };
    // The binding, the element size and the converter are placeholders until Bind fills them in.
    // An input/output parameter is added to both lists.
    if (description->IsInput())
      add(m_inputs, std::make_unique<Input>(
                        ParameterSource(number, *description, m_types), Binding{SqlCTypeMetadata(0)}, 0,
                        SqlCData(m_types.GetSqlCTypeMetadataFactory(), SQL_C_DEFAULT), nullptr));
    if (description->IsOutput())
      add(m_outputs, std::make_unique<Output>(ParameterSource(number, *description, m_types),
                                              Binding{SqlCTypeMetadata(0)}, 0, std::nullopt));
    m_descriptions.push_back(*description);
  }
}

void ParameterTransfer::LockBindings() {
  if (m_lock) return;
  auto lock = m_apd->LockBindings();
  if (m_apd->GetGeneration() != m_generation) {
    // The listed values were found through the old bindings, so new ones can't be accepted until
    // Continue clears the list.
    if (!m_pushed.empty()) kErrors.bindingsChanged.Throw();
    Bind();
  }
  // The offset is read again with every new lock, since the application can change the value
  // behind the pointer without touching the descriptor.
  const SQLLEN* const offset = m_apd->GetBindOffsetPtr();
  m_offset = offset ? *offset : 0;
  m_bindType = m_apd->GetBindType();
  // The lock is stored last. If something above throws, the local object releases the APD.
  m_lock = std::move(lock);
}

void ParameterTransfer::Bind() {
  m_generation = 0;  // If this function throws, the next execution calls it again.
  const auto bind = [&](auto& parameter, auto makeConverter) {
    const std::uint16_t number = parameter.source.GetParameterNumber();
    const Binding* const binding = m_apd->FindBinding(number);
    if (!binding) ThrowForParameter(number, kErrors.parametersNotBound);
    const SqlTypeMetadata& sqlType = *parameter.source.GetDescription().type;
    try {
      // Resolves SQL_C_DEFAULT by the SQL type, so that the converter and the element size belong
      // to a definite C type.
      const SqlCTypeMetadata type = m_apd->ResolveDefaultType(number, binding->type, sqlType);
      parameter.binding = *binding;
      parameter.elementSize = type.GetBufferLength();
      makeConverter(sqlType, type);
    } catch (const InvalidTypeConversionException&) {
      ThrowForParameter(number, kErrors.cannotConvert);
    } catch (ErrorException& error) {
      error.SetColumnNumber(number, /*overwrite=*/false);
      throw;
    }
  };
  for (const auto& input : m_inputs.parameters) {
    bind(*input, [&](const SqlTypeMetadata& sqlType, const SqlCTypeMetadata& type) {
      input->buffer = SqlCData(m_types.GetSqlCTypeMetadataFactory(), type);
      input->converter = m_types.GetSqlConverterFactory().CreateNewCToSqlConverter(type, sqlType);
    });
  }
  for (const auto& output : m_outputs.parameters) {
    bind(*output, [&](const SqlTypeMetadata& sqlType, const SqlCTypeMetadata& type) {
      output->writer.emplace(sqlType, m_types, type);
    });
  }
  m_generation = m_apd->GetGeneration();
}

SetLocation ParameterTransfer::GetLocation(std::uint64_t set) const {
  // Sets count from 1, but SetLocation counts from 0.
  return {m_offset, m_bindType, set - 1};
}

void ParameterTransfer::CallDataSource(const std::function<void()>& call) {
  m_diagnostics.RegisterParameterSetMapper(m_statuses);
  const struct Registration {
    // Unregisters the mapper even if the call throws.
    ~Registration() { diagnostics.UnregisterParameterSetMapper(statuses); }
    DiagManager& diagnostics;
    const ParameterSetStatuses& statuses;
  } registration{m_diagnostics, m_statuses};
  try {
    call();
    // The data source may have swallowed the error of a failed read. It is thrown here, inside the
    // try block, so that its row number is translated too.
    if (m_readError) std::rethrow_exception(m_readError);
  } catch (ErrorException& error) {
    // The position must be found before MapToRowNumber replaces the number. A missing default
    // value is thrown by ParameterSource and not by Read, so the set is marked as failed here.
    const std::uint64_t set = m_statuses.GetPosition(error.GetRowNumber());
    if (set != 0 && error.GetDiagState() == kErrors.noDefaultValue.state) SetError(set);
    m_statuses.MapToRowNumber(error);
    throw;
  }
}

// Data at execution

bool ParameterTransfer::WillPushValues(const AppDescriptor& apd, std::uint16_t count) {
  const auto lock = apd.LockBindings();
  const SQLLEN* const offset = apd.GetBindOffsetPtr();
  for (std::uint16_t number = 1; number <= count; ++number) {
    const Binding* const binding = apd.FindBinding(number);
    if (!binding || !binding->length) continue;
    for (SQLULEN set = 0; set < apd.GetArraySize(); ++set) {
      const SetLocation location(offset ? *offset : 0, apd.GetBindType(), set);
      if (IsDataAtExecution(ReadLength(AddOffset(binding->length, location.GetLengthOffset()), 0)))
        return true;
    }
  }
  return false;
}

void ParameterTransfer::FindPushedValues() {
  // The list is ordered by set and then by parameter, just as Read visits the values. Read
  // therefore compares only the next entry.
  for (std::uint64_t set = 0; (set = m_statuses.GetNextSet(set)) != 0;) {
    const std::uintptr_t offset = GetLocation(set).GetLengthOffset();
    for (const auto& input : m_inputs.parameters) {
      const Binding& binding = input->binding;
      if (!binding.length || !IsDataAtExecution(ReadLength(AddOffset(binding.length, offset), 0))) continue;
      if (ReadLength(AddOffset(binding.indicator, offset), 0) != SQL_NULL_DATA)
        m_pushed.push_back({set, input->source.GetParameterNumber()});
    }
  }
}

Binding ParameterTransfer::GetPushedBinding(const AppDescriptor& apd, std::uint16_t number) const {
  const auto lock = apd.LockBindings();
  // An unchanged generation means that Bind has found a binding for this parameter, so the pointer
  // below isn't null.
  if (apd.GetGeneration() != m_generation) kErrors.bindingsChanged.Throw();
  Binding binding = *apd.FindBinding(number);
  binding.type = apd.ResolveDefaultType(number, binding.type, *GetDescription(number).type);
  return binding;
}

// Input

bool ParameterTransfer::ReadNextSet() {
  const std::uint64_t set = m_statuses.GetNextSet(m_inputs.set);
  if (set == 0) return false;
  // Read takes the set from here, so it is stored before the values are read.
  m_inputs.set = set;
  try {
    if (!m_inputs.parameters.empty()) LockBindings();
    for (const auto& input : m_inputs.parameters) Read(*input);
  } catch (...) {
    SetError(set);
    m_inputs.set = m_statuses.GetArraySize();  // No set is read after an error.
    // Kept so that CallDataSource can report the error even if the data source doesn't pass it on.
    m_readError = std::current_exception();
    throw;
  }
  return true;
}

void ParameterTransfer::Read(Input& input) {
  using enum ParameterSource::State;
  const std::uint64_t set = m_inputs.set;
  const std::uint16_t number = input.source.GetParameterNumber();
  if (m_nextPushed < m_pushed.size() && m_pushed[m_nextPushed].set == set &&
      m_pushed[m_nextPushed].parameter == number) {
    ++m_nextPushed;
    return input.source.SetState(Pushed);
  }
  const SetLocation location = GetLocation(set);
  const std::uintptr_t offset = location.GetLengthOffset();
  const SQLLEN indicator = ReadLength(AddOffset(input.binding.indicator, offset), 0);
  // Length and indicator often share one address, which is then read once. Without a length
  // pointer, the value counts as null-terminated.
  SQLLEN length = input.binding.length == input.binding.indicator && input.binding.length
                      ? indicator
                      : ReadLength(AddOffset(input.binding.length, offset), SQL_NTS);
  if (length == SQL_DEFAULT_PARAM) return input.source.SetDefault(m_statuses.GetDataSourceNumber(set));
  // The object is reused for each set, so a Default or Pushed state of the previous set must be
  // replaced.
  input.source.SetState(ParameterSource::State::Input);
  if (indicator == SQL_NULL_DATA) return input.source.GetValue().SetNull(true);

  try {
    std::byte* const data = AddOffset(input.binding.data, location.GetDataOffset(input.elementSize));
    const SqlCTypeMetadata& type = input.buffer.GetMetadata();
    if (!type.IsFixedSize()) {
      if (length == SQL_NTS && data)
        length =
            static_cast<SQLLEN>(WideStringConverter::GetNulTerminatedStringLength(data, type.GetEncoding()));
      // A null pointer with length 0 is an empty value. With SQL_NTS the length stays negative for
      // a null pointer, so it is rejected here.
      if (length < 0 || (length > 0 && !data)) kErrors.invalidLength.Throw();
    } else if (!data) {
      kErrors.parametersNotBound.Throw();
    }
    input.buffer.SetDataPointer(data);
    input.buffer.SetLength(static_cast<std::size_t>(length));
    const ConversionResult* const result = input.converter->Convert(input.buffer, input.source.GetValue());
    if (!result) return;
    // Errors are thrown into the handler below, so the next line is reached only for warnings.
    result->PostToDiagnostics(m_diagnostics, number, static_cast<std::int32_t>(set), /*throwErrors=*/true);
    m_statuses.AddWarning(set);
  } catch (ErrorException& error) {
    // The error passes through the data source, so it names the set by the data source's number.
    error.SetRowNumber(static_cast<std::int32_t>(m_statuses.GetDataSourceNumber(set)), /*overwrite=*/true);
    error.SetColumnNumber(number, /*overwrite=*/false);
    throw;
  }
}

// Output

void ParameterTransfer::WriteOutputs() {
  // The flag is cleared before writing, so a set is written at most once, even if locking the
  // bindings throws.
  if (!std::exchange(m_hasUnwrittenOutputs, false)) return;
  LockBindings();
  // The application may have bound smaller arrays since the execution began.
  if (m_outputs.set > std::max<SQLULEN>(m_apd->GetArraySize(), 1)) return;
  for (const auto& output : m_outputs.parameters) Write(*output);
}

void ParameterTransfer::WriteOutputsOfSuccessfulSet() {
  // A set without a status yet doesn't count as successful. Its values stay pending, and a later
  // WriteOutputs can still deliver them.
  if (m_hasUnwrittenOutputs && m_statuses.HasSucceeded(m_outputs.set)) WriteOutputs();
}

bool ParameterTransfer::MoveToNextOutputSet() {
  // The value objects are reused, so the previous set must be written before they are reset. This
  // also happens if no set follows.
  WriteOutputs();
  const std::uint64_t set = m_statuses.GetNextSet(m_outputs.set);
  if (set == 0) return false;
  m_outputs.set = set;
  m_hasUnwrittenOutputs = !m_outputs.parameters.empty();
  for (const auto& output : m_outputs.parameters) {
    output->source.SetState(ParameterSource::State::Output);
    // An output that the data source doesn't write stays NULL; GetOutputData clears the flag.
    output->source.GetValue().SetNull(true);
  }
  return true;
}

void ParameterTransfer::Write(Output& output) {
  const Binding& binding = output.binding;
  const bool isWritten = output.source.GetState() == ParameterSource::State::Written;
  const bool isInput = output.source.GetDescription().IsInput();
  // An input/output value that wasn't written is NULL. Without an indicator to report that, the
  // application's buffer keeps its input value.
  if (!binding.data || (isInput && !isWritten && !binding.indicator)) return;
  const SetLocation location = GetLocation(m_outputs.set);
  const std::uintptr_t offset = location.GetLengthOffset();
  const std::uint16_t number = output.source.GetParameterNumber();
  const auto row = static_cast<std::int32_t>(m_outputs.set);
  try {
    const ConversionResult* const result = output.writer->Write(
        output.source.GetValue(), AddOffset(binding.data, location.GetDataOffset(output.elementSize)),
        AddOffset(binding.length, offset), AddOffset(binding.indicator, offset));
    if (!result) return;
    result->PostToDiagnostics(m_diagnostics, number, row, /*throwErrors=*/true);
    m_statuses.AddWarning(m_outputs.set);
  } catch (ErrorException& error) {
    error.SetRowNumber(row, /*overwrite=*/true);
    error.SetColumnNumber(number, /*overwrite=*/false);
    // The error is posted, not thrown, so the other outputs of the set are still written. Its row
    // is the position in the application's arrays, not the data source's number as in Read.
    m_diagnostics.PostError(error);
    SetError(m_outputs.set);
  }
}

void ParameterTransfer::Continue(const AppDescriptor& apd) {
  UnlockBindings();
  m_apd = &apd;
  // The output sets start again from the first one, while the input position is kept.
  m_outputs.set = 0;
  m_pushed.clear();  // The values have been sent, so the application may now change its bindings.
}

}  // namespace Kovra::ODBC
