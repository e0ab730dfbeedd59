#!/usr/bin/python3
"""Draws the themes of the toolkit and of the wizard for src/gui/draw.

    draw_theme.py OUTPUT.cpp
    draw_theme.py --sheet OUTPUT.png     all pictures on one sheet, to look at

src/gui/draw/theme.h names the metrics, colours and pictures by their numbers. Colours are 0xRRGGBB here.
"""

import sys
from pathlib import Path

import cairo

from drawing import Picture, mix, on_all_screens, packed, rgb

# value, minimum, maximum
METRICS = [
    (30, 16, 100), (5, 0, 20), (40, 16, 80), (5, 0, 10), (5, 0, 10), (22, 0, 10), (44, 0, 50), (24, 0, 40),
    (16, 0, 20), (10, 0, 20), (7, 0, 10), (5, 0, 10), (3, 0, 10), (24, 24, 40), (7, 0, 10), (14, 10, 16),
    (3, 1, 5), (12, 12, 24), (20, 12, 24), (14, 10, 20), (20, 10, 40), (48, 32, 100), (12, 12, 30),
    (18, 18, 24), (18, 18, 24),
]

TOOLKIT_COLOURS = [
    0xDFE5F3, 0xDFE5F3, 0xDFE5F3, 0xDFE5F3, 0x404040, 0x808080, 0x606060, 0x4040FF, 0xA0A0A0, 0xFFFFFF,
    0xFFFFFF, 0xFFFFF0, 0xC0C0C0, 0x404040, 0xFFFFFF, 0xF0F6FC, 0x3399FF, 0x3399FF, 0xE5EBF1, 0xE5EBF1,
    0xFFFFFF, 0xC6D5F1, 0xC6D5F1, 0xA9B6DC, 0xE1F3FC, 0x8596CA, 0xC3CDE4, 0xF5F7FC, 0xFAFCFF, 0xFFFFFF,
    0xF0F0F0, 0xFFF0F0, 0xC6D5F1, 0xA9B6DC, 0x8596CA, 0xFFFFFF, 0xFFFFFF, 0xF6F7FB, 0xDBE4F4, 0xDFE5F3,
    0x404040, 0x404040, 0xDFE5F3, 0xA0ADD6, 0xA0A0A0, 0xE0E0E0, 0xB0B0B0, 0xC0C0C0, 0xF5F7FC, 0x404040,
    0x404040, 0xFFFFFF, 0xFFFFFF, 0xCED8EF, 0xCED8EF, 0xCED8EF, 0xCED8EF, 0xCED8EF, 0xCED8EF, 0xD6DBE8,
    0xD6DBE8, 0x808290,
]

# The same places in the colours of the wizard: its header, its steel blue, its grey of texts.
WIZARD_COLOURS = [
    0xF3F4F8, 0xD8DAE7, 0xE7E9F1, 0xF3F4F8, 0x3F414E, 0x9496A6, 0x6E7080, 0x31618A, 0x9FA1B0, 0xFFFFFF,
    0xFFFFFF, 0xFBFBFD, 0xB9BCCB, 0x3F414E, 0xFFFFFF, 0xEDF3F8, 0x31618A, 0x31618A, 0xE3E6EE, 0xE3E6EE,
    0xFFFFFF, 0xC7CAD8, 0xBFD3E4, 0x9DB8CF, 0xE3EDF5, 0x244A6B, 0xC7CAD8, 0xFFFFFF, 0xFFFFFF, 0xFFFFFF,
    0xF1F1F5, 0xFDEFEF, 0xC7CAD8, 0x9DB8CF, 0x31618A, 0xDDDFE8, 0xC7CAD8, 0xF6F7FB, 0xE3E6EE, 0xE7E9F1,
    0x3F414E, 0x3F414E, 0xEBEBEF, 0xC7CAD8, 0xC7CAD8, 0xF3F4F8, 0xC7CAD8, 0xE3E6EE, 0xF8F9FB, 0x3F414E,
    0x3F414E, 0xFFFFFF, 0xFFFFFF, 0xC7CAD8, 0xB4B8C9, 0x4E7CA3, 0x31618A, 0x9DB8CF, 0x7FA2C0, 0xDDDFE8,
    0xDDDFE8, 0x555766,
]

