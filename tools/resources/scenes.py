"""The coloured pictures of the wizard: disks, files, and what stands where there is nothing to show."""

import math
from functools import partial

from drawing import Picture, mix

WHITE = 0xFFFFFF
ACCENT, INK, TEXT = 0x31618A, 0x4A5A70, 0x545665
GREEN, RED, AMBER, VIOLET = 0x3F9A6B, 0xDA5C5C, 0xE9A83A, 0x8B6FB3
METAL, SHADE = 0xF6F7FB, 0xC9CEDD
FOLDER, FOLDER_EDGE = 0xF4CE73, 0xC99A3A

DRAWINGS = {}


def drawing(function):
    DRAWINGS[function.__name__] = function
    return function


def family(names, function, *values):
    """Several pictures that differ in one thing."""
    for name, value in zip(names, values):
        DRAWINGS[name] = partial(function, value)


# Storages


def badge(picture, x, y, kind):
    """Whose file system it is, on a disc 30 wide."""
    colour = {"unknown": 0x8D93A5, "windows": 0x3A86C8, "linux": 0x2F3A4A, "apple": GREEN, "other": VIOLET,
              "mixed": AMBER, "usb": ACCENT}[kind]
    picture.circle(x, y, 17).erase().circle(x, y, 15).fill(mix(colour, WHITE, 0.2), colour)
    if kind == "unknown":
        picture.letters("?", x, y + 7, 20, WHITE)
    elif kind == "windows":
        picture.box(x - 8, y - 7, 16, 14, 1.5).stroke(WHITE, 2).box(x - 8, y - 7, 16, 4).fill(WHITE)
    elif kind == "linux":
        picture.lines((x - 7, y - 5), (x - 1.5, y), (x - 7, y + 5)).stroke(WHITE, 2.2)
        picture.lines((x + 1, y + 5.5), (x + 8, y + 5.5)).stroke(WHITE, 2.2)
    elif kind == "apple":
        picture.box(x - 3.5, y - 3.5, 7, 7).stroke(WHITE, 1.7)
        for dx in (-1, 1):
            for dy in (-1, 1):
                picture.circle(x + 5.8 * dx, y + 5.8 * dy, 2.3).stroke(WHITE, 1.7)
    elif kind == "other":
        turns = [(x + i * 0.125 * math.cos(i * 0.17), y + i * 0.125 * math.sin(i * 0.17)) for i in range(8, 74)]
        picture.lines(*turns).stroke(WHITE, 2.1)
    elif kind == "mixed":
        for dx, dy in ((0, -3.6), (-3.9, 3), (3.9, 3)):
            picture.circle(x + dx, y + dy, 5.2).stroke(WHITE, 1.7)
    elif kind == "usb":
        picture.lines((x, y + 9), (x, y - 8)).stroke(WHITE, 1.9)
        picture.shape((x, y - 11), (x - 2.8, y - 6.5), (x + 2.8, y - 6.5)).fill(WHITE)
        picture.lines((x, y + 5), (x - 5, y + 1), (x - 5, y - 2)).stroke(WHITE, 1.7)
        picture.lines((x, y + 2), (x + 5, y - 2), (x + 5, y - 4)).stroke(WHITE, 1.7)
        picture.circle(x - 5, y - 3.5, 2).fill(WHITE).box(x + 3.2, y - 7, 3.6, 3.6).fill(WHITE)
        picture.circle(x, y + 9, 2.3).fill(WHITE)


def open_disk(picture, x, y, width, height):
    """A hard disk without its lid."""
    picture.box(x, y, width, height, 5).fill(METAL, SHADE).stroke(INK, 1.6)
    cx, cy, radius = x + width / 2, y + height * 0.42, width * 0.38
    picture.circle(cx, cy, radius).fill(WHITE, 0xA9B2C8).stroke(mix(INK, WHITE, 0.3), 1.2)
    for part in (0.82, 0.62):
        picture.circle(cx, cy, radius * part).stroke(WHITE, 0.8, 0.8)
    picture.circle(cx, cy, radius * 0.3).fill(METAL, SHADE).stroke(mix(INK, WHITE, 0.3), 1)
    pivot = (x + width * 0.78, y + height * 0.84)
    picture.lines(pivot, (cx + radius * 0.35, cy + radius * 0.25)).stroke(INK, width * 0.05)
    picture.circle(*pivot, width * 0.075).fill(METAL).stroke(INK, 1.4)
    for dx, dy in ((5, 5), (width - 5, 5), (5, height - 5), (width - 5, height - 5)):
        picture.circle(x + dx, y + dy, 1.3).fill(mix(INK, WHITE, 0.35))


