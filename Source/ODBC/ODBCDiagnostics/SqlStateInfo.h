/*
 * Gives each DiagState its SQLSTATE text, the text for an ODBC 2 application and the origin of its
 * subclass. The table is a constant array in the order of kSqlStates, so the number of a DiagState
 * can serve as its index without a search. A static_assert compares the two arrays while compiling
 * and stops the build when they drift apart.
 */
#pragma once

#include <algorithm>
#include <array>
#include <string_view>

#include "Support/Exceptions/DiagState.h"

namespace Kovra::ODBC {

// What diagnostics say about the SQLSTATE of each DiagState.
struct SqlStateInfo {
  std::string_view sqlState;
  // Not reversible, since several states fall together: 22007, HY000 and HY024 are all S1000 here.
  // States with one code for both versions repeat it, as 01004 does.
  std::string_view odbc2;  // what an ODBC 2 application sees
  // Can't be derived from an S in the text: HY095 has none and is still true.
  bool isOdbcSubclass;     // the subclass was defined by ODBC, not by the SQL standard
};

// A new state must go to the same position here, in kSqlStates and in DiagState. The rows aren't
// fully sorted, as IM002 comes after IM009, so a binary search could miss entries. Row 4, counted
// from 0, is 01004, and DiagState 4 must be the same state.
inline constexpr SqlStateInfo kSqlStateInfos[] = {
    {"01000", "01000", false}, {"01001", "01000", false}, {"01002", "01002", false},
    {"01003", "01000", false}, {"01004", "01004", false}, {"01006", "01006", false},
    {"01007", "01000", false}, {"01S00", "01S00", true},  {"01S01", "01S01", true},
    {"01S02", "01S02", true},  {"01S05", "01S05", false}, {"01S06", "01000", true},
    {"01S07", "01000", true},  {"01S08", "01000", false}, {"01S09", "01000", false},
    {"07001", "07001", false}, {"07002", "S1000", false}, {"07005", "24000", false},
    {"07006", "07006", false}, {"07009", "S1002", false}, {"07S01", "S1000", true},
    {"08001", "08001", false}, {"08002", "08002", false}, {"08003", "08003", false},
    {"08004", "08004", false}, {"08007", "08007", false}, {"08S01", "08S01", true},
    {"21000", "21000", false}, {"21S01", "21S01", true},  {"21S02", "21S02", true},
    {"22001", "22001", false}, {"22002", "S1000", false}, {"22003", "22003", false},
    {"22007", "S1000", false}, {"22008", "22008", false}, {"22012", "22012", false},
    {"22015", "S1000", false}, {"22018", "22005", false}, {"22019", "S1000", false},
    {"22025", "S1000", false}, {"22026", "22026", false}, {"23000", "23000", false},
    {"24000", "24000", false}, {"25000", "25000", false}, {"25S01", "S1000", true},
    {"25S02", "S1000", true},  {"25S03", "S1000", true},  {"28000", "28000", false},
    {"34000", "34000", false}, {"3C000", "3C000", false}, {"3D000", "S1000", false},
    {"3F000", "S1000", false}, {"40001", "40001", false}, {"40002", "S1000", false},
    {"40003", "S1000", false}, {"42000", "37000", false}, {"42S01", "S0001", true},
    {"42S02", "S0002", true},  {"42S11", "S0011", true},  {"42S12", "S0012", true},
    {"42S21", "S0021", true},  {"42S22", "S0022", true},  {"44000", "S1000", false},
    {"HY000", "S1000", false}, {"HY001", "S1001", false}, {"HY003", "S1003", false},
    {"HY004", "S1004", false}, {"HY007", "S1000", false}, {"HY008", "S1008", false},
    {"HY009", "S1009", false}, {"HY010", "S1010", false}, {"HY011", "S1011", false},
    {"HY012", "S1012", false}, {"HY013", "S1000", false}, {"HY014", "S1000", false},
    {"HY015", "S1015", false}, {"HY016", "S1000", false}, {"HY017", "S1000", false},
    {"HY018", "S1000", false}, {"HY019", "S1000", false}, {"HY020", "S1000", false},
    {"HY021", "S1000", false}, {"HY024", "S1000", false}, {"HY090", "S1090", false},
    {"HY091", "S1091", false}, {"HY092", "S1092", false}, {"HY095", "S1095", true},
    {"HY096", "S1096", false}, {"HY097", "S1097", true},  {"HY098", "S1098", true},
    {"HY099", "S1099", true},  {"HY100", "S1100", true},  {"HY101", "S1101", true},
    {"HY103", "S1103", false}, {"HY104", "S1104", false}, {"HY105", "S1105", true},
    {"HY106", "S1106", false}, {"HY107", "S1107", true},  {"HY109", "S1109", true},
    {"HY110", "S1110", true},  {"HY111", "S1111", true},  {"HYC00", "S1C00", false},
    {"HYT00", "S1T00", true},  {"HYT01", "S1T01", true},  {"IM007", "IM007", true},
    {"IM008", "IM008", true},  {"IM009", "IM009", false}, {"IM002", "IM002", true},
};
// Compares the sqlState of each row with kSqlStates, including the number of rows. A wrong odbc2
// text or flag isn't noticed.
static_assert(std::ranges::equal(kSqlStateInfos, Support::kSqlStates, {}, &SqlStateInfo::sqlState));

}  // namespace Kovra::ODBC
