#include "base/byte_pattern.h"

#include "base/guards/exception.h"
#include "base/text/code_pages.h"
#include "base/text/letter_case.h"
#include "base/text/numbers.h"
#include "base/text/utf8.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <ranges>

namespace tessaro {
namespace {

using cItem = cBytePattern::cItem;
using cItems = std::vector<cItem>;

constexpr int kAnyDigit = 255;
constexpr int kLowBytes = -1; // beside the code pages: the low 8 bits of each character
constexpr int kUtf16CodePage = 1200;

void AddNibblePair(cItem &item, int high, int low)
{
    for (int value = 0; value < 256; ++value) {
        if ((high == kAnyDigit || high == value / 16) && (low == kAnyDigit || low == value % 16))
            item.set(size_t(value));
    }
}

// One character, which may be a surrogate pair. Empty when the encoding lacks it.
std::string Encode(std::u16string_view character, int codePage)
{
    if (codePage == kLowBytes)
        return character[0] < 256 ? std::string(1, char(character[0])) : std::string();
    if (codePage == kUtf16CodePage)
        return {reinterpret_cast<const char *>(character.data()), 2 * character.size()};
    if (codePage == kUtf8CodePage)
        return WideToHostText(character);
    const std::string bytes = WideToMultiByteText(character, codePage);
    return MultiByteToWideText(bytes, codePage) == character ? bytes : std::string();
}

bool AppendText(cItems &items, std::u16string_view text, int codePage, bool isCaseSensitive)
{
    while (!text.empty()) {
        const bool isPair = text.size() > 1 && (text[0] & 0xFC00) == 0xD800 && (text[1] & 0xFC00) == 0xDC00;
        const std::u16string_view character = text.substr(0, isPair ? 2 : 1);
        text.remove_prefix(character.size());

        std::vector<std::string> forms{Encode(character, codePage)};
        if (forms[0].empty())
            return false;
        if (!isCaseSensitive && !isPair) {
            for (const char16_t other : {FoldCharLower(character[0]), FoldCharUpper(character[0])})
                forms.push_back(Encode({&other, 1}, codePage));
        }
        for (size_t i = 0; i < forms[0].size(); ++i) {
            cItem &item = items.emplace_back();
            for (const std::string &form : forms) {
                if (form.size() == forms[0].size()) // a longer one would shift all that follows
                    item.set(uint8_t(form[i]));
            }
        }
    }
    return true;
}

class cPatternParser {
public:
    explicit cPatternParser(std::u16string_view text) : rest_(text) {}

    std::optional<cItems> Parse()
    {
        while (!rest_.empty()) {
            if (!ParseForm() || items_.size() > cBytePattern::kMostItems)
                return std::nullopt;
        }
        return std::move(items_);
    }

private:
    bool ParseForm();
    bool ParseGap();
    bool ParseSet();
    bool ParseMasked();
    bool ParseString(char16_t quote, int codePage);

    bool Skip(char16_t character);
    std::optional<int> TakeDigit();
    bool TakeByte(cItem &item);
    bool TakeExcluded(cItem &item);
    // What stands before the next such character, which is passed too.
    std::optional<std::u16string_view> TakeUpTo(char16_t end);