def drum(picture, x, y, width, height, colour):
    """A volume."""
    lid = width * 0.17
    pen = picture.pen

    def ellipse(middle, start, end):
        pen.save()
        pen.translate(x + width / 2, middle)
        pen.scale(width / 2, lid)
        pen.arc(0, 0, 1, start, end)
        pen.restore()

    pen.new_path()
    ellipse(y + height - lid, 0, math.pi)
    ellipse(y + lid, math.pi, 2 * math.pi)
    pen.close_path()
    picture.fill(mix(colour, WHITE, 0.45), colour).stroke(INK, 1.5)
    for part in (0.36, 0.66):
        pen.new_path()
        ellipse(y + lid + (height - 2 * lid) * part, 0, math.pi)
        picture.stroke(WHITE, 1.8, 0.85)
    pen.new_path()
    ellipse(y + lid, 0, 2 * math.pi)
    picture.fill(WHITE, mix(colour, WHITE, 0.55)).stroke(INK, 1.5)


def disk(kind):
    picture = Picture(85, 91)
    open_disk(picture, 5, 2, 68, 84)
    badge(picture, 68, 73, kind)
    return picture


def volume(kind):
    picture = Picture(76, 81)
    drum(picture, 3, 2, 60, 72, 0xB4C4D8)
    badge(picture, 59, 64, kind)
    return picture


KINDS = ("unknown", "windows", "linux", "apple", "other", "mixed", "usb")
family([f"disk_{kind}" for kind in KINDS], disk, *KINDS)
family([f"volume_{kind}" for kind in KINDS], volume, *KINDS)


@drawing
def virtual_disk():
    picture = Picture(76, 81)
    drum(picture, 6, 2, 64, 76, 0x7FB2DC)
    ghost = Picture(76, 81)
    ghost.pen.set_source_surface(picture.surface)
    ghost.pen.paint_with_alpha(0.72)
    return ghost


def array(label):
    text, colour = label
    picture = Picture(71, 96)
    for y in (4, 34, 64):
        picture.box(3, y, 65, 27, 4).fill(METAL, SHADE).stroke(INK, 1.5)
        picture.lines((10, y + 9.5), (38, y + 9.5)).stroke(mix(INK, WHITE, 0.5), 1.5)
        picture.lines((10, y + 15.5), (30, y + 15.5)).stroke(mix(INK, WHITE, 0.5), 1.5)
        picture.circle(59, y + 9.5, 2.2).fill(GREEN if colour != RED or y != 64 else RED)
    picture.box(0.8, 52, 69.4, 23, 3).fill(mix(colour, WHITE, 0.18), colour).stroke(mix(colour, 0, 0.25), 1.2)
    picture.letters(text, 35.5, 69, 15, WHITE)
    return picture


family(("array_span", "array0", "array1", "array3", "array5", "array6", "array3_incomplete", "array5_incomplete",
        "array6_incomplete", "array_other"), array,
       ("SPAN", GREEN), ("RAID 0", GREEN), ("RAID 1", AMBER), ("RAID 3", AMBER), ("RAID 5", AMBER), ("RAID 6", AMBER),
       ("RAID 3", RED), ("RAID 5", RED), ("RAID 6", RED), ("RAID", GREEN))


# Files


