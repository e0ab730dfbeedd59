#!/usr/bin/env python3
"""Makes the ReiserFS and JFS images and their lists. Linux writes them, so there are three steps:

    make_reiser_jfs.py prepare FOLDER    formats FOLDER/0.img, 1.img ... and writes the files and FOLDER/fill.sh
    sh -e FOLDER/fill.sh                 as root, on a kernel up to 6.12 that has the images as /dev/vda, vdb ...
    make_reiser_jfs.py pack FOLDER       writes NAME.sparse.gz and NAME.tsv.gz into the current folder

Needs reiserfsprogs and jfsutils.
"""

import gzip
import hashlib
import os
import random
import subprocess
import sys
from pathlib import Path

import pack_sparse

REISER, JFS = "mkreiserfs -q -ff -l Archiv", "mkfs.jfs -q -L Archiv"
COPY = "cp -a --sparse=always {0}/%s/. /mnt/; sync"
DELETE = [COPY % "odd", COPY % "many", COPY % "gone", "rm /mnt/many/gone-*"]
# The ids of deleted files are used again, by files that are older than they were.
AGE = [COPY % "gone", "rm /mnt/many/gone-*; sync", COPY % "many"]
# Two generations of deleted files have had the same ids, and live files have some of their blocks.
CHURN = [COPY % "many", COPY % "gone", "rm /mnt/many/gone-*; sync", COPY % "later", "rm /mnt/many/later-*; sync", COPY % "odd"]
# Name, MiB, formatter, mount options, commands, live trees, deleted trees.
VOLUMES = [
    ("reiserfs", 48, REISER, "-t reiserfs", DELETE, ["odd", "many"], ["gone"]),
    ("reiserfs-aged", 48, REISER, "-t reiserfs", AGE, ["many"], []),
    ("reiserfs-3.5", 48, REISER + " --format 3.5", None, [], [], []),
    ("jfs", 24, JFS, "-t jfs", DELETE, ["odd", "many"], ["gone"]),
    ("jfs-utf8", 24, JFS, "-t jfs -o iocharset=utf8", [COPY % "names"], ["names"], []),
    ("jfs-os2", 24, JFS + " -O", "-t jfs -o iocharset=utf8", [COPY % "names"], ["names"], []),
    ("reiserfs-churned", 48, REISER, "-t reiserfs", CHURN, ["odd", "many"], ["gone", "later"]),
]


def write(path, size, pieces=None, time=1_500_000_000):
    """Every 512 bytes say where they belong. Between the pieces, each an offset and a length, are holes."""
    path.parent.mkdir(parents=True, exist_ok=True)
    with open(path, "wb") as file:
        for offset, length in [(0, size)] if pieces is None else pieces:
            stamps = (f"{path.name[:12]}@{at >> 9}".encode().ljust(512, b".") for at in range(offset, offset + length, 512))
            file.seek(offset)
            file.write(b"".join(stamps)[:length])
        file.truncate(size)
    os.utime(path, (time + size, time + size))


def write_names(folder):
    for length in (1, 11, 12, 13, 14, 26, 27, 200):
        write(folder / "lengths" / ("abcdefghijklmnopqrstuvwxyz" * 8)[:length], length)
    write(folder / "Отчёт 日本語.txt", 700)
    write(folder / "Grüße.txt", 5000)
    write(folder / "small/a name of 21 letters", 10)


def write_trees(folder):
    odd = folder / "odd"
    write_names(folder / "names")
    write_names(odd)
    write(odd / "holes/pieces", 600 * 8192, [(8192 * i, 4096) for i in range(600)])
    write(odd / "holes/start", 3145731, [(3141632, 4099)])
    write(odd / "holes/end", 2 << 20, [(0, 8192)])
    write(odd / "holes/all", 100000, [])
    write(odd / "a/b/c/deep", 70000)
    write(odd / "empty", 0)
    (odd / "empty folder").mkdir()
    (odd / "links").mkdir()
    for length in (9, 255, 256, 601):
        (odd / f"links/to{length}").symlink_to(("target/" * 90)[:length - 1] + "x")
    os.link(odd / "a/b/c/deep", odd / "links/hard")
    os.mkfifo(odd / "pipe")
    sizes = random.Random(1)
    for i in range(500):
        write(folder / f"many/many/file-{i}", sizes.randrange(20, 12000 if i % 8 == 0 else 3000))
    for i in range(100):
        write(folder / f"gone/many/gone-{i}{'-with-a-long-name' * (i % 2)}", sizes.randrange(20, 12000), time=1_600_000_000)
    for i in range(100):
        write(folder / f"later/many/later-{i}", sizes.randrange(20, 12000), time=1_700_000_000)


def lines_of(tree, state, prefix):
    for path in tree.rglob("*"):
        name = prefix + str(path.relative_to(tree))
        if path.is_symlink():
            yield name, f"{state}\tlink\t{name}\t\t\t{os.readlink(path)}\n"
        elif path.is_file():
            facts = f"{path.stat().st_size}\t{int(path.stat().st_mtime)}\t{hashlib.sha256(path.read_bytes()).hexdigest()}"
            yield name, f"{state}\tfile\t{name}\t{facts}\n"
        elif path.is_dir() and state == "live":
            yield name, f"live\tfolder\t{name}\t\t\t\n"


def prepare(folder):
    write_trees(folder)
    script = []
    for index, (_, mib, formatter, mount, commands, _, _) in enumerate(VOLUMES):
        with open(folder / f"{index}.img", "wb") as image:
            image.truncate(mib << 20)
        subprocess.run([*formatter.split(), folder / f"{index}.img"], check=True, capture_output=True)
        if mount:
            script += [f"mount {mount} /dev/vd{'abcdefg'[index]} /mnt", *commands, "umount /mnt"]
    (folder / "fill.sh").write_text("\n".join(script).format(folder) + "\n")


def pack(folder):
    for index, (name, _, _, mount, _, live, deleted) in enumerate(VOLUMES):
        pack_sparse.main(folder / f"{index}.img", name)
        if not mount:
            continue
        own, prefix = ("FileSet00", "FileSet00/") if name.startswith("jfs") else (".reiserfs_priv", "")
        lines = [(own, f"live\tfolder\t{own}\t\t\t\n")]
        for state, trees in ("live", live), ("deleted", deleted):
            lines += [line for tree in trees for line in lines_of(folder / tree, state, prefix)]
        with gzip.GzipFile(name + ".tsv.gz", "wb", mtime=0) as packed:
            packed.write("".join(line for _, line in sorted(lines)).encode())


if __name__ == "__main__":
    {"prepare": prepare, "pack": pack}[sys.argv[1]](Path(sys.argv[2]).resolve())
