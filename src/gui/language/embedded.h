// What the build made of resources/texts.

#pragma once

#include "gui/language/language.h"

namespace tessaro::embedded {

struct sLanguage {
    std::u16string_view code;
    std::u16string_view shortCode;
    std::u16string_view nativeName;
};

// By their number.
std::span<const sLanguage> Languages();
std::span<const cLibLang> Modules();

} // namespace tessaro::embedded
