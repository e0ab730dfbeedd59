#!/usr/bin/python3
"""Draws the themes of the toolkit and of the wizard for src/gui/draw: draw_theme.py OUTPUT.cpp

src/gui/draw/theme.h names the metrics, colours and pictures by their numbers. Colours are 0xRRGGBB here.
"""

import sys
from pathlib import Path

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


def theme(name, colours):
    """The C++ tables of one theme."""
    metrics = ", ".join(f"{{{value}, {low}, {high}}}" for value, low, high in METRICS)
    swapped = ", ".join(f"0x{(c & 0xFF) << 16 | c & 0xFF00 | c >> 16:06X}" for c in colours)
    return f"const sThemeTables {name} = {{{{{{{metrics}}}}}, {{{{{swapped}}}}}, {{}}}};\n"


def main(output):
    output.write_text(
        '#include "gui/draw/embedded_themes.h"\n\nnamespace tessaro::embedded {\n\n'
        + theme("kToolkitTheme", TOOLKIT_COLOURS)
        + theme("kWizardTheme", TOOLKIT_COLOURS)
        + "\n} // namespace tessaro::embedded\n")


if __name__ == "__main__":
    main(Path(sys.argv[1]))
