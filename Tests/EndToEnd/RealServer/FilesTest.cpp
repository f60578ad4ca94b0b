/*
 * Writes the same row as CSV, JSON and Parquet and expects equal names and text from each, both
 * directly and prepared.
 */
#include "RealServer.h"

namespace Kovra {
namespace {

TEST_F(RealServer, ReadsCsvJsonAndParquetFiles) {
  // The emoji takes four bytes in UTF-8 and two units in UTF-16, so it also tests surrogate pairs.
  WriteFile("t.csvh", "id,name\n1,Grüße 🌍\n");
  WriteFile("t.json", R"({"id": 1, "name": "Grüße 🌍"})");
  WriteParquet("parquet", "SELECT 1 AS id, 'Grüße 🌍' AS name");
  for (const char* name : {"t.csvh", "t.json", "parquet"}) {
    for (const Execution execution : kExecutions) {
      const Table table = Query(application, "SELECT id, name FROM " + GetTable(name), execution);
      EXPECT_EQ(table.names, (Row{"id", "name"})) << name << ", " << execution;
      EXPECT_EQ(table.rows, (Rows{{"1", "Grüße 🌍"}})) << name << ", " << execution;
    }
  }
}

}  // namespace
}  // namespace Kovra
