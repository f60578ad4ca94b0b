#!/usr/bin/python3
"""A Drill server for tests: serves a folder of SQLite databases, each NAME.db as the schema NAME.

    DrillServer.py [options] FOLDER

listens on a free port of 127.0.0.1, prints its number, and ends when its standard input does.

  --port N                 listen on this port
  --tls CERTIFICATE KEY    speak TLS; both are PEM files
  --tls-version V          only this version: 1.2 or 1.3
  --user NAME:PASSWORD     ask for a password; may be given for several users
  --mechanisms LIST        offer these ways to authenticate, as "PLAIN,KERBEROS"; KERBEROS takes its key from the file
                           that KRB5_KTNAME names
  --encrypt                encrypt what follows the authentication with KERBEROS
  --version V              be this version, 1.21.0 unless given. Before 1.10 it knows only the old handshake
  --rpc-version N          speak another version of the protocol
  --patience SECONDS       hang up on clients that say nothing for so long, 30 unless given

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
  protocol.handshake       what the client said of itself, and how many messages it hasn't answered: name and value
"""
import argparse
import asyncio
import itertools
import os
import random
import re
import ssl
import struct
import sys
import threading
from concurrent.futures import ThreadPoolExecutor

import Messages
import SpecialQueries
from Databases import CATALOG, Database
from Messages import FAILED, OK, REQUEST, RESPONSE
from Vectors import encode_batch

RPC_VERSION = 5
SUCCESS, BAD_RPC_VERSION, AUTHENTICATION_FAILED, OTHER_FAILURE, AUTHENTICATION_REQUIRED = range(1, 6)
SASL_START, SASL_IN_PROGRESS, SASL_SUCCESS, SASL_FAILED = range(1, 5)
RUNNING, COMPLETED, CANCELLED, QUERY_FAILED = range(1, 5)
SQL, PREPARED_STATEMENT = 1, 5
REQUESTS = [Messages.HANDSHAKE, Messages.RUN_QUERY, Messages.CANCEL, Messages.GET_SERVER_META, Messages.GET_CATALOGS,
            Messages.GET_SCHEMAS, Messages.GET_TABLES, Messages.GET_COLUMNS, Messages.PREPARE, Messages.SASL]
CONNECTION_OPTIONS = {"dataFolder": (str, None), "rowsPerBatch": (int, 4096), "delayMs": (int, 0),
                      "failAfterBatches": (int, -1), "namesLate": (int, 0), "fault": (str, ""), "seed": (int, 0)}

SERVER_META = dict(
    all_tables_selectable=True, catalog_at_start=True, catalog_separator=".", catalog_term="catalog",
    column_aliasing=True, correlation_names=3, date_time_functions=["DATE", "TIME", "TIMESTAMP"], group_by=4,
    identifier_case=2, quoted_identifier_case=2, identifier_quote="`", like_escape_clause=True, null_collation=4,
    null_plus_non_null_equals_null=True,
    numeric_functions="ABS ACOS ASIN ATAN ATAN2 CEILING COS DEGREES EXP FLOOR LOG10 MOD PI POWER RADIANS ROUND SIGN SIN "
                      "SQRT TAN".split(),
    order_by=[1], outer_joins=[1, 2, 3, 4, 5, 6, 7], schema_term="schema", search_escape="\\", special_characters="",
    sql_keywords="GLOB ISNULL LIMIT NOTNULL OFFSET REGEXP REPLACE".split(),
    string_functions="CHAR LENGTH LTRIM REPLACE RTRIM SOUNDEX SUBSTRING".split(), subqueries=[1, 2, 3, 4],
    system_functions=["IFNULL"], table_term="table", unions=[1, 2])

