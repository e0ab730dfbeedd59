#!/usr/bin/env python3
"""ufs_to_snap.py DISK: rewrites a little-endian UFS1 volume in place, into the layouts of a Snap server.

    superblock   at byte 16384, without magic and 64-bit size; its place (u32 at 8) is counted in blocks
    inode        times at 32, 40 and 48; the fifteen pointers at 56; the block count at 120
    entry        inode u32, record length u32, name length u8 at 23, name from 24

Bytes whose meaning is unknown are filled with A5. Folders grow, so they move to free blocks; their entries
cross sectors and fragments, but no block.
"""

import struct
import sys

UNKNOWN = b"\xa5"


class Volume:
    def __init__(self, disk):
        self.disk = disk
        self.super = bytearray(disk[8192:8192 + 1536])
        field = lambda at: struct.unpack_from("<I", self.super, at)[0]
        assert field(1372) == 0x011954
        self.copy, self.header, self.table = field(8), field(12), field(16)
        self.block, self.fragment, self.inodes = field(48), field(52), field(184)
        self.size, self.per_group = field(36), field(188)
        self.bases = [self.per_group * c + field(24) * (c & ~field(28)) for c in range(field(44))]

    def free_bit(self, fragment):
        group, index = divmod(fragment, self.per_group)
        header = (self.bases[group] + self.header) * self.fragment
        return header + struct.unpack_from("<I", self.disk, header + 96)[0] + index // 8, 1 << index % 8

    def allocate(self, data):
        """Puts data into the last free block, and answers its first fragment."""
        count = self.block // self.fragment
        for first in reversed(range(0, self.size - count + 1, count)):
            bits = [self.free_bit(first + i) for i in range(count)]
            if all(self.disk[at] & bit for at, bit in bits):
                for at, bit in bits:
                    self.disk[at] &= ~bit
                self.disk[first * self.fragment:first * self.fragment + len(data)] = data
                return first
        raise OSError("the volume is full")

    def take_entries(self, size, pointers):
        """The entries of a folder, whose old bytes are wiped."""
        assert size <= 12 * self.block
        for done in range(0, size, self.block):
            at = pointers[done // self.block] * self.fragment
            end = at + min(self.block, size - done)
            while at < end:
                number, length, _, name_length = struct.unpack_from("<IHBB", self.disk, at)
                if number:
                    yield number, bytes(self.disk[at + 8:at + 8 + name_length])
                self.disk[at:at + length] = bytes(length)
                at += length

    def folder_blocks(self, entries):
        blocks, last = [bytearray()], 0
        for number, name in entries:
            length = (24 + len(name) + 4) & ~3
            if len(blocks[-1]) + length > self.block:
                struct.pack_into("<I", blocks[-1], last + 4, self.block - last)
                blocks[-1] = blocks[-1].ljust(self.block, b"\0")
                blocks.append(bytearray())
            last = len(blocks[-1])
            entry = struct.pack("<II", number, length) + UNKNOWN * 15 + bytes([len(name)]) + name
            blocks[-1] += entry.ljust(length, b"\0")
        return blocks

    def convert_inode(self, at):
        old = bytes(self.disk[at:at + 128])
        mode, size = struct.unpack_from("<H6xQ", old)
        if not mode:
            return
        pointers, sectors = old[40:100], old[104:108]
        if mode & 0xF000 == 0x4000:
            blocks = self.folder_blocks(self.take_entries(size, struct.unpack("<15I", pointers)))
            size = sum(map(len, blocks))
            pointers = b"".join(struct.pack("<I", self.allocate(block)) for block in blocks).ljust(60, b"\0")
            sectors = struct.pack("<I", len(blocks) * self.block // 512)
        times = b"".join(old[time:time + 4] + UNKNOWN * 4 for time in (16, 24, 32))
        self.disk[at:at + 128] = (old[:4] + UNKNOWN * 4 + struct.pack("<Q", size) + UNKNOWN * 16 + times + pointers
                                  + UNKNOWN * 4 + sectors + UNKNOWN * 4)

    def convert(self):
        assert self.copy * self.fragment == 16384
        struct.pack_into("<I", self.super, 8, 16384 // self.block)
        struct.pack_into("<Q", self.super, 1080, 0)
        struct.pack_into("<I", self.super, 1372, 0)
        self.disk[8192:8192 + 1536] = bytes(1536)
        for base in self.bases:
            copy = (base + self.copy) * self.fragment
            self.disk[copy:copy + 1536] = self.super
            for slot in range(self.inodes):
                self.convert_inode((base + self.table) * self.fragment + 128 * slot)


def main(path):
    with open(path, "r+b") as file:
        disk = bytearray(file.read())
        Volume(disk).convert()
        file.seek(0)
        file.write(disk)


if __name__ == "__main__":
    main(sys.argv[1])
