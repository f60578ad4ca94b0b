#include "ODBC/QueryManager/DataAtExecution.h"

#include <cstring>

#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/TypedDataWrapper/Conversion/Edges/SqlStore.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"

namespace Kovra::ODBC {

// The one that the application is sending.
class DataAtExecution::Value {
 public:
  Value(DataAtExecution& owner, ParameterTransfer::PushedValue place, const Binding& binding)
      : set(place.set),
        number(place.parameter),
        token(binding.data),
        m_owner(owner),
        m_type(binding.type),
        m_source(number, owner.m_transfer.GetDescription(number), owner.m_types),
        m_length(GetTarget().GetLength(),
                 GetTarget().IsBinaryType() ? EncodingType::Latin1 : GetTarget().GetEncoding()) {
    const SqlTypeMetadata& target = GetTarget();
    if (!target.IsCharacterOrBinaryType() || !m_type.IsCharacterOrBinaryType()) return;
    m_way = Way::Bytes;
    if (!m_type.IsCharacterData()) return;
    m_way = target.IsBinaryType() ? Way::Digits : Way::Text;
    m_converter = StreamConverterFactory::CreateStreamConverter(
        m_type.GetEncoding(), m_way == Way::Text ? target.GetEncoding() : EncodingType::Utf8, false);
    m_buffer.resize(owner.m_pieceSize);
    m_converter->SetTarget(m_buffer.data(), m_buffer.size());
  }

