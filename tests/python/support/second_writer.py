"""Lays out and takes apart table files in plain Python, sharing no code with the engine.

It also writes the forms that the engine only reads: no tags, no zones, a slipped index, deletion bits, short chunks.
Columns are (name, type name) pairs. Values are lists with None for NULL; a vector is the bytes of its stored row.
"""

import struct
import zlib
from dataclasses import dataclass, field
from itertools import accumulate, groupby

import pyarrow as pa

TYPES = (
    "Null Bool Int8 Int16 Int32 Int64 UInt8 UInt16 UInt32 UInt64 Float32 Float64 String Binary StringDict Timestamp "
    "Date Float32Vector Float16Vector Blob BFloat16Vector Int8Vector UInt8Vector Bit1Vector TurboQuant2Vector "
    "TurboQuant3Vector TurboQuant4Vector"
).split()
FLOATS = ("Float32", "Float64")
BYTES = ("String", "Binary", "Blob")
FOOTER_MAGIC = b"VRLFOOT\0"


def pack(layout, *numbers):
    return struct.pack("<" + layout, *numbers)


def array(letter, numbers):
    return pack(f"{len(numbers)}{letter}", *numbers)


def encoded(value):
    return value.encode() if isinstance(value, str) else value or b""


def sized(letter, value):
    return pack(letter, len(encoded(value))) + encoded(value)


