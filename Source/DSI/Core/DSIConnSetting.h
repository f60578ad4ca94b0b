#pragma once

#include <map>
#include <vector>

#include "Support/Variant.h"
#include "Support/kovra_wstring.h"

namespace Kovra::DSI {

// The order of setting keys: without regard to case, in the way that ODBCSemantics chooses.
struct SettingKeyLess {
  Support::ComparisonMode mode = Support::ComparisonMode::CaseInsensitive;
  bool operator()(const Support::kovra_wstring& a, const Support::kovra_wstring& b) const {
    return a.Compare(b, mode) < 0;
  }
};

// The settings of one connection: the keys of the connection string and of the DSN, values unescaped.
using DSIConnSettingRequestMap = std::map<Support::kovra_wstring, Support::Variant, SettingKeyLess>;

// What a data source says about one setting before it connects.
struct DSIConnSetting {
  enum class Kind {
    Optional,   // may be supplied
    Required,   // must be supplied
    Processed,  // settled by the data source, to the one entry of `values`
  };

  Kind kind = Kind::Optional;
  Support::kovra_wstring label;  // what SQLBrowseConnect calls it
  // What it may be set to; the single value "?" stands for any text.
  std::vector<Support::Variant> values;
  bool acceptEmpty = true;  // a key that is there with an empty value counts as supplied
};

using DSIConnSettingResponseMap = std::map<Support::kovra_wstring, DSIConnSetting, SettingKeyLess>;

}  // namespace Kovra::DSI
