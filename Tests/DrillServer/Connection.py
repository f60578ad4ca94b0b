"""The server's side of a connection: handshake, authentication, requests and queries."""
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
RUNNING, COMPLETED, CANCELED, QUERY_FAILED = range(1, 5)
PREPARED_STATEMENT = 5  # a query type; all other types are treated as SQL
REQUESTS = [Messages.HANDSHAKE, Messages.RUN_QUERY, Messages.CANCEL, Messages.GET_SERVER_META, Messages.GET_CATALOGS,
            Messages.GET_SCHEMAS, Messages.GET_TABLES, Messages.GET_COLUMNS, Messages.PREPARE, Messages.SASL]

# The options that a client can also set as connection properties, as {name: (type, default)}.
OPTIONS = {"dataFolder": (str, None), "rowsPerBatch": (int, 4096), "delayMs": (int, 0), "failAfterBatches": (int, -1),
           "queryIdLast": (int, 0), "padding": (int, 0), "fault": (str, ""), "seed": (int, 0)}


def to_error(error):
    # apsw prefixes a message with the name of its exception class.
    message = str(error).removeprefix(type(error).__name__ + ": ")
    return Messages.Error(error_id="e0", type=8, message=message)


def next_message(batches, query_id):
    """Returns the next batch as a QueryData message and its raw data, or None after the last batch."""
    _, columns = next(batches, (None, None))
    if columns is None:
        return None
    batch, data = encode_batch(columns)
    return Messages.QueryData(query_id=query_id, row_count=batch.record_count, batch=batch), data


