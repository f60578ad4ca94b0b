#!/usr/bin/python3
"""The server double: a test server that speaks Drill's protocol and serves each SQLite file NAME.db as the schema NAME.

    DrillServer.py [options] FOLDER

The server listens on a free port of 127.0.0.1, prints that port, and exits when its standard input is closed. It
disconnects the clients of other users, because a client can change the databases.

  --port N                 listen on this port
  --tls CERTIFICATE KEY    use TLS; both arguments are PEM files
  --tls-version V          accept only this version of TLS: TLSv1, TLSv1_1, TLSv1_2 or TLSv1_3
  --user NAME:PASSWORD     require a password; repeat the option for several users
  --mechanisms LIST        offer these SASL mechanisms, such as "PLAIN,KERBEROS"; KERBEROS reads the keytab that
                           KRB5_KTNAME names
  --encrypt                encrypt the connection after a KERBEROS login
  --max-wrapped-size N     accept encrypted messages of at most N bytes (default 65536)
  --version V              report this Drill version (default: VERSION in ./drill-server); before 1.10, only the old handshake
                           is supported
  --rpc-version N          require this protocol version (default 5)
  --handshake-delay S      wait S seconds before responding to the handshake
  --idle-timeout S         disconnect a client that supports heartbeats but is idle for S seconds (default 30)

A client can also send each of the next options as a connection property, such as "rowsPerBatch=10". The property
applies to that connection only.

  --dataFolder FOLDER      serve this folder instead
  --rowsPerBatch N         send at most N rows per batch (default 4096)
  --delayMs N              wait N milliseconds before every response and every batch, except while a client connects
  --failAfterBatches N     disconnect after N batches of a query
  --queryIdLast 1          send the response with the query id only after the query has ended
  --padding N              add an unknown field of N bytes to every message
  --fault KIND@N           simulate a fault at the Nth message that the server sends on a connection:
                             silence   send nothing from this message on; with N = 0, not even the TLS handshake
                             close     disconnect instead of sending the message
                             half      disconnect in the middle of the message
                             damage    change a random byte of the message
                             inject    append a forged GET_SERVER_META response, which SASL doesn't wrap
                             success   replace the message with a claim that the SASL login has succeeded
                             reframe   send the message's Kerberos token with the framing of the older token format
                             replay    send the message twice, after SASL has wrapped it
                             drop      discard the message, after SASL has wrapped it
                             alert     shut down TLS, but leave the TCP connection open
                             endtls    do the same, and then send unencrypted bytes endlessly
                             garble    replace the body with one that can't be parsed
                             misroute  use a coordination id that the client hasn't used
                             pings     send pings endlessly instead, and stop reading
                             endless   send a message of 2 GB instead
  --seed N                 the random seed of the fault "damage"

The schema "protocol" has generated tables. In the first four of them, each column NAME has two companions:
NAME_required has the same values without NULL, and NAME_text has the expected string for each value.

  protocol.limits          a column of every type, with its minimum and maximum
  protocol.no_rows         the columns of protocol.limits without rows
  protocol.decimals        a decimal column for every precision, with several scales
  protocol.bits            a BIT column whose batches end before, at and after a byte boundary
  protocol.changing        one column whose type changes from batch to batch, and one whose type is constant
  protocol.nested          maps, lists and other types that clients skip
  protocol.union           a union, whose encoding depends on the version
  protocol.wide            32768 columns
  protocol.renamed         20000 columns, which have other names in each result
  protocol.old_decimals    a decimal in the format of servers before 1.14
  protocol.nothing         no batches, not even one that describes the columns
  protocol.damaged         three batches, and one in which a column has too few values
  protocol.stuck           never responds, neither to a prepare request nor with a query id
  protocol.stalling        sends one batch and then never ends, even if the query is canceled
  protocol.flood           200 batches of 1 MB
  protocol.flood_of_large_batches
                           200 batches of 16 MB, each sent after the client has acknowledged the previous one
  protocol.counters        counts over all connections: flood_batches, refused_logins, cancel_requests, running_queries
                           and overtaken_queries, which still ran when their client sent another query or disconnected
  protocol.handshake       the client's handshake fields and its number of unacknowledged requests, as name and value
"""
import argparse
import asyncio
import os
import re
import socket
import ssl
import struct
import sys
import warnings
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

