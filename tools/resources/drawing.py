"""Small pictures with soft edges: a thin coat over Cairo.

    picture = Picture(18, 18)
    picture.box(2, 3, 14, 10, radius=2).fill(0xFFFFFF, 0xDDDDDD).stroke(0x336699)

Colours are 0xRRGGBB. A shape stays for several strokes and fills until the next one begins. Lines one unit wide are
sharp where they run through the middle of units (at .5).

A unit is a pixel on a screen of 96 dots per inch. Whatever is drawn while Picture.dpi is larger has as many pixels more.
"""

import math
import struct
import zlib

import cairo

DENSER_SCREENS = (120, 144, 192, 288)
SMALL = 1000  # pixels, on the usual screen


def rgb(colour):
    return [(colour >> shift & 0xFF) / 255 for shift in (16, 8, 0)]


def mix(a, b, part):
    """From a (part = 0) to b (part = 1)."""
    return sum(round((a >> s & 0xFF) * (1 - part) + (b >> s & 0xFF) * part) << s for s in (16, 8, 0))


class Picture:
    dpi = 96

    def __init__(self, width, height):
        self.dpi = Picture.dpi
        self.width, self.height = width, height
        self.pixels = [(side * self.dpi + 48) // 96 for side in (width, height)]
        self.surface = cairo.ImageSurface(cairo.FORMAT_ARGB32, *self.pixels)
        self.surface.set_device_scale(self.pixels[0] / width, self.pixels[1] / height)
        self.pen = cairo.Context(self.surface)
        self.pen.set_line_cap(cairo.LINE_CAP_ROUND)
        self.pen.set_line_join(cairo.LINE_JOIN_ROUND)

    # Shapes

    def fitted(self, x, y):
        """Where a point stands best on the pixels of this screen: edges between them, middles of units in the middle of
        a thin line. Turned or enlarged shapes, and points that are neither, stay where they are."""
        matrix = self.pen.get_matrix()
        if matrix.xx != 1 or matrix.yy != 1 or matrix.xy:
            return x, y
        place = []
        for at, moved, scale in zip((x, y), (matrix.x0, matrix.y0), self.surface.get_device_scale()):
            half = 0 if (at + moved) % 1 == 0 else self.dpi // 96 / 2
            fits = (at + moved) * 2 % 1 == 0
            place.append((math.floor((at + moved) * scale - half + 0.5) + half) / scale - moved if fits else at)
        return place

    def box(self, x, y, width, height, radius=0):
        pen = self.pen
        x, y, right, bottom = *self.fitted(x, y), *self.fitted(x + width, y + height)
        width, height = right - x, bottom - y
        pen.new_path()
        radius = min(radius, width / 2, height / 2)
        if not radius:
            pen.rectangle(x, y, width, height)
            return self
        for corner, (cx, cy) in enumerate([(x + width - radius, y + radius), (x + width - radius, y + height - radius),
                                           (x + radius, y + height - radius), (x + radius, y + radius)]):
            pen.arc(cx, cy, radius, (corner - 1) * math.pi / 2, corner * math.pi / 2)
        pen.close_path()
        return self

    def circle(self, x, y, radius):
        left, top = self.fitted(x - radius, y - radius)
        right, bottom = self.fitted(x + radius, y + radius)
        self.pen.new_path()
        self.pen.arc((left + right) / 2, (top + bottom) / 2, (right - left) / 2, 0, 2 * math.pi)
        self.pen.close_path()
        return self

    def arc(self, x, y, radius, start, end):
        """From one angle to another, clockwise in degrees from the right."""
        self.pen.new_path()
        self.pen.arc(x, y, radius, math.radians(start), math.radians(end))
        return self

    def lines(self, *points, closed=False):
        self.pen.new_path()
        for point in points:
            self.pen.line_to(*self.fitted(*point))
        if closed:
            self.pen.close_path()
        return self

    def shape(self, *points):
        return self.lines(*points, closed=True)

    # Ink

    def fill(self, top, bottom=None, alpha=1.0):
        """One colour, or from one at the top of the shape to another at its bottom."""
        _, y0, _, y1 = self.pen.path_extents()
        ink = cairo.LinearGradient(0, y0, 0, y1)
        ink.add_color_stop_rgba(0, *rgb(top), alpha)
        ink.add_color_stop_rgba(1, *rgb(top if bottom is None else bottom), alpha)
        self.pen.set_source(ink)
        self.pen.fill_preserve()
        return self

    def stroke(self, colour, width=1.0, alpha=1.0):
        self.pen.set_source_rgba(*rgb(colour), alpha)
        self.pen.set_line_width(self.dpi // 96 * 96 / self.dpi if width == 1 else width)
        self.pen.stroke_preserve()
        return self

    def letters(self, text, x, y, size, colour):
        """In the middle of x, standing on y."""
        self.pen.select_font_face("DejaVu Sans Condensed", cairo.FONT_SLANT_NORMAL, cairo.FONT_WEIGHT_BOLD)
        self.pen.set_font_size(size)
        extents = self.pen.text_extents(text)
        self.pen.move_to(x - extents.width / 2 - extents.x_bearing, y)
        self.pen.set_source_rgb(*rgb(colour))
        self.pen.show_text(text)
        return self

    def erase(self, width=0.0):
        """Makes the shape transparent, or a line of this width along it."""
        self.pen.save()
        self.pen.set_operator(cairo.OPERATOR_CLEAR)
        if width:
            self.pen.set_line_width(width)
            self.pen.stroke_preserve()
        else:
            self.pen.fill_preserve()
        self.pen.restore()
        return self

    # Pixels

    def show(self, pen, x, y, zoom):
        """On a sheet, with each pixel as a square."""
        pen.save()
        pen.translate(x, y)
        pen.scale(zoom, zoom)
        pen.set_source_surface(self.surface)
        pen.get_source().set_filter(cairo.FILTER_NEAREST)
        pen.paint()
        pen.restore()

    def rows(self):
        """0xAARRGGBB from top to bottom. Transparent pixels have the colour of their neighbours, so nothing dark
        appears around a picture that is scaled."""
        self.surface.flush()
        width, height = self.pixels
        data = memoryview(self.surface.get_data()).cast("I")
        stride = self.surface.get_stride() // 4
        colours = {pixel: unmultiplied(pixel) for pixel in set(data)}
        rows = [[colours[pixel] for pixel in data[y * stride:y * stride + width]] for y in range(height)]
        for y, row in enumerate(rows):
            around = rows[max(y - 1, 0):y + 2]
            for x, pixel in enumerate(row):
                if not pixel:
                    near = [other for line in around for other in line[max(x - 1, 0):x + 2]]
                    if any(near):
                        row[x] = max(near, key=lambda other: other >> 24) & 0xFFFFFF
        return rows


def unmultiplied(pixel):
    alpha = pixel >> 24
    if alpha in (0, 255):
        return pixel
    return alpha << 24 | sum(min(255, ((pixel >> s & 0xFF) * 255 + alpha // 2) // alpha) << s for s in (16, 8, 0))


def on_all_screens(draw):
    """What it draws for the usual screen, and for each of the denser ones"""
    drawn = []
    for Picture.dpi in (96, *DENSER_SCREENS):
        drawn.append(draw())
    Picture.dpi = 96
    return drawn


def packed(usual, *denser):
    """See cPicture::LoadPacked. Of a large picture one that is made smaller is as good as one for each screen."""
    if usual.width * usual.height > SMALL:
        denser = denser[-1:]
    pixels = [struct.pack("<I", picture.dpi) * (picture is not usual)
              + b"".join(struct.pack(f"<{len(row)}I", *row) for row in reversed(picture.rows()))
              for picture in (usual, *denser)]
    return struct.pack("<ii", usual.width, usual.height) + zlib.compress(b"".join(pixels), 9)
