// Texts made from patterns, in the manner of printf: FormatWideText(u"%s: %lld bytes", name, size).
//
// Patterns also come from language packs, so none of them can do harm. Every argument knows its own type: the
// length prefixes (h, l, ll, I64, z) are read and mean nothing, and texts and characters may be wide or
// narrow in either kind of pattern. A directive that does not suit its argument shows the argument as it is,
// one that has none left shows nothing, and an unknown one stands as it was written.
//
// Directives: d i u x X o  f F e E g G  s S c C  p %; flags, width and precision as in C, "*" included. The
// decimal sign is always a point.

#pragma once

#include "base/text/text.h"

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <type_traits>
#include <variant>

namespace tessaro {

// One argument of a pattern. Lives no longer than the text that it was made from.
class cFormatArgument {
public:
    struct sInteger {
        uint64_t bits; // sign-extended
        int bytes;
        bool isNegative;
        bool isCharacter;
    };

    template <std::integral Integer>
    cFormatArgument(Integer value)
        : value_(sInteger{static_cast<uint64_t>(value), sizeof(Integer), value < Integer{},
                          IsCharacter<Integer>})
    {
    }
    template <std::floating_point Float> cFormatArgument(Float value) : value_(static_cast<double>(value)) {}
    cFormatArgument(std::string_view text) : value_(text) {}
    cFormatArgument(std::u16string_view text) : value_(text) {}
    cFormatArgument(const std::string &text) : value_(std::string_view(text)) {}
    cFormatArgument(const std::u16string &text) : value_(std::u16string_view(text)) {}
    cFormatArgument(const char *text) : value_(text ? std::string_view(text) : std::string_view()) {}
    cFormatArgument(const char16_t *text) : value_(text ? std::u16string_view(text) : std::u16string_view())
    {
    }
    cFormatArgument(const void *address) : cFormatArgument(reinterpret_cast<uintptr_t>(address)) {}

    const auto &Value() const { return value_; }

private:
    template <class Integer>
    static constexpr bool IsCharacter = std::is_same_v<Integer, char> || std::is_same_v<Integer, char16_t>;

    std::variant<sInteger, double, std::string_view, std::u16string_view> value_;
};

_guardchar<char16_t> FormatArguments(std::u16string_view pattern,
                                     std::initializer_list<cFormatArgument> arguments);
_guardchar<char> FormatArguments(std::string_view pattern, std::initializer_list<cFormatArgument> arguments);

template <class... Arguments>
_guardchar<char16_t> FormatWideText(std::u16string_view pattern, const Arguments &...arguments)
{
    return FormatArguments(pattern, {arguments...});
}

template <class... Arguments>
_guardchar<char> FormatText(std::string_view pattern, const Arguments &...arguments)
{
    return FormatArguments(pattern, {arguments...});
}

} // namespace tessaro
