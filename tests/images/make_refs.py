#!/usr/bin/env python3
"""Builds ReFS volumes, which no tool on Linux writes, and a deduplicated NTFS volume.

    make_refs.py [NAME...]      in this folder; ntfs-dedup needs root, mkntfs and ntfs-3g

refs1: version 1.2. refs3-4k: version 3.14, clusters of 4 KiB. refs3-64k: version 3.1, clusters of 64 KiB.

Each volume is written as ReFS writes: it is filled and committed, then changed and committed again. A page that
changes is written to a new place with a higher version, and the old one stays in free space. The files that went
between the two commits are listed as deleted; as gone, where their page of extents has a new owner.
"""
import gzip, hashlib, os, struct, sys, tempfile
from dataclasses import dataclass, field
import chunk_store, make_ntfs, pack_sparse
from built_volume import record
from mounted_files import stamped

MARKER = struct.pack("<Q", 0x808020000)
ROOT = 0x600
ROWS_IN_A_LEAF = 20


def crc64(data, table=[]):
    if not table:
        for value in range(256):
            for _ in range(8):
                value = value >> 1 ^ (0x9A6C9329AC4BC9B5 if value & 1 else 0)
            table.append(value)
    crc = 2**64 - 1
    for byte in data:
        crc = table[(crc ^ byte) & 255] ^ crc >> 8
    return struct.pack("<Q", crc ^ 2**64 - 1)


def padded(data):
    return data + bytes(-len(data) % 8)


def row(key, value):
    key, value = struct.pack("<H", len(key)) + padded(key), padded(value)
    at = 14 + len(key)
    return struct.pack("<IH2sHHI", at + len(value), 16, key[:2], 0, at, len(value)) + key[2:] + value


def key_of(a_row):
    return a_row[16 : 16 + struct.unpack_from("<H", a_row, 6)[0]]


def name_key(subtype, name):
    return struct.pack("<HH", 0x30, subtype) + name.encode("utf-16le")


def times(thing):
    """Created, modified, changed, read."""
    return b"".join(struct.pack("<Q", (thing.time + d + 11644473600) * 10**7) for d in (-5000, 0, 10, 7000))


@dataclass
class Entry:
    name: str
    time: int
    attributes: int = 0
    reparse: tuple = None  # tag and data
    listed: str = None  # what the list gives in place of a checksum


@dataclass
class File(Entry):
    data: bytes = b""
    runs: list = field(default_factory=list)  # place in the file, first cluster, count
    form: str = "plain"
    number: int = 0  # of a file whose record stays in the folder `home` while its names stand anywhere
    home: int = 0


@dataclass
class Folder(Entry):
    id: int = ROOT
    parent: int = ROOT
    entries: dict = field(default_factory=dict)
    records: list = field(default_factory=list)


