#pragma once

#include <functional>

#include "Support/kovra_wstring.h"

namespace Kovra::DriverSupport::DSCatalogStripUtil {

// Whether a name, without its quotes, is that of a catalog. Asked only about the first of three names.
using IsCatalog = std::function<bool(const Support::kovra_wstring& name)>;

// Applications write catalog.schema.table, but the server knows only schema.table: takes the catalogs out of
// a query. Literals and comments stay as they are, and so does everything inside quoted names.
Support::kovra_wstring StripCatalog(const Support::kovra_wstring& query, const IsCatalog& isCatalog);

}  // namespace Kovra::DriverSupport::DSCatalogStripUtil
