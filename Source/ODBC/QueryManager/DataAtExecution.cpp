/*
 * Takes the parameter values that an application sends after the execute call, converts their
 * parts and pushes them to the data source. MoveToNextValue finishes the current value, lets
 * FindNextValue choose the next and creates a Value for it; PutData then feeds parts to that
 * Value. A Value picks its mode once, from the C type and the target type, and its parts follow
 * that path to Push. GetSet, GetToken and PutData need a current value, so call them only after
 * MoveToNextValue has returned true.
 */
#include "ODBC/QueryManager/DataAtExecution.h"

#include <cstring>

#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/TypedDataWrapper/Conversion/Edges/SqlStore.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"

namespace Kovra::ODBC {

// The value that the application is currently sending.
class DataAtExecution::Value {
 public:
  Value(DataAtExecution& owner, ParameterTransfer::PushedValue pushed, const Binding& binding)
      : set(pushed.set),
        number(pushed.parameter),
        token(binding.data),
        m_owner(owner),
        m_type(binding.type),
        m_source(number, owner.m_transfer.GetDescription(number), owner.m_types),
        m_length(GetTarget().GetLength(),
                 GetTarget().IsBinaryType() ? EncodingType::Latin1 : GetTarget().GetEncoding()) {
    const SqlTypeMetadata& target = GetTarget();
    // If either side is neither character nor binary data, the mode stays Whole and the value must
    // come in one part.
    if (!target.IsCharacterOrBinaryType() || !m_type.IsCharacterOrBinaryType()) return;
    m_mode = Mode::Bytes;
    if (!m_type.IsCharacterData()) return;
    m_mode = target.IsBinaryType() ? Mode::HexDigits : Mode::Text;
    // Hexadecimal digits take one byte each in UTF-8, so the parser can read the buffer as plain
    // chars whatever the application's encoding.
    m_converter = StreamConverterFactory::CreateStreamConverter(
        m_type.GetEncoding(), m_mode == Mode::Text ? target.GetEncoding() : EncodingType::Utf8, false);
    m_buffer.resize(owner.m_chunkSize);
  }

  void Put(void* data, SQLLEN length) {
    const bool isNullOrDefault = length == SQL_NULL_DATA || length == SQL_DEFAULT_PARAM;
    if (m_hasStarted && m_mode == Mode::Whole) kErrors.cannotSendInParts.Throw();
    // A NULL or default must be the only part, whether it comes first or later. A null pointer is
    // refused here too, though an empty first part may have one.
    if (m_hasStarted && (m_isNullOrDefault || isNullOrDefault || !data))
      kErrors.cannotConcatenateNull.Throw();
    m_hasStarted = true;
    if (isNullOrDefault) {
      m_isNullOrDefault = true;
      if (length == SQL_DEFAULT_PARAM) m_source.SetDefault(GetDataSourceNumber());
      m_source.GetValue().SetNull(true);
      return Push();
    }
    if (!m_type.IsFixedSize()) {
      if (length == SQL_NTS && data)
        length = static_cast<SQLLEN>(
            WideStringConverter::GetNulTerminatedStringLength(data, m_type.GetEncoding()));
      if (length < 0) kErrors.invalidLength.Throw();
    }
    if (!data && (length != 0 || m_type.IsFixedSize())) kErrors.nullPointer.Throw();
    switch (m_mode) {
      case Mode::Whole:
        return Convert(data, static_cast<std::size_t>(length));
      case Mode::Bytes:
        return Push(data, static_cast<std::size_t>(length));
      default:
        // Nothing to transcode; if no other part follows, Finish pushes the empty value.
        if (length == 0) return;
        m_converter->SetSource(data, length);
        return Transcode(false);
    }
  }

  void Finish() {
    if (m_isNullOrDefault) return;
    if (m_converter) Transcode(true);
    // An empty value must reach the data source too, so a part of length 0 is pushed if nothing
    // was pushed before.
    if (!m_hasPushed && m_mode != Mode::Whole) Push(nullptr, 0);
  }

