#!/usr/bin/env python3
"""Writes the character tables of src/base/text/tables.

The published mappings come from Python's codecs, and from the C library's iconv where Python has none; the case
pairs and compositions from Perl, which knows with which version of Unicode a character came.
"""

import ctypes
import html.entities
import pathlib
import subprocess
import unicodedata

TABLES = pathlib.Path(__file__).resolve().parents[2] / "src/base/text/tables"
UNDEFINED = "?"


# --- writing ---


def written(character):
    """A character as it stands in a literal: itself where everyone sees it so, and no tool may change it."""
    code = ord(character)
    if character in '"\\':
        return "\\" + character
    if code < 0x20 or code == 0x7F:
        return f"\\{code:03o}"
    is_plain = (
        character.isprintable()
        and unicodedata.category(character) != "Mn"
        and unicodedata.bidirectional(character) not in ("R", "AL", "AN")
        and unicodedata.normalize("NFC", character) == character
    )
    return character if is_plain else f"\\u{code:04X}"


def literal(text, per_line):
    lines = [text[at : at + per_line] for at in range(0, len(text), per_line)]
    return "\n".join('    u"' + "".join(map(written, line)) + '"' for line in lines)


def write(name, title, includes, body):
    head = f"// {title} Made by tools/tables/make_tables.py.\n// clang-format off\n\n#pragma once\n\n"
    head += "".join(f"#include {include}\n\n" for include in includes)
    (TABLES / name).write_text(f"{head}namespace tessaro::tables {{\n\n{body}\n}} // namespace tessaro::tables\n")


# --- reading ---


def decode(codec, data):
    try:
        return data.decode(codec)
    except UnicodeDecodeError:
        return None


class Iconv:
    """One character at a time through the C library."""

    libc = ctypes.CDLL(None)
    libc.iconv_open.restype = ctypes.c_void_p
    libc.iconv.argtypes = [ctypes.c_void_p] * 5

    def __init__(self, encoding):
        self.converter = self.libc.iconv_open(b"UTF-16LE", encoding.encode())

    def __call__(self, data):
        source = ctypes.create_string_buffer(data, len(data))
        target = ctypes.create_string_buffer(8)
        places = [ctypes.c_void_p(ctypes.addressof(buffer)) for buffer in (source, target)]
        rest = [ctypes.c_size_t(len(data)), ctypes.c_size_t(8)]
        self.libc.iconv(self.converter, None, None, None, None)
        self.libc.iconv(self.converter, *(ctypes.byref(each) for pair in zip(places, rest) for each in pair))
        return None if rest[0].value else target.raw[: 8 - rest[1].value].decode("utf-16-le")


def perl(program):
    output = subprocess.run(["perl", "-MUnicode::UCD=charinfo", "-e", program], stdout=subprocess.PIPE, check=True)
    return [[chr(int(code, 16)) for code in line.split()] for line in output.stdout.decode().splitlines()]


# --- code pages ---

SINGLE_BYTE = {
    37: "cp037", 437: "cp437", 500: "cp500", 737: "cp737", 850: "cp850", 852: "cp852", 855: "cp855", 857: "cp857",
    858: "cp858", 862: "cp862", 866: "cp866", 870: "IBM870", 1250: "cp1250", 1251: "cp1251", 1252: "cp1252",
    1254: "cp1254", 1255: "cp1255", 1256: "cp1256", 10000: "mac_roman", 10007: "mac_cyrillic",
    10029: "mac_latin2", 20866: "koi8_r",
    21866: "koi8_u", 28591: "iso8859-1", 28592: "iso8859-2", 28593: "iso8859-3", 28595: "iso8859-5",
    28596: "iso8859-6", 28597: "iso8859-7", 28598: "iso8859-8", 28599: "iso8859-9", 28605: "iso8859-15",
}

# What the program gives instead of the published character: the positions, and their characters in order.
GLYPHS = "☺☻♥♦♣♠•◘○◙♂♀♪♫☼►◄↕‼¶§▬↨↑↓→←∟↔▲▼"
CHANGED = {
    437: [(range(1, 0x20), GLYPHS), ([0x7F], "⌂")],
    1256: [([0xFF], "\u00FF")],
    10007: [([0xA2, 0xB6, 0xFF], "\u00A2\u2202\u00A4")],
    21866: [([0xAE, 0xBE], "\u045E\u040E")],
    28597: [([0xA1, 0xA2], "\u02BD\u02BC"), ([0xA4, 0xA5, 0xAA, 0xAE, 0xD2, 0xFF], range(0xF7C2, 0xF7C8))],
    28598: [([0xAF], "\u203E"), ([0xA1, *range(0xBF, 0xDF), *range(0xFB, 0x100)], range(0xF79C, 0xF7C2))],
}

