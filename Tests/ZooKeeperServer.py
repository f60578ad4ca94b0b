#!/usr/bin/python3
"""Runs Debian's ZooKeeper and registers Drill servers in it.

    ZooKeeperServer.py PATH=HOST:PORT:STATE...

ZooKeeper listens on a free port of 127.0.0.1. The script prints that port and exits when its standard input is closed.

Each argument registers one server under the path of its cluster, such as "/drill/drillbits1". STATE is 0 (starting),
1 (online), 2 (quiescent), 3 (offline), or empty for a server that reports no state. "%00" in HOST stands for a NUL.
PATH=damaged registers a node that can't be parsed, and PATH=empty registers a node without an endpoint.
"""
import socket
import struct
import subprocess
import sys
import tempfile
import time
from pathlib import Path
from urllib.parse import unquote

sys.path.append(str(Path(__file__).parent / "DrillServer"))
import Messages  # noqa: E402

JARS = ["zookeeper", "zookeeper-jute", "slf4j-simple"]
CONFIGURATION = """
dataDir={folder}
clientPortAddress=127.0.0.1
clientPort={port}
admin.enableServer=false
"""
CREATE, NODE_EXISTS = 1, -110
OPEN_ACL = struct.pack("!ii", 1, 31) + struct.pack("!i5si6s", 5, b"world", 6, b"anyone")


class Client:
    """A minimal ZooKeeper client that can only create nodes."""

    def __init__(self, port):
        # While ZooKeeper starts, it may accept a connection and never respond, so the first timeout is short.
        self._socket = socket.create_connection(("127.0.0.1", port), timeout=1)
        self._request(struct.pack("!iqiqi16s", 0, 0, 10_000, 0, 16, b""))
        self._socket.settimeout(30)

    def _request(self, message):
        self._socket.sendall(struct.pack("!i", len(message)) + message)
        size, = struct.unpack("!i", self._receive(4))
        return self._receive(size)

    def _receive(self, size):
        data = self._socket.recv(size, socket.MSG_WAITALL)
        if len(data) < size:
            raise ConnectionError("ZooKeeper closed the connection")
        return data

    def create(self, path, data=b""):
        path = path.encode()
        response = self._request(struct.pack("!iii", 1, CREATE, len(path)) + path + struct.pack("!i", len(data)) +
                                 data + OPEN_ACL + struct.pack("!i", 0))
        error, = struct.unpack("!i", response[12:16])
        if error not in (0, NODE_EXISTS):
            raise RuntimeError(f"ZooKeeper returned error {error}")


def start(folder):
    """Starts ZooKeeper and returns its process, its port and a connected client. Retries with another port if a
    different process takes the port first."""
    for _ in range(10):
        with socket.socket() as any_port:
            any_port.bind(("127.0.0.1", 0))
            port = any_port.getsockname()[1]
        file, log = Path(folder, "zoo.cfg"), Path(folder, "log")
        file.write_text(CONFIGURATION.format(folder=folder, port=port))
        with open(log, "w") as output:
            server = subprocess.Popen(
                ["java", "-Xmx64m", "-XX:+UseSerialGC", "-XX:TieredStopAtLevel=1",
                 "-cp", ":".join(f"/usr/share/java/{jar}.jar" for jar in JARS),
                 "org.apache.zookeeper.server.quorum.QuorumPeerMain", file], stderr=output)
        while server.poll() is None:
            try:
                return server, port, Client(port)
            except OSError:
                time.sleep(0.05)
    sys.exit("ZooKeeper didn't start: " + log.read_text())


def encode_node(number, address):
    if address == "damaged":
        return b"\xff"
    instance = Messages.ServiceInstance(id=str(number), time=1)
    if address != "empty":
        host, drill_port, state = address.rsplit(":", 2)
        instance.endpoint.address, instance.endpoint.user_port = unquote(host), int(drill_port)
        if state:
            instance.endpoint.state = int(state)
    return instance.SerializeToString()


def register(client, servers):
    for number, server in enumerate(servers):
        path, _, address = server.partition("=")
        parts = path.strip("/").split("/")
        for end in range(1, len(parts) + 1):
            client.create("/" + "/".join(parts[:end]))
        client.create(f"{path}/{number}", encode_node(number, address))


def main():
    with tempfile.TemporaryDirectory() as folder:
        server, port, client = start(folder)
        try:
            register(client, sys.argv[1:])
            print(port, flush=True)
            sys.stdin.read()
        finally:
            server.kill()
            server.wait()


if __name__ == "__main__":
    main()