    std::u16string_view rest_;
    cItems items_;
    bool isCaseSensitive_ = true;
};

bool cPatternParser::Skip(char16_t character)
{
    const bool isThere = rest_.starts_with(character);
    rest_.remove_prefix(isThere ? 1 : 0);
    return isThere;
}

std::optional<std::u16string_view> cPatternParser::TakeUpTo(char16_t end)
{
    const size_t length = rest_.find(end);
    if (length == rest_.npos)
        return std::nullopt;
    const std::u16string_view taken = rest_.substr(0, length);
    rest_.remove_prefix(length + 1);
    return taken;
}

std::optional<int> cPatternParser::TakeDigit()
{
    const int digit = rest_.empty() ? -1 : rest_[0] == u'?' ? kAnyDigit : HexDigitValue(rest_[0]);
    if (digit < 0)
        return std::nullopt;
    rest_.remove_prefix(1);
    return digit;
}

bool cPatternParser::TakeByte(cItem &item)
{
    const std::optional<int> first = TakeDigit();
    if (!first)
        return false;
    const std::optional<int> second = TakeDigit();
    AddNibblePair(item, second ? *first : 0, second.value_or(*first));
    return true;
}

// Behind the first '!'.
bool cPatternParser::TakeExcluded(cItem &item)
{
    cItem excluded;
    if (!TakeByte(excluded) || excluded.count() != 1 || !Skip(u'!'))
        return false;
    item &= ~excluded;
    return true;
}

bool cPatternParser::ParseForm()
{
    if (cItem item; TakeByte(item)) {
        items_.push_back(item);
        return true;
    }
    const char16_t sign = rest_[0];
    rest_.remove_prefix(1);
    switch (sign) {
    case u' ':
        return true;
    case u'+':
    case u'-':
        isCaseSensitive_ = sign == u'+';
        return true;
    case u'*':
        return ParseGap();
    case u'!':
        return TakeExcluded(items_.emplace_back().set());
    case u'{':
        return ParseSet();
    case u'[':
        return ParseMasked();
    case u'\'':
        return ParseString(sign, kLowBytes);
    case u'"':
        return ParseString(sign, kUtf16CodePage);
    case u'`':
        return ParseString(sign, kUtf8CodePage);
    default:
        return false;
    }
}

bool cPatternParser::ParseGap()
{
    const std::u16string_view number = TakeUpTo(u'*').value_or(u"");
    const int64_t count = number.size() <= 6 ? ParseWholeNumber(number).value_or(0) : 0;
    if (count < 1 || count > 16383)
        return false;
    items_.insert(items_.end(), size_t(count), cItem().set());
    return true;
}

bool cPatternParser::ParseSet()
{
    const auto skipBlanks = [this] { rest_ = TrimStart(rest_); };
    cItem &item = items_.emplace_back();
    if (Skip(u'}'))
        return true;
    do {
        skipBlanks();
        if (!(Skip(u'!') ? TakeExcluded(item) : TakeByte(item)))
            return false;
        skipBlanks();
    } while (Skip(u','));
    return Skip(u'}');
}

bool cPatternParser::ParseMasked()
{
    const auto values = ParseHexString(TakeUpTo(u'/').value_or(u""));
    const auto masks = ParseHexString(TakeUpTo(u']').value_or(u""));
    if (!values || !masks || values->size() != masks->size())
        return false;
    for (size_t i = 0; i < values->size(); ++i) {
        cItem &item = items_.emplace_back();
        for (size_t value = 0; value < 256; ++value)
            item[value] = (value & (*masks)[i]) == (*values)[i];
    }
    return true;
}

bool cPatternParser::ParseString(char16_t quote, int codePage)
{
    _guardchar<char16_t> text;
    for (;;) {
        const std::optional<std::u16string_view> piece = TakeUpTo(quote);
        if (!piece)
            return false;
        text += *piece;
        if (!piece->ends_with(u'\\'))
            break;
        text.back() = quote;
    }
    if (codePage == kLowBytes) {
        for (char16_t &character : text)
            character &= 0xFF;
    }
    return !text.empty() && AppendText(items_, text, codePage, isCaseSensitive_);
}

} // namespace

std::optional<std::vector<uint8_t>> ParseHexString(std::u16string_view text)
{
    std::vector<uint8_t> bytes;
    bool isHalf = false;
    for (const char16_t character : text) {
        if (IsBlank(character)) {
            isHalf = false;
            continue;
        }
        const int digit = HexDigitValue(character);
        if (digit < 0)
            return std::nullopt;
        if (!isHalf)
            bytes.push_back(0);
        bytes.back() = uint8_t(bytes.back() * 16 + digit);
        isHalf = !isHalf;
    }
    return bytes.empty() ? std::nullopt : std::optional(std::move(bytes));
}

// --- Making one

bool cBytePattern::Parse(std::u16string_view text) { return Take(cPatternParser(text).Parse()); }

bool cBytePattern::ParseHex(std::u16string_view text)
{
    cItems items;
    for (const uint8_t byte : ParseHexString(text).value_or(std::vector<uint8_t>{}))
        items.emplace_back().set(byte);
    return Take(std::move(items));
}

bool cBytePattern::ParseText(std::u16string_view text, int encoding, bool isCaseSensitive)
{
    const std::optional<int> codePage = encoding == kUtf16 ? kUtf16CodePage : CodePageAtIndex(encoding - 1);
    cItems items;
    if (!codePage || !AppendText(items, text, *codePage, isCaseSensitive))
        return Take(std::nullopt);
    return Take(std::move(items));
}

bool cBytePattern::Take(std::optional<cItems> items)
{
    items_ = items && items->size() <= kMostItems ? std::move(*items) : cItems{};
    if (items_.empty())
        return false;

    // Disks are full of 00 and FF.
    const auto commonness = [this](size_t index) {
        const cItem &item = items_[index];
        return item.count() + (item[0] || item[0xFF] ? 16 : 0);
    };
    std::array<size_t, 2> rarest{};
    std::ranges::partial_sort_copy(std::views::iota(size_t{0}, items_.size()), rarest, {}, commonness,
                                   commonness);
    anchors_ = {MakeAnchor(rarest[0]), MakeAnchor(rarest[1])};
    return true;
}

cBytePattern::sAnchor cBytePattern::MakeAnchor(size_t index) const
{
    uint8_t inAll = 0xFF;
    uint8_t inAny = 0;
    for (size_t value = 0; value < 256; ++value) {
        if (items_[index][value]) {
            inAll &= uint8_t(value);
            inAny |= uint8_t(value);
        }
    }
    return {index, uint8_t(~(inAll ^ inAny)), inAll};
}

const cItem &cBytePattern::ItemAt(size_t index) const
{
    if (index >= items_.size())
        throw cException("_typebuf::Out of bounds");
    return items_[index];
}

// --- Matching

bool cBytePattern::Matches(cByteView bytes) const
{
    return !items_.empty() && bytes.Size() >= items_.size() && MatchesAt(bytes.Data());
}

// An anchor first: most candidates fail there, however long the run of wildcards before it.
inline bool cBytePattern::MatchesAt(const uint8_t *first) const
{
    const size_t anchor = anchors_[0].index;
    return items_[anchor][first[anchor]] &&
           std::equal(items_.begin(), items_.end(), first,
                      [](const cItem &item, uint8_t byte) { return item[byte]; });
}

// Rules out many positions at a time, by the bytes that would stand at the two anchors.
class cBytePattern::cSieve {
public:
    static constexpr size_t kWidth = 32;

