/*
 * Turns a printf-like pattern and a list of typed arguments into text. The formatter walks the
 * pattern once, front to back: plain stretches are copied, and at a '%' one directive is read, the
 * next argument taken and the Add overload for its type chosen. Numbers are first split into sign
 * and digits, so that zeros can go between them, and every shown argument ends in AddPadded, which
 * applies the width. Narrow patterns take the same path, converted to wide text and back.
 */
#include "base/text/format.h"

#include "base/text/utf8.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <optional>

namespace tessaro {
namespace {

// More than any screen or report has columns: a wrong pattern must not fill the memory.
constexpr size_t kMostPadding = 1000;

struct sDirective {
    bool isLeftAligned = false;
    bool isZeroPadded = false;
    bool hasBasePrefix = false;
    char positiveSign = 0; // '+' or a blank
    size_t width = 0;
    std::optional<size_t> precision;
    char16_t conversion = 0;

    bool Is(std::u16string_view conversions) const
    {
        // A pattern that ends within a directive leaves the conversion 0, which is in none of the
        // lists asked for here.
        return conversions.find(conversion) != conversions.npos;
    }
};

// The zeros that fill a number up to its width stand between its two halves.
struct sNumberText {
    std::string sign; // or "0x"
    std::string digits;
};

sNumberText IntegerText(const cFormatArgument::sInteger &value, const sDirective &directive)
{
    const int base = directive.Is(u"xXp") ? 16 : directive.Is(u"o") ? 8 : 10;
    sNumberText text;
    uint64_t magnitude = value.bits;
    if (directive.Is(u"xXpou")) {
        // The bits are sign-extended to 64, so they are cut back to the argument's own size: an
        // int of -1 under %x gives ffffffff, not sixteen f's.
        magnitude &= UINT64_MAX >> (64 - 8 * value.bytes);
        if (base == 16 && directive.hasBasePrefix && magnitude != 0)
            text.sign = "0x";
    } else if (value.isNegative) {
        // Negating the unsigned value also works for the least int64_t, whose magnitude of 2^63 no
        // int64_t can hold.
        magnitude = 0 - magnitude;
        text.sign = "-";
    } else if (directive.positiveSign) {
        text.sign = directive.positiveSign;
    }

    // The longest case is octal, where 64 bits take 22 digits.
    std::array<char, 24> digits;
    text.digits.assign(digits.data(), std::to_chars(digits.begin(), digits.end(), magnitude, base).ptr);
    const size_t least = std::min(directive.precision.value_or(0), kMostPadding);
    if (text.digits.size() < least)
        text.digits.insert(0, least - text.digits.size(), '0');
    return text;
}

sNumberText FloatText(double value, const sDirective &directive)
{
    // Whole numbers stay whole under a directive for integers.
    const int usual = directive.Is(u"fFeEgG") ? 6 : 15;
    // For the general format this counts significant digits: with 15 of them 1234567.0 under %d
    // shows as 1234567, with 6 it would be 1.23457e+06.
    const int precision =
        static_cast<int>(std::min<size_t>(directive.precision.value_or(usual), kMostPadding));
    const auto format = directive.Is(u"fF")   ? std::chars_format::fixed
                        : directive.Is(u"eE") ? std::chars_format::scientific
                                              : std::chars_format::general;
    // The worst case is 309 digits, the point and 1000 decimals, 1310 in all, so to_chars cannot
    // run out of room and its error is not looked at. Raising kMostPadding enlarges the buffer
    // with it.
    std::array<char, 310 + 2 + kMostPadding> digits; // the greatest number has 309 before its point
    char *end = std::to_chars(digits.begin(), digits.end(), std::abs(value), format, precision).ptr;

    sNumberText text{{}, std::string(digits.data(), end)};
    // The sign bit is asked instead of value < 0, so that a negative zero keeps its "-".
    if (std::signbit(value))
        text.sign = "-";
    else if (directive.positiveSign)
        text.sign = directive.positiveSign;
    return text;
}

class cFormatter {
public:
    cFormatter(std::u16string_view pattern, std::initializer_list<cFormatArgument> arguments)
        : rest_(pattern), argument_(arguments.begin()), lastArgument_(arguments.end())
    {
    }

