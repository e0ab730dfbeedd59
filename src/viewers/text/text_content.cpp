#include "viewers/text/text_content.h"

#include "viewers/text/text_lines.h"

#include <algorithm>
#include <vector>

namespace tessaro {
namespace {

// The text before its padding; nothing when it is none.
template <class Char> std::optional<std::basic_string_view<Char>> FindText(std::basic_string_view<Char> all)
{
    constexpr size_t kLongestWord = 511;
    constexpr unsigned kEndMark = 26; // of DOS
    size_t word = 0;
    for (size_t at = 0; at < all.size(); ++at) {
        const unsigned next = std::make_unsigned_t<Char>(all[at]);
        const bool isBlank = next == '\t' || next == '\n' || next == '\r' || next == ' ';
        const bool isRestOfLetter = sizeof(Char) == 1 && (next & 0xC0) == 0x80; // in UTF-8
        // In UTF-8 the letters of Chinese and Japanese have these first bytes.
        const bool isWord =
            sizeof(Char) == 1 ? next >= 0xE3 && next <= 0xE9 : BeginsWord(static_cast<char16_t>(next));
        word = isBlank || isWord ? 0 : word + !isRestOfLetter;
        if (word > kLongestWord)
            return std::nullopt;
        if ((next == 0 && at > 0) || (next == kEndMark && sizeof(Char) == 1))
            return all.find_first_not_of(Char{}, at + 1) == all.npos ? std::optional(all.substr(0, at))
                                                                     : std::nullopt;
        if ((next < ' ' && !isBlank && next != '\f') || next == 0xFEFF || next >= 0xFFFE)
            return std::nullopt;
    }
    return all;
}

} // namespace

std::optional<sTextContent> DetectTextContent(cFileIOTarget &stream, size_t limit)
{
    std::vector<uint8_t> buffer(std::min<uint64_t>(stream.GetSize(), limit));
    if (!stream.Seek(0) || !stream.ReadExact(buffer))
        return std::nullopt;
    const cByteView bytes = buffer;
    sTextContent content;

    const bool isBigEndian = bytes.StartsWith("\xFE\xFF");
    if (bytes.Size() >= 3 && (isBigEndian || bytes.StartsWith("\xFF\xFE"))) {
        std::u16string wide = bytes.Sub(2).WideText();
        if (isBigEndian)
            std::ranges::transform(wide, wide.begin(), [](char16_t c) { return char16_t(c << 8 | c >> 8); });
        const std::optional<std::u16string_view> text = FindText<char16_t>(wide);
        if (!text)
            return std::nullopt;
        content.wide = *text;
        return content;
    }

    content.hasUtf8Signature = bytes.StartsWith("\xEF\xBB\xBF");
    const std::optional<std::string_view> text = FindText(bytes.Sub(content.hasUtf8Signature ? 3 : 0).Text());
    if (!text)
        return std::nullopt;
    content.bytes = *text;
    return content;
}

} // namespace tessaro
