// Texts as other programs write them into files: web pages, addresses, mails.

#pragma once

#include "base/text/text.h"

#include <cstdint>
#include <vector>

namespace tessaro {

// Resolves "&amp;" and "&#233;". The text ends before a reference that cannot be resolved: it becomes the
// name of a file, where half a reference helps nobody.
_guardchar<char16_t> DecodeHtmlText(std::string_view bytes, int codePage);

// Resolves "%20", up to the first "%" that two hexadecimal digits do not follow.
_guardchar<char> DecodePercentText(std::string_view text);

// The bytes up to the first character that is not of the alphabet, as padding and line ends are not.
std::vector<uint8_t> DecodeBase64(std::string_view text);

// The value of a mail's header line, with its "=?utf-8?B?w6k=?=" and "&#233;" resolved. What cannot be
// decoded stands as it was written; the code page is for all that declares none.
_guardchar<char16_t> DecodeMailHeaderText(std::string_view bytes, int codePage);

// The moment of "Tue, 3 Mar 2015 10:20:30 +0100" in local time, or 0.
uint32_t ParseMailDate(std::string_view text);

} // namespace tessaro
