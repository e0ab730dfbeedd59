#!/usr/bin/env python3
"""Makes the XFS images, as root:

    make_xfs.py format NAME DISK        50 MiB in three groups, the last one shorter
    make_xfs.py fill DISK > NAME.tsv    by a kernel that mounts the volume; newer ones refuse version 4
    pack_sparse.py DISK NAME; gzip -9n NAME.tsv

The volume is unmounted between the steps, or the earlier state would never reach the disk.
"""

import contextlib
import hashlib
import os
import stat
import subprocess
import sys
import tempfile
import zlib

OPTIONS = {
    "xfs": "-i nrext64=1 -L TwelveLetter",
    "xfs-1k": "-b size=1024 -m bigtime=0",
    "xfs-v4": "-m crc=0 -s size=4096",
    "xfs-v4-1k": "-m crc=0 -b size=1024 -n ftype=0,size=8192",
}
ALLOW_SMALL = {**os.environ, "TEST_DIR": "1", "TEST_DEV": "1", "QA_CHECK_FS": "1"}


def mkfs(disk, mib, options):
    with open(disk, "wb") as made:
        made.truncate(mib << 20)
    subprocess.run(f"mkfs.xfs -q -f -d agsize=17m {options} {disk}".split(), env=ALLOW_SMALL, check=True,
                   stdout=sys.stderr)


def stamped(name, size):
    blocks = (f"{name[-30:]}|{block}|".encode().ljust(512, b".") for block in range(size // 512 + 1))
    return b"".join(blocks)[:size]


def write(path, size=0, places=(0,), data=None):
    os.makedirs(os.path.dirname(path) or ".", exist_ok=True)
    with open(path, "wb") as file:
        for place in places:
            file.seek(place)
            file.write(data or stamped(f"{path}{place}", size))
    os.utime(path, (1_600_000_000, 1_500_000_000 + zlib.crc32(path.encode()) % 100_000_000))


def head_of_another_volume(scratch):
    """Of version 4, whose inodes do not tell where they belong."""
    with open(f"{scratch}/inner", "wb") as inner:
        inner.write(stamped("inner", 4096))
    files = "".join(f"inner-{i:02} ---644 0 0 {scratch}/inner\n" for i in range(40))
    with open(f"{scratch}/prototype", "w") as prototype:
        prototype.write(f"/\n0 0\nd--755 0 0\n{files}$\n")
    mkfs(f"{scratch}/other", 34, f"-m crc=0 -p {scratch}/prototype")
    with open(f"{scratch}/other", "rb") as other:
        return other.read(384 << 10)


def first_step(scratch):
    block = os.statvfs(".").f_bsize
    write("reserved", 65536)
    write("regrown", block, [2 * i * block for i in range(5)])
    os.symlink("a" * 40, "reused-link")
    write("image.bin", data=head_of_another_volume(scratch))
    for i in range(200):  # in turn, so that the blocks of the folders are neighbours
        for folder in ("big-a", "big-b", "gone"):
            write(f"{folder}/{folder} file {i:03}{'.' * (i % 9)}x", 4096 if i % 4 == 0 else 0)
    for i in range(1, 30):
        write(f"block/a file {i}", 4096 if i % 3 == 0 else i * 100)
    for name in ("one", "two", "three"):
        write(f"small/{name}", 8192)
    os.symlink("../small/one", "block/deleted link")
    os.symlink("gone/" * 150, "block/deleted long link")
    write("deep/er/and/deeper/Grüße.txt", 5000)
    write(".hidden", 1)
    os.mkdir("empty folder")
    os.mkfifo("pipe")
    write("linked", 700)
    os.link("linked", "deep/second name")
    os.symlink("long/" * 200, "long link")
    write("holes", 1000, [20000, 70000])
    os.truncate("holes", 200000)
    write("one hole")
    os.truncate("one hole", 30000)
    write("tree", block, [2 * i * block for i in range(1300 if block == 1024 else 300)])
    write("attributes", 10)
    for name in ("user.plain", "trusted.t", "security.s"):
        os.setxattr("attributes", name, name.encode())
    write("many attributes", 10)
    for i in range(80):
        os.setxattr("many attributes", f"user.number {i}", stamped(str(i), 50))
    os.setxattr("many attributes", "trusted.remote", stamped("remote", 10000))


def second_step(_):
    os.remove("reserved")
    os.sync()
    with open("reserved", "wb") as file:
        os.posix_fallocate(file.fileno(), 0, 65536)
    os.truncate("regrown", 1000)
    os.truncate("regrown", 40960)
    os.remove("reused-link")


def third_step(_):
    os.symlink("short", "reused-link")


def deletions():
    numbered = lambda folder: sorted(f"{folder}/{name}" for name in os.listdir(folder))
    return (["image.bin", "small/three", "block/deleted link", "block/deleted long link"]
            + [f"block/a file {i}" for i in (3, 6, 9)] + numbered("big-a")[40:140] + numbered("gone") + ["gone"])


def describe(path, state):
    status = os.lstat(path)
    digest = lambda data: hashlib.sha256(data).hexdigest()
    if stat.S_ISDIR(status.st_mode):
        print(state, "folder", path, "", "", "", sep="\t")
    elif stat.S_ISLNK(status.st_mode):
        print(state, "link", path, "", "", os.readlink(path), sep="\t")
    elif stat.S_ISREG(status.st_mode):
        with open(path, "rb") as file:
            print(state, "file", path, status.st_size, int(status.st_mtime), digest(file.read()), sep="\t")
        for name in os.listxattr(path):
            value = os.getxattr(path, name)
            print(state, "stream", f"{path}:{name.removeprefix('user.')}", len(value), "", digest(value), sep="\t")


def last_step(_):
    doomed = deletions()
    for folder, folders, files in os.walk("."):
        for name in sorted(folders + files):
            path = os.path.normpath(f"{folder}/{name}")
            describe(path, "deleted" if path in doomed else "live")
    for path in doomed:
        (os.rmdir if path == "gone" else os.remove)(path)


def fill(disk):
    with tempfile.TemporaryDirectory() as scratch:
        os.mkdir(f"{scratch}/volume")
        for step in (first_step, second_step, third_step, last_step):
            subprocess.run(["mount", "-t", "xfs", "-o", "noatime", disk, f"{scratch}/volume"], check=True)
            try:
                with contextlib.chdir(f"{scratch}/volume"):
                    step(scratch)
            finally:
                subprocess.run(["umount", f"{scratch}/volume"], check=True)


if __name__ == "__main__":
    if sys.argv[1] == "format":
        mkfs(sys.argv[3], 50, OPTIONS[sys.argv[2]])
    else:
        fill(sys.argv[2])
