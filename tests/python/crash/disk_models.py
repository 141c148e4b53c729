"""What a disk may hold after a power cut, given every write, rename and sync that came before it.

"journal" is a journalling file system in ordered mode. Changes to directories arrive in their order, any sync carries
all earlier ones, and appended bytes arrive as a prefix. Only bytes that were overwritten may be older than the rest.

"posix" keeps nothing but what fsync promises. Any of a directory's unsynced changes may be missing, and each page of a
file may be of any age since the file's last sync.
"""

import collections
import dataclasses
import os

PAGE = 4096
DISKS = ["journal", "posix"]
ROOT = 0


@dataclasses.dataclass
class Event:
    kind: str  # "entries", "write", "resize" or "sync"
    node: int  # A file or a directory, under whatever name.
    offset: int = 0
    data: object = None  # The bytes of a write, or {name: node or None} for entries.


class Recording:
    """Takes the events of `vrel_probe.take_file_events` below a folder that exists and is empty."""

    def __init__(self, root):
        self.events = []
        self.paths = {ROOT: str(root)}  # The last path of each node.
        self.directories = {ROOT}
        self.by_path = {str(root): ROOT}
        self.by_inode = {os.stat(root).st_ino: ROOT}

    def add(self, kind, path, inode, offset, data):
        if kind in ("write", "resize", "sync"):
            return self.events.append(Event(kind, self.by_inode[inode], offset, data))
        folder, name = os.path.split(path)
        entries = {name: None}
        if kind == "rename":
            node = self.by_path[data.decode()] = self.by_path[path]
            self.paths[node] = data.decode()
            entries[os.path.basename(data.decode())] = node
        elif kind != "remove":
            node = entries[name] = self.by_path[path] = self.by_inode[inode] = len(self.paths)
            self.paths[node] = path
            if kind == "create_directory":
                self.directories.add(node)
        self.events.append(Event("entries", self.by_path[folder], data=entries))


def apply(content, event):
    content.extend(bytes(max(0, event.offset - len(content))))
    if event.kind == "resize":
        del content[event.offset :]
    else:
        content[event.offset : event.offset + len(event.data)] = event.data


def page_at_some_time(old, unsynced, page, rng):
    """Returns a page as it was after any number of the unsynced events."""
    start = page * PAGE
    content = old[start : start + PAGE].ljust(PAGE, b"\0")
    for event in unsynced[: rng.randrange(len(unsynced))]:
        first = max(event.offset - start, 0)
        if first < PAGE:
            piece = bytes(PAGE) if event.kind == "resize" else event.data[start + first - event.offset :][:PAGE]
            content[first : first + len(piece)] = piece
    return content[:PAGE]


def torn(old, unsynced, disk, rng):
    """Returns a file that had the bytes `old` at its last sync."""
    new, sizes, overwritten = bytearray(old), [len(old)], set()
    for event in unsynced:
        if event.kind == "write" and event.offset < len(new):
            overwritten.add(event.offset // PAGE)
        apply(new, event)
        sizes.append(len(new))
    if rng.random() < 0.3:
        return new
    size = rng.choice([len(new), len(new), rng.choice(sizes), max(min(sizes), rng.randint(0, len(new)) // PAGE * PAGE)])
    new = (new + old[len(new) :]).ljust(size, b"\0")[:size]
    if disk == "journal":
        # The head of the page goes back in time; what was appended behind it stays.
        for page in overwritten:
            earlier = page_at_some_time(old, unsynced + unsynced[-1:], page, rng)
            length = min(len(old), size, (page + 1) * PAGE) - page * PAGE
            new[page * PAGE : page * PAGE + max(length, 0)] = earlier[: max(length, 0)]
        return new
    written = {
        page for event in unsynced for page in range(event.offset // PAGE, (event.offset + len(event.data)) // PAGE + 1)
    }
    pages = sorted(page for page in written if page * PAGE < size)
    for page in rng.sample(pages, min(len(pages), rng.choice([0, 1, 1, 2, 8]))):
        new[page * PAGE : (page + 1) * PAGE] = page_at_some_time(old, unsynced, page, rng)[: size - page * PAGE]
    return new


def write_disk(recording, cut, disk, rng, target, ignores_sync=lambda event: False):
    """Creates the folder `target` as the recorded one may be after a power cut that came after `cut` events.

    `disk` None loses nothing. Syncs for which `ignores_sync` holds have no effect.
    """
    past = recording.events[:cut]
    synced = {event.node: time for time, event in enumerate(past) if event.kind == "sync" and not ignores_sync(event)}
    last_sync = max(synced.values(), default=-1)
    luck = rng.choice([0, 0.3, 0.7, 0.7, 0.9])  # The chance that something unsynced has arrived.
    journal_end = rng.choice([last_sync, cut, rng.randint(last_sync, cut)])
    entries, changes = collections.defaultdict(dict), collections.defaultdict(list)
    for time, event in enumerate(past):
        is_safe = disk is None or time < synced.get(event.node, -1)
        if event.kind in ("write", "resize"):
            changes[event.node].append((is_safe, event))
        elif event.kind == "entries" and (
            is_safe or (time <= journal_end if disk == "journal" else rng.random() < luck)
        ):
            entries[event.node].update(event.data)

    def content_of(node):
        content, unsynced = bytearray(), [event for is_safe, event in changes[node] if not is_safe]
        for _, event in changes[node][: len(changes[node]) - len(unsynced)]:
            apply(content, event)
        return torn(content, unsynced, disk, rng) if unsynced and rng.random() < luck else content

    def write(node, path):
        if node not in recording.directories:
            return path.write_bytes(content_of(node))
        path.mkdir()
        for name, child in entries[node].items():
            if child is not None:
                write(child, path / name)

    write(ROOT, target)
