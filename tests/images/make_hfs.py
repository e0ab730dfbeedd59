#!/usr/bin/env python3
"""Makes images that hold what a reader of HFS+ or HFS trips over, and what a scan has to bring back.

    make_hfs.py      as root, in this folder; needs hfsprogs, hfsutils and the kernel's hfs and hfsplus

hfsplus: a catalog of three levels with nodes of 4 KiB, in more than eight extents; an extents tree of two levels;
links, attributes, and what only a Mac writes (see like_a_mac).
hfsx: nodes of 8 KiB, blocks of 2 KiB and a journal. Two folders were deleted. Linux writes no journal and clears
the nodes that it frees, so the old leaves of one are put into the journal, those of the other into free blocks.
hfs: the classic format, with a catalog of three levels in more than three extents, and fragmented files.
"""
import gzip, hashlib, os, re, shutil, struct, subprocess, tempfile, unicodedata

from mounted_files import stamped

FILE_LINKS, FOLDER_LINKS = "....HFS+ Private Data", ".HFS+ Private Directory Data"
DATA, RESOURCE = 88, 168


def run(*command):
    subprocess.run(command, check=True, stdout=subprocess.DEVNULL)


class Volume:
    def __init__(self, mib, mkfs, mount):
        self.image, self.root, self.options = tempfile.NamedTemporaryFile(), tempfile.mkdtemp(), mount.split()
        self.image.truncate(mib << 20)
        run(*mkfs.split(), self.image.name)
        self.rows = {}

    def __enter__(self):
        run("mount", *self.options, self.image.name, self.root)

    def __exit__(self, *_):
        run("umount", self.root)
        self.bytes = bytearray(open(self.image.name, "rb").read())

    def path(self, name):
        return os.path.join(self.root, name)

    def add(self, kind, name, data, time=""):
        self.rows[name] = ["live", kind, name, len(data), time, hashlib.sha256(data).hexdigest()]

    def folder(self, name):
        os.mkdir(self.path(name))
        self.rows[name] = ["live", "folder", name, "", "", ""]

    def file(self, name, size):
        self.files([name], 1, size)

    def files(self, names, pieces, size):
        """They grow in turns, so that each piece is an extent."""
        contents = {name: stamped(name[-12:], pieces * size - (100 if pieces > 1 else 0)) for name in names}
        for piece in range(pieces):
            for name, data in contents.items():
                with open(self.path(name), "ab") as f:
                    f.write(data[piece * size:][:size])
        for name, data in contents.items():
            time = 1600000000 + 2 * len(self.rows)
            os.utime(self.path(name), (time, time))
            self.add("file", name, data, time)

    def link(self, name, target):
        os.symlink(target, self.path(name))
        self.rows[name] = ["live", "link", name, "", "", target]

    def attribute(self, name, key, value):
        os.setxattr(self.path(name), "osx." + key, value)
        self.add("stream", f"{name}:{key}", value)

    def delete(self, name):
        shutil.rmtree(self.path(name))
        for path, row in self.rows.items():
            if path.split("/")[0] == name:
                row[0] = "deleted"

    def number(self, form, at):
        return struct.unpack_from(">" + form, self.bytes, at)[0]

    def record(self, name):
        """Where the data of the file, the folder or the attribute stands whose key ends with the name."""
        key = struct.pack(">H", len(name)) + name.encode("utf-16-be")
        for found in re.finditer(re.escape(key), self.bytes):
            at, data = found.span()
            if self.number("H", at - 6) == len(key) + 4 and self.number("H", data) in (1, 2):
                return data
            if self.number("H", at - 12) == len(key) + 10 and self.number("I", data) in (0x10, 0x20):
                return data

    def put(self, at, data):
        self.bytes[at:at + len(data)] = data

    def give_fork(self, donor, at, stream):
        """The donor becomes empty, and its data a stream."""
        fork = self.record(donor) + DATA
        self.put(at, self.bytes[fork:fork + 80])
        self.put(fork, bytes(80))
        _, _, _, size, time, digest = self.rows[donor]
        self.rows[stream] = ["live", "stream", stream, size, "", digest]
        self.add("file", donor, b"", time)

    def save(self, name, form=lambda text: text):
        with gzip.GzipFile(name + ".img.gz", "wb", mtime=0) as f:
            f.write(self.bytes)
        with gzip.GzipFile(name + ".tsv.gz", "wb", mtime=0) as f:
            f.write(form("".join("\t".join(map(str, row)) + "\n" for _, row in sorted(self.rows.items()))).encode())


def many(v, folders, files, name):
    for d in range(folders):
        v.folder(f"d{d:02}")
        for f in range(files):
            v.file(f"d{d:02}/{name}{d:02}{f:02}", 0 if f % 4 else 700 + d)


def like_a_mac(v):
    """Resource forks, an attribute in a fork, a compressed file, a link to a folder and an alias of one, a file of
    Mac OS 9."""
    for at in range(0, len(v.bytes), 4096):  # a record that was moved is not to be found twice
        if v.bytes[at + 8:at + 10] == b"\xff\x01" and v.number("H", at + 1022) != 14:
            table = at + 4094 - 2 * v.number("H", at + 10)
            free = at + v.number("H", table)
            v.put(free, bytes(max(table - free, 0)))
    v.give_fork("donor1", v.record("program") + RESOURCE, "program:com.apple.ResourceFork")
    v.give_fork("alias", v.record("alias") + RESOURCE, "alias:com.apple.ResourceFork")
    v.give_fork("font", v.record("font") + RESOURCE, "font:com.apple.ResourceFork")
    key = struct.pack(">HHI", 10, 0, v.number("I", v.record("font") + 8))
    v.bytes = v.bytes.replace(key, key[:2] + b"\xff" + key[3:])
    v.put(v.record("large"), struct.pack(">II", 0x20, 0))
    v.give_fork("donor2", v.record("large") + 8, "program:large")
    v.put(v.record("program") + 48, b"APPLtest\x21\x00")
    v.put(v.record("alias") + 48, b"fdrpMACS")
    v.put(v.record("classic") + 42, bytes(2))
    v.put(v.record("compressed") + 41, b"\x20")
    v.rows["compressed"][3], v.rows["compressed"][5] = 23893, "does not open"
    link = v.record("folder link")
    v.put(link + 2, b"\x00\x22")
    v.put(link + 44, struct.pack(">I", 7777) + b"fdrpMACS")
    del v.rows["folder link"]  # a walk shows each folder once


