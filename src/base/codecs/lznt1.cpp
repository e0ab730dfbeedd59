#include "base/codecs/lznt1.h"

#include <algorithm>
#include <cstring>

namespace tessaro {
namespace {

constexpr size_t kChunkSize = 4096;

// Writes a chunk. Whatever it repeats lies in the same chunk.
class cChunk {
public:
    explicit cChunk(uint8_t *output) : output_(output) {}

    // False at damage; what came before it stays.
    bool Decode(cByteView data);
    size_t GetSize() const { return size_; }

private:
    bool Repeat(uint32_t token);

    uint8_t *output_;
    size_t size_ = 0;
    // How far a repetition can reach back; the more bits that takes, the fewer are left for its length.
    size_t reach_ = 16;
    int lengthBits_ = 12;
};

bool cChunk::Decode(cByteView data)
{
    const uint8_t *in = data.begin();
    const uint8_t *const end = data.end();
    while (in < end) {
        uint32_t flags = *in++;
        if (flags == 0 && end - in >= 8 && size_ + 8 <= kChunkSize) {
            std::memcpy(output_ + size_, in, 8);
            size_ += 8;
            in += 8;
            continue;
        }
        for (int item = 0; item < 8 && in < end; ++item, flags >>= 1) {
            if ((flags & 1) != 0) {
                if (end - in < 2 || !Repeat(static_cast<uint32_t>(in[0] | in[1] << 8)))
                    return false;
                in += 2;
            } else {
                if (size_ == kChunkSize)
                    return false;
                output_[size_++] = *in++;
            }
        }
    }
    return true;
}

bool cChunk::Repeat(uint32_t token)
{
    while (size_ > reach_) {
        reach_ *= 2;
        --lengthBits_;
    }
    size_t distance = (token >> lengthBits_) + 1;
    size_t length = (token & ((1u << lengthBits_) - 1)) + 3;
    if (distance > size_ || length > kChunkSize - size_)
        return false;

    uint8_t *to = output_ + size_;
    const uint8_t *from = to - distance;
    size_ += length;
    // Most are short. Whole words may write too much, which the next item mends.
    if (distance >= 8 && size_ + 8 <= kChunkSize) {
        for (size_t i = 0; i < length; i += 8)
            std::memcpy(to + i, from + i, 8);
        return true;
    }
    // What repeats itself can be copied from what was just written: the distance doubles with every step.
    for (; length > distance; distance *= 2) {
        std::memcpy(to, from, distance);
        to += distance;
        length -= distance;
    }
    std::memcpy(to, from, length);
    return true;
}

} // namespace

size_t DecompressLznt1(cByteView stream, std::span<uint8_t> output)
{
    size_t done = 0;
    while (output.size() - done >= kChunkSize && stream.U16(0) != 0) {
        const uint16_t header = stream.U16(0);
        const size_t length = (header & 0xFFF) + 1;
        const cByteView data = stream.Sub(2, length);
        uint8_t *const chunkStart = output.data() + done;
        if (data.Size() < length)
            break;
        if ((header & 0x8000) == 0) {
            if (length != kChunkSize)
                break;
            std::copy(data.begin(), data.end(), chunkStart);
        } else {
            cChunk chunk(chunkStart);
            if (!chunk.Decode(data))
                return done + chunk.GetSize();
            std::fill(chunkStart + chunk.GetSize(), chunkStart + kChunkSize, uint8_t{0});
        }
        done += kChunkSize;
        stream = stream.Sub(2 + length);
    }
    return done;
}

} // namespace tessaro
