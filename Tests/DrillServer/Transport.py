"""The byte stream of a connection, and the SASL mechanisms that authenticate and encrypt it."""
import asyncio
import struct


class HangUp(Exception):
    """Raised to close a connection without sending anything more."""


class PlainLogin:
    """The server's side of the SASL mechanism PLAIN."""

    def __init__(self, users):
        self._users = users

    def step(self, data):
        """Returns the reply to the client's data, and whether the login is complete. Raises if the login fails."""
        _, user, password = data.decode().split("\0")
        if self._users.get(user) != password:
            raise PermissionError("wrong password")
        return b"", True


class KerberosLogin:
    """The server's side of the SASL mechanism GSSAPI (RFC 4752). Both sides exchange tokens until they are
    authenticated, and then negotiate a security layer."""
    _NO_LAYER, _CONFIDENTIALITY = 1, 4

    def __init__(self, encrypts, max_size):
        import gssapi  # Imported here, because only the Kerberos tests need it.
        self._gssapi = gssapi
        self._context = gssapi.SecurityContext(usage="accept")
        self._offer = struct.pack("!I", self._CONFIDENTIALITY << 24 | max_size if encrypts else self._NO_LAYER << 24)

    def step(self, data):
        if not self._context.complete:
            token = self._context.step(data)
            if token or not self._context.complete:
                return token or b"", False
        elif data:
            choice = self._context.unwrap(data).message
            if not choice[0] & self._offer[0]:
                raise PermissionError("no common security layer")
            return b"", True
        return self._context.wrap(self._offer, False).message, False

    @staticmethod
    def add_framing(token):
        """Adds the ASN.1 framing of the older token format (RFC 2743, 3.1) to a short token. An attacker can do this
        without a key."""
        content = bytes.fromhex("06092a864886f712010202") + token
        return bytes([0x60, len(content)]) + content

    def wrap(self, data):
        return self._context.wrap(data, True).message

    def unwrap(self, data):
        return self._context.unwrap(data).message


class Stream:
    """Reads and writes the bytes of a connection. Once `login` is set, SASL wraps and unwraps them."""
    MAX_WRAPPED_SIZE = 65536
    MAX_PLAIN_SIZE = MAX_WRAPPED_SIZE - 1024  # leaves room for the overhead of wrapping

    def __init__(self, reader, writer):
        self._reader, self._writer = reader, writer
        self._unwrapped = b""
        self.login = None

    async def read(self, count):
        if self.login is None:
            return await self._reader.readexactly(count)
        while len(self._unwrapped) < count:
            size, = struct.unpack("!I", await self._reader.readexactly(4))
            if size > self.MAX_WRAPPED_SIZE:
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
            chunks = (data[i:i + self.MAX_PLAIN_SIZE] for i in range(0, len(data), self.MAX_PLAIN_SIZE))
            chunks = map(self.login.wrap, chunks)
            data = b"".join(struct.pack("!I", len(chunk)) + chunk for chunk in chunks)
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

    def end_tls(self):
        """Ends TLS with its closing alert. Returns the bare socket, which stays open."""
        bare = self._writer.get_extra_info("socket").dup()
        self._writer.close()
        return bare