def glyph(picture, kind, x, y, size, colour):
    """What is in a file, in a square around x and y."""
    unit = size / 24
    pen = picture.pen
    pen.save()
    pen.translate(x - size / 2, y - size / 2)
    pen.scale(unit, unit)
    if kind == "archive":
        picture.box(3, 8, 18, 13, 1).fill(mix(colour, WHITE, 0.35), colour).box(2, 4, 20, 5, 1).fill(colour)
        picture.box(9.5, 11.5, 5, 2.4, 1).fill(WHITE)
    elif kind == "audio":
        picture.lines((8.6, 18), (8.6, 5.5), (19, 3.5), (19, 15.5)).stroke(colour, 2)
        picture.lines((8.6, 7.5), (19, 5.5)).stroke(colour, 2.6)
        picture.circle(6.2, 18.2, 3.2).fill(colour).circle(16.6, 15.8, 3.2).fill(colour)
    elif kind == "document":
        for row, end in ((5, 20), (9.6, 20), (14.2, 20), (18.8, 13)):
            picture.lines((4, row), (end, row)).stroke(colour, 2)
    elif kind == "executable":
        picture.box(2, 3.5, 20, 17, 1.5).fill(WHITE).stroke(colour, 1.8).box(2, 3.5, 20, 4.5).fill(colour)
        picture.lines((6, 11.5), (9, 14), (6, 16.5)).stroke(colour, 1.7)
        picture.lines((11.5, 16.5), (17, 16.5)).stroke(colour, 1.7)
    elif kind == "image":
        picture.box(2, 4, 20, 16, 1.5).fill(0xDDEBF6).stroke(colour, 1.7).circle(8, 9, 2.1).fill(AMBER)
        picture.shape((3, 19), (9.5, 12), (13, 15.4), (16, 11), (21, 17), (21, 19))
        picture.fill(mix(colour, WHITE, 0.15), colour)
    elif kind == "video":
        picture.box(2, 4, 20, 16, 1.5).fill(colour)
        for hole in (5.2, 9.6, 14, 18.4):
            picture.box(3.4, hole - 0.9, 2.2, 2.2, 0.4).fill(WHITE).box(18.4, hole - 0.9, 2.2, 2.2, 0.4).fill(WHITE)
        picture.shape((9.6, 8), (16, 12), (9.6, 16)).fill(WHITE)
    pen.restore()


FILES = {"file": INK, "archive": 0xC08A3E, "audio": VIOLET, "document": ACCENT, "executable": TEXT, "image": GREEN,
         "video": RED}


def sheet_of_paper(picture, x, y, width, height, corner, line):
    picture.shape((x, y), (x + width - corner, y), (x + width, y + corner), (x + width, y + height), (x, y + height))
    picture.fill(WHITE, 0xF2F4F9).stroke(mix(INK, WHITE, 0.35), line)
    picture.shape((x + width - corner, y), (x + width - corner, y + corner), (x + width, y + corner))
    picture.fill(0xE3E8F1).stroke(mix(INK, WHITE, 0.35), line)


def preview(kind):
    """A page for the preview. The first lines of a text are written on the plain one."""
    picture = Picture(140, 180)
    sheet_of_paper(picture, 2, 2, 136, 176, 30, 1.6)
    colour = FILES[kind]
    picture.box(2.8, 145, 134.4, 32.2).fill(mix(colour, WHITE, 0.25), colour)
    glyph(picture, kind, 70, 82, 76, colour)
    return picture


family([f"preview_{kind}" for kind in FILES], preview, *FILES)


@drawing
def preview_nothing():
    picture = Picture(140, 180)
    picture.pen.set_dash([7, 6])
    picture.box(6, 6, 128, 168, 8).stroke(0xC2C7D6, 2)
    picture.pen.set_dash([])
    picture.circle(64, 82, 24).stroke(0xC2C7D6, 6)
    picture.lines((82, 100), (100, 118)).stroke(0xC2C7D6, 9)
    return picture


def row_icon(kind):
    picture = Picture(27, 18)
    sheet_of_paper(picture, 6.5, 0.5, 14, 17, 4, 1)
    if kind == "file":
        return picture
    picture.box(2, 5, 17, 12.5, 1.5).erase()
    glyph(picture, kind, 10.5, 11.2, 14, FILES[kind])
    return picture


family([f"row_{kind}" for kind in FILES], row_icon, *FILES)


def folder(picture, x, y, width, height):
    tab = width * 0.42
    picture.shape((x, y), (x + tab, y), (x + tab + 2, y + 2), (x + width, y + 2), (x + width, y + height),
                  (x, y + height)).fill(mix(FOLDER, FOLDER_EDGE, 0.35)).stroke(FOLDER_EDGE)
    picture.box(x, y + height * 0.27, width, height * 0.73, 1).fill(mix(FOLDER, WHITE, 0.35), FOLDER)
    picture.stroke(FOLDER_EDGE)


@drawing
def row_folder():
    picture = Picture(29, 24)
    folder(picture, 3.5, 4.5, 21, 16)
    return picture