WHITE = 0xFFFFFF
GREEN, RED, AMBER = 0x3F9A6B, 0xDA5C5C, 0xE9A83A
FOLDER, FOLDER_EDGE = 0xF4CE73, 0xC99A3A


class Palette:
    """What the pictures of one theme are drawn with."""

    def __init__(self, colours, accent):
        self.colours = colours
        self.accent = accent  # marks, focus, what is alive
        self.ink = mix(colours[4], accent, 0.35)  # lines of icons
        self.pale = mix(WHITE, accent, 0.16)  # faces of icons
        self.grey = mix(WHITE, colours[4], 0.42)  # what is disabled
        self.frame = colours[21]


# Each drawing gives {number: Picture}. The numbers go as in src/gui/draw/theme.h.


def column(height, *stops):
    """One pixel wide, to be stretched: the colours from top to bottom as (first row, colour)."""
    picture = Picture(1, height)
    ends = [row for row, _ in stops[1:]] + [height]
    for (row, colour), end in zip(stops, ends):
        picture.box(0, row, 1, end - row).fill(*(colour if isinstance(colour, tuple) else (colour,)))
    return picture


def widened(picture, width):
    wide = Picture(width, picture.height)
    wide.pen.set_source_surface(picture.surface)
    wide.pen.get_source().set_extend(cairo.EXTEND_PAD)
    wide.pen.paint()
    return wide


def form_frame(p):
    """Bands at the top and the bottom that fade into the body, since what a form holds reaches right up to them."""
    body, header, footer, side = p.colours[:4]
    top = column(30, (0, (mix(header, body, 0.3), body)))
    bottom = column(40, (0, (body, footer)))
    edge = Picture(5, 1).box(0, 0, 5, 1).fill(side)
    return {0: widened(top, 5), 1: top, 2: widened(top, 5), 3: edge, 4: edge,
            5: widened(bottom, 8), 6: bottom, 7: widened(bottom, 8)}


def button_faces(p):
    faces = [
        (WHITE, mix(WHITE, p.colours[21], 0.38)),
        (WHITE, mix(WHITE, p.accent, 0.14)),
        (mix(WHITE, p.accent, 0.05), mix(WHITE, p.accent, 0.22)),
        (mix(WHITE, p.accent, 0.30), mix(WHITE, p.accent, 0.16)),
        (0xF7F7FA, 0xF1F1F5),
    ]
    return {23 + i: column(20, (0, face)) for i, face in enumerate(faces)}


def small_marks(p):
    drop = Picture(7, 7).lines((1, 2.5), (3.5, 5), (6, 2.5)).stroke(p.ink, 1.4)
    change = Picture(7, 7)
    for x in (0, 2.75, 5.5):
        change.box(x, 3, 1.5, 1.5, 0.4).fill(p.ink)
    overflow = Picture(5, 10)
    for y in (1.5, 5, 8.5):
        overflow.circle(2.5, y, 1).fill(p.ink)
    path = Picture(6, 6).lines((2, 1), (4.25, 3), (2, 5)).stroke(p.ink, 1.2)
    path_open = Picture(6, 6).lines((1, 2), (3, 4.25), (5, 2)).stroke(p.ink, 1.2)
    return {28: drop, 29: change, 72: overflow, 145: path, 146: path_open}


def marks_of_state(p):
    """Frame and face of check boxes and radio marks: as they are, focused, disabled."""
    return [
        (mix(p.frame, p.colours[4], 0.35), WHITE, p.accent),
        (p.accent, mix(WHITE, p.accent, 0.10), p.accent),
        (mix(WHITE, p.grey, 0.55), 0xF4F4F7, p.grey),
    ]


def check_boxes(p):
    pictures = {}
    for i, (frame, face, mark) in enumerate(marks_of_state(p)):
        pictures[30 + 2 * i] = Picture(10, 10).box(0.5, 0.5, 9, 9, 1.5).fill(face).stroke(frame)
        checked = Picture(10, 10).box(0.5, 0.5, 9, 9, 1.5).fill(face).stroke(mark)
        pictures[31 + 2 * i] = checked.lines((2.4, 5.1), (4.3, 7.0), (7.6, 3.1)).stroke(mark, 1.5)
    return pictures


