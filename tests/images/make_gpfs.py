#!/usr/bin/env python3
"""Builds gpfs, with small inodes on one disk, and gpfs-two-disks, with large ones on two disks of 1 MiB that
stand one behind the other in the image."""

import struct

from built_volume import Disk, Listing, record, stamped

MIB = 1 << 20
BLOCK = 2048
INDIRECT = 512
PER_INDIRECT = 19
TIME = 1_600_000_000
HOLE = struct.pack(">IQ12x", 0xFFFFFFFF, 0)
FOLDER, FILE, LINK = 0x41ED, 0x81A4, 0xA1FF


class Volume:
    def __init__(self, disks, inode_size):
        self.disk, self.listing = Disk(2 * MIB), Listing()
        self.disks, self.inode_size, self.direct = disks, inode_size, 165 if inode_size == 4096 else 16
        self.next_sector, self.turn = 16, 0
        self.inodes, self.folders = {}, {"": (3, [])}

    def store(self, data):
        """The address of the data, on the next disk in turn."""
        number, sector = self.turn % self.disks + 1, self.next_sector
        self.disk.put((number - 1) * MIB + sector * 512, data)
        self.turn += 1
        self.next_sector += (len(data) + 511) // 512 + 1
        return struct.pack(">IQ12x", number, sector)

    def inode(self, mode, size, blocks, content, flags=0):
        return record(self.inode_size, (8, "B", flags), (16, ">QQ", size, blocks), (40, ">I", TIME + 1),
                      (48, ">I", TIME), (56, ">I", TIME + 2), (70, ">H", mode), (128, content))

    def in_blocks(self, mode, data, flags=0):
        pieces = [data[at : at + BLOCK] for at in range(0, len(data), BLOCK)]
        addresses, level = [self.store(piece) if any(piece) or not mode else HOLE for piece in pieces], 0
        while len(addresses) > self.direct:
            groups = [addresses[at : at + PER_INDIRECT] for at in range(0, len(addresses), PER_INDIRECT)]
            addresses = [HOLE if set(group) == {HOLE} else self.store(
                record(INDIRECT, (0, b"\x11\x2d\xf3\x07"), (24, ">I", level), (44, b"".join(group)))) for group in groups]
            level += 1
        return self.inode(mode, len(data), len(pieces), b"".join(addresses), flags)

    def enter(self, path, inode):
        folder, _, name = path.rpartition("/")
        number = 4 + len(self.inodes)
        self.inodes[number] = inode
        self.folders[folder][1].append((name, number))
        return number

    def file(self, path, data, inode=None):
        self.enter(path, inode or self.in_blocks(FILE, data, 8))
        self.listing.file(path, data, TIME)

    def unreadable(self, path, size, blocks, addresses):
        self.enter(path, self.inode(FILE, size, blocks, addresses))
        self.listing.unreadable(path, size, TIME)

    def folder(self, path):
        self.folders[path] = (self.enter(path, b""), [])
        self.listing.add("folder", path)

    def folder_inode(self, path):
        def slots(name, number):
            text = name.encode()
            if len(text) >= 20:
                text = text.ljust(20 + (len(text) - 20 + 2 + 31) // 32 * 32, b"\0")
            return struct.pack(">4xI4x", number) + text.ljust(20, b"\0")

        number, entries = self.folders[path]
        parent = self.folders[path.rpartition("/")[0]][0]
        entries = [slots(*entry) for entry in [("..", parent), (".", number), ("", 5), ("gone", 0)] + entries]
        if path.endswith("inside"):
            return self.inode(FOLDER, self.inode_size - 128, 0, b"".join(entries))
        blocks = []
        for entry in entries:
            if not blocks or len(blocks[-1] + entry) > BLOCK - BLOCK // 16:
                blocks.append(record(32, (0, b"\xd1\x42\x87\xb1")))
            blocks[-1] += entry
        data = b"".join(block.ljust(BLOCK - BLOCK // 16, b"\0").ljust(BLOCK, b"#") for block in blocks)
        return self.in_blocks(FOLDER, data + bytes(BLOCK), 8)

    def fill(self):
        self.folder("home")
        self.folder("home/inside")
        self.folder("home/inside/deep")
        small = stamped("small", self.inode_size - 128)
        self.file("empty", b"", self.inode(FILE, 0, 0, b""))
        self.file("home/inside/in-inode", small, self.inode(FILE, len(small), 0, small))
        self.file("home/inside/deep/in-block", b"flagged")
        self.file("one-address", stamped("one", 2000), self.inode(FILE, 2000, 0, self.store(stamped("one", 2000)), 8))
        self.file("one-hole", bytes(2000), self.inode(FILE, 2000, 0, HOLE, 8))
        for name, blocks in (("direct", self.direct), ("indirect", self.direct + 1),
                             ("double", self.direct * PER_INDIRECT + 1)):
            self.file(name, stamped(name, 2 * BLOCK) + bytes((blocks - 3) * BLOCK) + stamped("end", 777))
        for length in (19, 20, 50, 51, 52, 254):
            self.file("home/" + "Größe".ljust(length - 2, "n"), stamped("name", length))
        for i in range(50):
            self.file(f"home/file{i}", b"%d" % i)
        self.enter("link", self.inode(LINK, 11, 0, b"home/inside"))
        self.listing.add("link", "link", content="home/inside")
        self.enter("socket", self.inode(0xC1FF, 0, 0, b""))
        self.listing.add("bad", "socket")

        block = self.store(b"data")
        self.unreadable("on-disk-0", 5000, 3, block + bytes(24))
        self.unreadable("on-disk-3", 5000, 3, block + struct.pack(">IQ12x", 3, 0) + block)
        self.unreadable("no-count", 5000, 0, block)
        self.unreadable("no-indirect-block", 200 * BLOCK, 200, block * 16)

    def save(self, name, descriptor_at, text_at):
        for path, (number, _) in self.folders.items():
            self.inodes[number] = self.folder_inode(path)
        data = b"".join(self.inodes.get(i, bytes(self.inode_size)) for i in range(max(self.inodes) + 1))
        data = data.ljust(-(-len(data) // BLOCK) * BLOCK, b"\0")
        own = self.in_blocks(0, data)
        self.listing.file(".inodes", data, TIME)
        self.turn = self.disks - 1
        place = self.store(own)[:12]
        assert self.next_sector * 512 < MIB
        marker = (592, b"gpfs") if text_at == 596 else (276, ">I", text_at - 512)
        self.disk.put(descriptor_at, record(1024, (0, b"\x59\xa2\xb9\x6f"), (28, ">I", TIME), marker,
                                            (136, ">4I", 512, 4, self.inode_size, INDIRECT), (text_at, b"nsd1\0" + place)))
        self.disk.save(name)
        self.listing.save(name)


for name, volume, places in (("gpfs", Volume(1, 512), (MIB, 596)), ("gpfs-two-disks", Volume(2, 4096), (4096, 600))):
    volume.fill()
    volume.save(name, *places)