# What the positions without a published character give: the next of a row of private characters, or their own value.
OWN_VALUE = -1
UNASSIGNED = {857: 0xF8BB, 1252: OWN_VALUE, 1254: OWN_VALUE, 28593: 0xF7F5, 28596: 0xF7C8}


def single_byte_page(page, codec):
    published = Iconv(codec) if page == 870 else lambda byte: decode(codec, byte)
    characters = [published(bytes([byte])) for byte in range(256)]
    for positions, changed in CHANGED.get(page, []):
        for position, character in zip(positions, changed, strict=True):
            characters[position] = character if isinstance(character, str) else chr(character)
    missing = [byte for byte, character in enumerate(characters) if character is None]
    first = UNASSIGNED.get(page)
    for index, byte in enumerate(missing):
        characters[byte] = UNDEFINED if first is None else chr(byte if first == OWN_VALUE else first + index)
    return "".join(characters)


def make_single_byte_pages():
    body = "struct sSingleByteTable {\n    int codePage;\n    const char16_t *characters; // one for each byte\n};\n\n"
    body += "inline constexpr sSingleByteTable kSingleByteTables[] = {\n"
    for page, codec in SINGLE_BYTE.items():
        body += f"    {{{page},\n{literal(single_byte_page(page, codec), 64)}}},\n"
    write("single_byte.h", "The code pages with one byte for each character.", [], body + "};\n")


def leads(*ranges):
    return [lead for first, last in ranges for lead in range(first, last + 1)]


# Code page: codec, its lead bytes.
DOUBLE_BYTE = {
    932: ("cp932", leads((0x81, 0x84), (0x87, 0x9F), (0xE0, 0xEA), (0xED, 0xEE), (0xFA, 0xFC))),
    936: ("gbk", leads((0x81, 0xFE))),
    949: ("cp949", leads((0x81, 0xC8), (0xCA, 0xFD))),
    950: ("cp950", leads((0xA1, 0xC6), (0xC9, 0xF9))),
}

# Character set: encoding, prefix, its rows.
SETS = {
    "JisX0212": ("EUC-JP", b"\x8F", leads((0x22, 0x22), (0x26, 0x27), (0x29, 0x2B), (0x30, 0x6D))),
    "Cns11643Plane1": ("EUC-TW", b"", leads((0x21, 0x27), (0x42, 0x42), (0x44, 0x7D))),
    "Cns11643Plane2": ("EUC-TW", b"\x8E\xA2", leads((0x21, 0x72))),
}


def double_byte_table(name, first, cells, rows):
    """rows: lead byte -> its characters."""
    numbers = [list(rows).index(lead) + 1 if lead in rows else 0 for lead in range(256)]
    lines = [", ".join(map(str, numbers[at : at + 32])) for at in range(0, 256, 32)]
    body = f"inline constexpr sDoubleByteTable k{name} = {{{first:#x}, {cells}, {{\n"
    body += "".join(f"    {line},\n" for line in lines) + "    },\n"
    return body + "\n".join(literal(row, 96) for row in rows.values()) + "};\n\n"


def make_double_byte_pages():
    body = """struct sDoubleByteTable {
    uint8_t firstTrail;
    uint8_t trailCount;
    uint8_t rowOfLead[256]; // counted from 1; 0: not a lead byte
    const char16_t *rows;   // '?' where nothing is defined
};

"""
    for page, (codec, lead_bytes) in DOUBLE_BYTE.items():
        def character(lead, trail):
            is_left_out = page == 950 and lead == 0xC6 and trail >= 0xA1
            decoded = decode(codec, bytes([lead, trail]))
            return decoded if decoded and len(decoded) == 1 and not is_left_out else UNDEFINED

        rows = {lead: "".join(character(lead, trail) for trail in range(0x40, 0x100)) for lead in lead_bytes}
        body += double_byte_table(f"CodePage{page}", 0x40, 192, rows)
    for name, (encoding, prefix, lead_bytes) in SETS.items():
        iconv = Iconv(encoding)
        rows = {
            lead: "".join(iconv(prefix + bytes([lead | 0x80, trail])) or UNDEFINED for trail in range(0xA1, 0xFF))
            for lead in lead_bytes
        }
        body += double_byte_table(name, 0x21, 94, rows)
    write("double_byte.h", "The code pages and character sets with two bytes for each character.", ["<cstdint>"], body)