def radio_marks(p):
    pictures = {}
    for i, (frame, face, mark) in enumerate(marks_of_state(p)):
        pictures[36 + 2 * i] = Picture(11, 11).circle(5.5, 5.5, 5).fill(face).stroke(frame)
        checked = Picture(11, 11).circle(5.5, 5.5, 5).fill(face).stroke(mark)
        pictures[37 + 2 * i] = checked.circle(5.5, 5.5, 2.6).fill(mark)
    return pictures


def folder(picture, x, y, width, height):
    """With its tab at the upper left."""
    tab = width * 0.42
    picture.shape((x, y), (x + tab, y), (x + tab + 2, y + 2), (x + width, y + 2), (x + width, y + height),
                  (x, y + height)).fill(mix(FOLDER, FOLDER_EDGE, 0.35)).stroke(FOLDER_EDGE)
    return picture.box(x, y + 4, width, height - 4, 0.8).fill(mix(FOLDER, WHITE, 0.35), FOLDER).stroke(FOLDER_EDGE)


def places(p):
    computer = Picture(18, 18).box(1.5, 2.5, 15, 10, 1.2).fill(WHITE).stroke(p.ink)
    computer.box(3, 4, 12, 7).fill(mix(p.accent, WHITE, 0.45), p.accent)
    computer.lines((6, 15.5), (12, 15.5)).stroke(p.ink, 1.4).lines((9, 13), (9, 15)).stroke(p.ink, 2)

    def drive(body, light):
        picture = Picture(18, 18).box(1.5, 5.5, 15, 8, 1.6).fill(WHITE, body).stroke(p.ink)
        picture.lines((4, 10.5), (10, 10.5)).stroke(p.ink, 1)
        return picture.circle(13.5, 10.5, 1.1).fill(light)

    offline = drive(0xE9EAF0, p.grey)
    offline.circle(13.5, 13.5, 4.4).erase().circle(13.5, 13.5, 3.6).fill(RED)
    offline.lines((12.2, 12.2), (14.8, 14.8)).stroke(WHITE, 1.3).lines((14.8, 12.2), (12.2, 14.8)).stroke(WHITE, 1.3)

    def page():
        picture = Picture(18, 18).shape((3.5, 1.5), (10.5, 1.5), (14.5, 5.5), (14.5, 16.5), (3.5, 16.5))
        picture.fill(WHITE, 0xF0F2F7).stroke(p.ink)
        return picture.shape((10.5, 1.5), (10.5, 5.5), (14.5, 5.5)).fill(p.pale).stroke(p.ink)

    file = page()
    for y, end in ((8.5, 12), (10.5, 12), (12.5, 9.5)):
        file.lines((6, y), (end, y)).stroke(mix(p.ink, WHITE, 0.45))
    other = page().circle(9, 11, 2.6).stroke(mix(p.ink, WHITE, 0.25), 1.3)
    return {42: computer, 43: drive(p.pale, GREEN), 44: offline, 48: folder(Picture(18, 18), 1.5, 3.5, 15, 11),
            60: file, 63: other}


def tree_marks(p):
    closed = Picture(8, 9).lines((2.75, 1.5), (5.75, 4.5), (2.75, 7.5)).stroke(p.ink, 1.4)
    opened = Picture(8, 9).lines((1, 3), (4, 6), (7, 3)).stroke(p.ink, 1.4)
    leaf = Picture(8, 9).circle(4, 4.5, 1.1).fill(mix(p.frame, p.ink, 0.25))
    return {66: closed, 67: opened, 68: opened, 69: closed, 70: leaf, 71: leaf}


