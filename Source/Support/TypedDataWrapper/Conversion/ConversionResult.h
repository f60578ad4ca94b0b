#pragma once

#include <cstdint>

#include "Support/IWarningListener.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Report.h"

namespace Kovra::Support {

// What the application is told about a converted value: a message, as a warning or as an error. The results
// of this library are constants that all threads share, so that telling one costs nothing; nobody copies or
// deletes them. A product's converter may answer results of its own, which live as long as the converter.
class ConversionResult {
 public:
  constexpr ConversionResult(ResultKind kind, std::uint8_t info) : m_kind(kind), m_info(info) {}
  constexpr virtual ~ConversionResult() {}
  ConversionResult(const ConversionResult&) = delete;
  ConversionResult& operator=(const ConversionResult&) = delete;

  // The shared result for a report; null when there is nothing to tell.
  static const ConversionResult* Get(Report report);

  ResultKind GetKind() const { return m_kind; }
  std::uint8_t GetInfo() const { return m_info; }  // the direction, as in Report
  bool IsError() const { return Report{m_kind}.IsError(); }

  // Posts the result, or throws it if it is an error and `throwErrors` is set. Columns and rows count from 1;
  // 0 stands for none. Answers whether it was an error.
  virtual bool PostToDiagnostics(IWarningListener& diagnostics, std::int32_t column, std::int32_t row,
                                 bool throwErrors) const;

 private:
  ResultKind m_kind;
  std::uint8_t m_info;
};

// Takes the results of a column that is converted in one go, each as it arises.
class IConversionListener {
 public:
  virtual ~IConversionListener() = default;
  virtual void Post(const ConversionResult& result) = 0;
};

}  // namespace Kovra::Support
