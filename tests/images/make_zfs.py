#!/usr/bin/env python3
"""Makes the ZFS images. As root, in this folder, on a machine with OpenZFS 2.1 and no other pool.

zfs: a dataset for each codec, one whose codec changed, one with the old znodes, one with large dnodes; a clone with a
child, a volume. Below "odd", and not in the list: an encrypted dataset and volume, gang blocks, a volume of 100 GiB.
zfs-mirror (ashift 13), zfs-stripe, zfs-raidz (a disk, RAID-Z1 of three, RAID-Z2 of four; ashift 12), zfs-raidz3 (of
seven): the disks of a pool, one behind the other.
"""
import contextlib, glob, os, re, subprocess, tempfile

from mounted_files import add_crowd, add_names, data_row, fill, pack, rows_below, run, stamped, write
from pack_sparse import pages

LABELS = 4 << 20


def wipe_free_space(work, vdevs, ashift):
    """What older transactions left would be most of the image."""
    blocks = subprocess.check_output(f"zdb -e -p {work} -Lbbbbbb tank", shell=True, text=True)
    copies = [(int(vdev), int(at, 16), int(size, 16)) for vdev, at, size in re.findall(r"<(\d+):(\w+):(\w+)>", blocks)]
    for number, (kind, disks) in enumerate(vdevs):
        row = (len(disks) if "raidz" in kind else 1) << ashift
        used = {LABELS + (r << ashift) for vdev, at, size in copies if vdev == number
                for r in range(at // row, (at + size - 1) // row + 1)}
        for disk in disks:
            with open(disk, "rb") as file:
                units = {unit >> ashift << ashift for at, page in pages(file.fileno()) for unit in range(at, at + len(page), 512)}
            write(disk, *((at, bytes(1 << ashift)) for at in units - used if at >= LABELS))


@contextlib.contextmanager
def pool(name, layout, ashift, keeps_past=False):
    """The layout has the kind and the number of disks of each vdev. Yields where the pool is mounted, and the
    rows that no folder shows."""
    with tempfile.TemporaryDirectory() as work:
        vdevs = [(kind, [f"{work}/{number}-{i}" for i in range(count)]) for number, (kind, count) in enumerate(layout)]
        disks, root = [disk for _, members in vdevs for disk in members], f"{work}/root"
        run(f"truncate -s 128M {' '.join(disks)}")
        words = " ".join(f"{kind} {' '.join(members)}" for kind, members in vdevs)
        run(f"zpool create -f -o ashift={ashift} -o cachefile=none -O atime=off -m {root} tank {words}")
        rows = []
        yield root, rows
        rows += rows_below(root, skipped=[f"{root}/odd"])
        run("zpool sync; zpool sync; zpool sync; zpool trim -w tank; zpool export tank")
        if not keeps_past:
            wipe_free_space(work, vdevs, ashift)
        pack(name, disks, rows)


def add_volume(name, options, *pieces):
    before = set(glob.glob("/dev/zd*"))
    run(f"zfs create -s {options} tank/{name}; sleep 2")
    (device,) = set(glob.glob("/dev/zd*")) - before
    write(device, *pieces)
    return device


def make_single():
    with pool("zfs", [("", 1)], 9, keeps_past=True) as (root, rows):
        for codec in "off", "lzjb", "gzip", "zle", "lz4", "zstd":
            run(f"zfs create -o compression={codec} -o recordsize=16k tank/{codec}")
            fill(f"{root}/{codec}")
            write(f"{root}/{codec}/embedded tail", (0, stamped(codec, 16384) + b"tail"))
            write(f"{root}/{codec}/half zeros", *((at, stamped(at, 700)) for at in range(0, 40000, 3000)))
        write(f"{root}/off/three levels", (0, b"first"), (17 << 20, b"last"))
        write(f"{root}/lzjb/mixed", (0, stamped("lzjb", 32768)))
        run("zpool sync; zfs set compression=zstd tank/lzjb")
        write(f"{root}/lzjb/mixed", (32768, stamped("zstd", 32768)))
        add_names(root)
        add_crowd(f"{root}/crowd", 400)
        write(f"{root}/crowd/{'a name that is too long for a micro ZAP' * 2}")

        run("zfs create -o version=4 tank/znodes; zfs create -o dnodesize=auto -o xattr=sa tank/large")
        add_names(f"{root}/znodes")
        os.symlink("z" * 300, f"{root}/znodes/long link")
        os.symlink("l" * 500, f"{root}/large/long link")
        os.setxattr(f"{root}/large/long link", "trusted.mark", b"behind the target", follow_symlinks=False)

        run("zfs snapshot tank/lz4@then; zfs clone tank/lz4@then tank/clone; zfs create tank/clone/child")
        write(f"{root}/clone/large", (20000, b"changed in the clone"))
        write(f"{root}/clone/child/own", (0, b"of the child"))
        run("zfs create -o mountpoint=none tank/unmounted")
        rows.append(["live", "folder", "unmounted", "", "", ""])
        with open(add_volume("volume", "-V 20M", (0, b"first"), (12 << 20, stamped("volume", 20000))), "rb") as device:
            rows.append(data_row("file", "volume", device.read(), 0xFFFFFFFF))

        key = f"{root}/../key"
        write(key, (0, b"passw0rd1"))
        run("zfs create tank/odd")
        run(f"zfs create -o encryption=on -o keyformat=passphrase -o keylocation=file://{key} tank/odd/locked")
        write(f"{root}/odd/locked/secret", (0, b"secret"))
        add_volume("odd/locked/volume", "-V 1M", (0, b"secret"))
        add_volume("odd/huge", "-V 100G", (99 << 30, b"far out"))
        run("zpool sync; echo 65536 > /sys/module/zfs/parameters/metaslab_force_ganging")
        write(f"{root}/odd/ganged", (0, b"gang" * (2 << 20)))
        run("zpool sync; echo 16777217 > /sys/module/zfs/parameters/metaslab_force_ganging")


def make_set(name, layout, ashift):
    with pool(name, layout, ashift) as (root, _):
        for size in 1, 5000, 9000, 13000, 30000, 70000:
            write(f"{root}/of {size}", (0, stamped(size, size)))
        write(f"{root}/large", (0, stamped("large", 300000 if len(layout) == 1 else 3 << 20)))


if __name__ == "__main__":
    run("echo 512 > /sys/module/zfs/parameters/zfs_trim_extent_bytes_min")
    make_single()
    make_set("zfs-mirror", [("mirror", 2)], 13)
    make_set("zfs-stripe", [("", 1), ("", 1)], 9)
    make_set("zfs-raidz", [("", 1), ("raidz1", 3), ("raidz2", 4)], 12)
    with pool("zfs-raidz3", [("raidz3", 7)], 9) as (root, _):
        for size in 1000, 1500, 5000, 70000:
            write(f"{root}/of {size}", (0, stamped(size, size)))
