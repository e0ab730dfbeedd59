"""Black signs for round buttons and bars of buttons."""

import math

from drawing import Picture

BLACK, WHITE = 0x000000, 0xFFFFFF


# Signs. They are drawn on a field of 24 x 24 in the middle of the ring, with lines 2.4 wide.


class Sign(Picture):
    LINE = 2.4

    def __init__(self):
        super().__init__(48, 48)
        self.pen.translate(12, 12)

    def line(self, *points, width=LINE, closed=False):
        return self.lines(*points, closed=closed).stroke(BLACK, width)

    def solid(self, *points):
        return self.shape(*points).fill(BLACK)

    def disc(self, x, y, radius):
        return self.circle(x, y, radius).fill(BLACK)


def ring():
    return Picture(48, 48).circle(24, 24, 22.5).fill(WHITE).stroke(BLACK, 2.6)


def focus_ring():
    return Picture(48, 48).circle(24, 24, 17.9).stroke(BLACK, 2)


def drop_arrow():
    return Picture(18, 18).circle(9, 9, 9).fill(WHITE).lines((4.5, 7), (9, 11.5), (13.5, 7)).stroke(BLACK, 2.4)


def arrow(angle):
    sign = Sign()
    sign.pen.translate(12, 12)
    sign.pen.rotate(math.radians(angle))
    sign.pen.translate(-12, -12)
    return sign.line((3, 12), (21, 12), width=2.8).line((13.5, 4.5), (21, 12), (13.5, 19.5), width=2.8)


def arrow_left():
    return arrow(180)


def arrow_right():
    return arrow(0)


def arrow_up():
    return arrow(270)


def arrow_down():
    return arrow(90)


def cross():
    return Sign().line((5, 5), (19, 19), width=3).line((19, 5), (5, 19), width=3)


def circular(sign, start, end, radius=8.5, clockwise=True):
    """An arc with an arrow at its end."""
    sign.arc(12, 12, radius, start, end).stroke(BLACK, Sign.LINE)
    turn = 1 if clockwise else -1
    at = math.radians(end if clockwise else start)
    x, y = 12 + radius * math.cos(at), 12 + radius * math.sin(at)
    along = (-math.sin(at) * turn, math.cos(at) * turn)
    out = (math.cos(at), math.sin(at))
    return sign.solid((x + 5 * along[0], y + 5 * along[1]), (x + 4.2 * out[0], y + 4.2 * out[1]),
                      (x - 4.2 * out[0], y - 4.2 * out[1]))


def refresh():
    return circular(circular(Sign(), 20, 140), 200, 320)


def rotate_left():
    return circular(Sign(), 235, 510, clockwise=False)


def rotate_right():
    return circular(Sign(), 30, 305)


def question():
    sign = Sign()
    sign.pen.new_path()
    sign.pen.arc(12, 7.8, 5, math.radians(195), math.radians(400))
    sign.pen.curve_to(14, 12.6, 12, 12.9, 12, 16)
    return sign.stroke(BLACK, 3).disc(12, 21, 1.9)


def gear():
    sign = Sign()
    points = []
    for tooth in range(8):
        middle = tooth * math.pi / 4
        for turn, radius in ((-0.26, 8.2), (-0.17, 11.4), (0.17, 11.4), (0.26, 8.2)):
            points.append((12 + radius * math.cos(middle + turn), 12 + radius * math.sin(middle + turn)))
    sign.solid(*points).circle(12, 12, 3.7).erase()
    return sign


def side_panel():
    sign = Sign().box(2, 4, 20, 16, 1.5).stroke(BLACK, 2.2)
    sign.box(14.5, 5, 7, 14).fill(BLACK)
    return sign.line((5, 9), (11, 9), width=1.8).line((5, 12.5), (11, 12.5), width=1.8)


def person():
    sign = Sign().disc(12, 7, 5)
    sign.pen.new_path()
    sign.pen.move_to(2.5, 22)
    sign.pen.curve_to(2.5, 16, 7, 13.8, 12, 13.8)
    sign.pen.curve_to(17, 13.8, 21.5, 16, 21.5, 22)
    sign.pen.close_path()
    return sign.fill(BLACK)


FOLDER = ((2, 5), (9, 5), (11.5, 8), (22, 8), (22, 20), (2, 20))


def folder():
    return Sign().shape(*FOLDER).fill(BLACK).stroke(BLACK, 1.5)


def folder_checked():
    sign = folder()
    sign.lines((7.5, 14), (10.8, 17.2), (16.8, 11)).erase(2.4)
    return sign


