#!/usr/bin/python3
"""Draws the pictures that src/gui/draw/artwork.h names.

    draw_artwork.py OUTPUT.cpp
    draw_artwork.py --sheet OUTPUT.png     all of them on one sheet, to look at
    draw_artwork.py --icons FOLDER         the programs' icons in all sizes, as the desktop's menus look for them
"""

import re
import sys
from pathlib import Path

import cairo

import scenes
import signs
from drawing import on_all_screens, packed

HEADER = Path(__file__).parents[2] / "src/gui/draw/artwork.h"


def artwork():
    """{name in the header: picture}, in the order of the header. A name without a drawing stops the build."""
    body = re.search(r"enum class eArt \{(.*?)\};", HEADER.read_text(), re.DOTALL)[1]
    names = re.findall(r"^\s*(\w+),", body, re.MULTILINE)
    drawings = {**vars(signs), **scenes.DRAWINGS}
    return {name: drawings[re.sub(r"(?<=[a-z0-9])(?=[A-Z])", "_", name).lower()]() for name in names}


def sheet(output):
    pictures = artwork().values()
    surface = cairo.ImageSurface(cairo.FORMAT_RGB24, 1300, 3000)
    pen = cairo.Context(surface)
    pen.set_source_rgb(1, 1, 1)
    pen.paint()
    for zoom, top in ((1, 10), (2, 900)):
        x, y, line = 10, top, 0
        for picture in pictures:
            if x + picture.width * zoom > 1290:
                x, y, line = 10, y + line + 8, 0
            picture.show(pen, x, y, zoom)
            x += picture.width * zoom + 8
            line = max(line, picture.height * zoom)
    surface.write_to_png(output)


def icons(folder):
    for size in scenes.SIZES:
        apps = Path(folder, f"hicolor/{size}x{size}/apps")
        apps.mkdir(parents=True, exist_ok=True)
        scenes.icon(size).surface.write_to_png(str(apps / "tessaro.png"))
        scenes.icon(size, scenes.AMBER).surface.write_to_png(str(apps / "general_wizard.png"))


def main(arguments):
    if arguments[0] == "--sheet":
        sheet(arguments[1])
        return
    if arguments[0] == "--icons":
        icons(arguments[1])
        return
    screens = on_all_screens(artwork)
    # The desktop chooses among the icons by their pixels.
    pictures = {name: [screen[name] for screen in screens[:1 if name.startswith("Icon") else None]]
                for name in screens[0]}
    out = ['#include "gui/draw/embedded_pictures.h"\n\nnamespace tessaro::embedded {\nnamespace {\n\n']
    for name, drawings in pictures.items():
        out.append(f"constexpr uint8_t k{name}[] = {{{','.join(map(str, packed(*drawings)))}}};\n")
    out.append(f"constexpr cByteView kAll[] = {{{', '.join('k' + name for name in pictures)}}};\n\n")
    out.append("} // namespace\n\nstd::span<const cByteView> Artwork() { return kAll; }\n\n")
    out.append("} // namespace tessaro::embedded\n")
    Path(arguments[0]).write_text("".join(out))


if __name__ == "__main__":
    main(sys.argv[1:])
