# Tests the project's scripts without starting a Drill server.
import os
import socket
import subprocess
import sys
import tempfile
import unittest
from pathlib import Path

PROJECT = Path(__file__).resolve().parents[1]
sys.path.append(str(PROJECT / "Tests/DrillServer"))
from DrillServer import REAL_VERSION  # noqa: E402


class Scripts(unittest.TestCase):
    def setUp(self):
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory()))

    def test_halvo_query_prints_each_row_on_one_line(self):
        whole = "UseLegacyBinaryAndCharacterRetrievalBehavior=1"
        for properties, statements, output, message_count, status in (
                ("StringColumnLength=2", ["SELECT 'abc' AS a UNION ALL SELECT 'def' UNION ALL SELECT 'g'"],
                 "a\nab\nde\ng\n", 1, 0),
                (whole, ["SELECT hex(zeroblob(50000)) AS a -- comment"], f"a\n{100_000 * '0'}\n", 0, 0),
                ("", ["""SELECT '{\n  "x" : 1\r\n}' AS é, '[ERROR] --' AS b, NULL AS c UNION ALL SELECT '', 'ü', 0"""],
                 'é           | b          | c\n{ "x" : 1 } | [ERROR] -- | \n            | ü          | 0\n', 0, 0),
                ("", ["SELECT NULL AS a UNION ALL SELECT ''"], "a\n\n\n", 0, 0),
                ("", ["SELECT 1 AS a;", "SELECT 23 AS b", "SELECT x", "SELECT 5"], "a\n1\nb\n23\n", 1, 1)):
            query = subprocess.run([os.environ["HALVO_QUERY"], f"DSN=Drill Sample;AdvancedProperties={properties}",
                                    *statements], text=True, capture_output=True)
            self.assertEqual((query.stdout, query.stderr.count("[Kovra]"), query.returncode),
                             (output, message_count, status))

    def run_drill_server(self, *command, cache=None):
        """Returns the exit status of a command that ./drill-server runs."""
        environment = {**os.environ, "XDG_CACHE_HOME": str(cache)} if cache else os.environ
        status = subprocess.run([PROJECT / "drill-server", "--no-download", "--servers=0", *command], env=environment,
                                stderr=subprocess.DEVNULL).returncode
        if status == 77:
            self.skipTest("The Drill server hasn't been downloaded.")
        return status

    def test_drill_server_returns_the_status_of_its_command(self):
        self.assertEqual(self.run_drill_server("sh", "-c", "exit 3"), 3)
        self.assertEqual(self.run_drill_server("sh", "-c", "kill $$"), 128 + 15)

    def test_drill_server_refuses_jars_that_others_can_change(self):
        for mode, status in ((0o755, 0), (0o1777, 0), (0o777, 1)):
            cache = self.folder / f"{mode:o}"
            (cache / f"halvo/drill-{REAL_VERSION}").mkdir(parents=True)
            cache.chmod(mode)
            self.assertEqual(self.run_drill_server("true", cache=cache), status)

    @unittest.skipUnless(os.getuid() == 0, "needs root")
    def test_the_server_double_disconnects_other_users(self):
        with subprocess.Popen([PROJECT / "Tests/DrillServer/DrillServer.py", self.folder], stdin=subprocess.PIPE,
                              stdout=subprocess.PIPE, text=True) as server, socket.socket() as own:
            port = int(server.stdout.readline())
            os.seteuid(65534)
            with socket.socket() as foreign:
                os.seteuid(0)
                for client in (foreign, own):
                    client.connect(("127.0.0.1", port))
                self.assertEqual(foreign.recv(1), b"")
                own.settimeout(1)
                self.assertRaises(TimeoutError, own.recv, 1)


if __name__ == "__main__":
    unittest.main()