def folder_stack():
    sign = Sign().box(6.5, 2, 15.5, 12, 1).stroke(BLACK, 2)
    sign.shape((1, 9), (6.5, 9), (8.5, 11.5), (17.5, 11.5), (17.5, 21.5), (1, 21.5)).erase(4.5).erase()
    return sign.fill(BLACK).stroke(BLACK, 1.2)


def floppy():
    sign = Sign().shape((3, 3), (18, 3), (21, 6), (21, 21), (3, 21)).fill(BLACK).stroke(BLACK, 1.5)
    sign.box(7, 3, 9, 5.5).erase().box(6.5, 12.5, 11, 8.5).erase()
    return sign.box(12.6, 3.4, 2, 3.6).fill(BLACK).line((8.6, 15.2), (15.4, 15.2), width=1.5).line(
        (8.6, 18.2), (15.4, 18.2), width=1.5)


def eye():
    sign = Sign()
    sign.pen.new_path()
    sign.pen.move_to(1.5, 12)
    sign.pen.curve_to(6, 3.6, 18, 3.6, 22.5, 12)
    sign.pen.curve_to(18, 20.4, 6, 20.4, 1.5, 12)
    sign.pen.close_path()
    return sign.stroke(BLACK, 2.2).disc(12, 12, 3.9)


def encoding():
    return Sign().letters("Äß", 12, 19, 18, BLACK)


def wand():
    sign = Sign().line((3, 21), (14, 10), width=3.4)
    for x, y, size in ((18, 6, 4.4), (8.5, 5, 2.6), (20, 15, 2.6)):
        star = [(x + math.cos(i * math.pi / 4 - math.pi / 2) * (size if i % 2 == 0 else size * 0.32),
                 y + math.sin(i * math.pi / 4 - math.pi / 2) * (size if i % 2 == 0 else size * 0.32))
                for i in range(8)]
        sign.solid(*star)
    return sign


def page():
    sign = Sign().line((5, 2), (14, 2), (19, 7), (19, 22), (5, 22), closed=True, width=2.2)
    sign.solid((13.5, 2), (13.5, 7.5), (19, 7.5))
    for y, end in ((11.5, 15.5), (14.7, 15.5), (17.9, 12.5)):
        sign.line((8.5, y), (end, y), width=1.7)
    return sign


def log():
    sign = Sign()
    for y in (5, 12, 19):
        sign.disc(3.8, y, 2).line((9, y), (21, y), width=2.6)
    return sign


def trash():
    sign = Sign().line((3, 6), (21, 6), width=2.4).line((9, 5.5), (9, 2.5), (15, 2.5), (15, 5.5), width=2)
    sign.solid((5, 8.5), (19, 8.5), (17.8, 22.5), (6.2, 22.5))
    for x in (9.2, 12, 14.8):
        sign.lines((x, 11.5), (x, 19.5)).erase(1.5)
    return sign


def actual_size():
    return Sign().letters("1:1", 12, 18.5, 18, BLACK)


def fit_to_window():
    sign = Sign()
    for x, y in ((3, 3), (21, 3), (21, 21), (3, 21)):
        dx, dy = (1 if x < 12 else -1), (1 if y < 12 else -1)
        sign.line((x, y + 6 * dy), (x, y), (x + 6 * dx, y))
    return sign.box(8, 8, 8, 8, 0.5).fill(BLACK)


# Of the hex viewer.


def go_to():
    return Sign().line((2.5, 12), (15, 12), width=2.8).line((9.5, 6.5), (15, 12), (9.5, 17.5), width=2.8).line(
        (20.5, 3.5), (20.5, 20.5), width=2.8)


def chain(sign):
    sign.pen.save()
    sign.pen.translate(12, 12)
    sign.pen.rotate(-math.pi / 4)
    for x in (-11, -1):
        sign.box(x, -3.4, 12, 6.8, 3.4).stroke(BLACK, 2.3)
    sign.pen.restore()
    return sign


def link():
    return chain(Sign())


def link_big_endian():
    sign = Sign()
    sign.pen.save()
    sign.pen.translate(-1, -4)
    sign.pen.scale(0.85, 0.85)
    chain(sign)
    sign.pen.restore()
    return sign.letters("BE", 16, 23, 10, BLACK)


def layers(sign, filled):
    for i, y in enumerate((4, 15)):
        box = sign.box(8, y, 14, 6, 1).stroke(BLACK, 2)
        if i == filled:
            box.fill(BLACK)
    return sign


def go_to_parent():
    return layers(Sign(), 1).line((3.5, 5), (3.5, 19)).line((0.8, 16), (3.5, 19), (6.2, 16))


