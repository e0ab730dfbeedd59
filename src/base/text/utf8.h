// UTF-8 in and out of wide text. None of these fails: whatever the bytes are, they give a text.
//
// There are two forms, each with its way back:
//
//   Utf8ToWideText, WideToUtf8Text   what disks hold, and this program's keys and stored files
//   HostToWideText, WideToHostText   names on this machine, and whatever a person reads

#pragma once

#include "base/text/text.h"

namespace tessaro {

// A byte that belongs to no sequence gives the Latin-1 character of its value: names from before UTF-8 stay
// readable. Zeros are characters like any other.
_guardchar<char16_t> Utf8ToWideText(std::string_view bytes);

// Every unit by itself, so the two halves of a surrogate pair take three bytes each. Utf8ToWideText joins
// them again.
_guardchar<char> WideToUtf8Text(std::u16string_view text);

// A name that is not UTF-8 still comes back to the very same bytes: those that belong to no sequence are kept
// as the lone surrogates U+DC80 to U+DCFF.
_guardchar<char16_t> HostToWideText(std::string_view bytes);

// UTF-8 as everyone else reads it: surrogate pairs take four bytes.
_guardchar<char> WideToHostText(std::u16string_view text);

} // namespace tessaro