    // Good for one call per object: it uses up the pattern and the arguments and moves the text
    // out.
    _guardchar<char16_t> Format()
    {
        while (!rest_.empty()) {
            const size_t plain = std::min(rest_.find(u'%'), rest_.size());
            text_ += rest_.substr(0, plain);
            rest_.remove_prefix(plain);
            if (!rest_.empty())
                AddDirective();
        }
        return std::move(text_);
    }

private:
    void AddDirective()
    {
        // Kept from before the reading, because ReadDirective shortens rest_; the difference in
        // size is the length of an unknown directive, which is then copied unchanged.
        const std::u16string_view written = rest_;
        const sDirective directive = ReadDirective();
        if (directive.conversion == u'%')
            text_ += u'%';
        else if (!directive.Is(u"diuxXofFeEgGsScCp"))
            text_ += written.substr(0, written.size() - rest_.size());
        else if (const cFormatArgument *argument = NextArgument())
            std::visit([&](const auto &value) { Add(value, directive); }, argument->Value());
    }

    sDirective ReadDirective()
    {
        sDirective directive;
        rest_.remove_prefix(1);
        for (; rest_.find_first_of(u"-+ #0") == 0; rest_.remove_prefix(1)) {
            switch (rest_.front()) {
            case u'-':
                directive.isLeftAligned = true;
                break;
            case u'0':
                directive.isZeroPadded = true;
                break;
            case u'#':
                directive.hasBasePrefix = true;
                break;
            case u'+':
                directive.positiveSign = '+';
                break;
            default:
                // Only the blank gets here. It does not replace a '+' read before it, and a later
                // '+' replaces it, so '+' wins in either order.
                directive.positiveSign = directive.positiveSign ? directive.positiveSign : ' ';
            }
        }
        // Width comes before precision and both before the value, so "%*.*f" takes its three
        // arguments in that order.
        directive.width = std::min(ReadNumber(), kMostPadding);
        if (Skip(u"."))
            directive.precision = ReadNumber();
        // Takes any number of prefixes in any order; "lld" loses its two l's one after the other.
        while (Skip(u"I64") || Skip(u"h") || Skip(u"l") || Skip(u"z")) {
        }
        if (!rest_.empty()) {
            directive.conversion = rest_.front();
            rest_.remove_prefix(1);
        }
        return directive;
    }

    // Digits, or the argument for which "*" stands.
    size_t ReadNumber()
    {
        constexpr size_t kMost = INT32_MAX;
        if (Skip(u"*")) {
            const cFormatArgument *argument = NextArgument();
            const auto *value =
                argument ? std::get_if<cFormatArgument::sInteger>(&argument->Value()) : nullptr;
            // The "*" uses up its argument even if that is no integer, and then counts as 0.
            return value && !value->isNegative ? std::min<size_t>(value->bits, kMost) : 0;
        }
        size_t number = 0;
        // Limited after each digit, so a long run of digits stays at INT32_MAX instead of growing
        // until it wraps.
        for (; !rest_.empty() && rest_.front() >= u'0' && rest_.front() <= u'9'; rest_.remove_prefix(1))
            number = std::min<size_t>(number * 10 + (rest_.front() - u'0'), kMost);
        return number;
    }

    bool Skip(std::u16string_view token)
    {
        const bool isThere = rest_.starts_with(token);
        if (isThere)
            rest_.remove_prefix(token.size());
        return isThere;
    }

    // Values and "*" draw on the same sequence. At its end the pointer stays put, so further calls
    // keep returning null.
    const cFormatArgument *NextArgument() { return argument_ == lastArgument_ ? nullptr : argument_++; }

