"""A PostgreSQL client that sends exactly the messages it is given, for what drivers hide or never do."""

import socket
import struct

from serving import HOST


def startup(version=3 << 16, pairs=b"user\0me\0"):
    return struct.pack("!II", 9 + len(pairs), version) + pairs + b"\0"


def message(kind, body=b""):
    return kind.encode() + struct.pack("!I", 4 + len(body)) + body


def text(string):
    return string.encode() + b"\0"


def numbers(form, values):
    return struct.pack(f"!H{len(values)}{form}", len(values), *values)


def query(sql):
    return message("Q", text(sql))


def parse(sql, types=(), name=""):
    return message("P", text(name) + text(sql) + numbers("I", types))


def bind(values=(), formats=(), result_formats=(), name=""):
    cells = b"".join(struct.pack("!i", -1) if v is None else struct.pack("!i", len(v)) + v for v in values)
    parameters = numbers("H", formats) + struct.pack("!H", len(values)) + cells
    return message("B", text("") + text(name) + parameters + numbers("H", result_formats))


DESCRIBE_STATEMENT, DESCRIBE_PORTAL = message("D", b"S\0"), message("D", b"P\0")
EXECUTE_ONE_ROW, FLUSH, SYNC = message("E", b"\0\0\0\0\1"), message("H"), message("S")


def columns(body):
    """Returns (name, type, format) for each."""
    found, rest = [], body[2:]
    while rest:
        name, rest = rest.split(b"\0", 1)
        found.append((name.decode(), *struct.unpack("!6xI6xH", rest[:18])))
        rest = rest[18:]
    return found


def cells(body):
    found, rest = [], body[2:]
    while rest:
        (length,) = struct.unpack("!i", rest[:4])
        found.append(None if length < 0 else rest[4 : 4 + length])
        rest = rest[4 + max(length, 0) :]
    return found


def error(body):
    fields = {field[0]: field[1:] for field in body.decode().split("\0") if field}
    return f"{fields['C']} {fields['M']}"


DECODERS = {
    "T": columns,
    "D": cells,
    "E": error,
    "C": lambda body: body[:-1].decode(),
    "S": lambda body: tuple(body.decode().split("\0")[:2]),
    "t": lambda body: list(struct.unpack(f"!{len(body) // 4}I", body[2:])),
    "Z": bytes.decode,
}


class Client:
    def __init__(self, port, first=startup()):
        self.socket = socket.create_connection((HOST, port))
        self.stream = self.socket.makefile("rb")
        self.greeting = self.send(first) if first else None

    def read(self):
        """Returns the type of the next message, with its content if that is of interest."""
        kind, length = struct.unpack("!cI", self.stream.read(5))
        kind, body = kind.decode(), self.stream.read(length - 4)
        return (kind, DECODERS[kind](body)) if kind in DECODERS else kind

    def send(self, *messages):
        """Returns the answers before the next ReadyForQuery, whose status it keeps."""
        self.socket.sendall(b"".join(messages))
        answers = []
        while (answer := self.read())[0] != "Z":
            answers.append(answer)
        self.status = answer[1]
        return answers

    def close(self):
        self.stream.close()
        self.socket.close()
