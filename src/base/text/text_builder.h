// Makes a text character by character: short ones with a single allocation of the right size.

#pragma once

#include "base/text/text.h"

#include <array>
#include <type_traits>

namespace tessaro {

constexpr char32_t kLastCharacter = 0x10FFFF;

template <class Char> class cTextBuilder {
public:
    void Add(Char character)
    {
        if (used_ == piece_.size()) [[unlikely]]
            Flush();
        piece_[used_++] = character;
    }

    void Add(std::basic_string_view<Char> text)
    {
        Flush();
        text_ += text;
    }

    // A character beyond U+FFFF takes a surrogate pair.
    void AddCharacter(char32_t character) requires std::is_same_v<Char, char16_t>
    {
        if (character > 0xFFFF) {
            Add(static_cast<char16_t>(0xD7C0 + (character >> 10)));
            character = 0xDC00 + (character & 0x3FF);
        }
        Add(static_cast<char16_t>(character));
    }

    _guardchar<Char> Take()
    {
        Flush();
        return std::move(text_);
    }

private:
    void Flush()
    {
        text_.append(piece_.data(), used_);
        used_ = 0;
    }

    std::array<Char, 256> piece_;
    size_t used_ = 0;
    _guardchar<Char> text_;
};

} // namespace tessaro
