#!/usr/bin/python3
"""Makes samples.img.gz and samples.tsv.gz in this folder: small files of many kinds, written by the
tools of their formats. They lie in the order of the list, each at the next multiple of 4096 bytes. Of those
named head.* only the beginning is kept. The cameras' formats, which no free tool writes, are put together here.

Needs: zip p7zip-full gcab jlha-utils wimtools msitools libgsf-bin ewf-tools qemu-utils
gcc-mingw-w64-x86-64-win32 libjpeg-turbo-progs netpbm libimage-exiftool-perl icnsutils lame djvulibre-bin ffmpeg
python3-pil python3-docx python3-openpyxl python3-odf
"""
import datetime, io, random, sqlite3, struct, subprocess, zipfile
from pathlib import Path
import docx, odf.dc, odf.opendocument, odf.text, openpyxl
from PIL import Image
from pack_files import home, pack

COMMANDS = r"""
seq 2000 > ../f; head -c 20000 /dev/zero > ../pcm; zcat "$0/gpt.img.gz" | head -c 2M > ../d.img
cjpeg ../p.ppm > plain.jpg; cjpeg -restart 1 ../p.ppm > canon.jpg; cjpeg -progressive ../p.ppm > progressive.jpg
exiftool -overwrite_original -Make=' Canon ' -Model=X1 -ModifyDate='2020:01:02 03:04:05' canon.jpg
exiftool -overwrite_original -Make=Canon -Model=X1 progressive.jpg
pnmtotiff -truecolor ../p.ppm > last.tif; pnmtopng ../p.ppm > a.png; ppmtobmp ../p.ppm > a.bmp
pnmquant 16 ../p.ppm | ppmtogif > a.gif; c44 ../p.ppm a.djvu; pnmtops ../p.ppm > a.ps
ppmmake red 16 16 | pnmtopng -force > ../i.png; png2icns a.icns ../i.png
cd ..
gcab -z -c out/a.cab f; 7z a out/a.7z f; jlha -a out/a.lzh f; gzip -c f > out/a.gz
echo comment | zip -z out/comment.zip f; zip -fz out/large.zip f; echo comment | zip -z - f | cat > out/streamed.zip
mkdir -p d/DEBIAN; printf 'Package: a\nVersion: 1\nArchitecture: all\nMaintainer: a\nDescription: a\n' > d/DEBIAN/control
dpkg-deb --build d out/a.deb; wimlib-imagex capture d out/a.wim --compress=none
cp f WordDocument; gsf createole out/a.doc WordDocument; cp f Workbook; gsf createole out/a.xls Workbook
cp f 256_1; gsf createole out/thumbs.db 256_1; gsf createole out/a.ole f; msibuild out/a.msi -s T A 'x64;1033'
echo 'int start(void) { return 1; }' > m.c; gcc -c m.c; ar rcs out/a.lib m.o
gcc -nostdlib -static -s -Wl,-e,start,-n m.c -o out/a.elf; gcc -nostdlib -shared -s -Wl,-z,noseparate-code m.c -o out/a.so
echo '1 VERSIONINFO { BLOCK "StringFileInfo" { BLOCK "040904b0" { VALUE "Comments", ""
VALUE "InternalName", "inner" VALUE "OriginalFilename", "Tool.One.dll " } } }' > v.rc; x86_64-w64-mingw32-windres v.rc v.o
windows='env SOURCE_DATE_EPOCH=1600000000 x86_64-w64-mingw32-gcc -nostdlib -Wl,-e,start -s m.c'
$windows -o out/a.exe; $windows v.o -shared -o out/a.dll
cp d.img out/head.dsk; for x in vhdx vmdk; do qemu-img convert -O $x d.img out/head.$x; done
qemu-img convert -O vpc d.img out/head.vhd; ewfacquire -u -t ev -f encase6 d.img; mv ev.E01 out/head.e01
qemu-img convert -O vmdk -o subformat=monolithicFlat d.img flat.vmdk; mv flat.vmdk out/a.vmdkt
lame -r -m s -o pcm out/lame.mp3; lame -r --add-id3v2 --tt x pcm out/tagged.mp3
cd out
sound='ffmpeg -f lavfi -i sine=d=0.1:r=8000'; film='ffmpeg -f lavfi -i color=d=0.2:s=128x96'
for x in wav ogg wma; do $sound a.$x; done; $sound -f wav - | cat > streamed.wav
for x in mp4 mov mkv avi mpg 3gp; do $film a.$x; done; $film -f lavfi -i sine=d=0.1 a.wmv; $film head.mxf
$film -g 1 -movflags frag_keyframe+empty_moov fragments.mp4
"""