def forecast(state):
    """How likely it is that a found file is whole."""
    colour, mark = state
    picture = Picture(10, 10).circle(5, 5, 4.5).fill(mix(colour, WHITE, 0.2), colour)
    if mark == "good":
        picture.lines((2.9, 5.2), (4.4, 6.7), (7.1, 3.5)).stroke(WHITE, 1.4)
    elif mark == "bad":
        picture.lines((3.4, 3.4), (6.6, 6.6)).stroke(WHITE, 1.4).lines((6.6, 3.4), (3.4, 6.6)).stroke(WHITE, 1.4)
    elif mark == "empty":
        picture.circle(5, 5, 2.3).fill(WHITE)
    return picture


family(("forecast_unknown", "forecast_good", "forecast_bad", "forecast_empty"), forecast,
       (0xB9BCCB, ""), (GREEN, "good"), (AMBER, "bad"), (RED, "empty"))


# The explorer


def tick_box(state, side=14):
    picture = Picture(side, side)
    picture.pen.translate(side - 14, side - 14)  # the smaller one lacks the margin above and at the left
    picture.box(1.5, 1.5, 11, 11, 1.8)
    if state == "empty":
        return picture.fill(WHITE).stroke(0x8F93A8)
    picture.fill(ACCENT).stroke(ACCENT)
    if state == "partly":
        return picture.lines((4.5, 7), (9.5, 7)).stroke(WHITE, 1.8)
    return picture.lines((4, 7.2), (6.2, 9.4), (10.2, 4.7)).stroke(WHITE, 1.8)


family(("tick_empty", "tick_partly", "tick"), tick_box, "empty", "partly", "")
family(("row_tick_empty", "row_tick_partly", "row_tick"), partial(tick_box, side=13), "empty", "partly", "")


def tree_root(colour):
    """A found file system, in the colour of its quality."""
    picture = Picture(16, 16)
    drum(picture, 2, 1, 12, 14, colour)
    return picture


family(("root_own", "root_good", "root_fair", "root_doubtful", "root_poor"), tree_root,
       0x697381, 0x15800A, 0xC4A230, 0xEC8D28, 0xCF5659)


@drawing
def root_raw():
    picture = Picture(15, 19)
    sheet_of_paper(picture, 1.5, 2.5, 12, 15, 4, 1)
    return picture.circle(7.5, 11.5, 2.6).stroke(0x890C86, 1.5)


@drawing
def root_search():
    return Picture(16, 19).circle(6.5, 8, 4.7).stroke(0x71695A, 1.8).lines((10, 11.5), (14, 15.7)).stroke(0x71695A, 2.4)


def back_link(colour):
    picture = Picture(18, 18).circle(9, 9, 8).fill(mix(colour, WHITE, 0.2), colour)
    picture.lines((13, 9), (5.4, 9)).stroke(WHITE, 1.9)
    return picture.lines((8.6, 5.7), (5.3, 9), (8.6, 12.3)).stroke(WHITE, 1.9)


family(("back_link", "back_link_disabled"), back_link, ACCENT, 0xC9CCD8)


@drawing
def search_link():
    return Picture(24, 24).circle(10.5, 10.5, 6.2).stroke(ACCENT, 2.3).lines((15.2, 15.2), (20, 20)).stroke(ACCENT, 3.2)


@drawing
def search_stop():
    return Picture(24, 24).circle(12, 12, 9).fill(mix(RED, WHITE, 0.2), RED).box(8.5, 8.5, 7, 7, 0.8).fill(WHITE)


@drawing
def path_separator():
    return Picture(4, 4).shape((0.6, -0.4), (4, 2), (0.6, 4.4)).fill(TEXT)


@drawing
def path_overflow():
    picture = Picture(18, 18)
    for x in (4.5, 9.5):
        picture.lines((x + 4, 5), (x, 9), (x + 4, 13)).stroke(ACCENT, 1.8)
    return picture


def sort_arrow(rises):
    return Picture(8, 4).shape(*([(4, 0), (8, 4), (0, 4)] if rises else [(0, 0), (8, 0), (4, 4)])).fill(0x8F93A8)


family(("sort_up", "sort_down"), sort_arrow, True, False)


# Bars

PROGRESS = (mix(GREEN, WHITE, 0.4), mix(GREEN, 0, 0.05))
PARTITION = (0xFFFFFF, 0xD8D8D8)


@drawing
def progress_fill():
    return Picture(1, 19).box(0, 0, 1, 19).fill(*PROGRESS)