class Volume:
    """The tree of files and the disk. A subclass says how the one is laid out on the other."""

    def __init__(self, size, cluster):
        self.disk = tempfile.NamedTemporaryFile()
        self.disk.truncate(size)
        self.size, self.cluster, self.version = size, cluster, 0
        self.clock, self.last_id = 1600000000, 0x700
        self.root = Folder("", self.tick())
        self.pages, self.used, self.removed = {}, set(), []
        self.extent_page_to_reuse, self.extent_pages = None, {}

    def tick(self):
        self.clock += 61
        return self.clock

    def write(self, at, data):
        os.pwrite(self.disk.fileno(), data, at)

    def boot_sector(self, major, minor):
        self.write(0, record(512, (3, b"ReFS"), (16, b"FSRS"), (20, "H", 512), (24, "Q", self.size // 512),
                             (32, "I", 512), (36, "I", self.cluster // 512), (40, bytes([major, minor]))))

    def folder(self, path):
        folder = self.root
        for name in filter(None, path.split("/")):
            if name not in folder.entries:
                self.last_id += 1
                folder.entries[name] = Folder(name, self.tick(), id=self.last_id, parent=folder.id)
            folder = folder.entries[name]
        return folder

    def put(self, path, **what):
        folder, _, name = path.rpartition("/")
        file = self.folder(folder).entries[name] = File(name, self.tick(), **what)
        return file

    def file(self, path, size=0, data=None, clusters=None, piece=10**9, **what):
        """Only the `clusters` of the file are stored, in runs of at most `piece`."""
        data = bytearray(data or stamped(path, size))
        runs = []
        for place in range(-(-len(data) // self.cluster)):
            part = slice(place * self.cluster, (place + 1) * self.cluster)
            if clusters is not None and place not in clusters:
                data[part] = bytes(len(data[part]))
            elif runs and runs[-1][0] + runs[-1][1] == place and runs[-1][1] < piece:
                runs[-1][1] += 1
            else:
                runs.append([place, 1])
        runs = [(place, self.allocate(count), count) for place, count in runs]
        for place, first, count in runs:
            self.write(self.physical(first) * self.cluster, data[place * self.cluster : (place + count) * self.cluster])
        return self.put(path, data=bytes(data), runs=runs, **what)

    def take(self, path):
        folder, _, name = path.rpartition("/")
        return self.folder(folder).entries.pop(name)

    def remove(self, path, state="deleted"):
        self.removed += self.listing(state, path, self.take(path))

    def rename(self, path, name):
        entry = self.take(path)
        entry.name = name
        self.folder(path.rpartition("/")[0]).entries[name] = entry

    def folders(self, folder):
        yield folder
        for entry in folder.entries.values():
            if isinstance(entry, Folder):
                yield from self.folders(entry)

    def page(self, table, level, rows, place=None):
        """A reference to a page of these rows. Only a page that no commit before had is written."""
        key = table, level, tuple(rows)
        if key not in self.pages:
            self.pages[key] = self.write_page(table, level, rows, place or self.place_page(table))
        self.used.update(self.clusters_of(self.pages[key]))
        return self.pages[key]

    def tree(self, table, rows, in_a_leaf=ROWS_IN_A_LEAF, **how):
        """One leaf, or a root above several; its last row has no key."""
        if len(rows) <= in_a_leaf:
            return self.page(table, 0, rows)
        leaves = [rows[i : i + in_a_leaf] for i in range(0, len(rows), in_a_leaf)]
        keys = [key_of(leaf[-1]) for leaf in leaves[:-1]] + [b""]
        return self.page(table, 1, [row(key, self.page(table, 0, leaf, self.place_page(table, **how)))
                                    for key, leaf in zip(keys, leaves)])

    def extent_page(self, table, file, rows):
        place = self.extent_page_to_reuse if file.name.startswith("successor") else None
        self.extent_pages[file.name] = self.page(table, 0, rows, place)
        return self.extent_pages[file.name]

    def use(self, file):
        for _, first, count in file.runs:
            self.used.update(range(self.physical(first), self.physical(first) + count) if first else ())

    def bitmap(self, first, count):
        return sum(1 << c - first for c in self.used if first <= c < first + count).to_bytes(count // 8, "little")

    def listing(self, state, path, entry):
        if entry.reparse and entry.listed:
            return [[state, "link", path, "", "", entry.listed]]
        if isinstance(entry, File):
            return [[state, "file", path, len(entry.data), entry.time,
                     entry.listed or hashlib.sha256(entry.data).hexdigest()]]
        below = [line for name, e in entry.entries.items() for line in self.listing(state, f"{path}/{name}".lstrip("/"), e)]
        return below + ([[state, "folder", path, "", "", ""]] if path else [])

    def save(self, name):
        pack_sparse.main(self.disk.name, name)
        lines = sorted(self.listing("live", "", self.root) + self.removed, key=lambda line: line[2].encode())
        with open(f"{name}.tsv.gz", "wb") as f:
            f.write(gzip.compress("".join("\t".join(map(str, line)) + "\n" for line in lines).encode(), mtime=0))


class Version1(Volume):
    """Pages of 16 KiB, four to a cluster; extents count in pages too."""

    def __init__(self):
        super().__init__(48 << 20, 65536)
        self.next_page, self.next_cluster = 32, 200
        self.own = Folder("File System Metadata", self.tick(), id=0x520)
        self.file("Volume Direct IO File", 100)
        self.own.entries["Volume Direct IO File"] = self.take("Volume Direct IO File")

    def physical(self, cluster):
        return cluster

    def allocate(self, count):
        self.next_cluster += count + 1
        return self.next_cluster - count

    def place_page(self, table):
        self.next_page += 1
        return struct.pack("<Q", self.next_page)

    def clusters_of(self, reference):
        return [struct.unpack_from("<Q", reference)[0] // 4]

    def node(self, rows, level=0, size=None):
        body, index = b"", b""
        for a_row in rows:
            index += struct.pack("<I", 32 + len(body))
            body += a_row
        size = size or 32 + len(body) + len(padded(index))
        at = size - len(index)
        return record(size, (0, struct.pack("<IIIBxxxIII", 32, 32 + len(body), at - 32 - len(body), level, at, len(rows), size)),
                      (32, body), (at, index))

    def write_page(self, table, level, rows, place):
        page = record(56, (0, place[:8]), (8, "Q", self.version), (24, "Q", table), (32, "Q", 1), (48, "I", 8))
        page += self.node(rows, level, 16384 - 56)
        self.write(struct.unpack_from("<Q", place)[0] * 16384, page)
        return place[:8] + MARKER + crc64(page)

    def file_row(self, folder, file):
        self.use(file)
        extents = [row(struct.pack("<QQ", 4 * place, 4 * count), struct.pack("<4Q", 4 * place, 4 * count, 4 * first, 0))
                   for place, first, count in file.runs]
        paged = file.form == "extent page"
        if paged:
            extents = [row(b"", self.extent_page(folder.id, file, extents))]
        data = row(record(14, (8, "I", 0x80)), record(136, (0, "I", 136)) + self.node(extents, paged))
        head = record(168, (0, "I", 168), (40, times(file)), (72, "I", file.attributes | 0x20), (80, "Q", folder.id),
                      (104, "Q", len(file.data)))
        return row(name_key(1, file.name), head + self.node([data]))

    def folder_table(self, folder):
        name = (folder.name or ".").encode("utf-16le")
        link = record(0x5E + len(name), (12, "Q", folder.parent), (0x54, "H", len(name) // 2), (0x5E, name))
        attributes = [row(record(14, (8, "I", 0x38)), link), row(record(22, (8, "I", 0x90), (14, "$I30".encode("utf-16le"))), bytes(64))]
        rows = [row(struct.pack("<I", 0x10), record(168, (0, "I", 168), (40, times(folder)), (80, "Q", folder.id))
                    + self.node(attributes))]
        for _, entry in sorted(folder.entries.items(), key=lambda item: item[0].upper()):
            rows.append(self.file_row(folder, entry) if isinstance(entry, File) else row(
                name_key(2, entry.name), record(72, (0, "Q", entry.id), (16, times(entry)), (64, "I", 0x10000000))))
        return self.tree(folder.id, rows)

    def commit(self):
        self.version += 5
        self.used = {*range(8), 646 // 4, 700 // 4}
        tables = sorted((f.id, self.folder_table(f)) for f in [self.own, *self.folders(self.root)])
        objects = self.tree(2, [row(struct.pack("<QQ", 0, id), reference + bytes(24)) for id, reference in tables], 6)
        place = self.place_page(13)
        self.used.update(self.clusters_of(place))
        ranges = [row(struct.pack("<QQ", 4 * first, 2048), record(56, (0, "Q", 4 * first), (20, "I", 512), (52, "I", 64))
                      + self.bitmap(first, 512)) for first in (0, 512)]
        allocation = self.page(13, 0, ranges, place)
        self.boot_sector(1, 2)
        self.write(30 * 16384, record(176, (0, "Q", 30), (48, bytes(range(1, 17))), (160, "Q", 646), (168, "Q", 700)))
        for number in (646, 700):
            self.write(number * 16384, record(224, (0, "Q", number), (8, "Q", self.version), (152, objects), (200, allocation)))


class Version3(Volume):
    """Everything but the container table is addressed through containers of 64 MiB, which lie out of order."""

    PLACES = {2: 0, 3: 3, 4: 1, 5: 2}
    CONTAINER_TABLES = 11, 12

    def __init__(self, cluster, minor):
        super().__init__(len(self.PLACES) << 26, cluster)
        self.minor, self.signature = minor, 0x936E6F00 + minor
        self.band, self.page_size = (1 << 26) // cluster, max(cluster, 16384)
        self.filled, self.turn = {number: 160 for number in self.PLACES}, 0
        self.next_physical, self.containers, self.last_number = 64, None, 1

    def physical(self, cluster):
        container, within = divmod(cluster, 2 * self.band)
        return self.PLACES[container] * self.band + within if container else cluster

    def allocate(self, count, container=None):
        self.turn += 1
        container = container or 2 + self.turn % len(self.PLACES)
        self.filled[container] += count + 1
        assert self.filled[container] <= self.band // 2
        return container * 2 * self.band + self.filled[container] - count

    def place_page(self, table, scattered=False):
        steps = [0] if self.cluster > 4096 else [0, 2, 3, 6] if scattered else [0, 1, 2, 3]
        if table in self.CONTAINER_TABLES:
            first, self.next_physical = self.next_physical, self.next_physical + 4
        else:
            first = self.allocate(steps[-1] + 1, 2 if table < ROOT else None)
        return struct.pack(f"<{len(steps)}Q", *(first + step for step in steps)).ljust(32, b"\0")

    def clusters_of(self, reference):
        return [self.physical(cluster) for cluster in struct.unpack_from("<4Q", reference) if cluster]

    def node(self, rows, level=0, kind=2, size=None):
        body, index = b"", b""
        for a_row in rows:
            index += struct.pack("<HH", 40 + len(body), 0xFFFF)
            body += a_row
        size = size or 48 + len(body) + len(padded(index))
        at = size - len(index)
        head = struct.pack("<IIIBBxxII8xI", 40, 40 + len(body), at - 40 - len(body), level, kind | (level > 0), at, len(rows), size)
        return record(size, (0, head), (40, body), (at, index))

    def write_page(self, table, level, rows, place):
        head = 0x228 if table == 2 else 0x68 if level or key_of(rows[0]) == struct.pack("<I", 0x10) else 8
        page = record(80 + head, (0, b"MSB+"), (4, "I", 2), (12, "I", self.signature), (16, "Q", self.version),
                      (32, place[:32]), (72, "Q", table), (80, "I", head))
        page += self.node(rows, level, 0, self.page_size - len(page))
        for i, cluster in enumerate(self.clusters_of(place)):
            self.write(cluster * self.cluster, page[i * self.cluster : (i + 1) * self.cluster])
        return place[:32] + MARKER + crc64(page)

    def attribute(self, kind, value, instances=0x80000002):
        return row(struct.pack("<QIHH", len(value), instances, kind, 0), value)

    def reparse_row(self, entry):
        tag, data = entry.reparse
        return self.attribute(0xC0, struct.pack("<5I", 0, 8 + len(data), 12, tag, len(data)) + data, 0x80000001)

    def data_row(self, table, file):
        self.use(file)
        if file.form == "inside":
            return self.attribute(0x80, record(0x3C, (0x20, "Q", len(file.data))) + file.data, 0x80000001)
        runs = [struct.pack("<QHHIII", first, 0x200 if file.reparse else 0x50, 24, place, 0, count)
                for place, first, count in file.runs]
        paged = file.form == "extent page"
        if paged:
            runs = [row(b"", self.extent_page(table, file, runs))]
        size = [(44, "I", 40), (56, "Q", len(file.data))] if self.minor > 1 else [(60, "Q", len(file.data))]
        value = record(136, (0, "I", 136), *size) + self.node(runs, paged, 6)
        if file.form == "long head":
            value = record(96, (0, "I", 4097)) + value
        return self.attribute(0x80, value.ljust(272, b"\0"))

    def attributes(self, table, entry, rows, in_page=False):
        """A reparse point moves the attributes out of the record, into a page."""
        if not entry.reparse and not in_page:
            return self.node(rows)
        rows = rows + ([self.reparse_row(entry)] if entry.reparse else [])
        return self.node([row(b"", self.page(table, 0, rows))], 1)

    def file_record(self, table, file):
        head = record(168, (0, "I", 168), (40, times(file)), (72, "I", file.attributes | 0x20), (88, "Q", len(file.data)))
        return head + self.attributes(table, file, [self.data_row(table, file)], file.form == "attribute page")

    def parent_link(self, folder):
        name = (folder.name or ".").encode("utf-16le")
        if self.minor == 1:
            return row(record(14, (8, "I", 0x38)), record(48, (20, "Q", folder.parent)))
        key = struct.pack("<QIHHQQ", 24 + len(name), 0x80000002, 0x39, 13, folder.parent, 0) + name
        return struct.pack("<IHHHHI", 16 + len(padded(key)), 16, len(key), 0, 24, len(key) - 8) + padded(key)

    def folder_table(self, folder):
        own = record(168, (0, "I", 168), (40, times(folder)), (72, "I", folder.attributes))
        rows = [row(struct.pack("<I", 0x10), own + self.attributes(folder.id, folder, [self.parent_link(folder)]))]
        for name, entry in sorted(folder.entries.items(), key=lambda item: item[0].upper()):
            if isinstance(entry, Folder):
                short = (8, "Q", entry.id), (64, "I", 0x10000000 | entry.attributes)
            elif entry.number:
                short = (0, "Q", entry.number), (8, "Q", entry.home), (56, "Q", len(entry.data)), (64, "I", 0x20)
            else:
                rows.append(row(name_key(1, name), self.file_record(folder.id, entry)))
                continue
            rows.append(row(name_key(2, name), record(72, (16, times(entry)), *short)))
        for file in folder.records:
            rows.append(row(struct.pack("<HHIQQ", 0x40, 0x8000, 0, file.number, folder.id), self.file_record(folder.id, file)))
        return self.tree(folder.id, rows, scattered=True)

    def link(self, path, other):
        """A second name. The record stays in the folder in which the file was made."""
        folder, _, name = path.rpartition("/")
        home = self.folder(folder)
        file = home.entries[name]
        self.last_number += 1
        file.number, file.home = self.last_number, home.id
        home.records.append(file)
        folder, _, name = other.rpartition("/")
        self.folder(folder).entries[name] = file

    def commit(self):
        self.version += 5
        checkpoints = 40, 48
        self.used = set(range(160))
        rows = [struct.pack("<IHHHHI", 176, 16, 16, 0, 16, 160)
                + record(160, (0, "Q", number), (144, "Q", place * self.band), (152, "Q", self.band))
                for number, place in self.PLACES.items()]
        self.containers = self.containers or [self.tree(table, rows, 2) for table in self.CONTAINER_TABLES]
        tables = [(0x500, self.page(0x500, 0, [row(bytes(8), bytes(8))]))]
        tables += sorted((f.id, self.folder_table(f)) for f in self.folders(self.root))
        objects = self.tree(2, [row(struct.pack("<QQ", 0, id), bytes(32) + reference) for id, reference in tables], 6)

        place, half, ranges = self.place_page(33), self.band // 2, []
        self.used.update(self.clusters_of(place))
        for first in range(0, self.size // self.cluster, half):
            bits = b"" if first % self.band else self.bitmap(first, half)
            value = record(24, (0, "Q", first), (8, "Q", half), (18, "B", 1 if bits else 2)) + bits
            ranges.append(struct.pack("<IHHHHI", 16 + len(value), 16, 16, 0, 16, len(value)) + value)
        roots = {0: objects, 1: self.page(33, 0, ranges, place), 7: self.containers[0], 8: self.containers[1]}

        self.boot_sector(3, self.minor)
        head = (4, "I", 2), (12, "I", self.signature)
        self.write(30 * self.cluster, record(208, (0, b"SUPB"), *head, (32, "Q", 30), (80, bytes(range(self.minor, self.minor + 16))),
                                             (192, struct.pack("<QQ", *checkpoints))))
        offsets = struct.pack("<13I", *(0x138 + 0x68 * i for i in range(13)))
        where = [(0x78, "I", 0x682), (148, "I", 0x100), (0x100, offsets)] if self.minor >= 14 else [(0x78, "I", 2), (148, offsets)]
        cluster = checkpoints[self.version > 5]  # they are written in turn
        self.write(cluster * self.cluster, record(4096, (0, b"CHKP"), *head, (16, "Q", self.version), (32, "Q", cluster), (144, "I", 13),
                                                  *where, *((0x138 + 0x68 * i, root) for i, root in roots.items())))


def fill(v):
    """What both versions have."""
    v.file("empty.txt")
    v.file("Documents/report.txt", 5000)
    v.file("Documents/Work/Отчёт 報告.bin", 2 * v.cluster + 77)
    v.file("Documents/old name.txt", 700)
    v.folder("Documents/Nothing")
    v.file("Large/in pieces.bin", 3 * v.cluster + 1, piece=1)
    v.file("Large/extent page.bin", 6 * v.cluster - 9, piece=1, form="extent page")
    v.file("Large/sparse.bin", 7 * v.cluster - 100, clusters={1, 2, 6}, attributes=0x200)
    for i in range(50):
        v.file(f"Many/file number {i:02d}.dat", 100 + 31 * i)
    v.file("Documents/deleted.txt", 3000)
    v.file("Large/deleted with extent page.bin", 2 * v.cluster + 5, piece=1, form="extent page")
    v.file("Large/predecessor.bin", 2 * v.cluster, piece=1, form="extent page")
    v.file("Former/one.bin", 900)
    v.file("Former/Deeper/two.bin", 1900)


def change(v):
    for path in ("Documents/deleted.txt", "Large/deleted with extent page.bin", "Former", "Many/file number 07.dat",
                 "Many/file number 33.dat"):
        v.remove(path)
    v.rename("Documents/old name.txt", "new name.txt")
    v.remove("Large/predecessor.bin", "gone")
    v.extent_page_to_reuse = v.extent_pages["predecessor.bin"]
    v.file("Large/successor.bin", 3 * v.cluster, piece=1, form="extent page")


def fill_version_3(v):
    """And what version 3 added."""
    v.put("Forms/inside its row.txt", data=stamped("inside", 1500), form="inside")
    v.file("Forms/long head.bin", 6000, form="long head")
    v.file("Forms/attribute page.bin", v.cluster + 6000, piece=1, form="attribute page")
    v.file("Forms/encrypted.bin", 4000, attributes=0x4000, listed="unreadable")
    original = v.file("Forms/original.bin", 9000)
    v.put("Forms/clone.bin", data=original.data, runs=original.runs)
    v.file("Forms/ends in a hole.bin", 4 * v.cluster, clusters={0}, attributes=0x200)
    v.file("Forms/hole as a run.bin", 3 * v.cluster, clusters={0, 2}, attributes=0x200).runs.insert(1, (1, 0, 1))
    v.file("moved.bin", 2500)
    v.file("Forms/linked.bin", 3500)

    def text(name):
        return name.encode("utf-16le")

    shown = text("..\\Documents\\report.txt")
    data = struct.pack("<4HI", len(shown), len(shown), 0, len(shown), 1) + shown + shown
    v.put("Forms/symlink", attributes=0x400, reparse=(0xA000000C, data), listed="..\\Documents\\report.txt")
    junction, shown = v.folder("Forms/junction"), text("C:\\Users\\all")
    data = struct.pack("<4H", 0, 8 + len(shown), 10 + len(shown), len(shown)) + text("\\??\\") + shown + bytes(2) + shown
    junction.attributes, junction.reparse, junction.listed = 0x400, (0xA0000003, data), "/Users/all"

    store, files = chunk_store.make()
    for path, data in store:
        v.file(path, data=data, piece=3)
    for name, content, data in files[:-1]:
        v.put(f"Deduplicated/{name}", data=content, runs=[(0, 0, -(-len(content) // v.cluster))], attributes=0x600,
              reparse=(chunk_store.TAG, data))


def version_1(name):
    v = Version1()
    fill(v)
    v.commit()
    change(v)
    v.commit()
    v.save(name)


def version_3(name, cluster, minor):
    v = Version3(cluster, minor)
    fill(v)
    fill_version_3(v)
    v.commit()
    change(v)
    v.link("Forms/linked.bin", "Documents/second name.bin")
    v.link("moved.bin", "Documents/Work/moved.bin")
    v.take("moved.bin")
    v.commit()
    v.save(name)


def deduplicated_ntfs(name):
    v = make_ntfs.Volume(content=b"old disk content" * (4 << 16))
    store, files = chunk_store.make()
    for path, data in store:
        for end in (i for i, letter in enumerate(path) if letter == "/"):
            if not os.path.isdir(v.path(path[:end])):
                v.folder(path[:end])
        v.file(path, data)
    for file, content, data in files:
        with open(v.path(file), "wb") as f:
            f.truncate(len(content))
        os.utime(v.path(file), (1600000000, 1600000000))
        os.setxattr(v.path(file), "system.ntfs_reparse_data", struct.pack("<IHH", chunk_store.TAG, len(data), 0) + data)
        v.add("file", file, content, 1600000000)
    v.save(name)


IMAGES = {
    "refs1": version_1,
    "refs3-4k": lambda name: version_3(name, 4096, 14),
    "refs3-64k": lambda name: version_3(name, 65536, 1),
    "ntfs-dedup": deduplicated_ntfs,
}

if __name__ == "__main__":
    for name in sys.argv[1:] or IMAGES:
        IMAGES[name](name)
