#!/usr/bin/env python3
"""Builds nss32 and nss64: pools of both generations, each with two volumes and records of all three layouts."""

import struct

from built_volume import Disk, Listing, record, stamped

BLOCK = 4096
BLOCKS = 256
TIME = 1_600_000_000
ROOT = 127


def wide(text):
    return text.encode("utf-16-le")


def counted(name):
    return struct.pack("<H", len(name) | 0x8000) + wide(name)


def object_record(number, version, kind=3, size=0, area=bytes(8), parent=0, names=(), padded=False, type_data=b""):
    header, extra = {1: 56, 2: 72, 3: 84}[version], 8
    later = 8 if version == 3 else 0
    if names:
        block = record(44 + later + 20 * padded, (14, "B", 1), (16, "<I", 0x100 * padded), (32 + later, "<Q", parent))
        block += counted(names[0]) + b"".join(b"\1\0\0\0" + counted(name) for name in names[1:])
    else:
        block = bytes(20 + later)
    block += bytes(76) if version == 1 else record(112, (48, "<3I", TIME, TIME + 1, TIME + 2))
    body = bytes(extra) + area + block + type_data
    return record(header, (0, "<H2sIQB", header + len(body), b"ND", kind, number, version), (18, "<H", len(area)),
                  (24, "<Q", size), (header - 2, "<H", extra)) + body


class Pool:
    def __init__(self, bits):
        self.is64, self.disk, self.listing, self.used = bits == 64, Disk(BLOCKS * BLOCK), Listing(), 8
        self.pointer = "<Q" if self.is64 else "<I"
        self.none = 1 << (bits - 1)

    def block(self, data):
        self.used += 1
        self.disk.put(self.used * BLOCK, data)
        return self.used

    def leaf(self, records, following=0):
        slots = [sum(map(len, records[:i])) for i in range(len(records))]
        start = 44 if self.is64 else 40
        assert start + sum(map(len, records)) + 2 * len(records) <= BLOCK
        return self.block(record(BLOCK, (0, b"BtqZ" if self.is64 else b"LEAF"), (6, "<H", len(records)),
                                 (32, "<I", following), (start, b"".join(records)),
                                 (BLOCK - 2 * len(slots), f"<{len(slots)}H", *reversed(slots))))

    def branch(self, children):
        entries = b"".join(struct.pack("<Q", key) + struct.pack(self.pointer, child) for key, child in children)
        return self.block(record(BLOCK, (0, b"BRCH"), (6, "<H", len(children)), (32, entries)))

    def directory(self, entries, start, following, leftmost):
        slots = [sum(map(len, entries[:i])) for i in range(len(entries))]
        return self.block(record(
            BLOCK, (0, b"DirH"), (6, "<H", len(entries)), (32, self.pointer, following),
            (40 if self.is64 else 36, self.pointer, leftmost), (start, b"".join(entries)),
            (BLOCK - 4 * len(slots), f"<{len(slots)}I", *slots)))

    def object_tree(self, records):
        level = [(key, self.leaf([records[k] for k in sorted(records)[i : i + 4]]))
                 for i, key in list(enumerate(sorted(records)))[::4]]
        while len(level) > 1:
            level = [(level[i][0], self.branch(level[i : i + 3])) for i in range(0, len(level), 3)]
        return level[0][1]

    def directory_tree(self, names):
        names, leaves, following = sorted(names), [], self.none
        for i in reversed(range(0, len(names), 5)):
            entries = [record(26, (8, "<QQ", parent, child)) + counted(name) for parent, child, name in names[i : i + 5]]
            following = self.directory(entries, 72 if self.is64 else 64, following, self.none)
            leaves.insert(0, (names[i][0], following))
        if len(leaves) == 1:
            return following
        index = [record(16, (0 if self.is64 else 4, self.pointer, child), (8, "<Q", key)) for key, child in leaves[1:]]
        return self.directory(index, 60 if self.is64 else 48, self.none, leaves[0][1])