@drawing
def progress_end():
    """The round end at the right of the filled part."""
    return Picture(9, 19).box(-12, 0, 21, 19, 9).fill(*PROGRESS)


@drawing
def progress_track_end():
    return Picture(9, 19).box(0, 0, 9, 19).fill(WHITE).box(-12, 0, 21, 19, 9).fill(0xCCCDD5)


@drawing
def progress_done():
    return Picture(20, 18).lines((3, 9.5), (8, 14.5), (17, 3.5)).stroke(GREEN, 3.2)


@drawing
def bar_shade():
    return Picture(1, 23).box(0, 0, 1, 23).fill(0xFFFFFF, 0xCDCDCD)


@drawing
def partition_shade():
    return Picture(1, 60).box(0, 0, 1, 60).fill(*PARTITION)


@drawing
def partition_cap():
    """The left end."""
    return Picture(8, 60).box(0, 0, 24, 60, 6).fill(*PARTITION)


@drawing
def partition_torn():
    """The right end of a partition that is longer than its disk."""
    edge = [(8 if i % 2 else 3, i * 6) for i in range(11)]
    return Picture(8, 60).shape((0, 0), *edge, (0, 60)).fill(*PARTITION)


def separator(colours):
    """Between two stages of the wizard: an arrow from one colour into the next."""
    left, right = colours
    return Picture(5, 5).box(0, 0, 5, 5).fill(right).shape((0, 0), (2, 0), (4.5, 2.5), (2, 5), (0, 5)).fill(left)


family(("stage_done", "stage_current", "stage_later"), separator,
       (0x9295AB, 0xD8DAE7), (0x9295AB, 0xF4F5F9), (0xBEC1D1, 0xF4F5F9))


# Scenes


def sign_of(picture, x, y, radius, colour, mark):
    picture.circle(x, y, radius + 4).erase().circle(x, y, radius).fill(mix(colour, WHITE, 0.22), colour)
    size = radius * 0.42
    if mark == "cross":
        picture.lines((x - size, y - size), (x + size, y + size)).stroke(WHITE, radius * 0.26)
        picture.lines((x + size, y - size), (x - size, y + size)).stroke(WHITE, radius * 0.26)
    elif mark == "tick":
        picture.lines((x - size * 1.1, y), (x - size * 0.25, y + size * 0.9), (x + size * 1.2, y - size * 0.9))
        picture.stroke(WHITE, radius * 0.26)
    elif mark == "question":
        picture.letters("?", x, y + radius * 0.5, radius * 1.4, WHITE)
    return picture


@drawing
def no_disks():
    picture = Picture(170, 190)
    open_disk(picture, 16, 8, 128, 160)
    return sign_of(picture, 132, 152, 30, RED, "cross")


@drawing
def no_files():
    picture = Picture(190, 180)
    folder(picture, 12, 26, 150, 120)
    return sign_of(picture, 148, 138, 30, AMBER, "question")


@drawing
def no_data():
    picture = Picture(170, 190)
    sheet_of_paper(picture, 18, 8, 122, 160, 30, 2)
    for y in (58, 86, 114):
        picture.box(36, y - 8, 16, 16, 2.5).fill(WHITE).stroke(0x8F93A8, 2)
        picture.lines((64, y), (120, y)).stroke(0xC2C7D6, 5)
    return sign_of(picture, 130, 152, 30, AMBER, "question")


@drawing
def selected_files():
    picture = Picture(92, 76)
    sheet_of_paper(picture, 30, 4, 44, 56, 12, 1.4)
    sheet_of_paper(picture, 14, 10, 44, 58, 12, 1.4)
    for y in (32, 41, 50):
        picture.lines((22, y), (50, y)).stroke(0xB4BBCB, 2.4)
    return sign_of(picture, 68, 56, 15, GREEN, "tick")


@drawing
def target_folder():
    picture = Picture(92, 76)
    folder(picture, 10, 14, 66, 52)
    picture.lines((43, 30), (43, 54)).stroke(ACCENT, 5).lines((33, 45), (43, 55), (53, 45)).stroke(ACCENT, 5)
    return picture


@drawing
def other_places():
    picture = Picture(48, 44)
    folder(picture, 3.5, 6.5, 40, 30)
    for x in (15, 23.5, 32):
        picture.circle(x, 26, 2.4).fill(INK)
    return picture


