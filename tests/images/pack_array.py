#!/usr/bin/env python3
"""pack_array.py NAME FROM TO DISK...: writes NAME.sparse.gz, the members of an array one behind the other.

Their bytes FROM to TO become zeros, which leaves the metadata and the first rows. All are of one size.
"""

import sys
import tempfile

import pack_sparse


def main(name, start, end, *disks):
    start, end = int(start), int(end)
    with tempfile.NamedTemporaryFile() as joined:
        for disk in disks:
            with open(disk, "rb") as member:
                content = bytearray(member.read())
            content[start:end] = bytes(end - start)
            joined.write(content)
        joined.flush()
        pack_sparse.main(joined.name, name)


if __name__ == "__main__":
    main(*sys.argv[1:])
