#pragma once

#include <functional>
#include <string_view>

#include "Support/kovra_wstring.h"

namespace Kovra::DriverSupport::DSCatalogStripUtil {

// Returns whether `name` is a catalog. It is called with the first part of a three-part name, without quotes.
using IsCatalog = std::function<bool(const Support::kovra_wstring& name)>;

// Returns the query with each catalog.schema.table shortened to schema.table, for a server that doesn't
// accept catalogs. String literals, comments and the contents of quoted identifiers are left unchanged. If
// the catalog's name is also an alias in the query, only the names of tables are shortened.
Support::kovra_wstring StripCatalog(const Support::kovra_wstring& query, std::string_view identifierQuote,
                                    const IsCatalog& isCatalog);

}  // namespace Kovra::DriverSupport::DSCatalogStripUtil
