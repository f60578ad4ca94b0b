# Tests the driver through pyodbc. The argument, Embedded or RealServer, selects the tests.
import datetime
import decimal
import os
import socket
import sys
import unittest
from pathlib import Path

import pyodbc

sys.path.append(str(Path(__file__).parents[1]))
import ZooKeeperServer  # noqa: E402
from ZooKeeperServer import Messages  # noqa: E402

TEST_DRIVER = os.environ["TEST_DRIVER"]


class Embedded(unittest.TestCase):
    def test_every_type(self):
        # pyodbc doesn't support interval types.
        connection = pyodbc.connect("DSN=Drill Sample;CastIntervalToVarchar=1")
        rows = connection.execute("SELECT * FROM sample.types ORDER BY id").fetchall()
        self.assertEqual(
            list(rows[0]),
            [1, True, 1, 2, 3, 4, 1.5, 2.25, decimal.Decimal("12.5"), datetime.date(2024, 2, 29),
             datetime.time(10, 20, 30, 500000), datetime.datetime(2024, 2, 29, 10, 20, 30, 500000),
             rows[0].a_time_tz, rows[0].a_timestamp_tz,  # These depend on the local time zone.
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
        # Drill has no keys, indexes or procedures.
        for rows in (cursor.primaryKeys("types"), cursor.foreignKeys("types"), cursor.statistics("types"),
                     cursor.rowIdColumns("types"), cursor.rowVerColumns("types"), cursor.procedures(),
                     cursor.procedureColumns()):
            self.assertEqual(rows.fetchall(), [])

    def test_parameters(self):
        # pyodbc sends fractional seconds only if SQLGetTypeInfo reports them, which the test driver doesn't.
        rows = [(42, 1.5, decimal.Decimal("12.50"), "Grüße, 世界 🌍", b"\x00\xff", datetime.date(2024, 2, 29),
                 datetime.datetime(2024, 2, 29, 10, 20, 30)),
                (-2**63, -1e300, decimal.Decimal("-0.001"), "", b"", datetime.date(1, 1, 1),
                 datetime.datetime(9999, 12, 31, 23, 59, 59)),
                (None,) * 7]
        cursor = pyodbc.connect(f"DRIVER={TEST_DRIVER}").cursor()
        for row in rows:
            self.assertEqual(tuple(cursor.execute("SELECT ?, ?, ?, ?, ?, ?, ?", row).fetchone()), row)
        # With fast_executemany, pyodbc calls SQLDescribeParam, so the statement has to describe its parameters.
        cursor.fast_executemany = True
        cursor.executemany("SELECT ?, ?, ?, ?, ?, ?, ? describe -5 8 3p10s3 -9l50 -3l10 91 93;", rows)
        self.assertEqual([tuple(row) for row in cursor.execute("again").fetchall()], rows)

    def test_drill_takes_no_parameters(self):
        with self.assertRaisesRegex(pyodbc.Error, "0 parameter markers|Drill takes no parameters"):
            pyodbc.connect("DSN=Drill Sample").execute("SELECT ?", 1)

    def test_errors_give_the_reason(self):
        with self.assertRaisesRegex(pyodbc.Error, "no such column: nonsense"):
            pyodbc.connect("DSN=Drill Sample").execute("SELECT nonsense")


class RealServer(unittest.TestCase):
    def setUp(self):
        host, port = os.environ["DRILL_SERVER"].split(":")
        self.cursor = pyodbc.connect(f"DSN=Drill Sample;Host={host};Port={port};CastIntervalToVarchar=1;"
                                     "AdvancedProperties={HandshakeTimeout=60};"
                                     + os.environ["DRILL_LOGIN"], autocommit=True).cursor()

    def test_every_type(self):
        values = {
            "true": True, "CAST(3 AS INT)": 3, "9223372036854775807": 2**63 - 1, "CAST(1.5 AS FLOAT)": 1.5,
            "CAST(2.25 AS DOUBLE)": 2.25, "CAST('12.5' AS DECIMAL(38, 10))": decimal.Decimal("12.5"),
            "DATE '2024-02-29'": datetime.date(2024, 2, 29), "TIME '10:20:30.5'": datetime.time(10, 20, 30, 500000),
            "TIMESTAMP '2024-02-29 10:20:30.5'": datetime.datetime(2024, 2, 29, 10, 20, 30, 500000),
            "INTERVAL '1-2' YEAR TO MONTH": "1-2", "'Grüße, 世界 🌍'": "Grüße, 世界 🌍",
            "CONVERT_TO('ab', 'UTF8')": b"ab", "CAST(NULL AS INT)": None,
            "'" + "🌍" * 1500 + "'": "🌍" * 1500}  # pyodbc reads this string in several parts
        row = self.cursor.execute("SELECT " + ", ".join(values)).fetchone()
        self.assertEqual([(type(value), value) for value in row], [(type(value), value) for value in values.values()])

    def test_catalog_methods(self):
        self.cursor.execute(
            "CREATE VIEW dfs.tmp.python_view AS SELECT CAST(1 AS INT) AS id, CAST('Ada' AS VARCHAR(9)) AS name")
        self.addCleanup(self.cursor.execute, "DROP VIEW dfs.tmp.python_view")
        self.assertEqual([row[1:4] for row in self.cursor.tables("python%")], [("dfs.tmp", "python_view", "VIEW")])
        self.assertEqual([(row.column_name, row.data_type) for row in self.cursor.columns("python_view")],
                         [("id", pyodbc.SQL_INTEGER), ("name", pyodbc.SQL_VARCHAR)])

    def test_errors_give_the_reason(self):
        with self.assertRaisesRegex(pyodbc.Error, "Object 'nonsense' not found"):
            self.cursor.execute("SELECT * FROM nonsense")

    def test_other_users_are_kept_out(self):
        zookeeper = ZooKeeperServer.Client(int(os.environ["DRILL_ZOOKEEPER"].split(":")[1]))
        for parent in ("", "/zookeeper", "/zookeeper/quota", os.environ["DRILL_CLUSTER"]):
            with self.assertRaisesRegex(RuntimeError, "error -102"):  # no permission
                zookeeper.create(parent + "/planted")
        # The control and data ports disconnect a client that sends a request before it has logged in.
        port = int(os.environ["DRILL_SERVER"].split(":")[1])
        for number, handshake in ((port + 1, b"\x08\x03\x1a\x05\x0a\x01x\x18\x01"), (port + 2, b"\x08\x04")):
            with socket.create_connection(("127.0.0.1", number), 10) as client:
                client.sendall(Messages.to_wire(Messages.REQUEST, 1, Messages.HANDSHAKE, handshake))
                self.assertIn(b"plain", client.recv(100))
                client.sendall(Messages.to_wire(Messages.REQUEST, 2, 3))
                self.assertEqual(client.recv(100), b"")


if __name__ == "__main__":
    unittest.main()