def message_icons(p):
    size = 27
    bubble = Picture(size, size)
    bubble.shape((7, 20), (7, 26), (14, 21)).fill(p.accent)
    bubble.box(1, 2, 25, 20, 5).fill(mix(p.accent, WHITE, 0.28), p.accent)
    bubble.lines((13.5, 6.6), (13.5, 12.4)).stroke(WHITE, 3).circle(13.5, 17.2, 1.8).fill(WHITE)

    question = Picture(size, size).circle(13.5, 13.5, 12.5).fill(mix(p.accent, WHITE, 0.28), p.accent)
    pen = question.pen
    pen.new_path()
    pen.arc(13.5, 10.3, 3.9, 3.4, 0.75)
    pen.curve_to(15.2, 14.0, 13.5, 14.2, 13.5, 16.4)
    question.stroke(WHITE, 2.7).circle(13.5, 20.6, 1.75).fill(WHITE)

    warning = Picture(size, size).shape((13.5, 3), (25, 23.5), (2, 23.5))
    warning.stroke(AMBER, 3).fill(mix(AMBER, WHITE, 0.3), AMBER)
    warning.lines((13.5, 10.4), (13.5, 16)).stroke(WHITE, 2.8).circle(13.5, 20.3, 1.7).fill(WHITE)

    error = Picture(size, size).circle(13.5, 13.5, 12.5).fill(mix(RED, WHITE, 0.25), mix(RED, 0, 0.06))
    for slope in (1, -1):
        error.lines((9, 13.5 - 4.5 * slope), (18, 13.5 + 4.5 * slope)).stroke(WHITE, 3.2)
    return {73: bubble, 74: question, 75: warning, 76: error}


def button_icons(p):
    """For the buttons of forms: 20 x 16, the last two pixels on each side left free."""
    ok = Picture(20, 16).lines((4.5, 8.5), (8.5, 12.5), (15.5, 3.5)).stroke(GREEN, 2.6)
    cancel = Picture(20, 16)
    for slope in (1, -1):
        cancel.lines((5.5, 8 - 4.5 * slope), (14.5, 8 + 4.5 * slope)).stroke(RED, 2.5)

    opened = Picture(20, 16)
    opened.shape((3.5, 2.5), (8.5, 2.5), (10, 4.5), (15.5, 4.5), (15.5, 13.5), (3.5, 13.5))
    opened.fill(mix(FOLDER, FOLDER_EDGE, 0.35)).stroke(FOLDER_EDGE)
    opened.shape((6, 7.5), (18, 7.5), (15.5, 13.5), (3.5, 13.5)).fill(mix(FOLDER, WHITE, 0.35), FOLDER)
    opened.stroke(FOLDER_EDGE)

    save = Picture(20, 16).shape((3.5, 1.5), (14.5, 1.5), (16.5, 3.5), (16.5, 14.5), (3.5, 14.5))
    save.fill(mix(p.accent, WHITE, 0.3), p.accent).stroke(mix(p.accent, 0, 0.2))
    save.box(6.5, 2, 6, 3.5).fill(WHITE).box(6, 9, 8, 5.5).fill(WHITE)
    save.lines((7.5, 11), (12.5, 11)).stroke(p.accent).lines((7.5, 13), (12.5, 13)).stroke(p.accent)

    home = Picture(20, 16).shape((5.5, 7), (14.5, 7), (14.5, 14.5), (5.5, 14.5)).fill(WHITE, p.pale).stroke(p.ink)
    home.box(8.5, 10, 3, 4.5).fill(p.accent)
    home.lines((3, 8.5), (10, 2), (17, 8.5)).stroke(p.accent, 2)

    star = Picture(20, 16)
    points = [(10, 1.6), (11.9, 5.6), (16.3, 6.2), (13.1, 9.2), (13.9, 13.6), (10, 11.4), (6.1, 13.6), (6.9, 9.2),
              (3.7, 6.2), (8.1, 5.6)]
    star.shape(*points).fill(mix(FOLDER, WHITE, 0.35), FOLDER).stroke(FOLDER_EDGE)

    created = folder(Picture(20, 16), 2.5, 2.5, 13, 10.5)
    created.circle(14.5, 11.5, 4.4).erase().circle(14.5, 11.5, 3.7).fill(GREEN)
    created.lines((12.7, 11.5), (16.3, 11.5)).stroke(WHITE, 1.4).lines((14.5, 9.7), (14.5, 13.3)).stroke(WHITE, 1.4)

    details = Picture(20, 16).box(3.5, 1.5, 13, 13, 1.2).fill(WHITE, 0xF0F2F7).stroke(p.ink)
    for y, colour in ((5, p.accent), (8, p.accent), (11, p.accent)):
        details.circle(6.5, y, 0.9).fill(colour).lines((9, y), (14, y)).stroke(mix(p.ink, WHITE, 0.3), 1.1)

    choice = Picture(14, 14).circle(7, 7, 6.5).fill(mix(p.accent, WHITE, 0.25), p.accent)
    choice.lines((5.7, 4), (8.7, 7), (5.7, 10)).stroke(WHITE, 1.7)
    return {77: ok, 78: cancel, 79: choice, 80: opened, 81: save, 82: home, 83: star, 84: created, 85: details}