  void Put(void* data, SQLLEN length) {
    const bool isWhole = length == SQL_NULL_DATA || length == SQL_DEFAULT_PARAM;
    if (m_isBegun && m_way == Way::Whole) kErrors.cannotSendInParts.Throw();
    if (m_isBegun && (m_isEnded || isWhole || !data)) kErrors.cannotConcatenateNull.Throw();
    m_isBegun = true;
    if (isWhole) {
      m_isEnded = true;
      if (length == SQL_DEFAULT_PARAM) m_source.SetDefault(set);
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
    switch (m_way) {
      case Way::Whole:
        return Convert(data, static_cast<std::size_t>(length));
      case Way::Bytes:
        return Push(data, static_cast<std::size_t>(length));
      default:
        if (length == 0) return;
        m_converter->SetSource(data, length);
        return Recode(false);
    }
  }

  void Finish() {
    if (m_isEnded) return;
    if (m_converter) Recode(true);
    if (!m_isPushed && m_way != Way::Whole) Push(nullptr, 0);
  }

  const std::uint64_t set;
  const std::uint16_t number;
  const SQLPOINTER token;

 private:
  enum class Way {
    Whole,   // converted as one
    Bytes,   // as they are
    Text,    // to another encoding
    Digits,  // two for a byte
  };

  const SqlTypeMetadata& GetTarget() const { return *m_source.GetDescription().type; }
  void Tell(const ConversionResult* result) const {
    if (!result) return;
    const auto row = static_cast<std::int32_t>(set);
    try {
      // The text of an error may name the set, as the application counts.
      const std::uint64_t index = m_owner.m_transfer.GetStatuses().GetApplicationSet(set - 1);
      result->PostToDiagnostics(m_owner.m_diagnostics, number,
                                result->IsError() ? static_cast<std::int32_t>(index + 1) : row, true);
      m_owner.m_transfer.AddWarning(set);
    } catch (ErrorException& error) {
      error.SetRowNumber(row, true);
      throw;
    }
  }

  void Convert(void* data, std::size_t size) {
    SqlCData source(m_owner.m_types.GetSqlCTypeMetadataFactory(), m_type);
    source.SetDataPointer(data);
    source.SetLength(size);
    const auto converter =
        m_owner.m_types.GetSqlConverterFactory().CreateNewCToSqlConverter(m_type, GetTarget());
    Tell(converter->Convert(source, m_source.GetValue()));
    Push();
  }

  // Brings what has come to the data source's encoding, as far as it fills a buffer or is the last.
  void Recode(bool isFinal) {
    for (bool hasMore = true; hasMore;) {
      const std::int64_t length = m_converter->Convert(isFinal);
      if (length < 0) return;
      hasMore = !isFinal || m_converter->HasPendingInput();
      if (length > 0) m_way == Way::Text ? Push(m_buffer.data(), length) : PushDigits(length);
      m_converter->SetTarget(m_buffer.data(), m_buffer.size());
    }
  }

  void PushDigits(std::int64_t length) {
    std::vector<std::byte> bytes(length / 2 + 1);
    const std::string_view text(reinterpret_cast<const char*>(m_buffer.data()), length);
    const std::byte* const end = m_digits.Parse(text, bytes.data());
    if (!end) Tell(ConversionResult::Get(MAKE_INVALID_CHAR_VALUE_FOR_CAST()));
    Push(bytes.data(), end - bytes.data());
  }

  void Push(const void* data, std::size_t size) {
    if (!m_length.Add(data, size)) Tell(ConversionResult::Get(MAKE_STRING_RIGHT_TRUNCATION_ERROR()));
    SqlData& value = m_source.GetValue();
    value.SetLength(size);
    if (size > 0) std::memcpy(value.GetBuffer(), data, size);
    Push();
  }
  void Push() {
    m_isPushed = true;
    m_owner.m_dsiExecutor.PushParamData(set, m_source);
  }

  DataAtExecution& m_owner;
  const SqlCTypeMetadata m_type;
  ParameterSource m_source;
  DeclaredLength m_length;
  Way m_way = Way::Whole;
  bool m_isBegun = false;
  bool m_isEnded = false;   // by NULL or the default
  bool m_isPushed = false;  // at least one piece
  OwningPtr<IStreamConverter> m_converter;
  std::vector<std::byte> m_buffer;
  HexParser m_digits{true};
};

DataAtExecution::DataAtExecution(ParameterTransfer& transfer, DSI::IQueryExecutor& executor,
                                 const TypeFactoryProvider& types, DiagManager& diagnostics,
                                 std::size_t pieceSize)
    : m_transfer(transfer),
      m_dsiExecutor(executor),
      m_types(types),
      m_diagnostics(diagnostics),
      m_pieceSize(pieceSize) {
  if (m_dsiExecutor.GetDataInputMode() == DSI::IQueryExecutor::DataInputMode::BeforeExecution) return;
  for (const auto& [set, parameter] : m_transfer.GetPushedValues()) m_waiting[parameter].push_back(set);
}

std::optional<ParameterTransfer::PushedValue> DataAtExecution::FindNextValue() {
  if (m_dsiExecutor.GetDataInputMode() == DSI::IQueryExecutor::DataInputMode::BeforeExecution) {
    const auto values = m_transfer.GetPushedValues();
    return m_nextValue < values.size() ? std::optional(values[m_nextValue++]) : std::nullopt;
  }
  const auto wanted = m_dsiExecutor.GetNextPushedParamRequested();
  if (!wanted) return std::nullopt;
  const auto waiting = m_waiting.find(wanted->parameter);
  if (waiting == m_waiting.end() || waiting->second.empty() || waiting->second.front() != wanted->set)
    kErrors.valueNotExpected.Throw();
  waiting->second.pop_front();
  return wanted;
}

// An error in a value fails its set, and its diagnostic names the set and the parameter.
template <class Step>
void DataAtExecution::RunOnValue(Step&& step) {
  try {
    step();
  } catch (ErrorException& error) {
    error.SetRowNumber(static_cast<std::int32_t>(m_value->set), false);
    error.SetColumnNumber(m_value->number, false);
    m_transfer.SetError(m_value->set);
    throw;
  } catch (...) {
    m_transfer.SetError(m_value->set);
    throw;
  }
}

bool DataAtExecution::MoveToNextValue(const AppDescriptor& apd) {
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
    if (apd.GetGeneration() != m_transfer.GetBindingGeneration()) kErrors.bindingsChanged.Throw();
    m_value->Put(data, length);
  });
}

}  // namespace Kovra::ODBC
