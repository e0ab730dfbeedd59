#!/usr/bin/env python3
"""Makes the Btrfs images through the kernel's driver. As root, in this folder; needs btrfs-progs.

btrfs: nodes of 4 KiB; a folder for each compression, with holes, extents that are used in part and inline data
that was extended; a file of all compressions, preallocation over old data, subvolumes of one name, attributes.
btrfs-PROFILE: the disks of a volume, one behind the other.
btrfs-away: two mirrors. The first was unplugged while a file was replaced, and has been in use again since.
"""
import contextlib, os, subprocess, tempfile

from mounted_files import add_crowd, add_names, fill, pack, rows_below, run, stamped, write


@contextlib.contextmanager
def volume(name, count, options, finish=lambda disks: None):
    """Yields where it is mounted, and a table to fill: the places of its subvolumes and their names in the list."""
    with tempfile.TemporaryDirectory() as work:
        disks, root = [f"{work}/{i}" for i in range(count)], f"{work}/root"
        run(f"mkdir {root}; truncate -s 256M {' '.join(disks)}")
        loops = [subprocess.check_output(["losetup", "-f", "--show", disk], text=True).strip() for disk in disks]
        run(f"mkfs.btrfs -q {options} {' '.join(loops)}")
        run(f"mount -o nodiscard,device={',device='.join(loops)} {loops[0]} {root}")
        subvolumes = {root: "[root]"}
        yield root, subvolumes
        run(f"sync -f {root}; echo 1 > /proc/sys/vm/drop_caches")
        rows = [["live", "folder", top, "", "", ""] for top in subvolumes.values()]
        for place, top in subvolumes.items():
            rows += rows_below(place, top + "/", subvolumes, streams=True)
        run(f"fstrim {root}; umount {root}; losetup -d {' '.join(loops)}")
        finish(disks)
        pack(name, disks, rows)


def make_single():
    with volume("btrfs", 1, "-n 4096 -L Bütter") as (root, subvolumes):
        write(f"{root}/old", (0, stamped("old", 1 << 20)))
        run(f"sync -f {root}; rm {root}/old; btrfs -q filesystem sync {root}; sync -f {root}")
        run(f"fallocate -l 1M {root}/preallocated")
        write(f"{root}/preallocated", (8192, stamped("new", 4096)))
        for index, codec in enumerate(("no", "zlib", "lzo", "zstd")):
            run(f"mount -o remount,compress={codec} {root}")
            folder = f"{root}/{codec}"
            fill(folder)
            for name, size in ("overwritten", 200000), ("cut", 200000), ("extended", 1000):
                write(f"{folder}/{name}", (0, stamped(codec + name, size)))
            write(f"{root}/mixed", (index << 16, stamped(codec, 1 << 16)))
            run(f"sync -f {root}")
            write(f"{folder}/overwritten", (40960, stamped("over", 4096)))
            write(f"{folder}/cut", size=50001)
            write(f"{folder}/extended", (20000, b"the end"))
            run(f"sync -f {root}")
        add_names(root)
        add_crowd(f"{root}/crowd", 700)
        for name in "a", "b":
            os.mkdir(f"{root}/{name}")
        os.setxattr(f"{root}/mixed", "user.comment", b"four of them")
        os.setxattr(f"{root}/mixed", "trusted.mark", b"")
        for place, top in ("a/x", "x"), ("b/x", "x (257)"):
            run(f"btrfs -q subvolume create {root}/{place}")
            write(f"{root}/{place}/own", (0, stamped(place, 5000)))
            subvolumes[f"{root}/{place}"] = top


def make_array(profile, count):
    with volume(f"btrfs-{profile}", count, f"-n 4096 -d {profile} -m {profile}") as (root, _):
        write(f"{root}/striped", (0, stamped(profile, 600000)))


def make_away():
    def put_back(disks):
        with open(disks[0], "rb") as now, open(f"{disks[0]}-former", "r+b") as former:
            for superblock in 64 << 10, 64 << 20:
                now.seek(superblock)
                former.seek(superblock)
                former.write(now.read(4096))
        os.replace(f"{disks[0]}-former", disks[0])

    with volume("btrfs-away", 2, "-n 4096 -d raid1 -m raid1", put_back) as (root, _):
        write(f"{root}/kept", (0, stamped("kept", 20000)))
        write(f"{root}/replaced", (0, stamped("before", 20000)))
        first = f"{os.path.dirname(root)}/0"
        run(f"btrfs -q filesystem sync {root}; cp --sparse=always {first} {first}-former; rm {root}/replaced")
        write(f"{root}/new", (0, stamped("new", 300000)))


if __name__ == "__main__":
    make_single()
    make_away()
    for array in ("single", 2), ("raid0", 2), ("raid1", 2), ("raid10", 4), ("raid5", 3), ("raid6", 4):
        make_array(*array)