def severities(p):
    notice = Picture(10, 10).circle(5, 5, 4.6).fill(p.accent)
    notice.circle(5, 2.7, 0.85).fill(WHITE).lines((5, 4.8), (5, 7.4)).stroke(WHITE, 1.4)
    done = Picture(10, 10).circle(5, 5, 4.6).fill(GREEN).lines((2.9, 5.2), (4.4, 6.7), (7.1, 3.5)).stroke(WHITE, 1.3)
    warning = Picture(10, 10).shape((5, 1.2), (9.1, 8.8), (0.9, 8.8)).fill(AMBER).stroke(AMBER, 0.9)
    warning.lines((5, 3.9), (5, 5.9)).stroke(WHITE, 1.2).circle(5, 7.6, 0.7).fill(WHITE)
    error = Picture(10, 10).circle(5, 5, 4.6).fill(RED)
    for slope in (1, -1):
        error.lines((3.4, 5 - 1.6 * slope), (6.6, 5 + 1.6 * slope)).stroke(WHITE, 1.4)
    return {147: notice, 148: done, 149: warning, 150: error}


def job_icons(p):
    pause = Picture(16, 16)
    for x in (4, 9):
        pause.box(x, 3, 3, 10, 0.8).fill(p.accent)
    resume = Picture(16, 16).shape((5, 3.2), (12.6, 8), (5, 12.8)).fill(GREEN).stroke(GREEN, 1.2)
    hold = Picture(16, 16).shape((2, 4), (7.2, 8), (2, 12)).fill(GREEN).stroke(GREEN, 1)
    for x in (9, 12.5):
        hold.box(x, 3, 2.3, 10, 0.6).fill(p.accent)
    return {157: pause, 158: resume, 159: hold}


def turned(picture):
    """Mirrored at the diagonal: left becomes up."""
    result = Picture(picture.height, picture.width)
    result.pen.transform(cairo.Matrix(0, 1, 1, 0, 0, 0))
    result.pen.set_source_surface(picture.surface)
    result.pen.get_source().set_filter(cairo.FILTER_NEAREST)
    result.pen.paint()
    return result


def scroll_bars(p):
    """A pale track, a thumb with round ends in its middle, both arrows at the far end. An arrow's button goes on for
    another five pixels towards the other one, so the arrow stands off the middle of its own picture."""
    track = mix(WHITE, p.colours[21], 0.30)
    tracks = [track, track, mix(track, p.accent, 0.10)]
    thumbs = [mix(p.colours[21], p.colours[4], 0.22), mix(p.accent, WHITE, 0.30), p.accent]
    buttons = [track, mix(track, p.accent, 0.16), mix(track, p.accent, 0.38)]
    line = mix(track, p.colours[21], 0.6)

    def ground(width, colour):
        return Picture(width, 14).box(0, 0, width, 14).fill(colour).box(0, 0, width, 1).fill(line)

    def arrow(width, middle, colour, ink, forward):
        picture = ground(width, colour)
        tip = 1.75 if forward else -1.75
        return picture.lines((middle - tip, 4), (middle + tip, 7.5), (middle - tip, 11)).stroke(ink, 1.5)

    parts = {0: ground(4, track), 22: ground(1, track).box(0, 3, 1, 9).fill(line)}
    for state in range(3):
        ink = [p.ink, p.accent, mix(p.accent, 0, 0.25)][state]
        parts[1 + state] = ground(1, tracks[state])
        parts[4 + state] = ground(1, track).box(0, 3, 1, 9).fill(thumbs[state])
        parts[7 + state] = ground(2, track).box(0, 3, 8, 9, 2.5).fill(thumbs[state])
        parts[10 + state] = ground(2, track).box(-6, 3, 8, 9, 2.5).fill(thumbs[state])
        parts[13 + state] = arrow(10, 7.5, buttons[state], ink, False)
        parts[16 + state] = arrow(10, 2.5, buttons[state], ink, True)
        parts[19 + state] = ground(1, buttons[state])
        parts[23 + state] = arrow(6, 3, buttons[state], ink, False)
        parts[26 + state] = arrow(6, 3, buttons[state], ink, True)
    pictures = {86: Picture(14, 14).box(0, 0, 14, 14).fill(track)}
    for part, picture in parts.items():
        pictures[87 + part] = picture
        pictures[116 + part] = turned(picture)
    return pictures


