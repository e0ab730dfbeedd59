#!/usr/bin/python3
"""Makes card.img.gz in this folder: the damaged card of 64 MiB that `./run --sample` opens.

    CAMERA, FAT16       photos and documents; some of each are deleted, and so is a whole folder
    ARCHIVE, FAT16      older ones; this partition has lost its entry in the table and its boot sector

The pictures are painted here. Needs: dosfstools mtools python3-pil python3-docx python3-openpyxl python3-cairo
"""
import datetime, gzip, io, math, os, random, struct, subprocess, tempfile
from pathlib import Path
import cairo, docx, openpyxl
from PIL import Image, ImageDraw, ImageFilter

MIB = 1 << 20
SKIES = [  # above, at the horizon, the sun, the nearest land
    ((52, 110, 200), (205, 228, 245), (255, 252, 230), (28, 72, 44)),
    ((44, 42, 104), (255, 160, 90), (255, 230, 160), (34, 20, 44)),
    ((110, 140, 190), (255, 214, 196), (255, 245, 220), (48, 56, 84)),
    ((8, 14, 44), (70, 92, 146), (236, 240, 250), (6, 10, 22)),
    ((70, 150, 200), (250, 232, 186), (255, 255, 235), (120, 62, 30)),
]


def mix(a, b, part):
    return tuple(round(x + (y - x) * part) for x, y in zip(a, b))


def ridge(rng, roughness):
    heights = [rng.uniform(-1, 1) * roughness for _ in range(5)]
    while len(heights) < 500:
        roughness *= 0.5
        halves = [(a + b) / 2 + rng.uniform(-1, 1) * roughness for a, b in zip(heights, heights[1:])]
        heights = [h for pair in zip(heights, halves) for h in pair] + heights[-1:]
    return heights


def landscape(number):
    """Mountains behind a lake."""
    rng, width, height, shore = random.Random(number), 2048, 1536, 1060
    sky, horizon, sun, land = SKIES[number % len(SKIES)]
    image = Image.new("RGB", (width, height))
    draw = ImageDraw.Draw(image)
    for y in range(shore):
        draw.line((0, y, width, y), mix(sky, horizon, min(y / 760, 1) ** 1.5))
    x, y = rng.randrange(300, 1750), rng.randrange(260, 480)
    glow = Image.new("L", image.size)
    ImageDraw.Draw(glow).ellipse((x - 150, y - 150, x + 150, y + 150), 190)
    image.paste(sun, mask=glow.filter(ImageFilter.GaussianBlur(110)))
    draw.ellipse((x - 52, y - 52, x + 52, y + 52), sun)
    for layer in range(4):
        heights = ridge(rng, 170 - 36 * layer)
        top = [(width * i / (len(heights) - 1), 620 + 115 * layer + h) for i, h in enumerate(heights)]
        draw.polygon(top + [(width, height), (0, height)], mix(mix(horizon, sky, 0.35), land, 0.22 + 0.21 * layer))
    for _ in range(150):
        x, tall = rng.gauss(rng.choice((150, 1850)), 230), rng.uniform(40, 150)
        for part in (0, 0.3, 0.55):
            foot, half = shore - tall * part, tall * (0.26 - 0.25 * part)
            draw.polygon([(x - half, foot), (x + half, foot), (x, foot - tall * 0.5)], land)
    for y in range(shore, height):
        line = image.crop((0, shore - 1 - (y - shore) * 2, width, shore - (y - shore) * 2))
        image.paste(line, (0, y))
        image.paste(Image.blend(line, Image.new("RGB", line.size, land), 0.25), (round(7 * math.sin(y / 3)), y))
    return image.resize((1024, 768), Image.LANCZOS)


def photo(number, when):
    exif = Image.Exif()
    exif[0x010F], exif[0x0110], exif[0x0132] = "Tessaro", "Sample", when.strftime("%Y:%m:%d %H:%M:%S")
    landscape(number).save(out := io.BytesIO(), "JPEG", quality=80, exif=exif)
    return out.getvalue()


