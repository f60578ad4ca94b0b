// Writes ParquetMaps.parquet for NestedTest.cpp, because Drill can't create a value of Parquet's type MAP.
//   java -cp "$HOME/.cache/halvo/drill-1.22.0/*" ParquetMaps.java
import org.apache.hadoop.fs.Path;
import org.apache.parquet.example.data.Group;
import org.apache.parquet.example.data.simple.SimpleGroup;
import org.apache.parquet.hadoop.example.ExampleParquetWriter;
import org.apache.parquet.schema.MessageTypeParser;

class ParquetMaps {
  public static void main(String[] arguments) throws Exception {
    var schema = MessageTypeParser.parseMessageType("""
        message rows {
          required int32 id;
          required group m (MAP) {
            repeated group key_value { required binary key (UTF8); optional int32 value; }
          }
        }""");
    try (var writer = ExampleParquetWriter.builder(new Path("ParquetMaps.parquet")).withType(schema).build()) {
      for (int id = 0; id < 3; ++id) {
        Group row = new SimpleGroup(schema).append("id", id), map = row.addGroup("m");
        for (int i = 0; i < id; ++i) {
          Group entry = map.addGroup("key_value").append("key", "k" + i);
          if (i > 0) entry.append("value", i);  // The first value is NULL.
        }
        writer.write(row);
      }
    }
  }
}
