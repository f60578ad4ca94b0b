// When several threads end transactions on one connection, unixODBC asks the driver for
// SQL_CURSOR_COMMIT_BEHAVIOR on each of them, and has every answer written to the same place.
extern "C" const char* __tsan_default_suppressions() { return "race:Kovra::ODBC::ValueOut::WriteNumber\n"; }
