#pragma once

#include <map>
#include <vector>

#include "Support/Variant.h"
#include "Support/kovra_wstring.h"

namespace Kovra::DSI {

// Orders setting keys case-insensitively, in the mode that ODBCSemantics::GetSettingKeyComparison returns.
struct SettingKeyLess {
  Support::ComparisonMode mode = Support::ComparisonMode::CaseInsensitive;
  bool operator()(const Support::kovra_wstring& a, const Support::kovra_wstring& b) const {
    return a.Compare(b, mode) < 0;
  }
};

// The settings of one connection, merged from the connection string and the DSN. The values are unescaped.
using DSIConnSettingRequestMap = std::map<Support::kovra_wstring, Support::Variant, SettingKeyLess>;

// Describes one setting that a data source requests, or has resolved itself, before it connects.
struct DSIConnSetting {
  enum class Kind {
    Optional,   // the application may supply the setting
    Required,   // the application must supply the setting
    Processed,  // the data source has chosen the value, which is the only entry of `values`
  };

  Kind kind = Kind::Optional;
  Support::kovra_wstring label;  // the display name in the output of SQLBrowseConnect
  // The allowed values. The single value "?" allows any string.
  std::vector<Support::Variant> values;
  bool acceptEmpty = true;  // whether a key with an empty value counts as supplied
};

// The result of IConnection::UpdateConnectionSettings, by setting key.
using DSIConnSettingResponseMap = std::map<Support::kovra_wstring, DSIConnSetting, SettingKeyLess>;

}  // namespace Kovra::DSI
