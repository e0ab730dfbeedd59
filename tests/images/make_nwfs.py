#!/usr/bin/env python3
"""Builds nwfs: one segment of a traditional NetWare volume, without the partition around it.

Its blocks have 4096 bytes; the FAT begins in block 0, the directory in block 2.
"""

import struct

from built_volume import Disk, Listing, record, stamped

BLOCK = 4096
BLOCKS = 600
END = 0xFFFFFFFF

disk, listing = Disk(BLOCKS * BLOCK), Listing()
fat = bytearray(2 * BLOCK)
entries = [record(128, (0, "<II", 0xFFFFFFFD, 0x10))]


def chain(blocks, data, end=END):
    for position, (block, following) in enumerate(zip(blocks, blocks[1:] + [end])):
        struct.pack_into("<II", fat, 8 * block, position, following)
        disk.put(block * BLOCK, data[position * BLOCK :][:BLOCK])
    return blocks[0] if blocks else end


def entry(parent, name, attributes=0, size=0, first=END, long_name=None, space=4, names=None):
    """With a long name there is a second entry, which says that it names this one, or the one of `names`."""
    number = len(entries)
    entries.append(record(128, (0, "<II", parent, attributes), (11, "B", len(name)), (12, name.encode("cp866")),
                          (48, "<II", size, first), (120, "<II", number, number + 1 if long_name else 0)))
    if long_name:
        entries.append(record(128, (0, "<I", parent), (10, "BB", space, len(long_name)),
                              (12, long_name.encode("cp866")), (120, "<I", names or number)))
    return number


def file(path, parent, name, size, blocks, end=END, **more):
    data = stamped(path, size)
    entry(parent, name, 0, size, chain(blocks, data, end), **more)
    listing.file(path, data)
    return data[len(blocks) * BLOCK :]


def tail(sectors, index):
    return 0x80000000 | sectors << 24 | index


system = entry(0, "SYSTEM", 0x10, size=77)
letters = entry(system, "LETTERS", 0x10, long_name="Letters of 1996")
listing.add("folder", "SYSTEM")
listing.add("folder", "SYSTEM/Letters of 1996")
file("EMPTY", 0, "EMPTY", 0, [])
file("ОТЧЁТ.TXT", 0, "ОТЧЁТ.TXT", 100, [10])
file("SYSTEM/PIECES.DAT", system, "PIECES.DAT", 4 * BLOCK - 1, [11, 12, 580, 20])
file("SYSTEM/Letters of 1996/For the Mac", letters, "FORTHEMA", BLOCK, [13], long_name="For the Mac", space=1)
file("SYSTEM/STRAY", system, "STRAY", 1, [14], long_name="Of another file", names=1)
file("SYSTEM/UNIX", system, "UNIX", 1, [15], long_name="Of another name space", space=2)
for i in range(40):
    file(f"SYSTEM/F{i}", system, f"F{i}", i + 1, [100 + i])

# Tails of three sectors; the third one lies across two blocks that are far apart.
alone = file("TAIL.DAT", 0, "TAIL.DAT", 1100, [], tail(3, 1))
across = file("ACROSS.DAT", 0, "ACROSS.DAT", 2 * BLOCK + 1500, [16, 17], tail(3, 2))
starts = [0] * 28
starts[3] = chain([30, 550], record(2 * BLOCK, (1536, alone), (3072, across)))
entries.append(record(128, (0, "<I", 0xFFFFFFFB), (9, "B", 1), (16, "<28I", *[10] * 28)))
entries.append(record(128, (0, "<I", 0xFFFFFFFB), (9, "B", 0), (16, "<28I", *starts)))

for name, attributes, size, first, readable in (
        ("PACKED", 0x04000000, 100, chain([40], b"packed"), None),
        ("BROKEN", 0, 2 * BLOCK, chain([41], b"broken"), BLOCK),
        ("ASTRAY", 0, 2 * BLOCK, chain([42], b"astray", 10), None),
        ("LONGTAIL", 0, BLOCK + 1537, chain([43], b"long", tail(3, 0)), BLOCK),
        ("FARTAIL", 0, BLOCK + 10, chain([44], b"far", tail(3, 6)), BLOCK),
        ("NOTAILS", 0, 10, tail(5, 0), None)):
    entry(0, name, attributes, size, first)
    listing.unreadable(name, size, readable=readable)

chain([2, 590], b"".join(entries).ljust(2 * BLOCK, b"\xff"))
chain([0, 7], b"")
chain([0, 7], bytes(fat))
disk.save("nwfs")
listing.save("nwfs")
