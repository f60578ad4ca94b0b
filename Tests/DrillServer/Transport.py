"""The bytes of a connection: read, written, and wrapped by who logged in."""
import asyncio
import struct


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

    @staticmethod
    def add_framing(token):
        """Puts a short token into the ASN.1 framing of old tokens (RFC 2743, 3.1), which needs no key."""
        content = bytes.fromhex("06092a864886f712010202") + token
        return bytes([0x60, len(content)]) + content

    def wrap(self, data):
        return self._context.wrap(data, True).message

    def unwrap(self, data):
        return self._context.unwrap(data).message


class Stream:
    """The bytes of a connection, wrapped by SASL once `login` is set."""
    MOST_WRAPPED = 65536
    MOST_PLAIN = MOST_WRAPPED - 1024  # wrapping makes it longer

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

    async def write(self, data, copies=1):
        """Wraps the data once and writes the result `copies` times."""
        if self.login is not None:
            pieces = (data[i:i + self.MOST_PLAIN] for i in range(0, len(data), self.MOST_PLAIN))
            pieces = map(self.login.wrap, pieces)
            data = b"".join(struct.pack("!I", len(piece)) + piece for piece in pieces)
        if self._writer.is_closing():
            raise HangUp
        self._writer.write(data * copies)
        await self._writer.drain()

    async def flood(self, data):
        """Stops reading, and writes the data again and again until the client hangs up."""
        self._writer.transport.pause_reading()
        while True:
            await self.write(data)
            await asyncio.sleep(0)

    async def flood_after_tls(self):
        """Ends TLS with its closing alert, then writes to the bare socket until the client hangs up."""
        with self._writer.get_extra_info("socket").dup() as bare:
            self._writer.close()
            while True:
                await asyncio.sleep(0.001)
                await asyncio.get_running_loop().sock_sendall(bare, bytes(1 << 16))