@drawing
def refresh_scene():
    """Appears cell by cell, 50 x 50 each, while disks are looked for."""
    picture = Picture(250, 300).box(0, 0, 250, 300).fill(WHITE)
    open_disk(picture, 14, 10, 222, 280)
    return picture


@drawing
def collect_scene():
    """Appears cell by cell, 50 x 50 each, while the chosen files are collected."""
    picture = Picture(250, 300).box(0, 0, 250, 300).fill(WHITE)
    for x, y, kind in ((14, 44, "document"), (89, 10, "image"), (164, 44, "audio")):
        sheet_of_paper(picture, x, y, 72, 94, 18, 1.6)
        glyph(picture, kind, x + 36, y + 53, 44, FILES[kind])
    picture.lines((125, 118), (125, 150)).stroke(ACCENT, 7).lines((111, 138), (125, 152), (139, 138)).stroke(ACCENT, 7)
    picture.pen.translate(14, 164)
    picture.pen.scale(3, 3)
    folder(picture, 0, 0, 74, 42)
    return picture


@drawing
def warning_badge():
    picture = Picture(28, 26).shape((14, 3.5), (25, 22.5), (3, 22.5)).stroke(WHITE, 7).fill(AMBER).stroke(AMBER, 3)
    return picture.lines((14, 10), (14, 15.5)).stroke(WHITE, 2.7).circle(14, 19.6, 1.6).fill(WHITE)


@drawing
def defect_mark():
    picture = Picture(20, 19).shape((10, 2.5), (18, 16.8), (2, 16.8)).fill(AMBER).stroke(AMBER, 2.4)
    return picture.lines((10, 7), (10, 11)).stroke(WHITE, 2.1).circle(10, 14.2, 1.25).fill(WHITE)


@drawing
def defect_scene():
    picture = Picture(152, 98)
    picture.box(14, 10, 124, 78, 6).fill(METAL, SHADE).stroke(INK, 1.8)
    picture.circle(62, 49, 33).fill(WHITE, 0xA9B2C8).stroke(mix(INK, WHITE, 0.3), 1.3)
    picture.circle(62, 49, 9).fill(METAL, SHADE).stroke(mix(INK, WHITE, 0.3), 1.1)
    picture.lines((118, 72), (80, 38)).stroke(INK, 4.5).circle(118, 72, 7).fill(METAL).stroke(INK, 1.6)
    for start, end in ((200, 235), (245, 262)):
        picture.arc(62, 49, 24, start, end).stroke(RED, 4)
    return sign_of(picture, 126, 22, 14, RED, "cross")


@drawing
def critical_mark():
    return Picture(8, 8).box(0, 0, 8, 8, 1.6).fill(0xA32E3B).lines((4, 1.8), (4, 4.3)).stroke(WHITE, 1.4).circle(
        4, 6.3, 0.8).fill(WHITE)


@drawing
def skip_file():
    return Picture(16, 16).shape((3, 3.5), (9.5, 8), (3, 12.5)).fill(ACCENT).stroke(ACCENT, 1).box(
        11, 3, 2.4, 10, 0.6).fill(ACCENT)


@drawing
def page_placeholder():
    picture = Picture(90, 120)
    sheet_of_paper(picture, 3, 3, 84, 114, 18, 1.4)
    for x in (30, 45, 60):
        picture.circle(x, 62, 4).fill(0xC2C7D6)
    return picture


# The program


def icon(size, missing=RED):
    """A mosaic that gets its missing stone back."""
    picture = Picture(size, size)
    stone, gap, left = round(size * 0.36), max(1, round(size * 0.04)), round(size * 0.05)
    low = size - left - stone
    high, right = low - gap - stone, left + stone + gap
    for x, y, colour in ((left, high, 0x5F93BC), (left, low, ACCENT), (right, low, 0x24496A)):
        picture.box(x, y, stone, stone, stone * 0.15).fill(mix(colour, WHITE, 0.14), colour)
    picture.pen.translate(right + stone * 0.72, high + stone * 0.3)
    picture.pen.rotate(0.24)
    return picture.box(-stone / 2, -stone / 2, stone, stone, stone * 0.15).fill(mix(missing, WHITE, 0.2), missing)


SIZES = (16, 24, 32, 48, 64, 128, 256)
family([f"icon{size}" for size in SIZES], icon, *SIZES)
