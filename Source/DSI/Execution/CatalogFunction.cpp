/*
 * Escapes names for use in search patterns.
 */
#include "DSI/Execution/CatalogFunction.h"

namespace Kovra::DSI {

using Support::kovra_wstring;

kovra_wstring EscapePattern(kovra_wstring name, const kovra_wstring& escape) {
  if (escape.IsEmpty()) return name;
  // The escape itself goes first, or later passes would have their escapes doubled: with !, a_b!
  // becomes a!_b!!.
  for (const kovra_wstring& special : {escape, kovra_wstring(u"%"), kovra_wstring(u"_")})
    name.Replace(special, escape + special);
  return name;
}

}  // namespace Kovra::DSI