class Volume:
    def __init__(self, pool, name):
        self.pool, self.name, self.names = pool, name, []
        self.records = {5: object_record(5, 2, area=bytes(24)), ROOT: object_record(ROOT, 2)}
        self.folders = {name: ROOT}
        pool.listing.add("folder", name)

    def add(self, path, version, has_name=True, **fields):
        folder, _, name = f"{self.name}/{path}".rpartition("/")
        number, parent = max(self.records) + 3, self.folders[folder]
        names = (name, "SECOND~1") if number % 2 else (name,)
        self.records[number] = object_record(number, version, parent=parent, names=names if has_name else (), **fields)
        self.names += [(parent, number, name), (parent, number, "SECOND~1")][: len(names) if has_name else 1]
        return number

    def folder(self, path, version):
        self.folders[f"{self.name}/{path}"] = self.add(path, version, area=bytes(12 if version == 3 else 8))
        self.pool.listing.add("folder", f"{self.name}/{path}")

    def file(self, path, version, pattern, inline=99, size=None, **fields):
        """In the pattern a number is an extent of so many blocks, a negative one a hole. Only the first extents
        stand in the record. With a size, the extents are too few."""
        data, extents = b"", []
        for blocks in pattern:
            piece = stamped(f"{path} {len(extents)}", blocks * BLOCK) if blocks > 0 else bytes(-blocks * BLOCK)
            first = self.pool.block(piece) if blocks > 0 else 0
            self.pool.used += max(blocks, 0)
            data += piece
            extents.append(struct.pack("<QQ" if version == 3 else "<II", len(data) // BLOCK, first))
        more = extents[inline:] and self.pool.block(record(
            BLOCK, (0, b"PAMR"), (6, "<H", len(extents) - inline + 1), (32, "<Q", max(self.records) + 3),
            (52, b"".join(extents[inline:]))))
        area = record(28 if version == 3 else 16, (4, "<I", more or 0)) + b"".join(extents[:inline])
        time = Listing.NO_TIME if version == 1 else TIME
        if size:
            self.pool.listing.unreadable(f"{self.name}/{path}", size, time, len(data))
        else:
            self.pool.listing.file(f"{self.name}/{path}", data[:-10], time)
        self.add(path, version, size=size or len(data[:-10]), area=area, **fields)

    def lost(self, name):
        self.names.append((ROOT, 9999, name))
        self.pool.listing.add("bad", f"{self.name}/{name}")

    def tree_records(self):
        pool = self.pool
        kinds = (105, 106) if pool.is64 else (44, 45)
        roots = pool.object_tree(self.records), pool.directory_tree(self.names)
        return [object_record(1 + i, 2, kind, type_data=struct.pack(pool.pointer, root))
                for i, (kind, root) in enumerate(zip(kinds, roots))]

    def volume_record(self, kind):
        objects, directories = self.tree_records()
        first = self.pool.leaf([objects], self.pool.leaf([directories]))
        return object_record(20, 1, kind, names=("volume",), padded=True, type_data=record(
            216, (0, b"ZVL "), (24, "<Q", first | 1 << 63), (88, wide(self.name))))


def build(name, bits, has_volumes=True):
    pool = Pool(bits)
    data = Volume(pool, "DATA" if has_volumes else "[root]")
    for version in (1, 2, 3):
        data.folder(f"v{version}", version)
        data.file(f"v{version}/Größe.txt", version, [1], padded=version > 1)
        data.file(f"v{version}/holes.db", version, [2, -3, 1])
        data.file(f"v{version}/short.db", version, [1], size=3 * BLOCK)
        data.file(f"v{version}/empty", version, [])
    data.folder("v2/deep", 2)
    data.file("v2/deep/continued.db", 2, [1, 1, -1, 2], inline=2)
    data.file("v3/nameless", 3, [1], has_name=False)
    data.lost("lost")
    if has_volumes:
        system = Volume(pool, "SYS")
        system.file("login.exe", 2, [1])
        if pool.is64:
            leaves = [(i, pool.leaf([volume.volume_record(112)])) for i, volume in enumerate((data, system))]
            first = pool.leaf([object_record(1, 3, 105, type_data=struct.pack("<Q", pool.branch(leaves)))])
        else:
            first = pool.leaf([data.volume_record(51)], pool.leaf([system.volume_record(51)]) | 1 << 31)
    else:
        first = pool.leaf(data.tree_records())
    pool.disk.put(BLOCK, record(572, (0, b"SB64" if pool.is64 else b"SPB5"), (16, b"pool identifier!"),
                                (168, "<I", TIME), (188, "<QQ", first, BLOCKS), (204, wide("POOL1"))))
    pool.disk.save(name)
    pool.listing.save(name)


build("nss32", 32)
build("nss64", 64)
build("nss-one-volume", 32, has_volumes=False)
