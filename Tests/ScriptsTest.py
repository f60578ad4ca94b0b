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

    def run_with_isql(self, isql, sql):
        """Returns the output of ./run with a shell command in place of isql."""
        (self.folder / "isql").write_text(f"#!/bin/sh\n{isql}\n")
        (self.folder / "isql").chmod(0o700)
        environment = {"PATH": f"{self.folder}:{os.environ['PATH']}", "DRILL_WORKSPACE": f"{self.folder}/workspace",
                       "DRILL_SERVER": "localhost:1", "DRILL_LOGIN": ""}
        return subprocess.run([PROJECT / "run", "--started-server", sql], env=environment, text=True,
                              stdout=subprocess.PIPE).stdout

    def test_run_removes_only_comments(self):
        for sql, sent in (("SELECT 'http://x', '--' -- comment", "SELECT 'http://x', '--'"),
                          ("SELECT `a//b` // comment\nFROM \"c--d\"", "SELECT `a//b`  FROM \"c--d\""),
                          ("SELECT E'it\\'s -- text' /* a -- b */", "SELECT E'it\\'s -- text' /* a -- b */")):
            self.assertEqual(self.run_with_isql("cat", sql).strip(), sent)

    def test_run_prints_each_row_on_one_line(self):
        for rows, printed in (
                ('n\x1fmap\n1\x1f{\n  "a" : {\n    "b" : 2\n  },\n  "c" : 3\n}\n',
                 'n | map\n1 | { "a" : { "b" : 2 }, "c" : 3 }\n'),
                ("text\na,\n  b\n{\n  c\n}\n", "text\na,\n  b\n{\n  c\n}\n"),
                ("NULL\n\n\n", "NULL\n\n\n")):
            (self.folder / "rows").write_text(rows)
            self.assertEqual(self.run_with_isql(f"cat '{self.folder}/rows'", "SELECT 1"), printed)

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
