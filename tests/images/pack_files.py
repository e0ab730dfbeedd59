"""Small files as one image, NAME.img.gz with its list NAME.tsv.gz: each lies at the next multiple of 4096 bytes."""
import gzip, hashlib, os, tempfile
from pathlib import Path

home = Path(__file__).resolve().parent


def pack(image_name, make):
    """`make` answers the files' bytes by name. It runs in an empty folder, and may use the one above too."""
    with tempfile.TemporaryDirectory() as scratch:
        os.mkdir(scratch + "/out"); os.chdir(scratch + "/out")
        files = make()
    image = b"".join(data + bytes(-len(data) % 4096) for data in files.values())
    lines = "".join(f"live\tfile\t{name}\t{len(data)}\t\t{hashlib.sha256(data).hexdigest()}\n" for name, data in files.items())
    (home / f"{image_name}.img.gz").write_bytes(gzip.compress(image, mtime=0))
    (home / f"{image_name}.tsv.gz").write_bytes(gzip.compress(lines.encode(), mtime=0))
