#!/usr/bin/env python3
"""make_ext.py: writes the ext and UFS images into this folder, with their lists. Needs root and makefs.

The running kernel writes and deletes on ext; makefs makes UFS of a folder.

    ext2, ext3, ext4   1 KiB blocks, three groups; on the last two files were deleted after a new mount
    ext4-4k            the same with 4 KiB blocks and a backup at 128 MiB
    ext4-meta          descriptors with their groups, forty of those
    ext2-smaller       three groups that were made one, with what lay behind that
    ext4-again         the tree of ext4, formatted once more and never mounted
    ext4-over          a small volume with one file, over the start of ext2
    ext4-moved         formatted once more so that the new inode tables lie on the old ones, but shifted
    ext4-aged          formatted once more, and then used until its journal has gone round
    ext4-dirty         the copy of a mounted volume whose journal has several versions of its files
    ext4-inline        small files inside their inodes, an attribute in an inode of its own
    ufs1, ufs2, ufs1-be, ufs2-be, ufs1-4k (fragments as large as blocks)
    ufs-snap           ufs1, rewritten by ufs_to_snap.py into the layouts of a Snap server
"""

import contextlib
import gzip
import hashlib
import os
import random
import shutil
import stat
import subprocess
import tempfile

import pack_sparse
import ufs_to_snap

WORK = tempfile.mkdtemp()
DISK, TOP = WORK + "/disk", WORK + "/top"


def run(*words):
    subprocess.run(words, check=True, stdout=subprocess.DEVNULL)


