// Suppresses a data race that unixODBC causes. When several threads end transactions on one connection, each
// of them calls SQLGetInfo for SQL_CURSOR_COMMIT_BEHAVIOR with the same output buffer.
// The function must be exported, or the sanitizer's shared library doesn't find it.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  return "race:Kovra::ODBC::ValueOut::WriteNumber\n";
}
