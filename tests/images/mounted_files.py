"""What the scripts share that fill a mounted volume: the files, and the kernel's own list of them."""
import gzip, hashlib, os, stat, subprocess, tempfile

import pack_sparse


def run(command):
    subprocess.run(command, shell=True, check=True)


def stamped(tag, size):
    """Data whose every 512 bytes are its own."""
    blocks = (f"{tag}|{i:06d}|".encode().ljust(512, b".") for i in range((size + 511) // 512))
    return b"".join(blocks)[:size]


def write(path, *pieces, size=None):
    """Writes pieces (offset, data) into a file, which may exist."""
    file = os.open(path, os.O_WRONLY | os.O_CREAT, 0o644)
    for offset, data in pieces:
        os.pwrite(file, data, offset)
    if size is not None:
        os.ftruncate(file, size)
    os.close(file)


def fill(folder):
    """Files of all sizes, with holes in all places."""
    os.makedirs(folder, exist_ok=True)
    tag = os.path.basename(folder)
    for name, size in ("empty", 0), ("tiny", 100), ("small", 1900), ("large", 300001):
        write(f"{folder}/{name}", (0, stamped(tag + name, size)))
    write(f"{folder}/holes", (300000, stamped("a", 9000)), (700000, stamped("b", 5000)), size=1048579)
    write(f"{folder}/one hole", size=200000)


def add_names(folder):
    """Links, names of all kinds, and what is no file."""
    os.makedirs(f"{folder}/deep/er/still")
    write(f"{folder}/deep/er/still/Grüße 日本語", (0, b"far down"))
    write(f"{folder}/{'n' * 255}", (0, b"long name"))
    write(f"{folder}/.hidden", (0, b"two names"))
    os.link(f"{folder}/.hidden", f"{folder}/second name")
    os.symlink("deep/er", f"{folder}/link")
    os.mkfifo(f"{folder}/pipe")


def add_crowd(folder, count):
    os.mkdir(folder)
    for i in range(count):
        write(f"{folder}/file {i}")


def data_row(kind, name, data, time=""):
    return ["live", kind, name, len(data), time, hashlib.sha256(data).hexdigest()]


def rows_below(folder, prefix="", skipped=(), streams=False):
    for entry in os.scandir(folder):
        if entry.path in skipped:
            continue
        name, status = prefix + entry.name, entry.stat(follow_symlinks=False)
        if stat.S_ISDIR(status.st_mode):
            yield ["live", "folder", name, "", "", ""]
            yield from rows_below(entry.path, name + "/", skipped, streams)
        elif stat.S_ISLNK(status.st_mode):
            yield ["live", "link", name, "", "", os.readlink(entry.path)]
        elif stat.S_ISREG(status.st_mode):
            with open(entry.path, "rb") as file:
                yield data_row("file", name, file.read(), int(status.st_mtime))
            for attribute in os.listxattr(entry.path) if streams else ():
                yield data_row("stream", f"{name}:{attribute.removeprefix('user.')}", os.getxattr(entry.path, attribute))


def pack(name, disks, rows):
    """Writes the list, and the disks one behind the other."""
    with gzip.GzipFile(name + ".tsv.gz", "wb", mtime=0) as packed:
        packed.write("".join("\t".join(map(str, row)) + "\n" for row in sorted(rows, key=lambda row: row[2])).encode())
    size = os.path.getsize(disks[0])
    with tempfile.NamedTemporaryFile() as joined:
        for index, disk in enumerate(disks):
            with open(disk, "rb") as member:
                for offset, page in pack_sparse.pages(member.fileno()):
                    os.pwrite(joined.fileno(), page, index * size + offset)
        joined.truncate(len(disks) * size)
        pack_sparse.main(joined.name, name)
