// Masks for names: '?' is any character, '*' any run of them, and a list has them separated by ';'.

#pragma once

#include "base/text/text.h"

namespace tessaro {

enum class eCase { Exact, Ignore };

bool MatchMask(std::u16string_view mask, std::u16string_view name, eCase letters);
// An empty list matches every name; an empty mask within a list only an empty name.
bool MatchMaskList(std::u16string_view masks, std::u16string_view name, eCase letters);

} // namespace tessaro