def bits(numbers, width=1):
    digits = "".join(f"{int(number):0{width}b}" for number in reversed(numbers)) if width else ""
    return int(digits or "0", 2).to_bytes((len(numbers) * width + 7) // 8, "little")


def vector_width(kind, dimension):
    if kind.startswith("TurboQuant"):
        return 4 + ((1 << (dimension - 1).bit_length()) * int(kind[10]) + 7) // 8
    head, element_bits = {"Float32": (0, 32), "Int8": (4, 8), "UInt8": (8, 8), "Bit1": (4, 1)}.get(kind[:-6], (0, 16))
    return head + (dimension * element_bits + 7) // 8


def texts(values):
    cells = [encoded(value) for value in values]
    return array("I", [0, *accumulate(map(len, cells))]) + sized("Q", b"".join(cells))


def plain(kind, values, dimension=0):
    """Returns the payload that every type can have. The encodings below come with their tags."""
    count = pack("Q", len(values))
    if kind == "Bool":
        return count + bits([bool(value) for value in values])
    if kind in BYTES:
        return count + texts(values)
    if kind == "StringDict":
        entries, codes = dictionary(values)
        return count + pack("Q", len(entries) + 1) + array("I", codes) + texts(entries)
    if kind.endswith("Vector"):
        return count + pack("I", dimension) + b"".join(row or bytes(vector_width(kind, dimension)) for row in values)
    return count + array("d" if kind in FLOATS else "q", [0 if value is None else value for value in values])


def dictionary(values):
    codes = {None: 0}
    numbered = [codes.setdefault(value, len(codes)) for value in values]
    return list(codes)[1:], numbered


def runs(values, tag=1):
    pairs = [pack("qI" if tag == 1 else "BI", value or 0, len(list(run))) for value, run in groupby(values)]
    return pack("BQQ", tag, len(values), len(pairs)) + b"".join(pairs)


def packed(values, width, base):
    return pack("BQBq", 2, len(values), width, base) + bits([value - base for value in values], width)


def text_dictionary(entries, codes, width=1):
    return pack("BQQB", 4, len(codes), len(entries) + 1, width) + array(" BH I"[width], codes) + texts(entries)


def float_dictionary(entries, codes, width=1):
    return pack("BQIB", 5, len(codes), len(entries), width) + array(" BH"[width], codes) + array("d", entries)


@dataclass
class Group:
    ids: list = ()
    columns: list = ()
    chunks: dict = field(default_factory=dict)  # Holds, by column, bytes that take the place of the plain chunk.
    deleted: tuple = ()  # Lists ids.
    tagged: bool = True
    implicit_ids: bool = False
    codec: int = 0
    zones: dict = field(default_factory=dict)  # Holds (min, max, has NULLs) by column.


def compress(codec, body):
    if codec == 1:
        return pack("I", len(body)) + pa.compress(body, "lz4_raw", asbytes=True)
    return pa.compress(body, "zstd", asbytes=True) if codec == 2 else body


def group_bytes(columns, group):
    """Returns a row group and the offsets of its sections."""
    body = b"" if group.implicit_ids else array("Q", group.ids)
    body += bits([number in group.deleted for number in group.ids])
    offsets = []
    for position, ((_, kind), values) in enumerate(zip(columns, group.columns)):
        offsets.append(len(body))
        body += bits([value is None for value in values])
        body += group.chunks[position] if position in group.chunks else b"\0" * group.tagged + plain(kind, values)
    head = pack("IIQQ", len(group.ids), len(offsets) if group.ids else len(columns), *id_range(group))
    head += bytes([group.codec, group.tagged, group.implicit_ids, 0])
    return b"VRLG" + head + compress(group.codec, body), offsets


def id_range(group):
    return min(group.ids, default=0), max(group.ids, default=0)


def schema_block(columns, constraints=None):
    """Takes the flag bytes and the sections behind them as they are to be stored."""
    names = b"".join(sized("H", name) + bytes([TYPES.index(kind)]) for name, kind in columns)
    return pack("I", len(columns)) + names + (bytes(len(columns)) if constraints is None else constraints)


def zone_bytes(column, low, high, has_nulls):
    is_float = isinstance(low, float)
    return pack("HddB" if is_float else "HqqB", column, low, high, has_nulls | is_float << 1)


def footer_section(tag, lists):
    return tag + pack("I", len(lists)) + b"".join(pack("H", len(x)) + b"".join(x) for x in lists) if lists else b""


def header(live_rows, column_count, footer_offset, group_count, flags=0, created=1_700_000_000):
    start = b"VRELV3\0\0" + pack("IIQII24xQQ", 4, flags, live_rows, column_count, 65536, created, created)
    return (start + pack("IQI", zlib.crc32(start), footer_offset, group_count)).ljust(256, b"\0")


def with_header_checksum(data):
    return data[:72] + pack("I", zlib.crc32(data[:72])) + data[76:]


def table_file(columns, groups, index=True, trailers=1, constraints=None, **header_fields):
    """Lists zones and section offsets only for groups that have some, so both slip behind an empty group."""
    data, directory, sections = b"", b"", []
    for group in groups:
        stored, offsets = group_bytes(columns, group)
        directory += pack("QQIQQI", 256 + len(data), len(stored), len(group.ids), *id_range(group), len(group.deleted))
        data += stored
        sections += [[pack("I", offset) for offset in offsets]] if group.ids and index else []
    zones = [[zone_bytes(column, *zone) for column, zone in group.zones.items()] for group in groups if group.zones]
    footer = sized("Q", schema_block(columns, constraints)) + pack("I", len(groups)) + directory
    footer += footer_section(b"ZMAP", zones) + footer_section(b"RCIX", sections)
    footer += (pack("Q", len(footer) + 16) + FOOTER_MAGIC) * trailers
    live_rows = sum(len(group.ids) - len(group.deleted) for group in groups)
    return header(live_rows, len(columns), 256 + len(data), len(groups), **header_fields) + data + footer


def blob_descriptor(mode, locator, value=b"", length=None):
    length = len(value) if length is None else length
    return b"VBLB" + pack("BBQI", 1, mode, length, zlib.crc32(value)) + sized("I", locator)


class Cursor:
    def __init__(self, data, position=0):
        self.data, self.position = data, position

    def take(self, count):
        assert self.position + count <= len(self.data)
        self.position += count
        return self.data[self.position - count : self.position]

    def numbers(self, layout):
        return list(struct.unpack("<" + layout, self.take(struct.calcsize("<" + layout))))

    def number(self, letter):
        return self.numbers(letter)[0]

    def bits(self, count, width=1):
        digits = "".join(f"{byte:08b}"[::-1] for byte in self.take((count * width + 7) // 8))
        assert "1" not in digits[count * width :]
        return [int(digits[i : i + width][::-1], 2) for i in range(0, count * width, width)]

    def texts(self, count):
        offsets, data = self.numbers(f"{count + 1}I"), self.take(self.number("Q"))
        assert offsets[0] == 0 and offsets[-1] == len(data)
        return [data[start:end] for start, end in zip(offsets, offsets[1:])]

    def chunk(self, kind):
        tag, count = self.numbers("BQ")
        if tag in (1, 3):
            pairs = [self.numbers("qI" if tag == 1 else "?I") for _ in range(self.number("Q"))]
            return [value for value, length in pairs for _ in range(length)]
        if tag == 2:
            width, base = self.numbers("Bq")
            return [base + difference for difference in self.bits(count, width)]
        if tag == 5:
            size, width = self.numbers("IB")
            codes, entries = self.numbers(f"{count}{' BH'[width]}"), self.numbers(f"{size}d")
            return [entries[code] for code in codes]
        if kind == "StringDict":
            offset_count, width = self.number("Q"), self.number("B") if tag == 4 else 4
            codes, entries = self.numbers(f"{count}{' BH I'[width]}"), [b"", *self.texts(offset_count - 1)]
            return [entries[code].decode() for code in codes]
        if kind in BYTES:
            return [cell.decode() if kind == "String" else cell for cell in self.texts(count)]
        if kind.endswith("Vector"):
            dimension = self.number("I")
            return [self.take(vector_width(kind, dimension)) for _ in range(count)]
        if kind == "Bool":
            return [bool(bit) for bit in self.bits(count)]
        return self.numbers(f"{count}{'d' if kind in FLOATS else 'q'}")

    def footer_section(self, tag, read_item):
        if self.data[self.position : self.position + 4] != tag:
            return []
        self.take(4)
        return [[read_item() for _ in range(self.number("H"))] for _ in range(self.number("I"))]

    def zone(self):
        column, bounds, flags = self.number("H"), self.take(16), self.number("B")
        return column, (*struct.unpack("<dd" if flags & 2 else "<qq", bounds), bool(flags & 1))


def decompress(codec, stored):
    if codec == 1:
        return pa.decompress(stored[4:], Cursor(stored).number("I"), "lz4_raw", asbytes=True)
    return pa.CompressedInputStream(pa.BufferReader(stored), "zstd").read() if codec == 2 else stored


def read_group(columns, stored, section_offsets):
    head = Cursor(stored)
    magic, rows, column_count, min_id, _, codec, tagged, implicit_ids, _ = head.numbers("4sIIQQB??B")
    assert magic == b"VRLG"
    body = Cursor(decompress(codec, stored[32:]))
    ids = list(range(min_id, min_id + rows)) if implicit_ids else body.numbers(f"{rows}Q")
    deleted = tuple(number for number, bit in zip(ids, body.bits(rows)) if bit)
    group = Group(ids, [], {}, deleted, tagged, implicit_ids, codec)
    for position, (_, kind) in enumerate(columns[: column_count if rows else 0]):
        assert section_offsets[position] == body.position
        nulls, start = body.bits(rows), body.position
        values = body.chunk(kind) or [None] * rows
        group.columns.append([None if null else value for null, value in zip(nulls, values, strict=True)])
        group.chunks[position] = body.data[start : body.position]
    assert body.position == len(body.data)
    return group


@dataclass
class Table:
    columns: list
    groups: list
    trailers: int

    def column(self, position):
        return [value for group in self.groups if group.ids for value in group.columns[position]]


def read_table(data):
    """Reads a file of the engine's, and insists on what the engine promises: an index for every group, no slack."""
    assert data == with_header_checksum(data)
    live_rows, column_count, footer_offset, group_count = Cursor(data, 16).numbers("QI48xQI")
    footer = Cursor(data, footer_offset)
    schema = Cursor(footer.take(footer.number("Q")))
    columns = [(schema.take(schema.number("H")).decode(), TYPES[schema.number("B")]) for _ in range(schema.number("I"))]
    directory = [footer.numbers("QQIQQI") for _ in range(footer.number("I"))]
    zones = footer.footer_section(b"ZMAP", footer.zone) or [[]] * len(directory)
    index = footer.footer_section(b"RCIX", lambda: footer.number("I")) or [[]] * len(directory)
    trailer = pack("Q", footer.position + 16 - footer_offset) + FOOTER_MAGIC
    trailers = (len(data) - footer.position) // 16
    assert data[footer.position :] == trailer * trailers

    groups = []
    for (offset, length, *counts), group_zones, offsets in zip(directory, zones, index, strict=True):
        group = read_group(columns, data[offset : offset + length], offsets)
        assert counts == [len(group.ids), *id_range(group), len(group.deleted)]
        group.zones = dict(group_zones)
        groups.append(group)
    assert (column_count, group_count) == (len(columns), len(groups))
    assert live_rows == sum(len(group.ids) - len(group.deleted) for group in groups)
    return Table(columns, groups, trailers)