DRAWINGS = [form_frame, button_faces, small_marks, check_boxes, radio_marks, places, tree_marks, message_icons,
            button_icons, severities, job_icons, scroll_bars]
THEMES = {
    "kToolkitTheme": Palette(TOOLKIT_COLOURS, 0x3F74C4),
    "kWizardTheme": Palette(WIZARD_COLOURS, 0x31618A),
}


def draw(palette):
    return {number: picture for drawing in DRAWINGS for number, picture in drawing(palette).items()}


def tables(name, palette):
    """The C++ tables of one theme."""
    screens = on_all_screens(lambda: draw(palette))
    out = []
    for number in screens[0]:
        data = packed(*(pictures[number] for pictures in screens))
        out.append(f"constexpr uint8_t {name}{number}[] = {{{','.join(map(str, data))}}};\n")
    usual = screens[0]
    slots = ", ".join(f"{{{{{usual[n].width}, {usual[n].height}}}, {name}{n}}}" if n in usual else "{}"
                      for n in range(160))
    metrics = ", ".join(f"{{{value}, {low}, {high}}}" for value, low, high in METRICS)
    colours = ", ".join(f"0x{(c & 0xFF) << 16 | c & 0xFF00 | c >> 16:06X}" for c in palette.colours)
    out.append(f"const sThemeTables {name} = {{{{{{{metrics}}}}}, {{{{{colours}}}}}, {{{{{slots}}}}}}};\n\n")
    return "".join(out)


def sheet(output):
    """Each theme's pictures as they are and four times as large, on the grounds where they stand."""
    width, height = 1500, 1100
    surface = cairo.ImageSurface(cairo.FORMAT_RGB24, width, height * len(THEMES))
    pen = cairo.Context(surface)
    for i, palette in enumerate(THEMES.values()):
        pen.set_source_rgb(*rgb(palette.colours[14]))
        pen.rectangle(0, i * height, width, height)
        pen.fill()
        pen.set_source_rgb(*rgb(palette.colours[0]))
        pen.rectangle(0, i * height, width, height / 2)
        pen.fill()
        for zoom, top in ((1, 10), (4, 60), (1, height // 2 + 10), (4, height // 2 + 60)):
            x, y, line = 10, i * height + top, 0
            for picture in draw(palette).values():
                if picture.width <= 2 or picture.height <= 2:
                    continue
                if x + (picture.width + 3) * zoom > width:
                    x, y, line = 10, y + line + 3 * zoom, 0
                picture.show(pen, x, y, zoom)
                x += (picture.width + 3) * zoom
                line = max(line, picture.height * zoom)
    surface.write_to_png(output)


def main(arguments):
    if arguments[0] == "--sheet":
        sheet(arguments[1])
        return
    Path(arguments[0]).write_text(
        '#include "gui/draw/embedded_pictures.h"\n\nnamespace tessaro::embedded {\n\n'
        + "".join(tables(name, palette) for name, palette in THEMES.items())
        + "} // namespace tessaro::embedded\n")


if __name__ == "__main__":
    main(sys.argv[1:])