def hfsplus():
    v = Volume(8, "mkfs.hfsplus -v Macintosh -n c=4096,e=1024,a=4096 -c c=16,e=16,a=16", "-t hfsplus -o loop,nls=utf8")
    for at, clump in ((60, 4096), (272 + 8, 16384)):  # by so little files and the catalog grow
        os.pwrite(v.image.fileno(), struct.pack(">I", clump), 1024 + at)
    with v:
        v.files([f"pieces{i}" for i in range(5)] + ["font"], 40, 4096)
        many(v, 16, 24, "A long name fills the nodes of the index soon, and the tree grows tall. " * 2)
        for name, size in [("program", 5000), ("donor1", 34), ("donor2", 6000), ("alias", 464), ("classic", 10),
                           ("empty", 0), ("compressed", 0), ("folder link", 0), ("one", 600), ("Café файл", 9)]:
            v.file(name, size)
        v.file("a:b", 3)
        os.link(v.path("one"), v.path("d00/two"))
        v.rows["d00/two"] = v.rows["one"][:2] + ["d00/two"] + v.rows["one"][3:]
        v.link("symbolic", "d00/two")
        v.folder(".Trashes")
        v.file(".Trashes/thrown away", 20)
        v.folder(FOLDER_LINKS + "\r")
        v.folder(FOLDER_LINKS + "\r/dir_7777")
        v.file(FOLDER_LINKS + "\r/dir_7777/shared", 30)
        v.attribute("program", "large", bytes(72))
        v.attribute("program", "note", b"of a file")
        v.attribute("d01", "note", b"of a folder")
        v.attribute("compressed", "com.apple.decmpfs", b"fpmc" + struct.pack("<IQ", 3, 23893) + b"packed")
    like_a_mac(v)
    node = v.bytes.index("iNode".encode("utf-16-be"))
    name = FILE_LINKS + "/" + v.bytes[node:node + 2 * v.number("H", node - 2)].decode("utf-16-be")
    v.rows[name] = v.rows["one"][:2] + [name] + v.rows["one"][3:]
    v.rows[FILE_LINKS] = ["live", "folder", FILE_LINKS, "", "", ""]
    v.save("hfsplus", lambda text: unicodedata.normalize("NFD", text).replace("\r", "."))


def hfsx():
    block, node = 2048, 8192
    v = Volume(8, "mkfs.hfsplus -s -J 512k -v Journaled -b 2048 -n c=8192,a=8192 -c c=256,e=16,a=16",
               "-t hfsplus -o loop,force,nls=utf8")
    with v:
        for folder in ("journal", "kept", "free"):
            v.folder(folder)
            for i in range(40):
                v.file(f"{folder}/{folder}{i:02}.JPG", 300 * i)
            v.link(f"{folder}/{folder} link", "target")
            v.attribute(f"{folder}/{folder}01.JPG", "note", folder.encode())
        v.file("kept/Case", 1)
        v.file("kept/case", 2)
        os.setxattr(v.path("kept/kept02.JPG"), "osx.removed", b"later")
    leaves = [v.bytes[at:at + node] for at in range(0, len(v.bytes), block)
              if v.bytes[at + 8:at + 10] == b"\xff\x01"]
    with v:
        v.delete("journal")
        v.delete("free")
        os.removexattr(v.path("kept/kept02.JPG"), "osx.removed")
        os.setxattr(v.path("kept/kept01.JPG"), "osx.note", b"changed")
        v.add("stream", "kept/kept01.JPG:note", b"changed")
    for name in (".journal", ".journal_info_block"):
        fork = v.record(name) + DATA
        v.rows[name] = (v.number("I", fork + 16) * block, v.number("Q", fork))
    journal, free = v.rows[".journal"][0] + 4096, 6 << 20
    for leaf in leaves:
        holds = lambda name: name.encode("utf-16-be") in leaf or name.encode() in leaf
        if holds("journal"):
            v.put(journal, leaf)
            journal += node + 512
        if holds("free"):
            v.put(free, leaf)
            free += node
    for name in (".journal", ".journal_info_block"):
        at, size = v.rows[name]
        v.add("file", name, v.bytes[at:at + size], v.number("I", v.record(name) + 16) - 2082844800)
    v.rows[FILE_LINKS] = ["live", "folder", FILE_LINKS, "", "", ""]
    v.save("hfsx")


def hfs():
    v = Volume(2, "hformat -l Twenty-seven-letters-long.x", "-t hfs -o loop,codepage=macroman,iocharset=utf8")
    with v:
        many(v, 30, 10, "file")
        v.files([f"pieces{i}" for i in range(4)], 20, 2048)
        v.file("Café", 9)
        v.file("a:b", 3)
    v.save("hfs")


if __name__ == "__main__":
    hfsplus()
    hfsx()
    hfs()