def stamped(name, size, first=0):
    blocks = (f"{name} {first + i}\n".encode().ljust(512, b".") for i in range(size // 512 + 1))
    return b"".join(blocks)[:size]


def write(path, size, time=1500000000, places=(0,), length=None):
    os.makedirs(os.path.dirname(f"{TOP}/{path}"), exist_ok=True)
    with open(f"{TOP}/{path}", "wb") as file:
        for place in places:
            file.seek(place)
            file.write(stamped(path, size, place // 512))
        if length:
            file.truncate(length)
    os.utime(f"{TOP}/{path}", (time, time))


def fill(is_ext):
    for i in range(160):
        write(f"many/a rather long name of a file {i}", i * 7 % 900)
    for size in (0, 1, 12288, 12289, 300000):
        write(f"sizes/{size}", size)
    write("deep/er/still/Grüße.txt", 5000)
    write(".hidden", 10)
    write("future", 100, time=1930000000)
    os.link(f"{TOP}/sizes/12289", f"{TOP}/deep/second name")
    for length in (59, 60, 130):
        os.symlink("x" * length, f"{TOP}/link{length}")
    if not is_ext:
        return
    write("holes/pieces", 1024, places=range(8192, 400000, 8192))
    write("holes/one hole", 0, length=100000)
    write("holes/at the end", 3000, length=70000)
    write("attributes", 10)
    os.setxattr(f"{TOP}/attributes", "user.four", b"small")
    os.setxattr(f"{TOP}/attributes", "trusted.large", stamped("value", 700))
    for i in range(60):
        write(f"gone/folder {i % 2}/another long name, of file number {i}", 100 + i * 50)
    write("gone/pieces", 1024, places=range(0, 400000, 8192))
    write("gone/large", 290000)


def listed():
    lines = set()
    for folder, folders, files in os.walk(TOP):
        for name in folders + files:
            full = f"{folder}/{name}"
            path, facts = os.path.relpath(full, TOP), os.lstat(full)
            if stat.S_ISLNK(facts.st_mode):
                lines.add(f"link\t{path}\t\t\t{os.readlink(full)}")
            elif stat.S_ISDIR(facts.st_mode):
                lines.add(f"folder\t{path}\t\t\t")
            else:
                digest = hashlib.sha256(open(full, "rb").read()).hexdigest()
                lines.add(f"file\t{path}\t{facts.st_size}\t{int(facts.st_mtime)}\t{digest}")
                for key in os.listxattr(full):
                    value = os.getxattr(full, key)
                    digest = hashlib.sha256(value).hexdigest()
                    lines.add(f"stream\t{path}:{key.removeprefix('user.')}\t{len(value)}\t\t{digest}")
    return lines


def pack(name, live, deleted=(), disk=DISK):
    pack_sparse.main(disk, name)
    lines = [f"live\t{line}\n" for line in live] + [f"deleted\t{line}\n" for line in deleted]
    with gzip.GzipFile(name + ".tsv.gz", "wb", mtime=0) as packed:
        packed.write("".join(sorted(lines)).encode())


@contextlib.contextmanager
def mounted(options="loop"):
    run("mount", "-o", options, DISK, TOP)
    try:
        yield
    finally:
        run("umount", TOP)


def format_ext(kind, mib, options):
    with open(DISK, "wb") as disk:
        disk.truncate(mib << 20)
    run("mkfs." + kind, "-q", "-F", "-L", "Tür", *options.split(), DISK)


def make_ext(name, mib, options, deletes):
    format_ext(name[:4], mib, options)
    with mounted():
        fill(True)
        before = after = listed()
    if deletes:
        with mounted():
            shutil.rmtree(f"{TOP}/gone")
            for i in range(1, 160, 5):
                os.remove(f"{TOP}/many/a rather long name of a file {i}")
            after = listed()
    pack(name, after, before - after)
    return after


def run_on_device(*words):
    device = subprocess.check_output(["losetup", "-f", "--show", DISK], text=True).strip()
    run(*(device if word == "DEVICE" else word for word in words))
    run("losetup", "-d", device)


def format_again(options):
    run_on_device("mkfs.ext4", "-q", "-F", *options.split(), "-E", "nodiscard,lazy_itable_init=1", "DEVICE")


def make_again(lines):
    format_again("-b 1024 -N 768")
    pack("ext4-again", [], lines)


def make_reused(name, options, rounds):
    layout = "-b 1024 -g 1024 -N 1280 -J size=1 -O ^resize_inode "
    format_ext("ext4", 20, layout)
    with mounted():
        for i in range(900):
            write(f"old {i % 4}/older {i % 24}/old file {i}", 40)
        ever = listed()
    format_again(layout + options)
    chance, paths = random.Random(1), []
    with mounted("loop,noinit_itable"):
        for i in range(rounds):
            paths.append(f"new {i % 3}/new file {i}")
            write(paths[-1], 40)
            if i > rounds // 2:
                ever |= listed()
                os.remove(f"{TOP}/{paths.pop(chance.randrange(len(paths)))}")
            folder = os.open(f"{TOP}/new {i % 3}", os.O_RDONLY)
            os.fsync(folder)
            os.close(folder)
        for path in paths[::3]:
            os.remove(f"{TOP}/{path}")
        live = listed()
    pack(name, live, ever - live)


def make_over(former):
    run("mkfs.ext4", "-q", "-F", "-b", "1024", "-E", "nodiscard", DISK, "4M")
    with mounted():
        write("new/file", 3000)
        lines = listed()
    pack("ext4-over", lines, former - lines)


def make_smaller():
    format_ext("ext2", 20, "-b 1024 -N 768")
    with mounted():
        for i in range(60):
            write(f"folder {i % 6}/file {i}", 700 + i)
        lines = listed()
    run("e2fsck", "-f", "-y", DISK)
    run_on_device("resize2fs", "DEVICE", "8000")
    pack("ext2-smaller", lines)


def make_dirty():
    format_ext("ext4", 20, "-b 1024 -N 768")
    deleted = set()

    def remove(path):
        os.sync()
        before = listed()
        os.remove(f"{TOP}/{path}")
        os.sync()
        deleted.update(before - listed())

    with mounted():
        for name in ("grown", "still growing"):
            write(name, 0)
        for piece in range(12):
            for name in ("grown", "still growing"):
                with open(f"{TOP}/{name}", "ab") as file:
                    file.write(stamped(name, 70000, piece * 1000))
            os.sync()
        write("first", 3000)
        number = os.stat(f"{TOP}/first").st_ino
        remove("first")
        write("second", 3000)
        assert os.stat(f"{TOP}/second").st_ino == number
        remove("second")
        remove("grown")
        os.sync()
        run("cp", "--sparse=always", DISK, DISK + ".copy")
        pack("ext4-dirty", listed(), deleted, DISK + ".copy")


def make_inline():
    format_ext("ext4", 20, "-b 1024 -N 768 -O inline_data,ea_inode,orphan_file")
    with mounted():
        for i in range(20):
            write(f"small {i}", 2 + i)
        write("little folder/large", 4000)
        write("large", 5000)
        os.setxattr(f"{TOP}/large", "user.huge", stamped("value", 3000))
        lines = listed()
    pack("ext4-inline", lines)


def make_ufs():
    fill(False)
    for name, order, options in (("ufs2", "le", "version=2"), ("ufs2-be", "be", "version=2"),
                                 ("ufs1-be", "be", "version=1"), ("ufs1-4k", "le", "bsize=4096,fsize=4096"),
                                 ("ufs1", "le", "version=1,bsize=8192,fsize=1024")):
        os.remove(DISK)
        run("makefs", "-t", "ffs", "-s", "4m", "-B", order, "-o", options + ",maxbpcg=1024", DISK, TOP)
        pack(name, listed())
    ufs_to_snap.main(DISK)
    pack("ufs-snap", listed())


if __name__ == "__main__":
    os.chdir(os.path.dirname(os.path.abspath(__file__)))
    os.mkdir(TOP)
    make_over(make_ext("ext2", 20, "-b 1024 -N 768 -I 128", False))
    make_ext("ext3", 20, "-b 1024 -N 768", True)
    make_again(make_ext("ext4", 20, "-b 1024 -N 768", True))
    make_ext("ext4-4k", 136, "-b 4096 -N 768 -J size=4 -O ^resize_inode", True)
    make_ext("ext4-meta", 40, "-b 1024 -N 320 -g 1024 -O meta_bg,^resize_inode -J size=1", False)
    make_reused("ext4-moved", "-G 4", 0)
    make_reused("ext4-aged", "", 240)
    make_smaller()
    make_dirty()
    make_inline()
    make_ufs()
    shutil.rmtree(WORK)
