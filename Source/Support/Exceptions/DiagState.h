#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace Kovra::Support {

// What kind of condition a diagnostic reports. Each value stands for the SQLSTATE of the same place in
// kSqlStates; states that code mentions have a name.
enum DiagState : std::int32_t {
  DIAG_01000 = 0,
  DIAG_01001 = 1,
  DIAG_01002 = 2,
  DIAG_01003 = 3,
  DIAG_01004 = 4,
  DIAG_01006 = 5,
  DIAG_01007 = 6,
  DIAG_01S00 = 7,
  DIAG_01S01 = 8,
  DIAG_01S02 = 9,
  DIAG_01S05 = 10,
  DIAG_01S06 = 11,
  DIAG_01S07 = 12,
  DIAG_01S08 = 13,
  DIAG_01S09 = 14,
  DIAG_07001 = 15,
  DIAG_07002 = 16,
  DIAG_PREPD_STMT_NOT_CURSOR_SPEC = 17,  // 07005
  DIAG_07006 = 18,
  DIAG_INVALID_DSCPTR_INDEX = 19,  // 07009
  DIAG_07S01 = 20,
  DIAG_08001 = 21,
  DIAG_08002 = 22,
  DIAG_08003 = 23,
  DIAG_08004 = 24,
  DIAG_08007 = 25,
  DIAG_08S01 = 26,
  DIAG_21000 = 27,
  DIAG_21S01 = 28,
  DIAG_21S02 = 29,
  DIAG_22001 = 30,
  DIAG_22002 = 31,
  DIAG_22003 = 32,
  DIAG_22007 = 33,
  DIAG_22008 = 34,
  DIAG_22012 = 35,
  DIAG_22015 = 36,
  DIAG_22018 = 37,
  DIAG_INVALID_ESC_CHAR = 38,   // 22019
  DIAG_INVALID_ESC_SQNCE = 39,  // 22025
  DIAG_22026 = 40,
  DIAG_23000 = 41,
  DIAG_INVALID_CURSOR_STATE = 42,  // 24000
  DIAG_25000 = 43,
  DIAG_25S01 = 44,
  DIAG_25S02 = 45,
  DIAG_25S03 = 46,
  DIAG_28000 = 47,
  DIAG_INVALID_CURSOR_NAME = 48,    // 34000
  DIAG_DUPLICATE_CURSOR_NAME = 49,  // 3C000
  DIAG_3D000 = 50,
  DIAG_3F000 = 51,
  DIAG_40001 = 52,
  DIAG_40002 = 53,
  DIAG_40003 = 54,
  DIAG_42000 = 55,
  DIAG_42S01 = 56,
  DIAG_42S02 = 57,
  DIAG_42S11 = 58,
  DIAG_42S12 = 59,
  DIAG_42S21 = 60,
  DIAG_42S22 = 61,
  DIAG_44000 = 62,
  DIAG_GENERAL_ERROR = 63,  // HY000
  DIAG_HY001 = 64,
  DIAG_INVALID_APP_BUFFER_TYPE = 65,  // HY003
  DIAG_INVALID_SQL_DATA_TYPE = 66,    // HY004
  DIAG_STMT_NOT_PREPARED = 67,        // HY007
  DIAG_HY008 = 68,
  DIAG_INVALID_NULL_PTR = 69,  // HY009
  DIAG_FUNC_SQNCE_ERR = 70,    // HY010
  DIAG_HY011 = 71,
  DIAG_INVALID_TRANSACTION_OPCODE = 72,  // HY012
  DIAG_HY013 = 73,
  DIAG_HY014 = 74,
  DIAG_HY015 = 75,
  DIAG_CANT_MODIFY_ROW_DSCPTR = 76,  // HY016
  DIAG_HY017 = 77,
  DIAG_HY018 = 78,
  DIAG_HY019 = 79,
  DIAG_HY020 = 80,
  DIAG_INCONSISTENT_DSCPTR_INFO = 81,      // HY021
  DIAG_INVALID_ATTR_VAL = 82,              // HY024
  DIAG_INVALID_STR_OR_BUFFER_LENGTH = 83,  // HY090
  DIAG_INVALID_DSCPTR_FIELD_IDENT = 84,    // HY091
  DIAG_INVALID_ATTR_OPT_IDENT = 85,        // HY092
  DIAG_HY095 = 86,
  DIAG_HY096 = 87,
  DIAG_HY097 = 88,
  DIAG_HY098 = 89,
  DIAG_HY099 = 90,
  DIAG_HY100 = 91,
  DIAG_HY101 = 92,
  DIAG_HY103 = 93,
  DIAG_INVALID_PRECISION_OR_SCALE = 94,  // HY104
  DIAG_INVALID_PARAM_TYPE = 95,          // HY105
  DIAG_HY106 = 96,
  DIAG_HY107 = 97,
  DIAG_INVALID_CURSOR_POS = 98,  // HY109
  DIAG_HY110 = 99,
  DIAG_HY111 = 100,
  DIAG_OPTL_FEAT_NOT_IMPLD = 101,  // HYC00
  DIAG_HYT00 = 102,
  DIAG_HYT01 = 103,
  DIAG_IM007 = 104,
  DIAG_IM008 = 105,
  DIAG_IM009 = 106,
  DIAG_IM002 = 107,
};

inline constexpr std::array<std::string_view, 108> kSqlStates = {
    "01000", "01001", "01002", "01003", "01004", "01006", "01007", "01S00", "01S01", "01S02", "01S05",
    "01S06", "01S07", "01S08", "01S09", "07001", "07002", "07005", "07006", "07009", "07S01", "08001",
    "08002", "08003", "08004", "08007", "08S01", "21000", "21S01", "21S02", "22001", "22002", "22003",
    "22007", "22008", "22012", "22015", "22018", "22019", "22025", "22026", "23000", "24000", "25000",
    "25S01", "25S02", "25S03", "28000", "34000", "3C000", "3D000", "3F000", "40001", "40002", "40003",
    "42000", "42S01", "42S02", "42S11", "42S12", "42S21", "42S22", "44000", "HY000", "HY001", "HY003",
    "HY004", "HY007", "HY008", "HY009", "HY010", "HY011", "HY012", "HY013", "HY014", "HY015", "HY016",
    "HY017", "HY018", "HY019", "HY020", "HY021", "HY024", "HY090", "HY091", "HY092", "HY095", "HY096",
    "HY097", "HY098", "HY099", "HY100", "HY101", "HY103", "HY104", "HY105", "HY106", "HY107", "HY109",
    "HY110", "HY111", "HYC00", "HYT00", "HYT01", "IM007", "IM008", "IM009", "IM002",
};
static_assert(kSqlStates[DIAG_GENERAL_ERROR] == "HY000" && kSqlStates.back() == "IM002");

// A SQLSTATE of one's own, for conditions that DiagState doesn't know. Not set after construction.
class SqlState {
 public:
  constexpr SqlState() = default;
  constexpr explicit SqlState(DiagState state) : SqlState(kSqlStates[state]) {}
  constexpr explicit SqlState(std::string_view text) {
    for (std::size_t i = 0; i < m_text.size() && i < text.size(); ++i) m_text[i] = text[i];
  }

  constexpr bool IsSet() const { return m_text[0] != 0; }
  constexpr std::string_view GetText() const { return {m_text.data(), IsSet() ? m_text.size() : 0}; }
  constexpr bool operator==(const SqlState&) const = default;

 private:
  std::array<char, 5> m_text{};
};

}  // namespace Kovra::Support