def go_to_result():
    return layers(Sign(), 0).line((3.5, 5), (3.5, 19)).line((0.8, 8), (3.5, 5), (6.2, 8))


def flag(sign, x, y, scale=1.0):
    sign.line((x, y), (x, y + 19 * scale), width=2.4 * max(scale, 0.8))
    return sign.solid((x, y), (x + 13 * scale, y + 5 * scale), (x, y + 10 * scale))


def mark():
    return flag(Sign(), 6.5, 2.5)


def marks():
    sign = flag(Sign(), 3, 2.5, 0.62)
    sign.line((13, 5.5), (22, 5.5), width=2.2).line((13, 11), (22, 11), width=2.2)
    return sign.line((3, 18), (22, 18), width=2.2)


def mark_previous():
    return flag(Sign(), 13, 3, 0.8).line((8, 7), (3, 12), (8, 17), width=2.6)


def mark_next():
    return flag(Sign(), 2.5, 3, 0.8).line((16, 7), (21, 12), (16, 17), width=2.6)


def tree(sign):
    sign.box(2, 2.5, 8, 5.5, 0.8).fill(BLACK).line((5, 8), (5, 19.5), (11, 19.5), width=1.9)
    sign.line((5, 12.5), (11, 12.5), width=1.9)
    return sign.box(12, 10, 9.5, 5, 0.8).fill(BLACK).box(12, 17, 9.5, 5, 0.8).fill(BLACK)


def structure():
    return tree(Sign())


def structure_bound():
    return tree(Sign()).line((14, 4.5), (16.8, 7), (21.8, 1.5), width=2.2)


def structure_unbound():
    return tree(Sign()).line((14.5, 1.5), (20.5, 7), width=2.2).line((20.5, 1.5), (14.5, 7), width=2.2)


def find():
    return Sign().circle(10, 10, 7).stroke(BLACK, 2.7).line((15.2, 15.2), (21, 21), width=3.6)


def select_range():
    sign = Sign().line((7, 3), (3, 3), (3, 21), (7, 21)).line((17, 3), (21, 3), (21, 21), (17, 21))
    return sign.box(7.5, 8.5, 9, 7).fill(BLACK)


def copies(text=None, size=9.5):
    sign = Sign().line((15.5, 3.5), (15.5, 2), (2.5, 2), (2.5, 16), (4.5, 16), width=2)
    sign.box(7, 6, 15, 16.5, 1)
    if text:
        return sign.stroke(BLACK, 2).letters(text, 14.5, 14.3 + size * 0.36, size, BLACK)
    return sign.fill(BLACK)


def copy():
    return copies()


def copy_text():
    return copies("T", 12)


def copy_unicode():
    return copies("U", 12)


def copy_utf8():
    return copies("U8", 9.5)


def copy_hex():
    return copies("0x", 9.5)


def copy_position():
    return copies("#", 12)


def inspector():
    sign = Sign().box(2, 3, 20, 18, 1.2).stroke(BLACK, 2.1)
    for y in (7.5, 12, 16.5):
        sign.disc(6.2, y, 1.4).line((10, y), (18.5, y), width=1.8)
    return sign


def pencil():
    sign = Sign().solid((3, 21), (4.6, 15), (15.5, 4.1), (19.9, 8.5), (9, 19.4))
    sign.lines((14, 5.6), (18.4, 10)).erase(1.3)
    return sign.solid((17, 2.6), (18.4, 1.5), (22.5, 5.6), (21.4, 7))


def split():
    sign = Sign()
    for x, y in ((2, 2.5), (13.5, 2.5), (2, 13.5), (13.5, 13.5)):
        sign.box(x, y, 8.5, 8, 1).fill(BLACK)
    return sign


def sparse():
    sign = Sign()
    for i in range(9):
        box = sign.box(2 + i % 3 * 7.2, 2 + i // 3 * 7.2, 5.6, 5.6, 0.6)
        if i in (0, 1, 5, 6):
            box.fill(BLACK)
        else:
            sign.box(2.6 + i % 3 * 7.2, 2.6 + i // 3 * 7.2, 4.4, 4.4, 0.4).stroke(BLACK, 1.1)
    return sign


def segment(at_end):
    sign = Sign().box(2, 14, 20, 7, 1).stroke(BLACK, 2)
    sign.box(16 if at_end else 2, 14, 6, 7, 1).fill(BLACK)
    x = 19 if at_end else 5
    return sign.line((x, 2.5), (x, 10.5)).line((x - 3.3, 7.2), (x, 10.5), (x + 3.3, 7.2))


def segment_start():
    return segment(False)


def segment_end():
    return segment(True)