TEXTS = {
    "a.eml": 'Return-Path: <a@example.org>\r\nSubject: =?utf-8?B?Q2Fmw6k=?= 1/2 \r\n'
             'Date: Tue, 3 Mar 2015 10:20:30 +0000\r\n\r\n' + "Some words.\r\n" * 100,
    "a.html": "<!DOCTYPE html>\n<html><head><TITLE>\n Tom &amp; Ann </TITLE></head></html>\n",
    "a.vcf": "BEGIN:VCARD\r\nN:Doe;Jane;;\r\nREV:20190304T050607Z\r\nEND:VCARD\r\n",
    "a.contact": '<?xml version="1.0"?>\r\n<c:contact><c:CreationDate>2018-02-03T04:05:06Z</c:CreationDate>'
                 "<c:FormattedName>Zoë</c:FormattedName></c:contact>",
    "a.fb2": '<?xml version="1.0" encoding="utf-8"?>\n<FictionBook><book-title>Tales</book-title>'
             '<date value="2001-02-03"/></FictionBook>',
}


def directory(entries):
    return struct.pack(">H", len(entries)) + b"".join(struct.pack(">HHII", *e) for e in entries) + bytes(4)


def nef(preview):
    """The preview begins a sector, and the directory that knows of the sensor's data stands behind it."""
    data = bytearray(8192)
    first = directory([(271, 2, 18, 200), (272, 2, 4, 0x44393000), (330, 4, 1, 6144), (34665, 4, 1, 100)])
    exif = directory([(36867, 2, 20, 220), (37500, 7, 10, 240)])
    for at, part in {0: b"MM\0*\0\0\0\x08" + first, 100: exif, 200: b"NIKON CORPORATION", 220: b"2019:08:07 06:05:04",
                     240: b"Nikon\0\2", 1024: preview, 6144: directory([(273, 4, 1, 7000), (279, 4, 1, 1192)])}.items():
        data[at:at + len(part)] = part
    return data


def raf(preview):
    """As the cameras write it, the preview has no JFIF segment."""
    preview = preview[:2] + preview[20:]
    head = b"FUJIFILMCCD-RAW ".ljust(100, b"\0") + struct.pack(">II", 148 + len(preview), 700)
    return head.ljust(148, b"\0") + preview + b"\1" * 700


def r3d():
    tags = b"".join(struct.pack(">HB", len(t) + 3, 16) + t for t in (b"020170605", b"1040302", b"VA001_C002.R3D"))
    return (b"\0\0\1\0RED2\5\x10R2".ljust(64, b"\0") + b"\0\1\0\1").ljust(88, b"\0") + b"REDT" + struct.pack(">H", len(tags)) + tags


def mts():
    """The table comes again at the third sector and at the ninth."""
    return b"".join(struct.pack(">I", 1000 * i) + (b"\x47\x40\0\x10\0\0\xb0\x11" if i in (0, 8, 24) else b"\x47\1").ljust(188, b"\xff")
                    for i in range(40))


def archive(files):
    with zipfile.ZipFile(out := io.BytesIO(), "w") as z:
        for name, data in files: z.writestr(name, data)
    return out.getvalue()


def documents():
    when = datetime.datetime(2021, 3, 4, 5, 6, 7)
    word = docx.Document(); word.add_paragraph().add_run("\t"); word.add_paragraph(" Dear Ann: ")
    word.core_properties.modified = when; word.save("../full.docx")
    with zipfile.ZipFile("../full.docx") as full, zipfile.ZipFile("a.docx", "w", zipfile.ZIP_DEFLATED) as small:
        for name in "[Content_Types].xml", "docProps/core.xml", "word/document.xml": small.writestr(name, full.read(name))
    openpyxl.Workbook().save("a.xlsx")
    text = odf.opendocument.OpenDocumentText(); text.text.addElement(odf.text.P(text="Words"))
    text.meta.addElement(odf.dc.Title(text="Minutes")); text.meta.addElement(odf.dc.Date(text=when.isoformat())); text.save("a.odt")
    sqlite3.connect("a.sqlite").executescript("pragma page_size = 512; create table a (b)")


def make():
    picture = Image.frombytes("RGB", (32, 24), random.Random(1).randbytes(32 * 24 * 3))
    picture.save("../p.ppm"); picture.save("a.pdf")
    subprocess.run(["bash", "-ec", COMMANDS, home], check=True, stdin=subprocess.DEVNULL)
    documents()
    pixels = picture.convert("L").tobytes()
    first = directory([(256, 3, 1, 32 << 16), (257, 3, 1, 24 << 16), (258, 3, 1, 8 << 16), (262, 3, 1, 1 << 16),
                       (273, 3, 1, 86 << 16), (279, 3, 1, len(pixels) << 16)])
    plain = Path("plain.jpg").read_bytes()
    made = {"first.tif": b"MM\0*\0\0\0\x08" + first + pixels, "a.nef": nef(plain), "a.raf": raf(Path("canon.jpg").read_bytes()),
            "a.r3d": r3d(), "a.mts": mts(), "wide.xml": '\ufeff<?xml version="1.0"?>\n<a>{}</a>'.format("é " * 300).encode("utf-16-be"),
            "many.zip": archive([("a" * 482, plain)] + [(f"{i:03}", "") for i in range(600)]),
            **{name: text.encode() for name, text in TEXTS.items()}}
    for name, data in made.items(): Path(name).write_bytes(data)
    return {p.name: p.read_bytes()[:4096 if p.stem == "head" else None] for p in sorted(Path().iterdir())}


pack("samples", make)
