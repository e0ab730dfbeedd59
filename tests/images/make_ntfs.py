#!/usr/bin/env python3
"""Makes images that hold what a reader of NTFS trips over, and what a scan has to tell apart.

    make_ntfs.py [NAME...]      as root, in this folder; needs mkntfs and ntfs-3g

ntfs-hard: files and their names in several records, hard links, short names, named streams, compressed files,
an encrypted file, links, a folder of several blocks; clusters of 512 bytes.
ntfs-4k: sectors and records of 4096 bytes, and the boot sector is lost.
Both lie on old data, which must not show up in any file.

ntfs-again: a new volume as large as that of the image ntfs, with a few files. What it does not use is zeros, so
that it can be laid over the other.

ntfs-odd: no label; a file that Windows packed itself, a large compressed stream, a junction without a name to show.
"""
import gzip, hashlib, os, random, struct, subprocess, sys, tempfile

from mounted_files import stamped


def run(*command):
    return subprocess.run(command, check=True, capture_output=True, text=True).stdout.strip()


class Volume:
    def __init__(self, *options, label="Test volume", content=b"old disk content" * (6 << 16)):
        self.image = tempfile.NamedTemporaryFile()
        self.image.write(content)
        self.image.flush()
        run("mkntfs", "-F", "-Q", "-q", "-L", label, *options, self.image.name)
        self.root = tempfile.mkdtemp()
        self.device = run("losetup", "-f", "--show", self.image.name)
        run("ntfs-3g", "-o", "streams_interface=windows,compression,efs_raw", self.device, self.root)
        self.rows, self.times = [], []

    def path(self, name):
        return os.path.join(self.root, name)

    def add(self, kind, name, data, time=""):
        self.rows.append(["live", kind, name, len(data), time, hashlib.sha256(data).hexdigest()])

    def folder(self, name):
        os.mkdir(self.path(name))
        self.rows.append(["live", "folder", name, "", "", ""])

    def file(self, name, data, grown=0, pieces=None):
        """A file that was made longer without being written; or of pieces with holes between them."""
        time = 1600000000 + 2 * len(self.rows)
        with open(self.path(name), "wb") as f:
            for at, piece in pieces or [(0, data)]:
                f.seek(at)
                f.write(piece)
            f.truncate(len(data) + grown)
        self.times.append((name, time))
        self.add("file", name, data + bytes(grown), time)

    def stream(self, name, data):
        with open(self.path(name), "wb") as f:
            f.write(data)
        self.add("stream", name, data)

    def encrypted(self, name, keys, data):
        """Reads as its keys and then the data, as they are stored."""
        padding = -len(data) % 512
        with open(self.path(name), "wb") as f:
            f.write(data + bytes(padding) + struct.pack("<H", padding))
        os.setxattr(self.path(name), "system.ntfs_efsinfo", keys)
        self.times.append((name, 1500000000))
        self.add("file", name, keys + data, 1500000000)
        self.rows[-1][3] = len(data)

    def hard_link(self, old, new):
        os.link(self.path(old), self.path(new))
        row = next(r for r in self.rows if r[2] == old)
        self.rows.append([*row[:2], new, *row[3:]])

    def reparse(self, name, tag, shown, flags, target):
        text = shown.encode("utf-16le")
        data = struct.pack("<4H", 0, len(text), len(text), len(text)) + flags + text + text
        os.setxattr(self.path(name), "system.ntfs_reparse_data", struct.pack("<IHH", tag, len(data), 0) + data)
        self.rows.append(["live", "link", name, "", "", target])

    def save(self, name, lost_boot_sector=False):
        for path, time in self.times:
            os.utime(self.path(path), (time, time))
        run("umount", self.root)
        run("losetup", "-d", self.device)
        os.rmdir(self.root)
        with open(self.image.name, "rb") as f:
            data = bytearray(f.read())
        upper_case = data.index(struct.pack("<97H", *range(97)))  # large, and no reader needs it
        data[upper_case : upper_case + 131072] = bytes(131072)
        if lost_boot_sector:
            data[:512] = bytes(512)
        self.rows.sort(key=lambda r: r[2].encode())
        listing = "".join("\t".join(map(str, r)) + "\n" for r in self.rows)
        for suffix, content in (("img", bytes(data)), ("tsv", listing.encode())):
            with open(f"{name}.{suffix}.gz", "wb") as f:
                f.write(gzip.compress(content, 9, mtime=0))


