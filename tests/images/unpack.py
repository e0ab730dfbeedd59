#!/usr/bin/env python3
"""unpack.py FOLDER [NAME...]: writes the disks of this folder, or those named, to FOLDER/NAME.img, as `engine` wants them."""

import gzip
import struct
import sys
from pathlib import Path

HERE = Path(__file__).resolve().parent


def unpack(name, disk):
    """Into an empty file. What pack_sparse.py left out becomes holes."""
    if (plain := HERE / f"{name}.img.gz").exists():
        disk.write(gzip.decompress(plain.read_bytes()))
        return
    packed, at = gzip.decompress((HERE / f"{name}.sparse.gz").read_bytes()), 8
    disk.truncate(struct.unpack_from("<Q", packed)[0])
    while at < len(packed):
        offset, length = struct.unpack_from("<QQ", packed, at)
        disk.seek(offset)
        disk.write(packed[at + 16 : at + 16 + length])
        at += 16 + length


def main(folder, *names):
    for name in names or sorted(path.name.rsplit(".", 2)[0] for path in HERE.glob("*.gz") if ".tsv" not in path.name):
        with open(f"{folder}/{name}.img", "wb") as disk:
            unpack(name, disk)


if __name__ == "__main__":
    main(*sys.argv[1:]) if sys.argv[1:] and not sys.argv[1].startswith("-") else print(__doc__)
