"""A second writer and reader of full-text index files and logs, which shares no code with the engine."""

import struct
import zlib

from pyroaring import BitMap64
from text_model import analyze


def roaring(ids):
    bitmap = BitMap64(ids)
    bitmap.run_optimize()
    return bitmap.serialize()


def sized(data, length="Q"):
    return struct.pack(f"<{length}", len(data)) + data


def with_checksum(data):
    return bytes(data) + struct.pack("<I", zlib.crc32(data))


def index_file(documents, version=3):
    """Takes the texts of the columns by id. Terms are numbered as they come, with gaps, and records stay unsorted."""
    term_ids, postings, records = {None: 0}, {}, struct.pack("<Q", len(documents))
    for id, columns in documents.items():
        tokens, terms = analyze(*columns)
        for term in sorted(terms, reverse=True):
            term_ids.setdefault(term, 2 * len(term_ids))
            postings.setdefault(term, []).append(id)
        records += struct.pack(f"<QI{len(tokens)}I", id, len(tokens), *map(term_ids.get, tokens))
    head = b"VRELFTS1" + struct.pack("<IIQ", version, 2, len(postings))
    document_set = sized(roaring(documents))
    if version == 2:
        for term, ids in postings.items():
            head += sized(term.encode(), "I") + struct.pack("<I", term_ids[term]) + sized(roaring(ids))
        return with_checksum(head + document_set + records)

    terms_at = 72 + 40 * len(postings)
    sets_at = terms_at + len("".join(postings).encode())
    directory = terms = sets = b""
    for term, ids in sorted(postings.items()):
        posting = roaring(ids) if len(ids) > 1 else b""
        place = (sets_at + len(sets), len(posting), 0) if posting else (ids[0], 0, 1)
        directory += struct.pack("<QIIQQI4x", terms_at + len(terms), len(term.encode()), term_ids[term], *place)
        terms += term.encode()
        sets += posting
    records_at = sets_at + len(sets) + len(document_set)
    head += struct.pack("<6Q", 72, terms_at, sets_at, sets_at + len(sets), records_at, records_at + len(records))
    return with_checksum(head + directory + terms + sets + document_set + records)


def read_index_file(data):
    """Returns what `analyze` gives for each document, by id."""
    magic, *versions, count, start, _, _, set_at, at, end = struct.unpack_from("<8sII7Q", data)
    assert (magic, versions, start, data) == (b"VRELFTS1", [3, 2], 72, with_checksum(data[:end]))
    names, terms = {0: None}, {id: set() for id in BitMap64.deserialize(data[set_at + 8 : at])}
    for offset, length, id, posting, size, codec in struct.iter_unpack("<QIIQQI4x", data[72 : 72 + 40 * count]):
        names[id] = data[offset : offset + length].decode()
        ids = [posting] if codec == 1 else BitMap64.deserialize(data[posting : posting + size])
        assert (len(ids) == 1) == (codec == 1)
        for document in ids:
            terms[document].add(names[id])
    assert list(names)[1:] == sorted(range(1, count + 1), key=names.get)
    documents, at = {}, at + 8
    while at < end:
        id, length = struct.unpack_from("<QI", data, at)
        documents[id] = [names[token] for token in struct.unpack_from(f"<{length}I", data, at + 12)], terms[id]
        at += 12 + 4 * length
    assert list(documents) == list(terms)
    return documents


def frame(record):
    return struct.pack("<II", len(record), zlib.crc32(record)) + record


def upsert(id, *columns):
    tokens, terms = analyze(*columns)
    numbers = [None, *sorted(terms)]
    record = struct.pack("<IQQ", 0, id, len(terms)) + b"".join(sized(term.encode()) for term in numbers[1:])
    return frame(record + struct.pack(f"<Q{len(tokens)}I", len(tokens), *map(numbers.index, tokens)))


def removal(id):
    return frame(struct.pack("<IQ", 1, id))
