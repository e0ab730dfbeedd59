#!/usr/bin/env python3
"""Fills APFS containers with what a reader trips over, and writes their lists.

    truncate -s 128M NAME.img; mkapfs -L Data NAME.img
    make_apfs.py NAME DEVICE FOLDER     as root, under Linux with apfs-dkms 0.3.13; prints the list
    pack_sparse.py NAME.img NAME

apfs: a tree of three levels, names of 255 bytes, links, clones, holes, attributes small and large; then the files
of one folder and a few others are deleted. "compressed.txt" has the attribute of a compressed file, but not the
flag, which Linux cannot set.

apfs-snapshots: 61 snapshots, so that their tree has an index node; one file is deleted after the first.
"""
import fcntl, hashlib, os, struct, subprocess, sys

from mounted_files import stamped

FICLONE, TAKE_SNAPSHOT = 0x40049409, 0x41004085
TIME = 1700000000
name, device, folder = sys.argv[1:]
rows = {}  # by path: state, kind, size, time, content


def mounted(work):
    subprocess.run(["mount", "-t", "apfs", "-o", "readwrite", device, folder], check=True)
    os.chdir(folder)
    kept = work()
    os.chdir("/")
    subprocess.run(["umount", folder], check=True)
    if kept:
        with open(device, "r+b") as disk:
            disk.write(kept)


def note(path, data, kind="file"):
    if kind == "file":
        os.utime(path, (TIME, TIME))
    rows[path] = ["live", kind, len(data), TIME if kind == "file" else "", hashlib.sha256(data).hexdigest()]


def make_folder(path):
    os.mkdir(path)
    rows[path] = ["live", "folder", "", "", ""]


def write(path, size):
    data = stamped(path[:40], size)
    with open(path, "wb") as file:
        file.write(data)
    note(path, data)
    return data


def attribute(path, key, data):
    os.setxattr(path, "osx." + key, data, follow_symlinks=False)
    note(f"{path}:{key}", data, "stream")


def clone(source, path, data):
    os.sync()
    with open(source, "rb") as original, open(path, "wb") as file:
        fcntl.ioctl(file, FICLONE, original.fileno())
    note(path, data)


def delete(path):
    (os.rmdir if rows[path][1] == "folder" else os.unlink)(path)
    rows[path][0] = "deleted"


def fill():
    for path in ("docs", "docs/inner", "long", "old"):
        make_folder(path)
    write("docs/inner/deep.txt", 10)
    write("empty", 0)
    write("docs/" + "文" * 85, 700)
    os.link("docs/inner/deep.txt", "second name")
    rows["second name"] = rows["docs/inner/deep.txt"]
    os.symlink("docs/inner/deep.txt", "link")
    rows["link"] = ["live", "link", "", "", "docs/inner/deep.txt"]
    attribute("link", "com.apple.FinderInfo", stamped("link", 32))

    write("forked", 23)
    attribute("forked", "com.apple.FinderInfo", stamped("finder", 32))
    attribute("forked", "com.apple.ResourceFork", stamped("fork", 9000))
    attribute("docs", "large", stamped("large", 6000))
    write("compressed.txt", 0)
    attribute("compressed.txt", "com.apple.decmpfs", b"fpmc" + struct.pack("<IQ", 3, 23893) + b"\xff" * 9)

    with open("sparse", "wb") as file:
        for offset in (65536, 200704):
            file.seek(offset)
            file.write(stamped(offset, 4096))
    note("sparse", bytes(65536) + stamped(65536, 4096) + bytes(131072) + stamped(200704, 4096))

    # Each in so many pieces that its extents fill several leaves.
    pieces = {path: stamped(path, 150 * 4096) for path in ("pieces-a", "pieces-b")}
    for offset in range(0, 150 * 4096, 4096):
        for path, data in pieces.items():
            with open(path, "ab") as file:
                file.write(data[offset:offset + 4096])
    for path, data in pieces.items():
        note(path, data)

    clone("original", "docs/clone", write("original", 10000))
    clone("parted", "heir", write("parted", 5000))
    for i in range(160):
        write(f"long/{i:03d}".ljust(260, "n"), 100 + i)
    for i in range(60):
        write(f"old/file{i:02d}", 3000 + 50 * i)


def thin_out():
    for path in ["parted"] + [f"old/file{i:02d}" for i in range(60)] + ["old"]:
        delete(path)
    # The disk as it is after this one transaction: the next would overwrite the version before it.
    root = os.open(".", os.O_RDONLY)
    os.fsync(root)
    os.close(root)
    with open(device, "rb") as disk:
        return disk.read()


def take_snapshots():
    write("kept", 5000)
    write("brief", 6000)
    root = os.open(".", os.O_RDONLY)
    for i in range(61):
        title = "com.apple.TimeMachine.2024-01-01" if i == 0 else f"snapshot {i:02d}"
        fcntl.ioctl(root, TAKE_SNAPSHOT, title.encode().ljust(256, b"\0"))
        if i == 0:
            delete("brief")
    os.close(root)


for work in {"apfs": (fill, thin_out), "apfs-snapshots": (take_snapshots,)}[name]:
    mounted(work)
print("live\tfolder\tData\t\t\t")
for path, (state, kind, *rest) in sorted(rows.items()):
    print(state, kind, "Data/" + path, *rest, sep="\t")