    void Add(const cFormatArgument::sInteger &value, const sDirective &directive)
    {
        // Any integer can be shown as a character, but %s does so only for a real character type:
        // 65 under %s is "65", 'A' under %s is "A".
        if (directive.Is(u"cC") || (value.isCharacter && directive.Is(u"sS"))) {
            const auto unit = static_cast<char16_t>(value.bits);
            const auto byte = static_cast<char>(value.bits);
            const bool isNarrow = value.isCharacter && value.bytes == 1;
            // A narrow character may lie outside ASCII and has to be converted like host text;
            // other integers are taken as one UTF-16 unit.
            AddPadded(isNarrow ? HostToWideText({&byte, 1}) : std::u16string(1, unit), directive);
        } else if (directive.Is(u"fFeEgG")) {
            // The bits of a negative number are a huge unsigned value, so its magnitude is
            // converted and then negated.
            Add(value.isNegative ? -static_cast<double>(0 - value.bits) : static_cast<double>(value.bits),
                directive);
        } else {
            // As in C, a precision switches the 0 flag off for integers: "%06.3d" of 42 gives
            // three blanks and "042".
            AddNumber(IntegerText(value, directive), directive, !directive.precision);
        }
    }

    void Add(double value, const sDirective &directive)
    {
        // Infinity and NaN are filled with blanks, since zeros before "inf" would make no number.
        AddNumber(FloatText(value, directive), directive, std::isfinite(value));
    }

    // Converted before it is cut, so the precision counts UTF-16 units and not bytes.
    void Add(std::string_view text, const sDirective &directive) { Add(HostToWideText(text), directive); }

    void Add(std::u16string_view text, const sDirective &directive)
    {
        AddPadded(text.substr(0, directive.precision.value_or(text.size())), directive);
    }

    void AddNumber(sNumberText number, const sDirective &directive, bool mayTakeZeros)
    {
        // The sign counts towards the width: "%06d" of -42 has length 3 and gets three zeros,
        // "-00042"; "%#06x" of 255 gives "0x00ff".
        const size_t length = number.sign.size() + number.digits.size();
        if (directive.isZeroPadded && mayTakeZeros && !directive.isLeftAligned && length < directive.width)
            number.digits.insert(0, directive.width - length, '0');

        std::string text = number.sign + number.digits;
        // Covers the prefix, the exponent and "inf" as well: "%#X" of 255 gives "0XFF".
        if (directive.Is(u"XEFG"))
            std::transform(text.begin(), text.end(), text.begin(), [](char c) {
                return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
            });
        AddPadded(std::u16string(text.begin(), text.end()), directive);
    }

    void AddPadded(std::u16string_view text, const sDirective &directive)
    {
        // The min keeps the unsigned subtraction from wrapping when the text is longer than the
        // width; it is then shown whole, without blanks.
        const size_t blanks = directive.width - std::min(directive.width, text.size());
        if (!directive.isLeftAligned)
            text_.append(blanks, u' ');
        text_ += text;
        if (directive.isLeftAligned)
            text_.append(blanks, u' ');
    }

    // What is still unread of the pattern; reading always takes from its front.
    std::u16string_view rest_;
    // Points into the caller's list, which must outlive the formatter.
    const cFormatArgument *argument_;
    const cFormatArgument *lastArgument_;
    _guardchar<char16_t> text_;
};

} // namespace

_guardchar<char16_t> FormatArguments(std::u16string_view pattern,
                                     std::initializer_list<cFormatArgument> arguments)
{
    return cFormatter(pattern, arguments).Format();
}

_guardchar<char> FormatArguments(std::string_view pattern, std::initializer_list<cFormatArgument> arguments)
{
    // Host text comes back to the same bytes, whatever they are.
    return WideToHostText(FormatArguments(HostToWideText(pattern), arguments));
}

} // namespace tessaro
