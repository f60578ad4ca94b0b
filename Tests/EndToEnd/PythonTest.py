# What pyodbc makes of the sample data: every column has the Python type that its users expect.
import datetime
import decimal
import os
import unittest

import pyodbc

TEST_DRIVER = os.environ["TEST_DRIVER"]


class PythonTest(unittest.TestCase):
    def test_every_type(self):
        # pyodbc knows no intervals.
        connection = pyodbc.connect("DSN=Drill Sample;CastIntervalToVarchar=1")
        rows = connection.execute("SELECT * FROM sample.types ORDER BY id").fetchall()
        self.assertEqual(
            list(rows[0]),
            [1, True, 1, 2, 3, 4, 1.5, 2.25, decimal.Decimal("12.5"), datetime.date(2024, 2, 29),
             datetime.time(10, 20, 30, 500000), datetime.datetime(2024, 2, 29, 10, 20, 30, 500000),
             rows[0].a_time_tz, rows[0].a_timestamp_tz,  # shown in local time
             "1-2", "3 10:20:30.500", "1-2-3 10:20:30.500", "plain text", "Grüße, 世界 🌍", b"\x00\x01\x7f\x80\xff"])
        self.assertIs(type(rows[0].a_boolean), bool)
        self.assertIs(type(rows[0].a_decimal), decimal.Decimal)
        self.assertEqual(rows[2].a_bigint, 2**63 - 1)
        self.assertEqual(list(rows[3])[1:], [None] * 19)

    def test_catalog_methods(self):
        cursor = pyodbc.connect("DSN=Drill Sample").cursor()
        self.assertEqual([row.table_name for row in cursor.tables(schema="cp")], ["employee.json"])
        self.assertEqual(len(cursor.columns("employee.json").fetchall()), 11)
        self.assertEqual(len(cursor.getTypeInfo().fetchall()), 34)
        # Drill knows nothing of these.
        for rows in (cursor.primaryKeys("types"), cursor.foreignKeys("types"), cursor.statistics("types"),
                     cursor.rowIdColumns("types"), cursor.rowVerColumns("types"), cursor.procedures(),
                     cursor.procedureColumns()):
            self.assertEqual(rows.fetchall(), [])

    def test_parameters(self):
        # pyodbc sends fractions of a second only where SQLGetTypeInfo names them, and this data source has none.
        rows = [(42, 1.5, decimal.Decimal("12.50"), "Grüße, 世界 🌍", b"\x00\xff", datetime.date(2024, 2, 29),
                 datetime.datetime(2024, 2, 29, 10, 20, 30)),
                (-2**63, -1e300, decimal.Decimal("-0.001"), "", b"", datetime.date(1, 1, 1),
                 datetime.datetime(9999, 12, 31, 23, 59, 59)),
                (None,) * 7]
        cursor = pyodbc.connect(DRIVER=TEST_DRIVER).cursor()
        for row in rows:
            self.assertEqual(tuple(cursor.execute("SELECT ?, ?, ?, ?, ?, ?, ?", row).fetchone()), row)
        # This way wants to know the types first.
        cursor.fast_executemany = True
        cursor.executemany("SELECT ?, ?, ?, ?, ?, ?, ? describe -5 8 3p10s3 -9l50 -3l10 91 93;", rows)
        self.assertEqual([tuple(row) for row in cursor.execute("again").fetchall()], rows)

    def test_drill_takes_no_parameters(self):
        with self.assertRaisesRegex(pyodbc.Error, "0 parameter markers|Drill takes no parameters"):
            pyodbc.connect("DSN=Drill Sample").execute("SELECT ?", 1)

    def test_errors_say_why(self):
        with self.assertRaisesRegex(pyodbc.Error, "no such column: nonsense"):
            pyodbc.connect("DSN=Drill Sample").execute("SELECT nonsense")


if __name__ == "__main__":
    unittest.main()
