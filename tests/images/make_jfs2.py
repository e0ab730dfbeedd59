#!/usr/bin/env python3
"""Turns jfs.sparse.gz, which Linux wrote, into the big-endian layout of AIX: jfs2 and jfs2-512, after their block sizes.

No tool outside AIX writes JFS2. Data, inodes and pages keep their places, and only the fields that JFS2 is known to have
are carried over. The aggregate inode table moves, so that it is found only through the superblock; with blocks of 512
bytes, a folder of one page gets the smallest page that holds its slots.
"""

import tempfile

from built_volume import PAGE, Disk, record
from unpack import unpack

FILE, FOLDER, LINK = 0x8000, 0x4000, 0xA000
LEAF = 2
TABLE_AT = 20 << 20


def number(data, at, width=4):
    return int.from_bytes(data[at : at + width], "little")


def extent(data, at):
    """Offset and length in bytes of a Linux extent descriptor."""
    return (data[at + 3] << 32 | number(data, at + 4)) * PAGE, number(data, at, 3) * PAGE


class Converter:
    def __init__(self, source, block):
        self.source, self.block, self.disk = source, block, Disk(len(source))

    def descriptor(self, offset, length):
        return (length // self.block).to_bytes(3, "big") + (offset // self.block).to_bytes(5, "big")

    def head(self, node):
        """The next page and the flags, which both kinds of page have."""
        return (0, ">Q", number(node, 0, 8) * PAGE // self.block), (16, node[16:17])

    def extent_node(self, node, extents):
        """Converts the pages below the node too, and collects (place in the file, offset, length)."""
        fields = [*self.head(node), (18, ">H", number(node, 18, 2))]
        for at in range(32, 16 * number(node, 18, 2), 16):
            place, (offset, length) = (node[at + 3] << 32 | number(node, at + 4)) * PAGE, extent(node, at + 8)
            fields += [(at + 3, (place // self.block).to_bytes(5, "big")), (at + 8, self.descriptor(offset, length))]
            if node[16] & LEAF:
                extents.append((place, offset, length))
            else:
                self.disk.put(offset, self.extent_node(self.source[offset : offset + PAGE], extents))
        return record(len(node), *fields)

    def entry(self, node, slot):
        """The slots of a leaf entry. Linux has put one byte of the name into each 16-bit unit."""
        chain, name = [slot], node[32 * slot + 6 : 32 * slot + 28 : 2]
        length, following = node[32 * slot + 5], node[32 * slot + 4]
        while len(name) < length:
            chain.append(following)
            name += node[32 * following + 2 : 32 * following + 32 : 2]
            following = node[32 * following]
        pieces = [name[:length][:22]] + [name[:length][at : at + 30] for at in range(22, length, 30)]
        chain = chain[: len(pieces)] + [0xFF]
        fields = [(32 * slot + 4, ">IBB", number(node, 32 * slot), chain[1], length), (32 * slot + 10, pieces[0])]
        for index in range(1, len(pieces)):
            fields += [(32 * chain[index], "B", chain[index + 1]), (32 * chain[index] + 2, pieces[index])]
        return fields

    def folder_slots(self, node, table_at):
        table = node[table_at : table_at + node[17]]
        fields = [(16, node[16:18]), (table_at, table)]
        for slot in table:
            fields += self.entry(node, slot) if node[16] & LEAF else [(32 * slot, self.folder_page(extent(node, 32 * slot)[0]))]
        return fields

    def folder_page(self, offset):
        """Answers the descriptor of the converted page."""
        page = self.source[offset : offset + PAGE]
        fields = [*self.head(page), (21, page[21:22]), *self.folder_slots(page, 32 * page[21])]
        size = PAGE
        while not any(page[:16]) and size > self.block and max(field[0] for field in fields) < size // 2:
            size //= 2
        self.disk.put(offset, record(size, *fields, (24, self.descriptor(offset, size))).ljust(PAGE, b"\xEE"))
        return self.descriptor(offset, size)

    def inode(self, at):
        """The converted inode, and the extents of its data."""
        inode, extents = self.source[at : at + 512], []
        size, mode = number(inode, 24, 8), number(inode, 52)
        if mode & 0xF000 == FOLDER:
            root = record(288, (4, ">I", number(inode, 244)), *self.folder_slots(inode[224:], 24))
        elif mode & 0xF000 == LINK and size < 256:
            root = record(288, (32, inode[256 : 256 + size]))
        else:
            root = self.extent_node(inode[224:], extents) if mode & 0xF000 in (FILE, LINK) else b""
        times = [(to, ">Q", number(inode, at)) for to, at in ((80, 56), (96, 72), (112, 64))]
        identity = (0, ">Q", number(inode, 8)), (12, ">I", number(inode, 4))
        return record(512, *identity, (32, ">Q", size), (60, ">I", mode), *times, (224, root)), extents

    def fileset(self, map_extents):
        """The volume has less than 4096 inodes, so the second page of its map names all their extents."""
        [group] = [offset + PAGE - place for place, offset, length in map_extents if place <= PAGE < place + length]
        for slot in range(group + 3072, group + PAGE, 8):
            offset, length = extent(self.source, slot)
            self.disk.put(slot, self.descriptor(offset, length))
            for at in range(offset, offset + length, 512):
                if number(self.source, at + 40) and number(self.source, at + 8) >= 2:  # has links, and is no metadata
                    inode, extents = self.inode(at)
                    self.disk.put(at, inode)
                    for _, start, count in extents:
                        self.disk.put(start, self.source[start : start + count])

    def volume(self):
        shift, sectors = self.block.bit_length() - 1, number(self.source, 32768 + 8, 8)
        table = self.descriptor(TABLE_AT, 32 * 512)
        self.disk.put(32768, record(512, (0, b"J2FS"), (8, ">Q", 1_400_000_000), (56, ">QIIII", sectors, self.block, shift, 512, 9), (96, table)))
        inode, [(_, aggregate_map, _)] = self.inode(89 * 512)
        self.disk.put(TABLE_AT + 512, inode)
        self.disk.put(aggregate_map + 7168, table)
        inode, extents = self.inode((88 + 16) * 512)
        self.disk.put(TABLE_AT + 16 * 512, inode)
        self.fileset(extents)
        return self.disk


if __name__ == "__main__":
    with tempfile.TemporaryFile() as disk:
        unpack("jfs", disk)
        disk.seek(0)
        source = disk.read()
    for image, block_size in ("jfs2", 4096), ("jfs2-512", 512):
        Converter(source, block_size).volume().save(image)
