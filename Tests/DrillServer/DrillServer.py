#!/usr/bin/python3
"""A Drill server for tests: serves a folder of SQLite databases, each NAME.db as the schema NAME.

    DrillServer.py [options] FOLDER

listens on a free port of 127.0.0.1, prints its number, and ends when its standard input does.

  --port N                 listen on this port
  --tls CERTIFICATE KEY    speak TLS; both are PEM files
  --tls-version V          speak only this version of TLS: TLSv1, TLSv1_1, TLSv1_2 or TLSv1_3
  --user NAME:PASSWORD     ask for a password; may be given for several users
  --mechanisms LIST        offer these ways to authenticate, as "PLAIN,KERBEROS"; KERBEROS takes its key from the file
                           that KRB5_KTNAME names
  --encrypt                encrypt what follows the authentication with KERBEROS
  --version V              be this version, 1.21.0 unless given. Before 1.10 it knows only the old handshake
  --rpc-version N          speak another version of the protocol
  --handshake-delay S      wait so many seconds before answering the handshake
  --idle-timeout SECONDS   hang up on clients that say nothing for so long, 30 unless given

Each of these can also be a property that the client sends, as "rowsPerBatch=10". It then holds for that connection:

  --dataFolder FOLDER      serve this one instead
  --rowsPerBatch N         4096 unless given
  --delayMs N              wait before every answer and every batch, but not while a client connects
  --failAfterBatches N     hang up after so many batches of a query
  --namesLate 1            tell a query's name only after its end
  --fault KIND@N           misbehave when the Nth message is to be sent on a connection:
                             silence   say nothing any more, from before TLS if N is 0
                             close     hang up instead
                             half      hang up in the middle of it
                             damage    change a random byte of it
                             inject    append a forged answer to GET_SERVER_META, which SASL doesn't wrap
                             success   claim instead that the SASL login has succeeded
                             reframe   send its Kerberos token in the framing of old tokens
                             replay    send it twice, after SASL has wrapped it
                             drop      leave it out, after SASL has wrapped it
                             endtls    end TLS instead, and send other bytes without end
                             garble    send it with a body that can't be parsed
                             misroute  send it with a coordination id that the client hasn't used
                             pings     send pings without end instead, and read nothing
                             endless   send a message of 2 GB instead
  --seed N                 other random bytes

Tables that aren't in the databases. Of a column NAME, NAME_required holds the same values and no NULL, and NAME_text
how both read as text:

  protocol.limits          a column of every type, with its least and greatest values; protocol.no_rows has no rows
  protocol.decimals        one for every number of digits, with and without a scale
  protocol.bits            one whose batches end in the middle of a byte, or don't
  protocol.changing        one that changes its type from batch to batch, beside one that stays
  protocol.nested          maps, lists and what else clients pass over, or JSON text for who asks for that
  protocol.old_decimals    a decimal as servers before 1.14 send it
  protocol.nothing         not even a batch that describes the columns
  protocol.stuck           never answers, not even to a prepare
  protocol.stalling        one batch; after it the query never ends, even if it is cancelled
  protocol.flood           200 batches of 1 MB
  protocol.counters        flood_batches and refused_logins, counted over all connections
  protocol.handshake       what the client said of itself, and how many messages it hasn't answered: name and value
"""
import argparse
import asyncio
import os
import ssl
import sys
import warnings
from concurrent.futures import ThreadPoolExecutor

from Connection import OPTIONS, Connection


async def serve(options):
    context = None
    if options.tls and options.fault != "silence@0":
        context = ssl.create_default_context(ssl.Purpose.CLIENT_AUTH)
        context.set_ciphers("DEFAULT@SECLEVEL=0")  # It is for the client to refuse what is weak.
        if options.tls_version:
            warnings.simplefilter("ignore", DeprecationWarning)
            context.minimum_version = context.maximum_version = ssl.TLSVersion[options.tls_version]
        context.load_cert_chain(*options.tls)

    async def accept(reader, writer):
        try:
            await Connection(options, reader, writer).run()
        finally:
            writer.close()

    loop = asyncio.get_running_loop()
    loop.set_default_executor(ThreadPoolExecutor(256))
    server = await asyncio.start_server(accept, "127.0.0.1", options.port, ssl=context)
    print(server.sockets[0].getsockname()[1], flush=True)
    await asyncio.to_thread(sys.stdin.read)
    os._exit(0)  # without waiting for queries


def parse_arguments():
    parser = argparse.ArgumentParser(usage=__doc__)
    parser.add_argument("folder")
    parser.add_argument("--port", type=int, default=0)
    parser.add_argument("--tls", nargs=2)
    parser.add_argument("--tls-version")
    parser.add_argument("--user", action="append", default=[], type=lambda text: text.split(":", 1))
    parser.add_argument("--mechanisms", type=lambda text: text.split(","))
    parser.add_argument("--encrypt", action="store_true")
    parser.add_argument("--version", default="1.21.0")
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