    explicit cSieve(const std::array<sAnchor, 2> &anchors) : anchors_(anchors) {}

    // Of the kWidth positions from `first` on, at each of which there must be room for the pattern.
    bool PassesAny(const uint8_t *first) const
    {
        const auto halves =
            std::bit_cast<std::array<uint64_t, 2>>(Passes(first) | Passes(first + sizeof(cLanes)));
        return (halves[0] | halves[1]) != 0;
    }

private:
    using cLanes = int8_t __attribute__((vector_size(kWidth / 2)));

    static cLanes HasBits(const uint8_t *first, const sAnchor &anchor)
    {
        cLanes bytes;
        std::memcpy(&bytes, first + anchor.index, sizeof(bytes));
        return (bytes & int8_t(anchor.mask)) == int8_t(anchor.bits);
    }
    cLanes Passes(const uint8_t *first) const
    {
        return HasBits(first, anchors_[0]) & HasBits(first, anchors_[1]);
    }

    const std::array<sAnchor, 2> anchors_;
};

std::optional<size_t> cBytePattern::FindFirst(cByteView bytes) const
{
    if (items_.empty() || bytes.Size() < items_.size())
        return std::nullopt;
    const cSieve sieve(anchors_);
    const size_t count = bytes.Size() - items_.size() + 1;
    for (size_t at = 0; at < count;) {
        while (count - at >= cSieve::kWidth && !sieve.PassesAny(bytes.Data() + at))
            at += cSieve::kWidth;
        for (const size_t end = std::min(at + cSieve::kWidth, count); at < end; ++at) {
            if (MatchesAt(bytes.Data() + at))
                return at;
        }
    }
    return std::nullopt;
}

std::optional<size_t> cBytePattern::FindLast(cByteView bytes) const
{
    if (items_.empty() || bytes.Size() < items_.size())
        return std::nullopt;
    const cSieve sieve(anchors_);
    for (size_t end = bytes.Size() - items_.size() + 1; end > 0;) {
        while (end >= cSieve::kWidth && !sieve.PassesAny(bytes.Data() + end - cSieve::kWidth))
            end -= cSieve::kWidth;
        for (const size_t first = end - std::min(end, cSieve::kWidth); end > first;) {
            if (MatchesAt(bytes.Data() + --end))
                return end;
        }
    }
    return std::nullopt;
}

} // namespace tessaro