  const std::uint64_t set;
  const std::uint16_t number;
  const SQLPOINTER token;

 private:
  enum class Mode {
    Whole,      // The value must arrive in one part, and is converted like a bound value.
    Bytes,      // The bytes are passed on unchanged.
    Text,       // The string is transcoded to the data source's encoding.
    HexDigits,  // The string holds two hexadecimal digits for each byte.
  };

  const SqlTypeMetadata& GetTarget() const { return *m_source.GetDescription().type; }
  std::uint64_t GetDataSourceNumber() const {
    return m_owner.m_transfer.GetStatuses().GetDataSourceNumber(set);
  }
  void Report(const ConversionResult* result) const {
    if (!result) return;
    result->PostToDiagnostics(m_owner.m_diagnostics, number, static_cast<std::int32_t>(set),
                              /*throwErrors=*/true);
    // Reached only if posting didn't throw; a thrown error marks the set through RunOnValue
    // instead.
    m_owner.m_transfer.AddWarning(set);
  }

  void Convert(void* data, std::size_t size) {
    SqlCData source(m_owner.m_types.GetSqlCTypeMetadataFactory(), m_type);
    source.SetDataPointer(data);
    source.SetLength(size);
    const auto converter =
        m_owner.m_types.GetSqlConverterFactory().CreateNewCToSqlConverter(m_type, GetTarget());
    Report(converter->Convert(source, m_source.GetValue()));
    Push();
  }

  // Transcodes the pending input and passes it on at once, so that an invalid part fails its own SQLPutData.
  void Transcode(bool isFinal) {
    do {
      m_converter->SetTarget(m_buffer.data(), m_buffer.size());
      m_converter->Convert(isFinal);
      const std::size_t length = m_converter->GetTargetLength();
      // One round fills at most m_chunkSize bytes, so 20 bytes of text with a chunk size of 8 take
      // at least three pushes.
      if (length > 0) m_mode == Mode::Text ? Push(m_buffer.data(), length) : PushHexDigits(length);
    } while (m_converter->HasPendingInput());
  }

  void PushHexDigits(std::size_t length) {
    // The parser is a member, so its state lasts from chunk to chunk. The extra byte leaves room
    // for a digit carried over: 1 old and 3 new digits make 2 bytes, and 3 / 2 + 1 is 2.
    std::vector<std::byte> bytes(length / 2 + 1);
    const std::string_view text(reinterpret_cast<const char*>(m_buffer.data()), length);
    const std::byte* const end = m_hexParser.Parse(text, bytes.data());
    if (!end) Report(ConversionResult::Get(MAKE_INVALID_CHAR_VALUE_FOR_CAST()));
    Push(bytes.data(), end - bytes.data());
  }

  void Push(const void* data, std::size_t size) {
    // Comes before the copy, so that a thrown error keeps this part from the data source.
    if (!m_length.Add(data, size)) Report(ConversionResult::Get(MAKE_STRING_RIGHT_TRUNCATION_ERROR()));
    SqlData& value = m_source.GetValue();
    value.SetLength(size);
    // memcpy must not get a null pointer even for 0 bytes, and Finish passes one.
    if (size > 0) std::memcpy(value.GetBuffer(), data, size);
    Push();
  }
  void Push() {
    m_hasPushed = true;
    m_owner.m_transfer.CallDataSource(
        [&] { m_owner.m_dsiExecutor.PushParamData(GetDataSourceNumber(), m_source); });
  }