# Request: answer, its message, table, columns that the filters are for, and columns that become the records' fields.
METADATA = {
    Messages.GET_CATALOGS: (Messages.CATALOGS, Messages.Catalogs, "CATALOGS", {"catalog": "CATALOG_NAME"}, {
        "name": "CATALOG_NAME", "description": "CATALOG_DESCRIPTION", "connect": "CATALOG_CONNECT"}),
    Messages.GET_SCHEMAS: (Messages.SCHEMAS, Messages.Schemas, "SCHEMATA", {
        "catalog": "CATALOG_NAME", "schema": "SCHEMA_NAME"}, {
        "catalog": "CATALOG_NAME", "name": "SCHEMA_NAME", "owner": "SCHEMA_OWNER", "type": "TYPE",
        "mutable": "IS_MUTABLE"}),
    Messages.GET_TABLES: (Messages.TABLES, Messages.Tables, "TABLES", {
        "catalog": "TABLE_CATALOG", "schema": "TABLE_SCHEMA", "table": "TABLE_NAME"}, {
        "catalog": "TABLE_CATALOG", "schema": "TABLE_SCHEMA", "name": "TABLE_NAME", "type": "TABLE_TYPE"}),
    Messages.GET_COLUMNS: (Messages.COLUMNS, Messages.Columns, "COLUMNS", {
        "catalog": "TABLE_CATALOG", "schema": "TABLE_SCHEMA", "table": "TABLE_NAME", "column": "COLUMN_NAME"}, {
        "catalog": "TABLE_CATALOG", "schema": "TABLE_SCHEMA", "table": "TABLE_NAME", "name": "COLUMN_NAME",
        "ordinal_position": "ORDINAL_POSITION", "default": "COLUMN_DEFAULT", "data_type": "DATA_TYPE",
        "char_max_length": "CHARACTER_MAXIMUM_LENGTH", "numeric_precision": "NUMERIC_PRECISION",
        "numeric_radix": "NUMERIC_PRECISION_RADIX", "numeric_scale": "NUMERIC_SCALE",
        "date_time_precision": "DATETIME_PRECISION", "interval_precision": "INTERVAL_PRECISION",
        "nullable": "IS_NULLABLE", "column_size": "COLUMN_SIZE"}),
}


class HangUp(Exception):
    """Ends a connection without another word."""


class PlainLogin:
    def __init__(self, users):
        self._users = users

    def answer(self, data):
        """What the server says to the client's data, and whether the client is through."""
        _, user, password = data.decode().split("\0")
        if self._users.get(user) != password:
            raise PermissionError("wrong password")
        return b"", True


class KerberosLogin:
    """SASL's GSSAPI: tokens until both sides know each other, then they agree on what protects the stream."""

    def __init__(self, encrypts, most):
        import gssapi  # only for those who need it
        self._gssapi = gssapi
        self._context = gssapi.SecurityContext(usage="accept")
        self._offer = struct.pack("!I", (4 if encrypts else 1) << 24 | (most if encrypts else 0))

    def answer(self, data):
        if not self._context.complete:
            token = self._context.step(data)
            if token or not self._context.complete:
                return token or b"", False
        elif data:
            choice = self._context.unwrap(data).message
            if not choice[0] & self._offer[0]:
                raise PermissionError("no common protection")
            return b"", True
        return self._context.wrap(self._offer, False).message, False

    def wrap(self, data):
        return self._context.wrap(data, True).message

    def unwrap(self, data):
        return self._context.unwrap(data).message


class Stream:
    """The bytes of a connection, wrapped by SASL once `login` is set."""
    MOST_WRAPPED = 65536

    def __init__(self, reader, writer):
        self._reader, self._writer = reader, writer
        self._unwrapped = b""
        self.login = None

    async def read(self, count):
        if self.login is None:
            return await self._reader.readexactly(count)
        while len(self._unwrapped) < count:
            size, = struct.unpack("!I", await self._reader.readexactly(4))
            if size > self.MOST_WRAPPED:
                raise HangUp
            self._unwrapped += self.login.unwrap(await self._reader.readexactly(size))
        result, self._unwrapped = self._unwrapped[:count], self._unwrapped[count:]
        return result

    async def read_varint(self):
        result = 0
        for shift in range(0, 35, 7):
            byte, = await self.read(1)
            result |= (byte & 0x7F) << shift
            if byte < 0x80:
                return result
        raise HangUp

    async def write(self, data):
        if self.login is not None:
            pieces = (data[i:i + self.MOST_WRAPPED - 1024] for i in range(0, len(data), self.MOST_WRAPPED - 1024))
            pieces = map(self.login.wrap, pieces)
            data = b"".join(struct.pack("!I", len(piece)) + piece for piece in pieces)
        if self._writer.is_closing():
            raise HangUp
        self._writer.write(data)
        await self._writer.drain()


def to_error(error):
    # SQLite's errors have the names of their classes before them.
    message = str(error).removeprefix(type(error).__name__ + ": ")
    return Messages.Error(error_id="e0", type=8, message=message)


