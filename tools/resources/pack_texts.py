#!/usr/bin/python3
"""Packs the texts of the program for src/gui/language: pack_texts.py TEXTS OUTPUT.cpp

resources/README.md tells how the text files go, src/gui/language/sections.cpp how a pack does.
"""

import re
import struct
import sys
import zlib
from pathlib import Path

CONVERSION = re.compile(r"%[-+ #0-9.*]*(?:hh|h|ll|l|I64|z)?[a-zA-Z%]")
ESCAPES = {"n": "\n", "s": " ", "\\": "\\"}


def fail(path, number, message):
    sys.exit(f"{path}:{number}: {message}")


def read_languages(path):
    """{name in text files: (number, code, short code, native name)}"""
    languages = {}
    for line in path.read_text(encoding="utf-8").splitlines():
        if line and not line.startswith("#"):
            number, name, code, short, native = line.split(maxsplit=4)
            languages[name] = (int(number), code, short, native)
    return languages


def read_section(path, languages):
    """[{language: text}], by number; None for a number that is not used"""
    texts = []
    for number, line in enumerate(path.read_text(encoding="utf-8").splitlines(), 1):
        if not line.strip() or line.startswith("#"):
            continue
        if heading := re.match(r"\[(\d+)\]", line):
            index = int(heading[1])
            if index < len(texts):
                fail(path, number, "numbers must rise")
            texts += [None] * (index - len(texts)) + [{}]
            continue
        language, _, text = line.partition(" ")
        if not texts or language not in languages or language in texts[-1]:
            fail(path, number, "not a language, or one that this text has already")
        text = re.sub(r"\\(.?)", lambda escape: ESCAPES.get(escape[1]) or fail(path, number, "a backslash too many"),
                      text.strip())
        if language == "en":
            wanted = CONVERSION.findall(text)
        elif "en" not in texts[-1]:
            fail(path, number, "English comes first")
        elif CONVERSION.findall(text) != wanted:
            fail(path, number, f"must have {' '.join(wanted) or 'no directive'}, as in English")
        texts[-1][language] = text
    return texts


def pack(code, name, sections):
    """One language of a module. sections: {name: [text or None]}"""
    body = b"WYOMLANG"
    for section, texts in sections.items():
        encoded = [None if text is None else text.encode() for text in texts]
        lengths = [0xFFFF if text is None else len(text) for text in encoded]
        table = struct.pack(f"<{1 + len(lengths)}H", len(lengths), *lengths) + b"".join(filter(None, encoded))
        key = section.encode()
        key += bytes(-len(key) % 4)
        body += struct.pack("<I", len(key)) + key + struct.pack("<I", len(table)) + table
    name = name.encode()
    head = b"WYOMLAFIWYOMBASE" + code.encode() + bytes([len(name)]) + name
    return head + struct.pack("<I", len(body)) + zlib.compress(body, 9)


def main(folder, output):
    languages = read_languages(folder / "languages")
    out = ['#include "gui/language/embedded.h"\n\nnamespace tessaro::embedded {\nnamespace {\n\n']
    modules = []
    for module in sorted(path.name for path in folder.iterdir() if path.is_dir()):
        sections = {
            f"{module}::{path.stem}": read_section(path, languages)
            for path in sorted((folder / module).glob("*.txt"))
        }
        known = {language for texts in sections.values() for text in texts if text for language in text}
        for section, texts in sections.items():
            for index, text in enumerate(texts):
                if text and known - set(text):
                    sys.exit(f"{section}: text {index} lacks {' '.join(sorted(known - set(text)))}")
        packs = []
        for language in sorted(known, key=languages.get):
            number, code, _, native = languages[language]
            data = pack(code, native, {
                section: [text and text[language] for text in texts]
                for section, texts in sections.items()
            })
            name = f"k_{module}_{code}"
            out.append(f"constexpr uint8_t {name}[] = {{{','.join(map(str, data))}}};\n")
            packs.append(f"{{{number}, {name}}}")
        out.append(f"constexpr cLibLang::sPack k_{module}[] = {{{', '.join(packs)}}};\n")
        modules.append(f'{{"{module}", k_{module}}}')
    rows = ", ".join(f'{{u"{code}", u"{short}", u"{native}"}}' for _, code, short, native in sorted(languages.values()))
    out.append(f"constexpr sLanguage kAll[] = {{{rows}}};\n")
    out.append(f"const cLibLang kModules[] = {{{', '.join(modules)}}};\n\n}} // namespace\n\n")
    out.append("std::span<const sLanguage> Languages() { return kAll; }\n")
    out.append("std::span<const cLibLang> Modules() { return kModules; }\n\n} // namespace tessaro::embedded\n")
    output.write_text("".join(out), encoding="utf-8")


if __name__ == "__main__":
    main(Path(sys.argv[1]), Path(sys.argv[2]))
