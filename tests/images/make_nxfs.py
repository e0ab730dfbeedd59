#!/usr/bin/env python3
"""Builds nxfs: the card of a dashboard camera, with a ring of clusters for each folder."""

import struct

from built_volume import Disk, Listing, record, stamped

CLUSTER = 1024
DATA = 128148 * 512
CLUSTERS = 64
TIME = 1_600_000_000

disk, listing = Disk(DATA + CLUSTERS * CLUSTER), Listing()
disk.put(0, record(512, (0, b"\xeb\x58\x90"), (11, "<HB", 512, 2), (32, "<I", disk.size // 512), (82, b"NxFS    "),
                   (510, b"\x55\xaa")))


class Folder:
    def __init__(self, number, name, entries, ring):
        self.name, self.entry, self.ring = name, entries.start, ring
        disk.put(1569 * 512 + 128 * (number - 1), record(
            128, (4, "<II", entries.start, entries.stop), (14, "<II", ring[0], ring[-1]), (22, name.encode())))
        listing.add("folder", name)

    def file(self, name, first, payloads):
        """Its clusters from the first one on, around the ring, hold so many bytes each."""
        data, signature = stamped(name, sum(payloads)), 0x51600000 + self.entry
        for i, length in enumerate(payloads):
            cluster = self.ring[(self.ring.index(first) + i) % len(self.ring)]
            piece = data[sum(payloads[:i]) :][:length]
            disk.put(DATA + cluster * CLUSTER, struct.pack("<2sIII", b"zz", i, length, signature) + piece)
        disk.put(1582 * 512 + 16 * (self.entry - 1), struct.pack("<4I", signature, first, cluster, len(data)))
        disk.put(15647 * 512 + 128 * (self.entry - 1), record(128, (0, name.encode()), (106, "<I", TIME)))
        listing.file(f"{self.name}/{name}", data, TIME)
        self.entry += 2


FULL = CLUSTER - 14
normal = Folder(1, "Normal", range(1, 20), range(0, 10))
normal.file("first.avi", 2, [FULL, FULL, 100])
normal.file("wraps.avi", 8, [FULL, 0, 500, 7])
event = Folder(3, "Ereignis ä", range(20, 40), range(30, 40))
event.file("Stoß.avi", 39, [FULL, FULL, 1])
event.file("one.avi", 35, [9])
Folder(16, "Empty", range(40, 40), range(40, 64))

disk.save("nxfs")
listing.save("nxfs")
