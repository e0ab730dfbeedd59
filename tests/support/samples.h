// Small files of many kinds, as the tools of their formats wrote them (tests/images/make_samples.py), and
// ways to put others together. Their bytes are kept in strings, which are easy to join and to cut.

#pragma once

#include "support/damage_rounds.h"
#include "support/images.h"

#include <map>
#include <random>
#include <sstream>
#include <string>

namespace tessaro {

// Of an image that holds them in the order of its list, each at the next multiple of 4096 bytes.
inline std::map<std::string, std::string> FilesOfImage(const std::string &imageName)
{
    std::map<std::string, std::string> files;
    const std::unique_ptr<cMemoryIO> image = OpenImage(imageName);
    size_t at = 0;
    for (const std::string &line : ListOfImage(imageName)) {
        std::string state, kind, name;
        size_t size = 0;
        std::istringstream(line) >> state >> kind >> name >> size;
        files[name] = cByteView(image->Bytes()).Sub(at, size).Text();
        at += (size + 4095) / 4096 * 4096;
    }
    return files;
}

inline const std::map<std::string, std::string> &Samples()
{
    static const auto samples = FilesOfImage("samples");
    return samples;
}
inline const std::string &Sample(const std::string &name) { return Samples().at(name); }

// With the zeros in it.
template <size_t Size> std::string Literal(const char (&bytes)[Size]) { return {bytes, Size - 1}; }

inline std::string LittleEndian(uint64_t number, size_t bytes)
{
    std::string text;
    for (; text.size() < bytes; number >>= 8)
        text += static_cast<char>(number);
    return text;
}
inline std::string BigEndian(uint64_t number, size_t bytes)
{
    const std::string text = LittleEndian(number, bytes);
    return {text.rbegin(), text.rend()};
}
inline std::string Wide(std::u16string_view text)
{
    return {reinterpret_cast<const char *>(text.data()), 2 * text.size()};
}

// Filled up with zeros to whole sectors.
inline std::string Sectors(std::string bytes)
{
    bytes.resize((bytes.size() + 511) / 512 * 512);
    return bytes;
}

// With the pieces written over it at their places; it grows as need be.
inline std::string Patched(std::string bytes, const std::map<size_t, std::string> &pieces)
{
    for (const auto &[at, piece] : pieces) {
        bytes.resize(std::max(bytes.size(), at + piece.size()));
        bytes.replace(at, piece.size(), piece);
    }
    return bytes;
}

// A few numbers are changed, more often in the headers at both ends, and to values that break sums.
inline std::string Damaged(std::string bytes, std::mt19937_64 &random)
{
    for (uint64_t left = 1 + random() % 6; left > 0; --left) {
        const size_t near = random() % std::min<size_t>(bytes.size(), random() % 2 == 0 ? 128 : 1024);
        const size_t places[] = {near, near & ~size_t{3}, bytes.size() - 1 - near, random() % bytes.size()};
        const uint64_t values[] = {0,       1, 8, UINT64_MAX, UINT64_MAX - random() % 64, random() % 4096,
                                   random()};
        const std::string number =
            (random() % 2 == 0 ? LittleEndian : BigEndian)(values[random() % 7], 1u << random() % 4);
        const size_t at = places[random() % 4];
        bytes.replace(at, number.size(), number.substr(0, bytes.size() - at));
    }
    return random() % 8 == 0 ? bytes.substr(0, 1 + random() % bytes.size()) : bytes;
}

} // namespace tessaro
