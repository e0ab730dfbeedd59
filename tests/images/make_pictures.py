#!/usr/bin/python3
"""Makes pictures.img.gz and pictures.tsv.gz in this folder, laid out as the samples are: one scene in many formats,
written by the tools of those formats. It is 64 x 48 and a little noisy, with red and green above blue and white;
those named grey.* have it in grey, bits.* in black and white, and icon.* as a square.

Needs: libjpeg-turbo-progs netpbm imagemagick libtiff-tools libopenjp2-tools icoutils icnsutils dcmtk
libimage-exiftool-perl python3-pil
"""
import io, random, struct, subprocess
from pathlib import Path
from PIL import Image
from pack_files import pack

COMMANDS = r"""
s=../s.ppm; g=../g.pgm; b=../b.pbm; ppmtopgm $s > $g; pgmtopbm -threshold -value 0.45 $g > $b
pnmquant 200 $s > ../256.ppm; pnmquant -nofloyd 12 $s > ../16.ppm
cjpeg $s > a.jpg; cjpeg -progressive $s > progressive.jpg; cjpeg $g > grey.jpg; convert $s -colorspace CMYK cmyk.jpg
turn=(0 -null -lr -r180 -tb -xy -r90 '-xform=transpose,leftright,topbottom' -r270)
for o in 2 3 4 5 6 7 8; do pamflip ${turn[$o]} $s | cjpeg > turned$o.jpg; exiftool -overwrite_original -Orientation#=$o turned$o.jpg; done
pnmtopng $s > a.png; pnmtopng -interlace $s > interlaced.png; pnmtopng ../16.ppm > palette.png
pnmdepth 65535 $g | pnmtopng -force > grey.png; convert $s -alpha set -channel A -fx 'i < w / 2 ? 0 : 0.5' alpha.png
ppmtogif ../256.ppm > a.gif; ppmtogif -interlace ../16.ppm > interlaced.gif
convert ../16.ppm \( -size 8x8 xc:black -repage 64x48+12+8 \) \( -size 8x8 xc:black -repage 64x48+44+8 \) frames.gif
ppmtobmp -bpp 24 $s > a.bmp; tail -c +15 a.bmp > a.dib; ppmtobmp -os2 ../16.ppm > old.bmp; ppmtobmp $b > bits.bmp
convert ../256.ppm -type palette -compress RLE BMP3:runs.bmp; convert $s -define bmp:subtype=RGB565 565.bmp
pnmtotiff -truecolor -lzw -rowsperstrip 8 $s > a.tif; tiffcp -t -w 32 -l 32 -c zip -B a.tif tiles.tif; pnmtotiff -g4 $b > bits.tif
pamflip -r90 $s | pnmtotiff -truecolor -flate > turned.tif; tiffset -s 274 6 turned.tif
pnmtotiff -flate $g > grey.tif; tiffcp -c zip a.tif grey.tif bits.tif three.tif
opj_compress -n 4 -i $s -o a.jp2 -r 3; opj_compress -n 4 -i $g -o grey.j2k; opj_compress -n 3 -t 32,24 -i $s -o tiles.jp2
opj_compress -n 3 -t 32,24 -TP R -PLT -i $s -o parts.jp2
ppmtopcx -24bit $s > a.pcx; ppmtopcx -8bit ../256.ppm > palette.pcx; ppmtopcx -planes 4 ../16.ppm > planes.pcx
ppmtotga -rgb $s > a.tga; ppmtotga -cmap -norle ../256.ppm > palette.tga; ppmtotga -mono $g > grey.tga
cp $s a.ppm; pnmdepth 1000 $g > grey.pgm; cp $b bits.pbm; pnmtoplainpnm $b > bits.plain.pbm; pnmtoplainpnm ../16.ppm > plain.ppm
ppmtoxpm -hexonly ../256.ppm > a.xpm; ppmtoxpm $b > bits.xpm
for n in 16 32 256; do convert ../16.ppm -posterize 2 -sample ${n}x$n! PNG32:../$n.png; done
icotool -c -o icon.ico ../16.png ../32.png; icotool -c -o icon.png.ico ../16.png -r ../256.png
png2icns icon.icns ../16.png ../32.png; png2icns icon.large.icns ../16.png ../256.png
img2dcm -i BMP a.bmp a.dcm; dcmcrle a.dcm runs.dcm; dcmcjpeg +eb a.dcm jpeg.dcm; dcmconv +ti a.dcm implicit.dcm
img2dcm grey.jpg ../g.dcm; dcmdjpeg +tb ../g.dcm grey.dcm
"""


