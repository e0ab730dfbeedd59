#!/usr/bin/env python3
"""Builds vmfs5 and vmfs6: partitions with a volume manager's header and a file in every addressing mode.

The pointer blocks hold 16 addresses, far fewer than real ones, so that small files reach the second level.
"""

import struct

from built_volume import Disk, Listing, record, stamped

MIB = 1 << 20
START = 17 * MIB
BLOCKS = 48
TIME = 1_600_000_000
FILE_BLOCKS, SUB_BLOCKS, POINTERS, LARGE_POINTERS, DOUBLE, RESIDENT = 1, 2, 3, 5, 0x10D0, 0x10D1


def address_of(number):
    """Of a descriptor; 16 of them make a cluster."""
    return (number % 16) << 22 | (number // 16) << 6 | 4


class Resource:
    """A resource file in one block, with areas of 32 items."""

    def __init__(self, volume, block, item_size):
        self.volume, self.start, self.item_size = volume, START + block * MIB, item_size
        self.area = 2 * volume.bitmap_entry + 32 * item_size
        self.used = 0
        volume.disk.put(self.start, struct.pack("<6I", 16, 2, 65536, item_size, self.area, 96))

    def put(self, number, data):
        area, index = divmod(number, 32)
        at = 65536 + area * self.area + 2 * self.volume.bitmap_entry + index * self.item_size
        assert at + self.item_size <= MIB and len(data) <= self.item_size
        self.volume.disk.put(self.start + at, data)

    def add(self, data):
        self.put(self.used, data)
        self.used += 1
        return divmod(self.used - 1, 16)


class Volume:
    def __init__(self):
        self.disk, self.listing = Disk(START + BLOCKS * MIB), Listing()
        self.next_block, self.next_descriptor = 12, 28
        self.folders = {"": (0, [])}
        self.disk.put(MIB, record(512, (0, "<I", 0xC001D00D), (0x7A, "<Q", START)))
        self.disk.put(START + 2 * MIB, record(512, (0, "<II", 0x2FABF15E, self.version), (0x1D, "Lager ä".encode()),
                                              (0xA1, "<QI", MIB, TIME)))
        self.descriptors = Resource(self, self.descriptor_block, 2 * self.half)
        self.pointers = Resource(self, 8, 16 * self.width)
        self.subs = Resource(self, 9, self.sub_size)
        self.subs.used = self.pointers.used = 30
        for number, name, block in ((1, ".fbb.sf", 10), (2, ".fdc.sf", self.descriptor_block),
                                    (self.pointer_file, ".pbc.sf", 8), (4, ".sbc.sf", 9)):
            self.describe(number, 5, MIB, FILE_BLOCKS, self.table([self.block_address(block)]), 0o400)
            self.folders[""][1].append((name, number))

    def table(self, addresses):
        return b"".join(address.to_bytes(self.width, "little") for address in addresses)

    def describe(self, number, kind, size, mode, data, rights=0o644):
        at = self.fields
        self.descriptors.put(number, record(
            2 * self.half, (0, "<I", 0x10C00001), (at, "<I", address_of(number)), (at + 0x0C, "<I", kind),
            (at + 0x14, "<Q", size), (at + 0x2C, "<3I", TIME, TIME + 1, TIME + 2), (at + 0x40, "<II", rights, mode),
            (self.resident if mode == RESIDENT else self.addresses, data)))

    def enter(self, path):
        folder, _, name = path.rpartition("/")
        self.next_descriptor += 1
        self.folders[folder][1].append((name, self.next_descriptor))
        return self.next_descriptor

    def file(self, path, content, mode, data):
        self.describe(self.enter(path), 3, len(content), mode, data)
        self.listing.file(path, content, TIME)

    def unreadable(self, path, size, mode, addresses, readable=None):
        self.describe(self.enter(path), 3, size, mode, self.table(addresses))
        self.listing.unreadable(path, size, TIME, readable)

    def folder(self, path):
        self.folders[path] = (self.enter(path), [])
        self.listing.add("folder", path)

    def block(self, flags=0):
        """The address and the data of a new block."""
        self.next_block += 1
        data = stamped(f"block {self.next_block}", 1024).ljust(MIB, b"\0")
        self.disk.put(START + self.next_block * MIB, data[:1024])
        return self.block_address(self.next_block) | flags, data

    def blocks(self, pattern):
        """x is a block, - a hole, z a block that is still to be zeroed."""
        made = [(0, b"") if sign == "-" else self.block(self.to_be_zeroed if sign == "z" else 0) for sign in pattern]
        return [address for address, _ in made], b"".join(
            data if sign == "x" else bytes(MIB) for sign, (_, data) in zip(pattern, made))

    def sub_blocks(self, data):
        pieces = (data[at : at + self.sub_size] for at in range(0, len(data), self.sub_size))
        return self.table([self.item_address(2, *self.subs.add(piece)) for piece in pieces])

    def fill(self):
        self.folder("vm")
        self.folder("vm/deep")
        self.file("empty", b"", RESIDENT, b"")
        self.file("vm/resident.vmx", stamped("resident", 900), RESIDENT, stamped("resident", 900))
        data = stamped("subs", 2 * self.sub_size + 100)
        self.file("vm/deep/Größe.log", data, SUB_BLOCKS, self.sub_blocks(data))
        addresses, data = self.blocks("x-zx")
        self.file("vm/direct.vmdk", data[: -MIB + 700], FILE_BLOCKS, self.table(addresses))

        first, data = self.blocks("xz" + "-" * 13 + "x")
        last, more = self.blocks("x")
        self.file("vm/pointers.vmdk", data + bytes(16 * MIB) + more[:600], self.pointer_mode,
                  self.table([self.pointer_block(first), 0, self.pointer_block(last)]))

        per = self.leaf_addresses
        first, data = self.blocks("x" + "-" * (per - 1))
        last, more = self.blocks("-x")
        top = self.leaf([self.leaf(first), self.leaf(last)])
        self.file("vm/double.vmdk", data + more[:-5], DOUBLE, self.table([top]))

        beyond = [self.block()[0], self.block_address(BLOCKS)]
        self.unreadable("on-next-disk", 2 * MIB, FILE_BLOCKS, beyond, MIB)
        self.unreadable("too-many-blocks", self.most_addresses * MIB + 1, FILE_BLOCKS, [])
        self.unreadable("too-few-subs", self.sub_size + 1, SUB_BLOCKS, [2])
        self.unreadable("foreign-pointers", MIB, self.pointer_mode, [self.pointer_block(last) & ~7 | 6])
        self.unreadable("one-block-again", 64 * MIB, self.pointer_mode,
                        [self.pointer_block([last[1]] * 16) for _ in range(4)])
        self.unreadable("unknown-mode", 1, 4, [])
        self.describe(self.enter("link"), 4, 5, RESIDENT, b"empty")
        self.listing.add("bad", "link")

    def save(self, name):
        for path, (number, entries) in self.folders.items():
            parent = self.folders[path.rpartition("/")[0]][0]
            data = self.folder_data([(".", number), ("..", parent)] + entries)
            self.next_block += 1
            self.disk.put(START + self.next_block * MIB, data)
            self.describe(number, 2, len(data), FILE_BLOCKS, self.table([self.block_address(self.next_block)]))
        assert self.next_block < BLOCKS
        self.disk.save(name)
        self.listing.save(name)


class Vmfs5(Volume):
    version, width, half, fields, addresses, resident, most_addresses = 14, 4, 1024, 0x200, 0x400, 0x400, 256
    bitmap_entry, descriptor_block, pointer_file, pointer_mode = 1024, 4, 3, POINTERS
    sub_size, leaf_addresses, to_be_zeroed = 8192, 16, 0x20

    def block_address(self, block):
        return block << 6 | 1

    def item_address(self, kind, cluster, item):
        copy_on_write = 0x20 if kind == 2 else 0
        return item << 28 | cluster << 6 | copy_on_write | kind

    def pointer_block(self, addresses):
        return self.item_address(3, *self.pointers.add(self.table(addresses)))

    leaf = pointer_block

    def folder_data(self, entries):
        slots = [record(140, (4, "<I", address_of(number)), (12, name.encode())) for name, number in entries]
        return b"".join(slots[:3] + [record(140, (12, b"freed"))] + slots[3:])

    def fill(self):
        super().fill()
        # Blocks 0 to 39 are in use, but for 35.
        self.disk.put(START + 10 * MIB, struct.pack("<6I", 32, 64, 65536, 0, 65536, BLOCKS))
        for number, free in enumerate((b"\0\0\0\0", b"\x08\xff")):
            self.disk.put(START + 10 * MIB + 65536 + 1024 * number,
                          record(1024, (0, "<I", 0x10C00002), (0x200, "<II", number, 8 * len(free)), (0x210, free)))


class Vmfs6(Volume):
    version, width, half, fields, addresses, resident, most_addresses = 24, 8, 4096, 0x1000, 0x1600, 0x1200, 320
    bitmap_entry, descriptor_block, pointer_file, pointer_mode = 8192, 7, 6, LARGE_POINTERS
    sub_size, leaf_addresses, to_be_zeroed = 128, 16, 0xFF << 7

    def block_address(self, block):
        return (block % 512) << 51 | (block // 512) << 15 | 1

    def item_address(self, kind, cluster, item):
        return item << 56 | cluster << 6 | kind

    def pointer_block(self, addresses):
        return self.item_address(5, *self.pointers.add(self.table(addresses)))

    def leaf(self, addresses):
        return self.item_address(2, *self.subs.add(self.table(addresses)))

    def folder_data(self, entries):
        def slot(name, number):
            return record(288, (4, "<I", address_of(number)), (24, name.encode()))

        data = record(0x11000, (952, slot(*entries[0])), (1240, slot(*entries[1])))
        slots = [slot("freed", 2)] + [slot(*entry) for entry in entries[2:]]
        for first in range(0, len(slots), 14):
            free = 1 if first == 0 else 0
            data += record(4096, (0, "<3H", 1, 1, 14), (8, "<H", free), (64, b"".join(slots[first : first + 14])))
            data += record(4096, (0, "<HH", 1, 2), (64, b"links" * 800))
        return data

    def fill(self):
        super().fill()
        address, data = self.block(0x0F << 7)
        self.file("vm/partly-zeroed", data[:2000], FILE_BLOCKS, self.table([address]))

        # One address for two small pointer blocks in a row.
        first, data = self.blocks("x" + "-" * 15)
        second, more = self.blocks("x")
        again = self.leaf(first)
        self.leaf(second)
        self.file("vm/small-pointers", data + more, POINTERS, self.table([again, again]))

        # The large block 0 is the volume's first 512 blocks; the file's blocks 13 and 16 are those of the volume.
        def content(block):
            return stamped(f"block {block}", 1024).ljust(MIB, b"\0")

        self.file("vm/large-block", bytes(13 * MIB) + content(13) + bytes(2 * MIB) + content(16), POINTERS,
                  self.table([self.leaf([0] * 13 + [7]), self.leaf([7])]))


for name, volume in (("vmfs5", Vmfs5()), ("vmfs6", Vmfs6())):
    volume.fill()
    volume.save(name)
