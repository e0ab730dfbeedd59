#!/usr/bin/env python3
"""pack_sparse.py DISK NAME: writes NAME.sparse.gz, a disk without its zeros, for OpenImage.

    0   8   size of the disk
    8  ..   pieces: offset u64, length u64, the bytes
"""

import errno
import gzip
import os
import struct
import sys

PAGE = 4096


def pages(disk):
    """The pages that are not all zeros, with their offsets. The holes of the file are not read."""
    offset = 0
    while True:
        try:
            offset = os.lseek(disk, offset, os.SEEK_DATA)
        except OSError as error:
            if error.errno == errno.ENXIO:
                return
            raise
        page = os.pread(disk, PAGE, offset)
        if page.strip(b"\0"):
            yield offset, page
        offset += len(page)


def main(source, name):
    disk = os.open(source, os.O_RDONLY)
    with gzip.GzipFile(name + ".sparse.gz", "wb", mtime=0) as packed:
        packed.write(struct.pack("<Q", os.fstat(disk).st_size))
        for offset, page in pages(disk):
            packed.write(struct.pack("<QQ", offset, len(page)) + page)


if __name__ == "__main__":
    main(*sys.argv[1:])
