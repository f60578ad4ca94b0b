#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace Kovra::Support {

// The SQLSTATEs that the driver knows. Each row gives the DiagState enumerator, the SQLSTATEs for ODBC 3 and
// for ODBC 2 applications, and the SubclassOrigin. Add new rows at the end, because logs show a DiagState by
// its number.
#define KOVRA_SQL_STATES(ROW)                                   \
  ROW(DIAG_01000, "01000", "01000", Iso)                        \
  ROW(DIAG_01001, "01001", "01000", Iso)                        \
  ROW(DIAG_01002, "01002", "01002", Iso)                        \
  ROW(DIAG_01003, "01003", "01000", Iso)                        \
  ROW(DIAG_01004, "01004", "01004", Iso)                        \
  ROW(DIAG_01006, "01006", "01006", Iso)                        \
  ROW(DIAG_01007, "01007", "01000", Iso)                        \
  ROW(DIAG_01S00, "01S00", "01S00", Odbc)                       \
  ROW(DIAG_01S01, "01S01", "01S01", Odbc)                       \
  ROW(DIAG_01S02, "01S02", "01S02", Odbc)                       \
  ROW(DIAG_01S05, "01S05", "01S05", Iso)                        \
  ROW(DIAG_01S06, "01S06", "01000", Odbc)                       \
  ROW(DIAG_01S07, "01S07", "01000", Odbc)                       \
  ROW(DIAG_01S08, "01S08", "01000", Iso)                        \
  ROW(DIAG_01S09, "01S09", "01000", Iso)                        \
  ROW(DIAG_07001, "07001", "07001", Iso)                        \
  ROW(DIAG_07002, "07002", "S1000", Iso)                        \
  ROW(DIAG_PREPD_STMT_NOT_CURSOR_SPEC, "07005", "24000", Iso)   \
  ROW(DIAG_07006, "07006", "07006", Iso)                        \
  ROW(DIAG_INVALID_DSCPTR_INDEX, "07009", "S1002", Iso)         \
  ROW(DIAG_07S01, "07S01", "S1000", Odbc)                       \
  ROW(DIAG_08001, "08001", "08001", Iso)                        \
  ROW(DIAG_08002, "08002", "08002", Iso)                        \
  ROW(DIAG_08003, "08003", "08003", Iso)                        \
  ROW(DIAG_08004, "08004", "08004", Iso)                        \
  ROW(DIAG_08007, "08007", "08007", Iso)                        \
  ROW(DIAG_08S01, "08S01", "08S01", Odbc)                       \
  ROW(DIAG_21000, "21000", "21000", Iso)                        \
  ROW(DIAG_21S01, "21S01", "21S01", Odbc)                       \
  ROW(DIAG_21S02, "21S02", "21S02", Odbc)                       \
  ROW(DIAG_22001, "22001", "22001", Iso)                        \
  ROW(DIAG_22002, "22002", "S1000", Iso)                        \
  ROW(DIAG_22003, "22003", "22003", Iso)                        \
  ROW(DIAG_22007, "22007", "S1000", Iso)                        \
  ROW(DIAG_22008, "22008", "22008", Iso)                        \
  ROW(DIAG_22012, "22012", "22012", Iso)                        \
  ROW(DIAG_22015, "22015", "S1000", Iso)                        \
  ROW(DIAG_22018, "22018", "22005", Iso)                        \
  ROW(DIAG_INVALID_ESC_CHAR, "22019", "S1000", Iso)             \
  ROW(DIAG_INVALID_ESC_SQNCE, "22025", "S1000", Iso)            \
  ROW(DIAG_22026, "22026", "22026", Iso)                        \
  ROW(DIAG_23000, "23000", "23000", Iso)                        \
  ROW(DIAG_INVALID_CURSOR_STATE, "24000", "24000", Iso)         \
  ROW(DIAG_25000, "25000", "25000", Iso)                        \
  ROW(DIAG_25S01, "25S01", "S1000", Odbc)                       \
  ROW(DIAG_25S02, "25S02", "S1000", Odbc)                       \
  ROW(DIAG_25S03, "25S03", "S1000", Odbc)                       \
  ROW(DIAG_28000, "28000", "28000", Iso)                        \
  ROW(DIAG_INVALID_CURSOR_NAME, "34000", "34000", Iso)          \
  ROW(DIAG_DUPLICATE_CURSOR_NAME, "3C000", "3C000", Iso)        \
  ROW(DIAG_3D000, "3D000", "S1000", Iso)                        \
  ROW(DIAG_3F000, "3F000", "S1000", Iso)                        \
  ROW(DIAG_40001, "40001", "40001", Iso)                        \
  ROW(DIAG_40002, "40002", "S1000", Iso)                        \
  ROW(DIAG_40003, "40003", "S1000", Iso)                        \
  ROW(DIAG_42000, "42000", "37000", Iso)                        \
  ROW(DIAG_42S01, "42S01", "S0001", Odbc)                       \
  ROW(DIAG_42S02, "42S02", "S0002", Odbc)                       \
  ROW(DIAG_42S11, "42S11", "S0011", Odbc)                       \
  ROW(DIAG_42S12, "42S12", "S0012", Odbc)                       \
  ROW(DIAG_42S21, "42S21", "S0021", Odbc)                       \
  ROW(DIAG_42S22, "42S22", "S0022", Odbc)                       \
  ROW(DIAG_44000, "44000", "S1000", Iso)                        \
  ROW(DIAG_GENERAL_ERROR, "HY000", "S1000", Iso)                \
  ROW(DIAG_HY001, "HY001", "S1001", Iso)                        \
  ROW(DIAG_INVALID_APP_BUFFER_TYPE, "HY003", "S1003", Iso)      \
  ROW(DIAG_INVALID_SQL_DATA_TYPE, "HY004", "S1004", Iso)        \
  ROW(DIAG_STMT_NOT_PREPARED, "HY007", "S1000", Iso)            \
  ROW(DIAG_HY008, "HY008", "S1008", Iso)                        \
  ROW(DIAG_INVALID_NULL_PTR, "HY009", "S1009", Iso)             \
  ROW(DIAG_FUNC_SQNCE_ERR, "HY010", "S1010", Iso)               \
  ROW(DIAG_HY011, "HY011", "S1011", Iso)                        \
  ROW(DIAG_INVALID_TRANSACTION_OPCODE, "HY012", "S1012", Iso)   \
  ROW(DIAG_HY013, "HY013", "S1000", Iso)                        \
  ROW(DIAG_HY014, "HY014", "S1000", Iso)                        \
  ROW(DIAG_HY015, "HY015", "S1015", Iso)                        \
  ROW(DIAG_CANT_MODIFY_ROW_DSCPTR, "HY016", "S1000", Iso)       \
  ROW(DIAG_HY017, "HY017", "S1000", Iso)                        \
  ROW(DIAG_HY018, "HY018", "S1000", Iso)                        \
  ROW(DIAG_HY019, "HY019", "S1000", Iso)                        \
  ROW(DIAG_HY020, "HY020", "S1000", Iso)                        \
  ROW(DIAG_INCONSISTENT_DSCPTR_INFO, "HY021", "S1000", Iso)     \
  ROW(DIAG_INVALID_ATTR_VAL, "HY024", "S1000", Iso)             \
  ROW(DIAG_INVALID_STR_OR_BUFFER_LENGTH, "HY090", "S1090", Iso) \
  ROW(DIAG_INVALID_DSCPTR_FIELD_IDENT, "HY091", "S1091", Iso)   \
  ROW(DIAG_INVALID_ATTR_OPT_IDENT, "HY092", "S1092", Iso)       \
  ROW(DIAG_HY095, "HY095", "S1095", Odbc)                       \
  ROW(DIAG_HY096, "HY096", "S1096", Iso)                        \
  ROW(DIAG_HY097, "HY097", "S1097", Odbc)                       \
  ROW(DIAG_HY098, "HY098", "S1098", Odbc)                       \
  ROW(DIAG_HY099, "HY099", "S1099", Odbc)                       \
  ROW(DIAG_HY100, "HY100", "S1100", Odbc)                       \
  ROW(DIAG_HY101, "HY101", "S1101", Odbc)                       \
  ROW(DIAG_HY103, "HY103", "S1103", Iso)                        \
  ROW(DIAG_INVALID_PRECISION_OR_SCALE, "HY104", "S1104", Iso)   \
  ROW(DIAG_INVALID_PARAM_TYPE, "HY105", "S1105", Odbc)          \
  ROW(DIAG_HY106, "HY106", "S1106", Iso)                        \
  ROW(DIAG_HY107, "HY107", "S1107", Odbc)                       \
  ROW(DIAG_INVALID_CURSOR_POS, "HY109", "S1109", Odbc)          \
  ROW(DIAG_HY110, "HY110", "S1110", Odbc)                       \
  ROW(DIAG_HY111, "HY111", "S1111", Odbc)                       \
  ROW(DIAG_OPTL_FEAT_NOT_IMPLD, "HYC00", "S1C00", Iso)          \
  ROW(DIAG_HYT00, "HYT00", "S1T00", Odbc)                       \
  ROW(DIAG_HYT01, "HYT01", "S1T01", Odbc)                       \
  ROW(DIAG_IM007, "IM007", "IM007", Odbc)                       \
  ROW(DIAG_IM008, "IM008", "IM008", Odbc)                       \
  ROW(DIAG_IM009, "IM009", "IM009", Iso)                        \
  ROW(DIAG_IM002, "IM002", "IM002", Odbc)

// Identifies the SQLSTATE of an error or a warning. It is also an index into kSqlStates.
enum DiagState : std::int32_t {
#define KOVRA_ENUMERATOR(name, text, odbc2Text, origin) name,
  KOVRA_SQL_STATES(KOVRA_ENUMERATOR)
#undef KOVRA_ENUMERATOR
};

// The value of SQL_DIAG_SUBCLASS_ORIGIN: "ISO 9075" or "ODBC 3.0".
enum class SubclassOrigin { Iso, Odbc };

struct SqlStateInfo {
  std::string_view text;
  std::string_view odbc2Text;
  SubclassOrigin subclassOrigin;
};

inline constexpr SqlStateInfo kSqlStates[] = {
#define KOVRA_INFO(name, text, odbc2Text, origin) {text, odbc2Text, SubclassOrigin::origin},
    KOVRA_SQL_STATES(KOVRA_INFO)
#undef KOVRA_INFO
};

// The five characters of a SQLSTATE, which need not be in kSqlStates. A default-constructed SqlState is not
// set.
class SqlState {
 public:
  constexpr SqlState() = default;
  constexpr explicit SqlState(DiagState state) : SqlState(kSqlStates[state].text) {}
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