# --- characters ---


def make_case_pairs():
    pairs = perl(
        """no warnings;
        for (0 .. 0xFFFF) {
            next if $_ >= 0xD800 && $_ < 0xE000;
            my $upper = charinfo($_) or next;
            my $lower = hex $upper->{lower} or next;
            next if $lower > 0xFFFF || hex(charinfo($lower)->{upper}) != $_;
            next if chr($_) !~ /\\p{Present_In:5.1}/ || chr($lower) !~ /\\p{Present_In:5.1}/;
            printf "%04X %04X\\n", $_, $lower;
        }"""
    )
    body = "// The partner of a letter stands at the same place of the other text.\n"
    for name, letters in zip(("Upper", "Lower"), map("".join, zip(*pairs))):
        body += f"inline constexpr char16_t k{name}CaseLetters[] =\n{literal(letters, 100)};\n\n"
    write("case_pairs.h", "The letters that have a partner in the other case.", [], body)


def pairs_of_parts(is_excluded):
    return perl(
        """no warnings;
        for (0 .. 0xFFFF) {
            next if $_ >= 0xAC00 && $_ < 0xE000;
            my $composite = charinfo($_) or next;
            my @parts = split " ", $composite->{decomposition};
            next if @parts != 2 || $parts[0] =~ /</ || chr($_) !~ /\\p{Present_In:4.1}/;
            print "@parts $composite->{code}\\n" if (chr($_) =~ /\\p{Comp_Ex}/) == %d;
        }"""
        % is_excluded
    )


def composition_table(name, pairs):
    rows = ["{" + ", ".join(f"0x{ord(each):04X}" for each in row) + "}," for row in sorted(pairs)]
    lines = [" ".join(rows[at : at + 4]) for at in range(0, len(rows), 4)]
    return f"inline constexpr sComposition {name}[] = {{\n" + "".join(f"    {line}\n" for line in lines) + "};\n"


def make_compositions():
    joined, excluded = pairs_of_parts(False), pairs_of_parts(True)
    # On HFS+, old Macs and Linux write the accent of Greek letters as a vertical line.
    accented = [pair for pair in joined if pair[1] == "\u0301" and "\u0370" <= pair[2] < "\u0400"]
    joined += [[first, "\u030D", composite] for first, _, composite in accented]
    body = "struct sComposition {\n    char16_t first;\n    char16_t second;\n    char16_t composite;\n};\n\n"
    body += composition_table("kCompositions", joined) + "\n"
    body += "// Unicode excludes these from composition: what is written with the two parts stays so.\n"
    body += composition_table("kExcludedCompositions", excluded) + "\n"

    marks = sorted({second for _, second, _ in joined + excluded if unicodedata.combining(second)})
    rows = [f"{{0x{ord(mark):04X}, {unicodedata.combining(mark)}}}," for mark in marks]
    body += "// Marks above a letter, below it and so on. The order counts only among those of one place.\n"
    body += "struct sMark {\n    char16_t mark;\n    uint8_t place; // Unicode's combining class\n};\n\n"
    body += "inline constexpr sMark kMarks[] = {\n"
    body += "".join("    " + " ".join(rows[at : at + 7]) + "\n" for at in range(0, len(rows), 7)) + "};\n"
    write("compositions.h", "Characters made of two others, in the order of these.", ["<cstdint>"], body)


def make_entities():
    rows = [f'{{"{name}", 0x{code:04X}}},' for name, code in sorted(html.entities.name2codepoint.items())]
    lines = [" ".join(rows[at : at + 5]) for at in range(0, len(rows), 5)]
    body = "struct sEntity {\n    char name[9];\n    char16_t character;\n};\n\n"
    body += "inline constexpr sEntity kEntities[] = {\n" + "".join(f"    {line}\n" for line in lines) + "};\n"
    write("entities.h", "The character names of HTML 4.01, in their byte order.", [], body)


make_single_byte_pages()
make_double_byte_pages()
make_case_pairs()
make_compositions()
make_entities()
