#pragma once

#include <atomic>

#include "Support/IMessageSource.h"

namespace Kovra::ODBC {

// A message source that returns "LOCALE:KEY" as the text and 7 as the native error code of every message.
class TestMessages : public Support::IMessageSource {
 public:
  Message LoadMessage(const std::string& locale, const Support::kovra_wstring& key, std::int32_t,
                      const std::vector<Support::kovra_wstring>&) override {
    ++m_loadCount;
    return {Support::Utf8ToWString(locale + ":") + key, 7};
  }

  std::atomic<int> m_loadCount = 0;
};

}  // namespace Kovra::ODBC