from Connection import OPTIONS, Connection
from Transport import Stream

REAL_SERVER = Path(__file__).resolve().parents[2] / "drill-server"
REAL_VERSION = re.search('^VERSION = "(.*)"', REAL_SERVER.read_text(), re.MULTILINE)[1]


def is_own_client(writer):
    """Returns whether the client's socket belongs to the user who runs this server. The kernel is asked for that one socket
    (see sock_diag(7)), because /proc/net/tcp takes milliseconds for each connection."""
    client, server = (writer.get_extra_info(name) for name in ("peername", "sockname"))
    sock_diag, by_family, is_request, any_state, any_cookie = 4, 20, 1, 2**32 - 1, 2**64 - 1
    request = struct.pack("=BBxxI", socket.AF_INET, socket.IPPROTO_TCP, any_state) + struct.pack(
        "!HH4s12x4s12x4xQ", client[1], server[1], socket.inet_aton(client[0]), socket.inet_aton(server[0]), any_cookie)
    with socket.socket(socket.AF_NETLINK, socket.SOCK_RAW, sock_diag) as kernel:
        kernel.send(struct.pack("=IHHII", 16 + len(request), by_family, is_request, 0, 0) + request)
        response = kernel.recv(4096)
    if struct.unpack_from("=H", response, 4)[0] != by_family:
        return False
    user, inode = struct.unpack_from("=II", response, 80)
    return user == os.getuid() and inode != 0  # A closed socket has no inode, and seems to be root's.


async def serve(options):
    context = None
    if options.tls and options.fault != "silence@0":
        context = ssl.create_default_context(ssl.Purpose.CLIENT_AUTH)
        context.set_ciphers("DEFAULT@SECLEVEL=0")  # Allow weak ciphers, to test that the client rejects them.
        if options.tls_version:
            warnings.simplefilter("ignore", DeprecationWarning)
            context.minimum_version = context.maximum_version = ssl.TLSVersion[options.tls_version]
        context.load_cert_chain(*options.tls)

    async def accept(reader, writer):
        try:
            if is_own_client(writer):
                await Connection(options, reader, writer).run()
        finally:
            writer.close()

    loop = asyncio.get_running_loop()
    loop.set_default_executor(ThreadPoolExecutor(256))
    server = await asyncio.start_server(accept, "127.0.0.1", options.port, ssl=context)
    print(server.sockets[0].getsockname()[1], flush=True)
    await asyncio.to_thread(sys.stdin.read)
    os._exit(0)  # Don't wait for running queries.


def parse_arguments():
    parser = argparse.ArgumentParser(usage=__doc__)
    parser.add_argument("folder")
    parser.add_argument("--port", type=int, default=0)
    parser.add_argument("--tls", nargs=2)
    parser.add_argument("--tls-version")
    parser.add_argument("--user", action="append", default=[], type=lambda text: text.split(":", 1))
    parser.add_argument("--mechanisms", type=lambda text: text.split(","))
    parser.add_argument("--encrypt", action="store_true")
    parser.add_argument("--max-wrapped-size", type=int, default=Stream.MAX_WRAPPED_SIZE)
    parser.add_argument("--version", default=REAL_VERSION)
    parser.add_argument("--rpc-version", type=int, default=5)
    parser.add_argument("--handshake-delay", type=float, default=0)
    parser.add_argument("--idle-timeout", type=float, default=30)
    for name, (type_, default) in OPTIONS.items():
        parser.add_argument("--" + name, type=type_, default=default)
    options = parser.parse_args()
    options.user = dict(options.user)
    if options.mechanisms is None:
        options.mechanisms = ["PLAIN"] if options.user else []
    return options


if __name__ == "__main__":
    asyncio.run(serve(parse_arguments()))