def letter(title, text):
    document = docx.Document()
    document.core_properties.title = title
    document.add_heading(title)
    document.add_paragraph(text)
    document.save(out := io.BytesIO())
    return out.getvalue()


def budget():
    book = openpyxl.Workbook()
    for row in ("Item", "Cost"), ("Train", 184), ("Cabin", 420), ("Food", 236), ("Total", "=SUM(B2:B4)"):
        book.active.append(row)
    book.save(out := io.BytesIO())
    return out.getvalue()


def leaflet(*lines):
    surface = cairo.PDFSurface(out := io.BytesIO(), 595, 842)
    page = cairo.Context(surface)
    for i, line in enumerate(lines):
        page.set_font_size(14 if i else 24)
        page.move_to(72, 100 + 30 * i)
        page.show_text(line)
    surface.finish()
    return out.getvalue()


def photos(pattern, numbers, began):
    times = {n: began + datetime.timedelta(hours=7 * n) for n in numbers}
    return {pattern % n: (photo(n, when), when) for n, when in times.items()}


def run(*command):
    subprocess.run(list(map(str, command)), check=True, stdout=subprocess.DEVNULL)


def volume(work, label, mebibytes, files, deleted=()):
    image, tree = work / f"{label}.img", work / label
    for name, (data, when) in files.items():
        (tree / name).parent.mkdir(parents=True, exist_ok=True)
        (tree / name).write_bytes(data)
        os.utime(tree / name, (when.timestamp(),) * 2)
    run("mkfs.vfat", "-C", "-F", 16, "-n", label, image, mebibytes * 1024)
    run("mcopy", "-s", "-m", "-i", image, *sorted(tree.iterdir()), "::")
    for name in deleted:
        run("mdeltree" if (tree / name).is_dir() else "mdel", "-i", image, f"::{name}")
    return image.read_bytes()


def main(work):
    summer, earlier = datetime.datetime(2024, 7, 6, 9, 12), datetime.datetime(2021, 9, 4, 8, 40)
    camera = volume(work, "CAMERA", 39, {
        **photos("DCIM/100PHOTO/IMG_%04d.JPG", range(1, 9), summer),
        **photos("Holiday at the lake/Day %02d.jpg", range(9, 13), summer),
        "Documents/Letter to Anna.docx": (letter("Dear Anna", "The lake is as still as you promised."), summer),
        "Documents/Holiday budget.xlsx": (budget(), summer),
        "Documents/Train tickets.pdf": (leaflet("Train tickets", "6 July, 07:42", "Coach 4, seats 21 and 22"), summer),
        "Documents/Packing list.txt": ("Boots\nRaincoat\nCamera, and a second card\n".encode(), summer),
        "Documents/Рецепт пирога.txt": ("Яблоки, мука, три яйца, стакан сахара. Печь 40 минут.\n".encode(), summer),
    }, deleted=["DCIM/100PHOTO/IMG_0002.JPG", "DCIM/100PHOTO/IMG_0005.JPG", "Holiday at the lake",
                "Documents/Letter to Anna.docx", "Documents/Train tickets.pdf"])
    archive = volume(work, "ARCHIVE", 24, {
        **photos("Photos/Autumn 2021/IMG_%04d.JPG", range(13, 17), earlier),
        **photos("Photos/Mountains/IMG_%04d.JPG", range(17, 19), earlier),
        "Papers/Thesis.docx": (letter("On mountain lakes", "Three years of work, and the only copy."), earlier),
        "Papers/Lease.pdf": (leaflet("Lease", "The cabin by the lake, for one summer."), earlier),
    })
    table = struct.pack("<446x4xB3xII48x", 0x0E, MIB // 512, len(camera) // 512) + b"\x55\xAA"
    card = table.ljust(MIB, b"\0") + camera + bytes(512) + archive[512:]
    Path(__file__).with_name("card.img.gz").write_bytes(gzip.compress(card, mtime=0))


os.environ.update(LC_ALL="C.UTF-8", MTOOLS_SKIP_CHECK="1")
with tempfile.TemporaryDirectory() as folder:
    main(Path(folder))