class Connection:
    """Serves one client. It runs on the event loop and moves database work to worker threads."""

    def __init__(self, options, reader, writer):
        self._options = argparse.Namespace(**vars(options))
        self._stream = Stream(reader, writer)
        self._sent = 0
        self._next_id = 1
        self.unanswered = set()  # the coordination ids of requests that the client hasn't acknowledged
        self._is_silent = False
        self._schema = ""
        self.handshake = self.version = None
        self._queries = {}  # {query id: event that cancels the query}
        self._running = 0  # the number of queries, including those that have no id yet
        self._tasks = set()
        self._is_closed = threading.Event()

    async def run(self):
        try:
            if self._options.fault == "silence@0":
                await self._stream.read(1 << 30)  # Wait until the client disconnects.
            await self._do_handshake()
            while True:
                mode, coordination_id, rpc_type, body = await self._receive()
                if mode == REQUEST:
                    self._start(self._handle_request(coordination_id, rpc_type, body))
                elif (mode, rpc_type) == (RESPONSE, Messages.ACKNOWLEDGE) and coordination_id in self.unanswered:
                    self.unanswered.remove(coordination_id)
                else:
                    raise HangUp
        except (HangUp, OSError, EOFError, TimeoutError, Messages.DecodeError, asyncio.CancelledError):
            pass
        finally:
            self._is_closed.set()
            self.unanswered.clear()  # A query may be waiting for it.
            SpecialQueries.COUNTERS["overtaken_queries"] += self._running
            SpecialQueries.COUNTERS["running_queries"] -= self._running
            for stop in self._queries.values():
                stop.set()

    def _start(self, coroutine):
        """Runs a coroutine as a concurrent task. If it raises HangUp or OSError, the connection is closed."""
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
        """Returns the mode, coordination id, RPC type and body of the next message. Pings are answered and skipped."""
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
        """Sends a message, or simulates the fault that the option --fault selects for it."""
        message = Messages.to_wire(mode, coordination_id, rpc_type, body, data, self._options.padding)
        self._sent += 1
        kind, _, number = self._options.fault.partition("@")
        if kind and self._sent == int(number):
            if kind == "silence":
                self._is_silent = True
            elif kind == "inject":
                message += Messages.to_wire(RESPONSE, coordination_id, Messages.SERVER_META,
                                            Messages.ServerMetaResponse(status=OK))
            elif kind == "success":
                message = Messages.to_wire(mode, coordination_id, rpc_type, Messages.SaslMessage(status=SASL_SUCCESS))
            elif kind == "reframe":
                body.data = KerberosLogin.add_framing(body.data)
                message = Messages.to_wire(mode, coordination_id, rpc_type, body)
            elif kind in ("replay", "drop"):
                return await self._stream.write(message, copies=2 if kind == "replay" else 0)
            elif kind in ("endtls", "alert"):
                bare = self._stream.end_tls()
                while kind == "endtls":
                    await asyncio.sleep(0.001)
                    await asyncio.get_running_loop().sock_sendall(bare, bytes(1 << 16))
                await asyncio.sleep(3600)  # Keep the socket open.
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
                generator = random.Random(self._options.seed)
                message[generator.randrange(len(message))] ^= generator.randrange(1, 256)
                message = bytes(message)
            else:
                if kind == "half":
                    await self._stream.write(message[:len(message) // 2])
                raise HangUp
        if not self._is_silent:
            await self._stream.write(message)

    async def _send_request(self, rpc_type, body, data=b""):
        """Sends a request that the client must acknowledge."""
        self._next_id += 1
        self.unanswered.add(self._next_id)
        await self._send(REQUEST, self._next_id, rpc_type, body, data)

    # ---- Handshake ----

    async def _do_handshake(self):
        mode, coordination_id, rpc_type, body = await self._receive()
        if (mode, rpc_type) != (REQUEST, Messages.HANDSHAKE):
            raise HangUp
        await asyncio.sleep(self._options.handshake_delay)
        handshake = Messages.UserToBitHandshake.FromString(body)
        properties = {entry.key: entry.value for entry in handshake.properties.properties}
        for name, (convert, _) in OPTIONS.items():
            if name in properties:
                setattr(self._options, name, convert(properties[name]))
        self._schema = properties.get("schema", "")
        options = self._options
        self.version = tuple(map(int, options.version.split(".")))
        is_old = self.version < (1, 10)
        mechanisms = [] if is_old else options.mechanisms

        response = Messages.BitToUserHandshake(rpc_version=options.rpc_version, status=SUCCESS)
        response.server_infos.name, response.server_infos.version = "Apache Drill Server", options.version
        response.server_infos.major, response.server_infos.minor, response.server_infos.patch = self.version
        if not is_old:
            response.supported_methods.extend(REQUESTS)
        if handshake.rpc_version != options.rpc_version:
            response.status = BAD_RPC_VERSION
            response.error_message = (f"Invalid rpc version. Expected {options.rpc_version}, "
                                      f"actual {handshake.rpc_version}.")
        elif mechanisms and handshake.sasl_support:
            response.status = AUTHENTICATION_REQUIRED
            response.mechanisms.extend(mechanisms)
            if options.encrypt:
                response.encrypted, response.max_wrapped_size = True, options.max_wrapped_size
                if handshake.sasl_support < 2:
                    response.status, response.error_message = OTHER_FAILURE, "The client can't encrypt."
        elif options.user:
            if options.user.get(handshake.credentials.user_name) != properties.get("password"):
                response.status, response.error_message = AUTHENTICATION_FAILED, "Invalid user credentials."
                SpecialQueries.COUNTERS["refused_logins"] += "password" in properties
        await self._send(RESPONSE, coordination_id, Messages.HANDSHAKE, response)
        if response.status not in (SUCCESS, AUTHENTICATION_REQUIRED):
            raise HangUp
        self.handshake = handshake
        if response.status == AUTHENTICATION_REQUIRED:
            await self._authenticate(mechanisms)

    async def _authenticate(self, mechanisms):
        login = None
        is_complete = False
        while not is_complete:
            mode, coordination_id, rpc_type, body = await self._receive()
            if (mode, rpc_type) != (REQUEST, Messages.SASL):
                raise HangUp
            request = Messages.SaslMessage.FromString(body)
            response = Messages.SaslMessage(status=SASL_IN_PROGRESS)
            try:
                if login is None:
                    if request.status != SASL_START or request.mechanism not in mechanisms:
                        raise PermissionError("unknown mechanism")
                    login = PlainLogin(self._options.user) if request.mechanism == "PLAIN" else \
                        KerberosLogin(self._options.encrypt, self._options.max_wrapped_size)
                elif request.status not in (SASL_IN_PROGRESS, SASL_SUCCESS):
                    raise PermissionError("unexpected status")
                response.data, is_complete = await asyncio.to_thread(login.step, request.data)
                if is_complete:
                    response.status = SASL_SUCCESS
            except Exception as error:
                print("Refused a client:", error, file=sys.stderr, flush=True)
                response.status = SASL_FAILED
                SpecialQueries.COUNTERS["refused_logins"] += 1
            await self._send(RESPONSE, coordination_id, Messages.SASL, response)
            if response.status == SASL_FAILED:
                raise HangUp
        if self._options.encrypt:
            self._stream.login = login

    # ---- Requests ----

    async def _handle_request(self, coordination_id, rpc_type, body):
        if rpc_type == Messages.RUN_QUERY:
            SpecialQueries.COUNTERS["overtaken_queries"] += self._running
            self._count_query(1)
        if rpc_type != Messages.GET_SERVER_META:  # This request is part of connecting, which is never delayed.
            await asyncio.sleep(self._options.delayMs / 1000)
        if rpc_type == Messages.RUN_QUERY:
            return await self._run_query(coordination_id, Messages.RunQuery.FromString(body))
        if rpc_type == Messages.CANCEL:
            SpecialQueries.COUNTERS["cancel_requests"] += 1
            query_id = Messages.QueryId.FromString(body)
            stop = self._queries.get((query_id.part1, query_id.part2))
            if stop:
                stop.set()
            response_type, response = Messages.ACKNOWLEDGE, Messages.Ok(ok=stop is not None)
        elif rpc_type == Messages.GET_SERVER_META:
            meta = Messages.ServerMeta(current_schema=self._schema, **Catalog.SERVER_META)
            response_type, response = Messages.SERVER_META, Messages.ServerMetaResponse(status=OK, meta=meta)
        elif rpc_type == Messages.PREPARE:
            response_type, response = Messages.PREPARED, Messages.Prepared(status=OK)
            await self._fill(response, self._prepare, Messages.Prepare.FromString(body).sql)
        elif rpc_type in Catalog.METADATA:
            response_type, message, *mapping = Catalog.METADATA[rpc_type]
            response = message(status=OK)
            request = (Messages.GetTables if rpc_type == Messages.GET_TABLES else Messages.GetMetadata).FromString(body)
            await self._fill(response, Catalog.fill, request, *mapping)
        else:
            error = Messages.Error(message=f"Unknown request {rpc_type}.")
            return await self._send(Messages.FAILURE, coordination_id, rpc_type, error)
        await self._send(RESPONSE, coordination_id, response_type, response)

    def _open(self, stop):
        return Database(self._options.dataFolder or self._options.folder, self._schema, stop.is_set)

    def _with_database(self, work):
        database = self._open(self._is_closed)
        try:
            return work(database)
        finally:
            database.close()

    async def _fill(self, response, work, *arguments):
        """Calls `work` on a worker thread to fill the response. If that fails, the response reports the error."""
        try:
            await asyncio.to_thread(self._with_database, lambda database: work(database, response, *arguments))
        except Exception as error:
            response.Clear()
            response.status = FAILED
            response.error.CopyFrom(to_error(error))

    def _prepare(self, database, response, sql):
        # As in Drill, this fails if the statement isn't a query, or if a final comment hides the closing parenthesis.
        columns, _ = next(self._query(database, f"SELECT * FROM ({sql}) LIMIT 0"))
        response.statement.handle.server_info = sql.encode()
        Catalog.describe(columns, response.statement)

    # ---- Queries ----

    def _count_query(self, change):
        self._running += change
        SpecialQueries.COUNTERS["running_queries"] += change

    async def _run_query(self, coordination_id, request):
        sql = request.handle.server_info.decode() if request.type == PREPARED_STATEMENT else request.plan
        if "protocol.stuck" in sql:
            return
        query_id = Messages.QueryId(part1=random.getrandbits(62), part2=-random.getrandbits(62))
        key = query_id.part1, query_id.part2
        stop = self._queries[key] = threading.Event()
        if not self._options.queryIdLast:
            await self._send(RESPONSE, coordination_id, Messages.QUERY_ID, query_id)
        result = Messages.QueryResult(state=RUNNING, query_id=query_id)
        await self._send_request(Messages.RESULT, result)
        result.state = COMPLETED
        try:
            await self._send_rows(sql, query_id, stop)
        except (HangUp, OSError):
            raise
        except Exception as error:
            result.state = QUERY_FAILED
            result.errors.append(to_error(error))
        if stop.is_set():
            result.state = CANCELED
            del result.errors[:]
        del self._queries[key]
        await self._send_request(Messages.RESULT, result)
        self._count_query(-1)
        if self._options.queryIdLast:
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
                await self._send_request(Messages.DATA, *batch)
        finally:
            await asyncio.to_thread(database.close)

    def _query(self, database, sql):
        """Returns a generator of the result's batches, in the form that Database.query yields."""
        special = re.search(r"\bprotocol\.(\w+)", sql)
        if not special:
            return database.query(sql, self._options.rowsPerBatch)
        return SpecialQueries.find(special[1], self)
