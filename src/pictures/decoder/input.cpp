/*
 * Gives views of the input through one window, which is either the whole block of memory or the
 * piece fetched last. All reading ends in Get: Take advances the position by what came, and Read
 * and NextByte build on Take.
 */
#include "pictures/decoder/input.h"

#include <algorithm>
#include <cstdio>

namespace tessaro {

cByteView cPictureInput::Get(uint64_t at, uint64_t length)
{
    constexpr uint64_t kLeast = 64 << 10;
    constexpr uint64_t kMost = 1 << 30;
    if (at >= size_)
        return {};
    length = std::min({length, size_ - at, kMost});
    if (fetch_ && (at < windowAt_ || !window_.Has(at - windowAt_, length))) {
        // Fetches at least 64 KiB where the file has them, so that NextByte rarely costs a fetch:
        // one byte wanted at 0 of 100,000 brings 65,536.
        fetched_.resize(std::min(std::max(length, kLeast), size_ - at));
        window_ = {fetched_.data(), fetch_(at, fetched_)};
        windowAt_ = at;
    }
    return window_.Sub(at - windowAt_, length);
}

std::vector<uint8_t> cPictureInput::Copy(uint64_t at, uint64_t length)
{
    const cByteView bytes = Get(at, length);
    return {bytes.begin(), bytes.end()};
}

uint64_t cPictureInput::Seek(int64_t distance, int origin)
{
    // A negative distance wraps around as unsigned and the sum wraps back: 100 and -4 give 96.
    return position_ = (origin == SEEK_CUR ? position_ : origin == SEEK_END ? size_ : 0) + uint64_t(distance);
}

cByteView cPictureInput::Take(uint64_t length)
{
    const cByteView bytes = Get(position_, length);
    position_ += bytes.Size();
    return bytes;
}

size_t cPictureInput::Read(void *buffer, size_t length)
{
    const cByteView bytes = Take(length);
    std::ranges::copy(bytes, static_cast<uint8_t *>(buffer));
    return bytes.Size();
}

int cPictureInput::NextByte()
{
    const cByteView byte = Take(1);
    return byte.IsEmpty() ? kEnd : byte.U8(0);
}

} // namespace tessaro