  DataAtExecution& m_owner;
  const SqlCTypeMetadata m_type;
  // Must stay declared before m_length, whose initializer reads the target type from it.
  ParameterSource m_source;
  DeclaredLength m_length;
  Mode m_mode = Mode::Whole;
  bool m_hasStarted = false;
  bool m_isNullOrDefault = false;  // the value is NULL or SQL_DEFAULT_PARAM, so no part may follow
  bool m_hasPushed = false;        // the data source has received at least one part
  OwningPtr<IStreamConverter> m_converter;
  std::vector<std::byte> m_buffer;
  HexParser m_hexParser{true};
};

DataAtExecution::DataAtExecution(ParameterTransfer& transfer, DSI::IQueryExecutor& executor,
                                 const TypeFactoryProvider& types, DiagManager& diagnostics,
                                 std::size_t chunkSize)
    : m_transfer(transfer),
      m_dsiExecutor(executor),
      m_types(types),
      m_diagnostics(diagnostics),
      m_chunkSize(chunkSize) {
  if (m_dsiExecutor.GetDataInputMode() == DSI::IQueryExecutor::DataInputMode::BeforeExecution) return;
  // Groups the sets by parameter in their given order. The pairs (set 1, parameter 2), (1, 3) and
  // (2, 2) give parameter 2 the queue 1, 2 and parameter 3 the queue 1.
  for (const auto& [set, parameter] : m_transfer.GetPushedValues()) m_pendingSets[parameter].push_back(set);
}

std::optional<ParameterTransfer::PushedValue> DataAtExecution::FindNextValue() {
  if (m_dsiExecutor.GetDataInputMode() == DSI::IQueryExecutor::DataInputMode::BeforeExecution) {
    const auto values = m_transfer.GetPushedValues();
    return m_nextValue < values.size() ? std::optional(values[m_nextValue++]) : std::nullopt;
  }
  const auto requested = m_dsiExecutor.GetNextPushedParamRequested();
  if (!requested) return std::nullopt;
  const std::uint64_t set = m_transfer.GetStatuses().GetPosition(requested->set);
  const auto pending = m_pendingSets.find(requested->parameter);
  // Only the front of a parameter's queue may be requested. With the queue 1, 2, a request for set
  // 2 throws, and so does a second request for set 1 once it has been popped.
  if (pending == m_pendingSets.end() || pending->second.empty() || pending->second.front() != set)
    kErrors.valueNotExpected.Throw();
  pending->second.pop_front();
  return ParameterTransfer::PushedValue{set, requested->parameter};
}

// Runs `step` on the current value. If it throws, the value's parameter set fails, and the diagnostic record
// names the set and the parameter.
template <class Step>
void DataAtExecution::RunOnValue(Step&& step) {
  try {
    step();
  } catch (ErrorException& error) {
    // Numbers that the error already has are kept. The exception is caught by reference and
    // rethrown with a bare throw, so the caller sees the numbers added here.
    error.SetRowNumber(static_cast<std::int32_t>(m_value->set), /*overwrite=*/false);
    error.SetColumnNumber(m_value->number, /*overwrite=*/false);
    m_transfer.SetError(m_value->set);
    throw;
  } catch (...) {
    m_transfer.SetError(m_value->set);
    throw;
  }
}

bool DataAtExecution::MoveToNextValue(const AppDescriptor& apd) {
  // Runs before FindNextValue, because the rest of the current value must reach the data source
  // before it is asked what it needs next.
  if (m_value) RunOnValue([&] { m_value->Finish(); });
  m_value.reset();
  const auto next = FindNextValue();
  if (!next) return false;
  m_value = std::make_shared<Value>(*this, *next, m_transfer.GetPushedBinding(apd, next->parameter));
  return true;
}

std::uint64_t DataAtExecution::GetSet() const { return m_value->set; }
SQLPOINTER DataAtExecution::GetToken() const { return m_value->token; }

void DataAtExecution::PutData(const AppDescriptor& apd, void* data, SQLLEN length) {
  RunOnValue([&] {
    // Checked inside RunOnValue so that the refusal also fails the parameter set.
    if (apd.GetGeneration() != m_transfer.GetBindingGeneration()) kErrors.bindingsChanged.Throw();
    m_value->Put(data, length);
  });
}

}  // namespace Kovra::ODBC
