"""What the scripts share that build a volume byte by byte: the disk, the files' data, and the list of them."""

import gzip
import hashlib
import os
import struct

PAGE = 4096
HERE = os.path.dirname(os.path.abspath(__file__))


def stamped(name, size):
    """Data of which every 512 bytes say whose they are, and which."""
    blocks = (f"{name} {block} ".encode().ljust(512, b".") for block in range((size + 511) // 512))
    return b"".join(blocks)[:size]


def record(size, *fields):
    """So many bytes with fields in them: (offset, bytes) or (offset, format of struct, values...)."""
    data = bytearray(size)
    for offset, form, *values in fields:
        field = struct.pack(form, *values) if isinstance(form, str) else form
        assert offset + len(field) <= size
        data[offset : offset + len(field)] = field
    return bytes(data)


class Listing:
    NO_TIME = 0xFFFFFFFF

    def __init__(self):
        self.lines = []

    def add(self, kind, path, size="", time="", content=""):
        self.lines.append(f"live\t{kind}\t{path}\t{size}\t{time}\t{content}\n")

    def file(self, path, data, time=NO_TIME):
        self.add("file", path, len(data), time, hashlib.sha256(data).hexdigest())

    def unreadable(self, path, size, time=NO_TIME, readable=None):
        """A file that does not open, or of which only so many bytes can be read."""
        self.add("file", path, size, time, "does not open" if readable is None else f"does not read at {readable}")

    def save(self, name):
        with gzip.GzipFile(f"{HERE}/{name}.tsv.gz", "wb", mtime=0) as packed:
            packed.write("".join(sorted(self.lines)).encode())


class Disk:
    def __init__(self, size):
        self.size = size
        self.pages = {}

    def put(self, offset, data):
        assert offset + len(data) <= self.size
        done = 0
        while done < len(data):
            number, at = divmod(offset + done, PAGE)
            piece = data[done : done + PAGE - at]
            self.pages.setdefault(number, bytearray(PAGE))[at : at + len(piece)] = piece
            done += len(piece)

    def save(self, name):
        """In the form of pack_sparse.py."""
        with gzip.GzipFile(f"{HERE}/{name}.sparse.gz", "wb", mtime=0) as packed:
            packed.write(struct.pack("<Q", self.size))
            for number, page in sorted(self.pages.items()):
                if any(page):
                    page = page[: self.size - number * PAGE]
                    packed.write(struct.pack("<QQ", number * PAGE, len(page)) + page)
