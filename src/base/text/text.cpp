#include "base/text/text.h"

#include <algorithm>

namespace tessaro {
namespace {

template <class View> View TrimmedAtStart(View text)
{
    text.remove_prefix(
        static_cast<size_t>(std::find_if_not(text.begin(), text.end(), IsBlank) - text.begin()));
    return text;
}

template <class View> View TrimmedAtEnd(View text)
{
    text.remove_suffix(
        static_cast<size_t>(std::find_if_not(text.rbegin(), text.rend(), IsBlank) - text.rbegin()));
    return text;
}

} // namespace

std::string_view UpToZero(std::string_view text) { return text.substr(0, text.find('\0')); }
std::u16string_view UpToZero(std::u16string_view text) { return text.substr(0, text.find(u'\0')); }

std::string_view TrimStart(std::string_view text) { return TrimmedAtStart(text); }
std::u16string_view TrimStart(std::u16string_view text) { return TrimmedAtStart(text); }
std::string_view TrimEnd(std::string_view text) { return TrimmedAtEnd(text); }
std::u16string_view TrimEnd(std::u16string_view text) { return TrimmedAtEnd(text); }

} // namespace tessaro
