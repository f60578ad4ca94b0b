#!/usr/bin/python3
"""Debian's ZooKeeper with Drill servers in it.

    ZooKeeperServer.py PATH=HOST:PORT:STATE...

registers each server under the path of its cluster, "/drill/drillbits1" for one, with a state (0 starting, 1 online,
2 leaving, 3 offline, or nothing for servers that don't say), listens on a free port of 127.0.0.1, prints its number,
and ends when its standard input does. "%00" in a host is a NUL. PATH=damaged registers a node that can't be parsed,
and PATH=empty one without an endpoint.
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
EVERYBODY = struct.pack("!ii", 1, 31) + struct.pack("!i5si6s", 5, b"world", 6, b"anyone")


class Client:
    """Makes nodes."""

    def __init__(self, port):
        # While it starts, ZooKeeper can forget whom it has accepted.
        self._socket = socket.create_connection(("127.0.0.1", port), timeout=1)
        self._ask(struct.pack("!iqiqi16s", 0, 0, 10_000, 0, 16, b""))
        self._socket.settimeout(30)

    def _ask(self, message):
        self._socket.sendall(struct.pack("!i", len(message)) + message)
        size, = struct.unpack("!i", self._receive(4))
        return self._receive(size)

    def _receive(self, size):
        data = self._socket.recv(size, socket.MSG_WAITALL)
        if len(data) < size:
            raise ConnectionError("ZooKeeper hung up")
        return data

    def create(self, path, data=b""):
        path = path.encode()
        answer = self._ask(struct.pack("!iii", 1, CREATE, len(path)) + path + struct.pack("!i", len(data)) + data +
                           EVERYBODY + struct.pack("!i", 0))
        error, = struct.unpack("!i", answer[12:16])
        if error not in (0, NODE_EXISTS):
            raise RuntimeError(f"ZooKeeper's error {error}")


def start(folder):
    """ZooKeeper, its port, and a client of it. Another process can take the port before it does, then the next is
    tried."""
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
    sys.exit("ZooKeeper doesn't start: " + log.read_text())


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
