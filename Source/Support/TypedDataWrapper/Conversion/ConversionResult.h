#pragma once

#include <cstdint>

#include "Support/IWarningListener.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Report.h"

namespace Kovra::Support {

// A warning or error that the conversion of a value produced. The standard results are constants that all
// threads share, so returning one doesn't allocate, and callers never delete them. A data source's custom
// converter may return its own results, which must live as long as the converter.
class ConversionResult {
 public:
  constexpr ConversionResult(ResultKind kind, std::uint8_t info) : m_kind(kind), m_info(info) {}
  constexpr virtual ~ConversionResult() {}
  ConversionResult(const ConversionResult&) = delete;
  ConversionResult& operator=(const ConversionResult&) = delete;

  // Returns the shared result for a report, or null if the report has no warning or error.
  static const ConversionResult* Get(Report report);

  ResultKind GetKind() const { return m_kind; }
  std::uint8_t GetInfo() const { return m_info; }  // see Report::info
  bool IsError() const { return Report{m_kind}.IsError(); }

  // Posts the result as a diagnostic record and returns true if it is an error. If `throwErrors` is true, an
  // error is thrown instead. `column` and `row` start at 1; 0 means unknown.
  virtual bool PostToDiagnostics(IWarningListener& diagnostics, std::int32_t column, std::int32_t row,
                                 bool throwErrors) const;

 private:
  ResultKind m_kind;
  std::uint8_t m_info;
};

// Receives each warning and error of a bulk conversion as it occurs.
class IConversionListener {
 public:
  virtual ~IConversionListener() = default;
  virtual void Post(const ConversionResult& result) = 0;
};

}  // namespace Kovra::Support
