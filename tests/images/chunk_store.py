"""The chunk store of Windows deduplication, and the reparse data of files that lie in it.

    System Volume Information/Dedup/ChunkStore/{GUID}.ddp/Data/NNNNNNNN.00000000.ccc     the chunks
                                                         /Stream/NNNNNNNN.00000000.ccc   the maps of the files
"""
import struct, uuid
from built_volume import record
from mounted_files import stamped

TAG = 0x80000013
GUID = uuid.UUID("6f1c2ab7-90de-4c35-8e41-0b7d5a3c9e12")
HOME = f"System Volume Information/Dedup/ChunkStore/{{{str(GUID).upper()}}}.ddp"


def lz77(data):
    """The plain LZ77 of Xpress."""
    out, flags_at, flags, count, nibble_at, seen, at = bytearray(4), 0, 0, 0, None, {}, 0
    while at < len(data):
        earlier, length = seen.get(data[at : at + 3], -9999), 0
        seen[data[at : at + 3]] = at
        while at - earlier <= 8192 and at + length < len(data) and data[earlier + length] == data[at + length]:
            length += 1
        flags = flags << 1 | (length >= 3)
        if length < 3:
            out.append(data[at])
        else:
            out += struct.pack("<H", (at - earlier - 1) << 3 | min(length - 3, 7))
            if length >= 10 and nibble_at is None:
                nibble_at = len(out)
                out.append(min(length - 10, 15))
            elif length >= 10:
                out[nibble_at] |= min(length - 10, 15) << 4
                nibble_at = None
            if length >= 25:
                out += bytes([length - 25]) if length < 280 else struct.pack("<BH", 255, length - 3)
        at += length if length >= 3 else 1
        count += 1
        if count == 32:
            struct.pack_into("<I", out, flags_at, flags)
            flags_at, flags, count = len(out), 0, 0
            out += bytes(4)
    struct.pack_into("<I", out, flags_at, (flags + 1 << 32 - count) - 1)
    return bytes(out)


class Container:
    def __init__(self, number):
        self.number, self.data, self.moved, self.last_key = number, bytearray(0x5000), {}, 0

    def add(self, head_size, payload, *fields, moved=False):
        """Answers key, container and offset, as a map names the chunk. A moved chunk no longer lies there."""
        self.last_key += 1
        named = len(self.data)
        if moved:
            self.data += b"?" * 512
            self.moved[self.last_key] = len(self.data)
        self.data += record(head_size, (0, b"Ckhr"), (8, "I", self.last_key), *fields) + payload
        return self.last_key, self.number, named

    def file(self):
        table = record(32, (0, b"Rrtl"), (8, "I", len(self.moved)), (12, "I", 8))
        table += b"".join(struct.pack("<II", *entry) for entry in self.moved.items())
        self.data[0x3000 : 0x3000 + len(table)] = table
        return f"{self.number:08x}.00000000.ccc", bytes(self.data)


class Store:
    def __init__(self):
        self.streams, self.containers = Container(0x10000), {1: Container(1), 0x2A: Container(0x2A)}

    def chunk(self, container, tag, size, packed, moved=False):
        data = stamped(tag, size)
        stored = lz77(data) if packed else data
        return data, len(stored), self.containers[container].add(88, stored, (12, "I", len(stored)), moved=moved)

    def maps(self, groups, moved=False):
        """One map for each group of chunks; the third begins on a border of 4096. Answers content and places."""
        content, places = b"", []
        for group in groups:
            entries = b""
            for data, stored, place in group:
                content += data
                entries += record(64, (0, struct.pack("<III", *place)), (16, "Q", len(content)), (56, "Q", stored))
            if len(places) == 2:
                self.streams.data += bytes(-len(self.streams.data) % 4096)
            head = (12, "I", 8 + len(entries)), (40, "I", places[-1][0] if places else 0), (104, b"Smap")
            places.append(self.streams.add(112, entries, *head, moved=moved))
        return content, places

    def files(self):
        yield "%s/Stream/%s" % (HOME, self.streams.file()[0]), self.streams.file()[1]
        for name, data in map(Container.file, self.containers.values()):
            yield f"{HOME}/Data/{name}", data


def records(size, places):
    """Reparse data of version 1, without the tag and the length before it."""
    key, container, offset = places[0]
    further = [(116 + 64 * k, struct.pack("<III", *place)) for k, place in enumerate(places[1:])]
    length = 52 + 64 * len(places)
    return (b"\1\0\0\0" + record(136, (0, b"FeRp"), (96, GUID.bytes_le), (120, "Q", size))
            + record(16, (0, b"RbRp"), (8, "I", 16))
            + record(length, (0, b"DdRp"), (8, "I", length), (44, "I", key), (56, "I", container), (60, "I", offset),
                     *further) + bytes(4))


def second_version(size, places):
    fields = [(144 + 64 * k, struct.pack("<III", *place)) for k, place in enumerate(places)]
    fields += [(192 + 64 * k, "Q", size * (k + 1) // len(places)) for k in range(len(places))]
    return b"\2\0\0\0" + record(184 + 64 * len(places), (112, GUID.bytes_le), *fields) + bytes(4)


def descriptor(size, places):
    """The oldest form, which only NTFS has: the reparse point is the descriptor itself."""
    return record(132, (8, "B", 1), (16, "Q", size), (24, "Q", 0x10000), (32, GUID.bytes_le),
                  (64, struct.pack("<III", *places[0])))[8:]


def make():
    """Answers the store's own files as (path, bytes), and the deduplicated ones as (name, content, reparse data)."""
    store = Store()
    shared = store.chunk(1, "shared", 40000, packed=True)
    plain = store.chunk(1, "plain", 33333, packed=False)
    moved = store.chunk(1, "moved", 20001, packed=True, moved=True)
    far = store.chunk(0x2A, "far", 65536, packed=True)
    tail = store.chunk(0x2A, "tail", 700, packed=False)
    files = []
    for name, groups, form, named, moved_map in [
        ("first container.bin", [[plain, shared, moved]], records, 1, False),
        ("chained maps.bin", [[shared, shared], [far], [plain, tail]], records, 1, False),
        ("named maps.bin", [[far], [moved, tail]], records, 2, True),
        ("second version.bin", [[shared], [tail, far]], second_version, 2, False),
        ("oldest form.bin", [[moved, plain]], descriptor, 1, False),
    ]:
        content, places = store.maps(groups, moved_map)
        files.append((name, content, form(len(content), places[:named])))
    return list(store.files()), files