def hard():
    v = Volume("-c", "512")
    v.file("empty.txt", b"")
    v.file("small.txt", b"in its record\n")
    v.file("plain.bin", stamped("plain", 5000))
    v.file("grown.bin", stamped("grown", 5000), grown=40000)

    v.encrypted("encrypted.bin", struct.pack("<III", 600, 0, 2) + bytes(range(98)) * 6, stamped("encrypted", 2460))

    pieces = [(1024 * i, stamped(f"piece{i}", 512)) for i in range(700)]
    v.file("fragments.bin", b"".join(piece + bytes(512) for _, piece in pieces), pieces=pieces)
    v.file("A long name beside a short one.txt", b"short\n")
    os.setxattr(v.path("A long name beside a short one.txt"), "system.ntfs_dos_name", b"ALONGN~1.TXT")
    v.folder("links")
    v.file("linked.txt", b"one file, many names\n")
    for i in range(20):
        v.hard_link("linked.txt", f"links/another long name of the same file, number {i:02d}.txt")
    v.file("streams.txt", b"base\n")
    for i in range(20):
        v.stream(f"streams.txt:a stream with a long name {i:02d}", stamped(f"stream{i}", 100 + 100 * i))

    noise = random.Random(7)
    v.folder("packed")
    os.setxattr(v.path("packed"), "system.ntfs_attrib_be", struct.pack(">I", 0x810))
    v.file("packed/text.txt", b"".join(b"line %d of a text that packs well\r\n" % i for i in range(1500)))
    v.file("packed/mixed.bin", noise.randbytes(9000) + bytes(30000) + stamped("mixed", 20000) + noise.randbytes(1))
    v.file("packed/unit.bin", stamped("unit", 8192))
    v.file("packed/grown.bin", stamped("grown", 10000), grown=40000)
    v.file("packed/streams.txt", b"x")
    v.stream("packed/streams.txt:packed", stamped("stream", 20000))

    v.folder("many")
    for i in range(120):
        v.file(f"many/{noise.randrange(1 << 32):08x} файл {i}.txt", b"%d" % i)
    os.mkdir(v.path("junction"))
    v.reparse("junction", 0xA0000003, "C:\\Users\\all", b"", "/Users/all")
    open(v.path("symlink"), "wb").close()
    v.reparse("symlink", 0xA000000C, "..\\some\\file", struct.pack("<I", 1), "..\\some\\file")
    v.save("ntfs-hard")


def sectors_of_4096():
    v = Volume("-s", "4096")
    v.folder("Folder")
    v.file("Folder/ünïcode.bin", stamped("data", 30000))
    v.stream("Folder/ünïcode.bin:note", b"a note")
    v.file("small.txt", b"in its record\n")
    v.save("ntfs-4k", lost_boot_sector=True)


def again():
    v = Volume(content=bytes(12 << 20))
    v.folder("New")
    for i in range(5):
        v.file(f"New/file {i}.bin", stamped(f"new{i}", 100 + 5000 * i))
    v.save("ntfs-again")


def odd():
    v = Volume(label="", content=bytes(4 << 20))
    v.file("overlaid.exe", b"", grown=300000)
    v.stream("overlaid.exe:WofCompressedData", stamped("packed", 9000))
    point = struct.pack("<IHH4I", 0x80000017, 16, 0, 1, 2, 1, 0)
    os.setxattr(v.path("overlaid.exe"), "system.ntfs_reparse_data", point)
    v.times.clear()  # the driver takes it for a link now
    v.folder("packed")
    os.setxattr(v.path("packed"), "system.ntfs_attrib_be", struct.pack(">I", 0x810))
    v.file("packed/c.txt", b"x")
    v.stream("packed/c.txt:big", b"%07d\n" % 1 * 100000 + b"%07d\n" % 2 * 100000)
    os.mkdir(v.path("junction"))
    v.reparse("junction", 0xA0000003, "", b"", "")
    v.save("ntfs-odd")


IMAGES = {"ntfs-odd": odd, "ntfs-hard": hard, "ntfs-4k": sectors_of_4096, "ntfs-again": again}

if __name__ == "__main__":
    for name in sys.argv[1:] or IMAGES:
        IMAGES[name]()
