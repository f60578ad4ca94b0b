"""A Drill server's side of a connection."""
import argparse
import asyncio
import itertools
import random
import re
import sys
import threading

import Catalog
import Messages
import SpecialQueries
from Databases import Database
from Messages import FAILED, OK, REQUEST, RESPONSE
from Transport import HangUp, KerberosLogin, PlainLogin, Stream
from Vectors import encode_batch

SUCCESS, BAD_RPC_VERSION, AUTHENTICATION_FAILED, OTHER_FAILURE, AUTHENTICATION_REQUIRED = range(1, 6)
SASL_START, SASL_IN_PROGRESS, SASL_SUCCESS, SASL_FAILED = range(1, 5)
RUNNING, COMPLETED, CANCELLED, QUERY_FAILED = range(1, 5)
PREPARED_STATEMENT = 5  # a type of queries; others are SQL
REQUESTS = [Messages.HANDSHAKE, Messages.RUN_QUERY, Messages.CANCEL, Messages.GET_SERVER_META, Messages.GET_CATALOGS,
            Messages.GET_SCHEMAS, Messages.GET_TABLES, Messages.GET_COLUMNS, Messages.PREPARE, Messages.SASL]

# What a client can set, too: type and default.
OPTIONS = {"dataFolder": (str, None), "rowsPerBatch": (int, 4096), "delayMs": (int, 0), "failAfterBatches": (int, -1),
           "namesLate": (int, 0), "fault": (str, ""), "seed": (int, 0)}


def to_error(error):
    # SQLite's errors have the names of their classes before them.
    message = str(error).removeprefix(type(error).__name__ + ": ")
    return Messages.Error(error_id="e0", type=8, message=message)


def next_message(batches, query_id):
    """The next batch as a message's body and raw data, or None at the end."""
    _, columns = next(batches, (None, None))
    if columns is None:
        return None
    batch, data = encode_batch(columns)
    return Messages.QueryData(query_id=query_id, row_count=batch.record_count, batch=batch), data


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
                await self._stream.read(1 << 30)  # until the client hangs up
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
            has_to_ping = self.handshake is not None and self.handshake.support_timeout
            async with asyncio.timeout(self._options.idle_timeout if has_to_ping else None):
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
            elif kind == "inject":
                message += Messages.to_wire(RESPONSE, coordination_id, Messages.SERVER_META,
                                            Messages.ServerMetaAnswer(status=OK))
            elif kind == "success":
                message = Messages.to_wire(mode, coordination_id, rpc_type, Messages.SaslMessage(status=SASL_SUCCESS))
            elif kind == "reframe":
                body.data = KerberosLogin.add_framing(body.data)
                message = Messages.to_wire(mode, coordination_id, rpc_type, body)
            elif kind in ("replay", "drop"):
                return await self._stream.write(message, copies=2 if kind == "replay" else 0)
            elif kind == "endtls":
                await self._stream.flood_after_tls()
            elif kind == "garble":
                message = Messages.to_wire(mode, coordination_id, rpc_type, b"\xff")
            elif kind == "misroute":
                message = Messages.to_wire(mode, coordination_id + 1000, rpc_type, body)
            elif kind == "pings":
                await self._stream.flood(Messages.to_wire(Messages.PING, 0, Messages.HANDSHAKE) * 10_000)
            elif kind == "endless":
                await self._stream.write(Messages.to_varint(2**31 - 1))
                await self._stream.flood(bytes(1 << 20))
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
        await asyncio.sleep(self._options.handshake_delay)
        hello = Messages.UserToBitHandshake.FromString(body)
        properties = {one.key: one.value for one in hello.properties.properties}
        for name, (convert, _) in OPTIONS.items():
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
                SpecialQueries.COUNTERS["refused_logins"] += "password" in properties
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
                SpecialQueries.COUNTERS["refused_logins"] += 1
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
            meta = Messages.ServerMeta(current_schema=self._schema, **Catalog.SERVER_META)
            answer_type, answer = Messages.SERVER_META, Messages.ServerMetaAnswer(status=OK, meta=meta)
        elif rpc_type == Messages.PREPARE:
            answer_type, answer = Messages.PREPARED, Messages.Prepared(status=OK)
            await self._fill(answer, self._prepare, Messages.Prepare.FromString(body).sql)
        elif rpc_type in Catalog.METADATA:
            answer_type, message, *how = Catalog.METADATA[rpc_type]
            answer = message(status=OK)
            request = (Messages.GetTables if rpc_type == Messages.GET_TABLES else Messages.GetMetadata).FromString(body)
            await self._fill(answer, Catalog.fill, request, *how)
        else:
            error = Messages.Error(message=f"Unknown request {rpc_type}.")
            return await self._send(Messages.FAILURE, coordination_id, rpc_type, error)
        await self._send(RESPONSE, coordination_id, answer_type, answer)

    def _open(self, stop):
        return Database(self._options.dataFolder or self._options.folder, self._schema, stop.is_set)

    def _with_database(self, work):
        database = self._open(self._is_closed)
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
        # Like Drill, this fails for a statement that isn't a query, and for a comment that hides the parenthesis.
        columns, _ = next(self._query(database, f"SELECT * FROM ({sql}) LIMIT 0"))
        answer.statement.handle.server_info = sql.encode()
        Catalog.describe(columns, answer.statement)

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
        database = await asyncio.to_thread(self._open, stop)
        try:
            use = re.fullmatch(r"\s*USE\s+(?:DRILL\.)?[`\"]?([\w.]+)[`\"]?\s*", sql, re.IGNORECASE)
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

    def _query(self, database, sql):
        """Batches of a statement's result, each a list of ColumnInfos and one of Vectors.Columns."""
        special = re.search(r"\bprotocol\.(\w+)", sql)
        if not special:
            return database.query(sql, self._options.rowsPerBatch)
        return SpecialQueries.find(special[1], self)
