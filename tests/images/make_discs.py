#!/usr/bin/env python3
"""Makes the images of ISO 9660 and the small ones of UDF. Needs genisoimage, xorriso and udftools.

udf-linux is not made here: Linux 6.1 wrote it, and read it again for its list.
"""

import os
import subprocess
import tempfile

import pack_sparse
from built_volume import HERE, Listing, stamped

TIME = 1_600_000_000
FILES = {
    "README": 700,
    "empty1.txt": 0,
    "empty2.txt": 0,
    "docs/report.txt": 70_000,
    "docs/old/letter.txt": 2048,
    **{f"many/file{i:03}.dat": 10 + i for i in range(120)},
}
LONG_NAMES = {"Größe und Länge.txt": 5000, "docs/Отчёт за год.txt": 300}


def run(command):
    subprocess.run(command, shell=True, check=True, env={**os.environ, "TZ": "Asia/Tokyo", "LC_ALL": "C.UTF-8"})


def image(name, command, files=None, stored=lambda path, is_file: path):
    listing = Listing()
    with tempfile.TemporaryDirectory() as folder:
        os.chdir(folder)
        for path, size in (files or {}).items():
            os.makedirs(os.path.dirname("t/" + path), exist_ok=True)
            with open("t/" + path, "wb") as file:
                file.write(stamped(path, size))
            os.utime("t/" + path, (TIME, TIME))
            if size == 0 and name.startswith("iso"):
                listing.unreadable(stored(path, True), 0, TIME)
            else:
                listing.file(stored(path, True), stamped(path, size), TIME)
        for path in {os.path.dirname(path) for path in files or {}} - {""}:
            listing.add("folder", stored(path, False))
        run(command)
        pack_sparse.main("out", f"{HERE}/{name}")
    if files:
        listing.save(name)


def plain(path, is_file):
    return path.upper() + ("." if is_file and "." not in path else "")


GENISO = "genisoimage -quiet -input-charset utf8 -V ' My disc' -o out"
image("iso-plain", f"{GENISO} t", FILES, plain)
image("iso-joliet", "xorriso -as mkisofs -quiet -J -iso-level 4 -V DISC -o out t", FILES | LONG_NAMES)
image("udf-bridge", f"{GENISO} -udf t", FILES | LONG_NAMES)
for name, joliet in (("iso-zisofs", "off"), ("iso-zisofs-joliet", "on")):
    image(name, "mkdir t; yes | head -c 100000 > t/packed.txt; "
          f"xorriso -outdev out -joliet {joliet} -map t / -set_filter_r --zisofs / -- -commit")
image("iso-4500m", "mkdir t; truncate -s 4500M t/big.bin; "
      "xorriso -as mkisofs -quiet -iso-level 3 -J -o - t | head -c 131072 > out")

MKUDF = "truncate -s 8M out; mkudffs"
image("udf-4k-over-512", f"{MKUDF} -b 512 -l old out; cp out old; {MKUDF} -b 4096 -l Größe out; "
      "dd if=old of=out bs=512 skip=96 seek=96 count=32 conv=notrunc; "
      "dd if=old of=out bs=512 skip=256 seek=256 count=32 conv=notrunc")
image("udf-sparable", f"{MKUDF} -m cdrw out")
image("udf-virtual", f"{MKUDF} -m cdr out")