def jbig2(pages):
    """The one strip of a Group 4 TIFF is a generic region."""
    fax = Image.open("bits.tif")
    strip = Path("bits.tif").read_bytes()[fax.tag_v2[273][0]:][:fax.tag_v2[279][0]]
    segments = [(kind, page, data) for page in range(1, pages + 1) for kind, data in (
        (48, struct.pack(">4IBH", *fax.size, 0, 0, 0, 0)), (38, struct.pack(">4I2B", *fax.size, 0, 0, 0, 1) + strip), (49, b""))]
    return b"\x97JB2\r\n\x1a\n\x01" + struct.pack(">I", pages) + b"".join(
        struct.pack(">I3BI", number, kind, 0, page, len(data)) + data
        for number, (kind, page, data) in enumerate(segments + [(51, 0, b"")]))


def lossless_jpeg(rows):
    """Each sample less its left neighbour (the first of a row, its upper one): 4 bits of length, then the bits."""
    bits = ""
    for y, row in enumerate(rows):
        for x, sample in enumerate(row):
            step = sample - (row[x - 1] if x else rows[y - 1][0] if y else 2048)
            length = abs(step).bit_length()
            bits += f"{length:04b}" + (f"{(step - (step < 0)) % (1 << length):0{length}b}" if length else "")
    bits += "1" * (-len(bits) % 8)
    segments = [(0xC4, bytes([0, 0, 0, 0, 13]).ljust(17, b"\0") + bytes(range(13))),
                (0xC3, struct.pack(">B2H4B", 12, len(rows), len(rows[0]), 1, 1, 0x11, 0)), (0xDA, bytes([1, 1, 0, 1, 0, 0]))]
    return (b"\xff\xd8" + b"".join(struct.pack(">2BH", 0xFF, kind, len(data) + 2) + data for kind, data in segments) +
            int(bits, 2).to_bytes(len(bits) // 8, "big").replace(b"\xff", b"\xff\0") + b"\xff\xd9")


def dng(scene, is_tiled=False):
    """A mosaic of the scene, whose preview is all black so that tests can tell the two apart. A tiled one
    has its left half and then its right half, compressed."""
    preview = io.BytesIO()
    Image.new("RGB", (32, 24)).save(preview, "JPEG")
    rows = [[scene.getpixel((x, y))[x % 2 + y % 2] * 16 for x in range(64)] for y in range(48)]
    if is_tiled:
        left, right = (lossless_jpeg([row[x:x + 32] for row in rows]) for x in (0, 32))
        mosaic = left + right
        layout = [(259, 3, 1, 7), (322, 4, 1, 32), (323, 4, 1, 48), (324, 4, 2, 640), (325, 4, 2, 648)]
        tiles = {640: struct.pack("<4I", 2048, 2048 + len(left), len(left), len(right))}
    else:
        mosaic = b"".join(struct.pack("<64H", *row) for row in rows)
        layout, tiles = [(259, 3, 1, 1), (273, 4, 1, 2048), (279, 4, 1, len(mosaic))], {}
    to_srgb = [3241, -1537, -499, -969, 1876, 42, 56, -204, 1057]
    pieces = {512: b"".join(struct.pack("<2i", number, 1000) for number in to_srgb), 600: b"Tessaro\0",
              1024: preview.getvalue(), 2048: mosaic, **tiles}
    first = [(254, 4, 1, 1), (256, 4, 1, 32), (257, 4, 1, 24), (258, 3, 1, 8), (259, 3, 1, 7), (262, 3, 1, 6),
             (271, 2, 8, 600), (272, 2, 8, 600), (273, 4, 1, 1024), (277, 3, 1, 3), (279, 4, 1, len(pieces[1024])),
             (330, 4, 1, 256), (50706, 1, 4, 0x0401), (50721, 10, 9, 512)]
    sensor = sorted(layout + [(254, 4, 1, 0), (256, 4, 1, 64), (257, 4, 1, 48), (258, 3, 1, 16), (262, 3, 1, 32803),
                              (277, 3, 1, 1), (33421, 3, 2, 0x20002), (33422, 1, 4, 0x02010100), (50717, 4, 1, 4095)])
    for at, entries in (8, first), (256, sensor):
        pieces[at] = struct.pack("<H", len(entries)) + b"".join(struct.pack("<2H2I", *entry) for entry in entries)
    data = b"II*\0\x08\0\0\0"
    for at in sorted(pieces):
        data = data.ljust(at, b"\0") + pieces[at]
    return data


def make():
    noise = random.Random(1)
    colours = [(245, 10, 10), (10, 245, 10), (10, 10, 245), (245, 245, 245)]
    scene = Image.frombytes("RGB", (64, 48), bytes(
        value + noise.choice((-6, 0, 6)) for y in range(48) for x in range(64) for value in colours[y // 24 * 2 + x // 32]))
    scene.save("../s.ppm")
    subprocess.run(["bash", "-ec", COMMANDS], check=True, stdin=subprocess.DEVNULL)
    Path("bits.jb2").write_bytes(jbig2(2))
    Path("a.dng").write_bytes(dng(scene))
    Path("tiles.dng").write_bytes(dng(scene, is_tiled=True))
    return {path.name: path.read_bytes() for path in sorted(Path().iterdir())}


pack("pictures", make)
