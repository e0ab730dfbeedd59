#!/usr/bin/python3
"""Packs the help pages for src/app/steps/common/help_pages.h: pack_help.py RESOURCES OUTPUT.cpp

resources/README.md tells how the pages are written, src/viewers/docs/doc_loader.cpp how a packed one goes.
"""

import re
import struct
import sys
import zlib
from collections import namedtuple
from pathlib import Path

import cairo

import scenes
import signs
from drawing import Picture, on_all_screens, packed
from pack_texts import fail, read_languages, read_section

TEXT, IMAGE, CONTAINER = range(3)
LEFT, CENTRED = 0, 2
INHERIT = 0xFFFFFFFF
BODY, BOLD, HEADING = range(3)
INK, HEADING_INK = 0x4A515A, 0x31618A

# styles: (width, height, is bold) of BODY, BOLD and HEADING. The right margin leaves room for a scroll bar.
Look = namedtuple("Look", "styles left right top gap")
PANEL = Look(((6, 15, False), (6, 15, True), (7, 17, True)), left=16, right=18, top=0, gap=7)
WINDOW = Look(((7, 18, False), (7, 18, True), (9, 22, True)), left=40, right=40, top=24, gap=10)
TILE_WIDTH = 184


def head(kind, starts_line=False, left=0, right=0, top=0, width=0, height=0):
    return struct.pack("<BIB6H", kind, INHERIT, starts_line, left, right, top, 0, width, height)


def container(boxes, style=0xFFFF, ink=None, alignment=LEFT, **place):
    colour = INHERIT if ink is None else int.from_bytes(ink.to_bytes(3, "big"), "little")
    return head(CONTAINER, **place) + struct.pack("<IHB", colour, style, alignment) + b"".join(boxes) + b"\xFF"


def words(text):
    """A box for each word. One that is bold in part is bold with its punctuation."""
    boxes = []
    is_bold = False
    for word in text.split(" "):
        marks = word.count("**")
        letters = word.replace("**", "").encode()
        style = BOLD if is_bold or marks else 0xFFFF
        boxes.append(head(TEXT) + struct.pack("<IHH", INHERIT, style, len(letters)) + letters)
        is_bold ^= marks % 2 == 1
    return boxes


def drawn(name, height):
    """A picture of the program, or the sign of a round button in its ring."""
    layers = [scenes.DRAWINGS[name]()] if name in scenes.DRAWINGS else [signs.ring(), getattr(signs, name)()]
    scale = (height or layers[0].height) / layers[0].height
    picture = Picture(round(layers[0].width * scale), round(layers[0].height * scale))
    picture.pen.scale(scale, scale)
    for layer in layers:
        picture.pen.set_source_surface(layer.surface)
        picture.pen.paint()
    if len(layers) > 1:  # black becomes the ink, and white stays
        picture.pen.identity_matrix()
        picture.pen.set_operator(cairo.OPERATOR_DEST_OVER)
        picture.box(0, 0, picture.width, picture.height).fill(0xFFFFFF)
        picture.pen.set_operator(cairo.OPERATOR_SCREEN)
        picture.fill(INK)
    return picture


class Page:
    """One page in all of its languages, which share the pictures."""

    def __init__(self, look):
        self.look = look
        self.pictures = {}  # for all screens, by name and height, in the order of their numbers
        self.documents = {}

    def picture(self, reference):
        """The number and the picture of a name, or of a name with a height"""
        name, _, height = reference.partition(" ")
        if reference not in self.pictures:
            self.pictures[reference] = on_all_screens(lambda: drawn(name, int(height or 0)))
        return struct.pack("<H", list(self.pictures).index(reference)), self.pictures[reference][0]

    def row(self, reference, text, top):
        number, picture = self.picture(reference)
        line = self.look.styles[BODY][1]
        column = 20 if picture.width <= 20 else -(-picture.width // 8) * 8  # so that texts begin below each other
        image = head(IMAGE, top=max(line - picture.height + 1, 0) // 2, left=(column - picture.width) // 2,
                     right=(column - picture.width + 1) // 2 + self.look.gap) + number
        return container([image, container(words(text))], starts_line=True, top=top)

    def tile(self, reference, text, starts_line):
        number, _ = self.picture(reference)
        caption = container(words(text), alignment=CENTRED, starts_line=True, top=6)
        return container([head(IMAGE) + number, caption], alignment=CENTRED, starts_line=starts_line,
                         top=self.look.gap, width=TILE_WIDTH)

    def add(self, language, lines):
        look = self.look
        boxes = []
        for before, line in zip([""] + lines, lines):
            top = look.gap if boxes else 0
            if line.startswith("# "):
                boxes.append(container(words(line[2:]), HEADING, HEADING_INK, starts_line=True, top=2 * top))
            elif row := re.match(r"\[(.+?)\] (.+)", line):
                boxes.append(self.row(*row.groups(), top))
            elif tile := re.match(r"\|(.+?)\| (.+)", line):
                boxes.append(self.tile(*tile.groups(), not before.startswith("|")))
            else:
                boxes.append(container(words(line), starts_line=True, top=top))
        boxes.append(container([], starts_line=True, height=look.gap))
        self.documents[language] = container(boxes, BODY, INK, left=look.left, right=look.right, top=look.top) + b"\xFF"

    def pack(self):
        def counted(data):
            return struct.pack("<I", len(data)) + data

        documents = b"".join(bytes([language]) + counted(zlib.compress(body, 9))
                             for language, body in sorted(self.documents.items()))
        styles = b"".join(struct.pack("<3HBx", 0, *style) for style in self.look.styles)
        pictures = b"".join(counted(packed(*drawings)) for drawings in self.pictures.values())
        return b"VYMHDOCF" + documents + b"\xFF" + counted(zlib.compress(styles)) + counted(b"") + counted(pictures)


def read_lines(path, language, texts, languages):
    """The lines of a page, with the texts of the wizard that they quote"""
    lines = []
    for number, line in enumerate(path.read_text(encoding="utf-8").splitlines(), 1):
        def quote(match):
            section = read_section(texts / "nvw" / f"{match[1]}.txt", languages)
            text = dict(enumerate(section)).get(int(match[2])) or fail(path, number, f"there is no text {match[0]}")
            caption = text.get(language, text["en"]).partition("(")[0].strip()
            return f"**{caption}**"

        if line.strip():
            lines.append(re.sub(r"\{(\w+) (\d+)\}", quote, line.strip()))
    return lines


def main(resources, output):
    texts = resources / "texts"
    languages = read_languages(texts / "languages")
    pages = {}
    for path in sorted((resources / "help").glob("*.*.txt")):
        name, language, _ = path.name.split(".")
        page = pages.setdefault(name, Page(WINDOW if name == "splash" else PANEL))
        page.add(languages[language][0], read_lines(path, language, texts, languages))
    out = ['#include "app/steps/common/help_pages.h"\n\nnamespace tessaro::embedded {\n\n']
    for name, page in pages.items():
        out.append(f"constexpr uint8_t k_{name}[] = {{{','.join(map(str, page.pack()))}}};\n")
        out.append(f"const cByteView k{name.title().replace('_', '')}Help = k_{name};\n")
    out.append("\n} // namespace tessaro::embedded\n")
    output.write_text("".join(out))


if __name__ == "__main__":
    main(Path(sys.argv[1]), Path(sys.argv[2]))