class Connection:
    """A client's connection, from its handshake to its end."""

    def __init__(self, options, reader, writer):
        self._options = argparse.Namespace(**vars(options))
        self._stream = Stream(reader, writer)
        self._sent = 0
        self._next_id = 1
        self.unanswered = set()  # ids of requests to the client
        self._is_silent = False
        self._schema = ""
        self.handshake = None
        self._queries = {}  # (part1, part2): event that stops it
        self._tasks = set()
        self._is_closed = threading.Event()

    async def run(self):
        try:
            if self._options.fault == "silence@0":
                await asyncio.Event().wait()
            await self._shake_hands()
            while True:
                mode, coordination_id, rpc_type, body = await self._receive()
                if mode == REQUEST:
                    self._start(self._answer(coordination_id, rpc_type, body))
                elif (mode, rpc_type) == (RESPONSE, Messages.ACKNOWLEDGE) and coordination_id in self.unanswered:
                    self.unanswered.remove(coordination_id)
                else:
                    raise HangUp
        except (HangUp, OSError, EOFError, TimeoutError, Messages.DecodeError, asyncio.CancelledError):
            pass
        finally:
            self._is_closed.set()
            for stop in self._queries.values():
                stop.set()

    def _start(self, coroutine):
        """Runs it beside the others. Its failure ends the connection."""
        reading = asyncio.current_task()

        async def work():
            try:
                await coroutine
            except (HangUp, OSError):
                reading.cancel()

        task = asyncio.create_task(work())
        self._tasks.add(task)
        task.add_done_callback(self._tasks.discard)

    # ---- Messages ----

    async def _receive(self):
        """Mode, id, type and body of the next message that isn't a ping."""
        while True:
            can_wait = self.handshake is None or not self.handshake.support_timeout
            async with asyncio.timeout(None if can_wait else self._options.patience):
                message = await self._stream.read(await self._stream.read_varint())
            header, body = Messages.from_wire(message)
            if header.mode == Messages.PING:
                await self._send(Messages.PONG, header.coordination_id, header.rpc_type, Messages.Ok(ok=True))
            else:
                return header.mode, header.coordination_id, header.rpc_type, body

    async def _send(self, mode, coordination_id, rpc_type, body=b"", data=b""):
        message = Messages.to_wire(mode, coordination_id, rpc_type, body, data)
        self._sent += 1
        kind, _, number = self._options.fault.partition("@")
        if kind and self._sent == int(number):
            if kind == "silence":
                self._is_silent = True
            elif kind == "damage":
                message = bytearray(message)
                chance = random.Random(self._options.seed)
                message[chance.randrange(len(message))] ^= chance.randrange(1, 256)
                message = bytes(message)
            else:
                if kind == "half":
                    await self._stream.write(message[:len(message) // 2])
                raise HangUp
        if not self._is_silent:
            await self._stream.write(message)

    async def _ask(self, rpc_type, body, data=b""):
        """Sends a request, which the client has to answer."""
        self._next_id += 1
        self.unanswered.add(self._next_id)
        await self._send(REQUEST, self._next_id, rpc_type, body, data)

    # ---- Handshake ----

    async def _shake_hands(self):
        mode, coordination_id, rpc_type, body = await self._receive()
        if (mode, rpc_type) != (REQUEST, Messages.HANDSHAKE):
            raise HangUp
        hello = Messages.UserToBitHandshake.FromString(body)
        properties = {one.key: one.value for one in hello.properties.properties}
        for name, (convert, _) in CONNECTION_OPTIONS.items():
            if name in properties:
                setattr(self._options, name, convert(properties[name]))
        self._schema = properties.get("schema", "")
        options = self._options
        version = tuple(map(int, options.version.split(".")))
        is_old = version < (1, 10)
        mechanisms = [] if is_old else options.mechanisms

        answer = Messages.BitToUserHandshake(rpc_version=options.rpc_version, status=SUCCESS)
        answer.server_infos.name, answer.server_infos.version = "Apache Drill Server", options.version
        answer.server_infos.major, answer.server_infos.minor, answer.server_infos.patch = version
        if not is_old:
            answer.supported_methods.extend(REQUESTS)
        if hello.rpc_version != options.rpc_version:
            answer.status = BAD_RPC_VERSION
            answer.error_message = f"Invalid rpc version. Expected {options.rpc_version}, actual {hello.rpc_version}."
        elif mechanisms and hello.sasl_support:
            answer.status = AUTHENTICATION_REQUIRED
            answer.mechanisms.extend(mechanisms)
            if options.encrypt:
                answer.encrypted, answer.max_wrapped_size = True, Stream.MOST_WRAPPED
                if hello.sasl_support < 2:
                    answer.status, answer.error_message = OTHER_FAILURE, "The client can't encrypt."
        elif options.user:
            if options.user.get(hello.credentials.user_name) != properties.get("password"):
                answer.status, answer.error_message = AUTHENTICATION_FAILED, "Invalid user credentials."
        if self._schema and answer.status in (SUCCESS, AUTHENTICATION_REQUIRED):
            try:
                self._schema = await asyncio.to_thread(
                    self._with_database, lambda database: database.require_schema(self._schema))
            except ValueError as error:
                answer.status, answer.error_message = OTHER_FAILURE, str(error)
        await self._send(RESPONSE, coordination_id, Messages.HANDSHAKE, answer)
        if answer.status not in (SUCCESS, AUTHENTICATION_REQUIRED):
            raise HangUp
        self.handshake = hello
        if answer.status == AUTHENTICATION_REQUIRED:
            await self._authenticate(mechanisms)

    async def _authenticate(self, mechanisms):
        login = None
        is_through = False
        while not is_through:
            mode, coordination_id, rpc_type, body = await self._receive()
            if (mode, rpc_type) != (REQUEST, Messages.SASL):
                raise HangUp
            said = Messages.SaslMessage.FromString(body)
            answer = Messages.SaslMessage(status=SASL_IN_PROGRESS)
            try:
                if login is None:
                    if said.status != SASL_START or said.mechanism not in mechanisms:
                        raise PermissionError("unknown mechanism")
                    login = PlainLogin(self._options.user) if said.mechanism == "PLAIN" else \
                        KerberosLogin(self._options.encrypt, Stream.MOST_WRAPPED)
                elif said.status not in (SASL_IN_PROGRESS, SASL_SUCCESS):
                    raise PermissionError("unexpected status")
                answer.data, is_through = await asyncio.to_thread(login.answer, said.data)
                if is_through:
                    answer.status = SASL_SUCCESS
            except Exception as error:
                print("Refused a client:", error, file=sys.stderr, flush=True)
                answer.status = SASL_FAILED
            await self._send(RESPONSE, coordination_id, Messages.SASL, answer)
            if answer.status == SASL_FAILED:
                raise HangUp
        if self._options.encrypt:
            self._stream.login = login

    # ---- Requests ----

    async def _answer(self, coordination_id, rpc_type, body):
        if rpc_type != Messages.GET_SERVER_META:  # clients ask that while they connect
            await asyncio.sleep(self._options.delayMs / 1000)
        if rpc_type == Messages.RUN_QUERY:
            return await self._run_query(coordination_id, Messages.RunQuery.FromString(body))
        if rpc_type == Messages.CANCEL:
            query_id = Messages.QueryId.FromString(body)
            stop = self._queries.get((query_id.part1, query_id.part2))
            if stop:
                stop.set()
            answer_type, answer = Messages.ACKNOWLEDGE, Messages.Ok(ok=stop is not None)
        elif rpc_type == Messages.GET_SERVER_META:
            meta = Messages.ServerMeta(current_schema=self._schema, **SERVER_META)
            answer_type, answer = Messages.SERVER_META, Messages.ServerMetaAnswer(status=OK, meta=meta)
        elif rpc_type == Messages.PREPARE:
            answer_type, answer = Messages.PREPARED, Messages.Prepared(status=OK)
            await self._fill(answer, self._prepare, Messages.Prepare.FromString(body).sql)
        elif rpc_type in METADATA:
            answer_type, message, *how = METADATA[rpc_type]
            answer = message(status=OK)
            request = (Messages.GetTables if rpc_type == Messages.GET_TABLES else Messages.GetMetadata).FromString(body)
            await self._fill(answer, self._list, request, *how)
        else:
            error = Messages.Error(message=f"Unknown request {rpc_type}.")
            return await self._send(Messages.FAILURE, coordination_id, rpc_type, error)
        await self._send(RESPONSE, coordination_id, answer_type, answer)

    def _with_database(self, work, stop=None):
        database = Database(self._options.dataFolder or self._options.folder, self._schema, (stop or self._is_closed).is_set)
        try:
            return work(database)
        finally:
            database.close()

    async def _fill(self, answer, work, *arguments):
        """Fills an answer on a thread, or says in it why that failed."""
        try:
            await asyncio.to_thread(self._with_database, lambda database: work(database, answer, *arguments))
        except Exception as error:
            answer.Clear()
            answer.status = FAILED
            answer.error.CopyFrom(to_error(error))

    def _prepare(self, database, answer, sql):
        columns, _ = next(self._query(database, sql, only_columns=True))
        answer.statement.handle.server_info = sql.encode()
        for column in columns:
            answer.statement.columns.add(
                catalog=CATALOG if column.schema else "", schema=column.schema, table=column.table, name=column.name,
                label=column.name, data_type=column.type.name, nullable=True, precision=column.precision,
                scale=column.scale, signed=column.type.kind == "number", searchability=4, updatability=1,
                case_sensitivity=column.type.kind == "text")

    def _list(self, database, answer, request, table, filters, fields):
        patterns = {column: (getattr(request, name).pattern, getattr(request, name).escape)
                    for name, column in filters.items() if request.HasField(name)}
        for row in database.list(table, patterns, getattr(request, "types", None)):
            if table == "COLUMNS":
                row["IS_NULLABLE"] = row["IS_NULLABLE"] == "YES"
                row["COLUMN_SIZE"] = next((row[name] for name in (
                    "NUMERIC_PRECISION", "CHARACTER_MAXIMUM_LENGTH", "DATETIME_PRECISION", "INTERVAL_PRECISION")
                    if row[name] is not None), 1 if row["DATA_TYPE"] == "BOOLEAN" else None)
            answer.records.add(**{field: row[name] for field, name in fields.items() if row[name] is not None})

    # ---- Queries ----

    async def _run_query(self, coordination_id, request):
        sql = request.handle.server_info.decode() if request.type == PREPARED_STATEMENT else request.plan
        query_id = Messages.QueryId(part1=random.getrandbits(62), part2=-random.getrandbits(62))
        key = query_id.part1, query_id.part2
        stop = self._queries[key] = threading.Event()
        if not self._options.namesLate:
            await self._send(RESPONSE, coordination_id, Messages.QUERY_ID, query_id)
        result = Messages.QueryResult(state=RUNNING, query_id=query_id)
        await self._ask(Messages.RESULT, result)
        result.state = COMPLETED
        try:
            await self._send_rows(sql, query_id, stop)
        except (HangUp, OSError):
            raise
        except Exception as error:
            result.state = QUERY_FAILED
            result.errors.append(to_error(error))
        if stop.is_set():
            result.state = CANCELLED
            del result.errors[:]
        del self._queries[key]
        await self._ask(Messages.RESULT, result)
        if self._options.namesLate:
            await self._send(RESPONSE, coordination_id, Messages.QUERY_ID, query_id)

    async def _send_rows(self, sql, query_id, stop):
        database = await asyncio.to_thread(Database, self._options.dataFolder or self._options.folder, self._schema, stop.is_set)
        try:
            use = re.fullmatch(r"\s*USE\s+(?:DRILL\.)?[`\"]?([\w.]+)[`\"]?\s*;?\s*", sql, re.IGNORECASE)
            if use:
                self._schema = database.require_schema(use[1])
                sql = f"SELECT TRUE AS ok, 'Default schema changed to [{self._schema}].' AS summary"
            batches = self._query(database, sql)
            for number in itertools.count():
                await asyncio.sleep(self._options.delayMs / 1000)
                batch = await asyncio.to_thread(next_message, batches, query_id)
                if batch is None or stop.is_set():
                    return
                if number == self._options.failAfterBatches:
                    raise HangUp
                await self._ask(Messages.DATA, *batch)
        finally:
            await asyncio.to_thread(database.close)

    def _query(self, database, sql, only_columns=False):
        """Batches of a statement's result, each a list of ColumnInfos and one of Vectors.Columns."""
        special = re.search(r"\bprotocol\.(\w+)", sql)
        if not special:
            return database.query(sql, self._options.rowsPerBatch, only_columns)
        return SpecialQueries.find(special[1], self)


def next_message(batches, query_id):
    """The next batch as a message's body and raw data, or None at the end."""
    _, columns = next(batches, (None, None))
    if columns is None:
        return None
    batch, data = encode_batch(columns)
    return Messages.QueryData(query_id=query_id, row_count=batch.record_count, batch=batch), data


async def serve(options):
    context = None
    if options.tls and options.fault != "silence@0":
        context = ssl.create_default_context(ssl.Purpose.CLIENT_AUTH)
        context.load_cert_chain(*options.tls)
        if options.tls_version:
            version = ssl.TLSVersion["TLSv" + options.tls_version.replace(".", "_")]
            context.minimum_version = context.maximum_version = version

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
    parser.add_argument("--rpc-version", type=int, default=RPC_VERSION)
    parser.add_argument("--patience", type=float, default=30)
    for name, (type_, default) in CONNECTION_OPTIONS.items():
        parser.add_argument("--" + name, type=type_, default=default)
    options = parser.parse_args()
    options.user = dict(options.user)
    if options.mechanisms is None:
        options.mechanisms = ["PLAIN"] if options.user else []
    return options


if __name__ == "__main__":
    asyncio.run(serve(parse_arguments()))
