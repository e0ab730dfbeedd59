// Makes a text character by character: short ones with a single allocation of the right size.

#pragma once

#include "base/text.h"

#include <array>

namespace tessaro {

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
