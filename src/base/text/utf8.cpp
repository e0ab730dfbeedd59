#include "base/text/utf8.h"

#include "base/byte_view.h"
#include "base/text/text_builder.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr char32_t kFirstBeyondWide = 0x10000; // from here on a character takes a surrogate pair

constexpr bool IsHighSurrogate(char32_t unit) { return unit >= 0xD800 && unit < 0xDC00; }
constexpr bool IsLowSurrogate(char32_t unit) { return unit >= 0xDC00 && unit < 0xE000; }
constexpr bool IsKeptByte(char32_t unit) { return unit >= 0xDC80 && unit < 0xDD00; }

struct sSequence {
    char32_t value = 0;
    size_t length = 0; // 0: no lead byte with all that must follow it
};

sSequence SequenceAt(cByteView bytes, size_t at)
{
    const uint8_t lead = bytes.U8(at);
    const size_t length = lead < 0xC0 ? 0 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF8 ? 4 : 0;
    char32_t value = lead & (0x7Fu >> length);
    for (size_t i = 1; i < length; ++i) {
        const uint8_t next = bytes.U8(at + i);
        if ((next & 0xC0) != 0x80)
            return {};
        value = value << 6 | (next & 0x3F);
    }
    return {value, length};
}

bool IsInRange(sSequence sequence)
{
    return sequence.length < 4 || (sequence.value >= kFirstBeyondWide && sequence.value <= kLastCharacter);
}

// The shortest form of a character that may stand in UTF-8.
bool IsWellFormed(sSequence sequence)
{
    const bool isShortest = sequence.value >= (sequence.length == 2 ? 0x80 : 0x800);
    return isShortest && IsInRange(sequence) && !IsHighSurrogate(sequence.value) &&
           !IsLowSurrogate(sequence.value);
}

template <class Accepts>
_guardchar<char16_t> Decode(cByteView bytes, Accepts accepts, char16_t strayBytesFrom)
{
    if (std::all_of(bytes.begin(), bytes.end(), [](uint8_t byte) { return byte < 0x80; }))
        return {bytes.begin(), bytes.end()};

    cTextBuilder<char16_t> text;
    for (size_t at = 0; at < bytes.Size();) {
        const uint8_t byte = bytes.U8(at);
        if (byte < 0x80) {
            text.Add(byte);
            ++at;
            continue;
        }
        const sSequence sequence = SequenceAt(bytes, at);
        if (sequence.length == 0 || !accepts(sequence)) {
            text.Add(static_cast<char16_t>(strayBytesFrom + byte));
            ++at;
            continue;
        }
        text.AddCharacter(sequence.value);
        at += sequence.length;
    }
    return text.Take();
}

void Encode(cTextBuilder<char> &bytes, char32_t value)
{
    const auto add = [&](char32_t byte) { bytes.Add(static_cast<char>(byte)); };
    if (value < 0x80) {
        add(value);
        return;
    }
    // The lead byte has as many high bits set as there are bytes; each that follows has six bits of the
    // value.
    int following = value < 0x800 ? 1 : value < kFirstBeyondWide ? 2 : 3;
    add(0xFF00u >> (following + 1) | value >> 6 * following);
    while (following-- > 0)
        add(0x80 | (value >> 6 * following & 0x3F));
}

} // namespace

_guardchar<char16_t> Utf8ToWideText(std::string_view bytes) { return Decode(bytes, IsInRange, 0); }

_guardchar<char16_t> HostToWideText(std::string_view bytes) { return Decode(bytes, IsWellFormed, 0xDC00); }

_guardchar<char> WideToUtf8Text(std::u16string_view text)
{
    if (std::all_of(text.begin(), text.end(), [](char16_t unit) { return unit < 0x80; }))
        return {text.begin(), text.end()};

    cTextBuilder<char> bytes;
    for (const char16_t unit : text)
        Encode(bytes, unit);
    return bytes.Take();
}

_guardchar<char> WideToHostText(std::u16string_view text)
{
    cTextBuilder<char> bytes;
    for (size_t at = 0; at < text.size(); ++at) {
        const char16_t unit = text[at];
        if (IsHighSurrogate(unit) && at + 1 < text.size() && IsLowSurrogate(text[at + 1])) {
            ++at;
            Encode(bytes, kFirstBeyondWide + ((unit & 0x3FFu) << 10 | (text[at] & 0x3FFu)));
        } else if (IsKeptByte(unit)) {
            bytes.Add(static_cast<char>(unit & 0xFF));
        } else {
            Encode(bytes, unit);
        }
    }
    return bytes.Take();
}

} // namespace tessaro
