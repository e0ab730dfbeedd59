#include "base/bit_map.h"

#include <algorithm>
#include <bit>

namespace tessaro {
namespace {

constexpr uint64_t kAllOnes = UINT64_MAX;

// The bytes are worked on as 64-bit words, which keep bit i at bit i % 64 of word i / 64.
static_assert(std::endian::native == std::endian::little);

constexpr uint64_t Bit(uint64_t index) { return uint64_t{1} << (index % 64); }

// Shows the words that hold the bits [first, end): the first and the last one to `edge`, with the mask of
// their bits, and the range of whole words between them to `middle`.
template <class Edge, class Middle> void VisitWords(uint64_t first, uint64_t end, Edge edge, Middle middle)
{
    if (first >= end)
        return;
    const uint64_t firstWord = first / 64;
    const uint64_t lastWord = (end - 1) / 64;
    const uint64_t fromFirst = kAllOnes << (first % 64);
    const uint64_t toLast = kAllOnes >> (63 - (end - 1) % 64);
    if (firstWord == lastWord) {
        edge(firstWord, fromFirst & toLast);
        return;
    }
    edge(firstWord, fromFirst);
    middle(firstWord + 1, lastWord);
    edge(lastWord, toLast);
}

// Where a range ends that is cut to the size of its map.
uint64_t EndOf(uint64_t first, uint64_t count, uint64_t size)
{
    return first < size ? first + std::min(count, size - first) : first;
}

} // namespace

bool cBitMap::Create(uint64_t bitCount, bool value)
{
    words_.reset();
    bitCount_ = 0;
    if (bitCount > kMostBits)
        return false;
    // calloc takes large blocks from the system, which gives a zeroed page memory when it is first written.
    words_.reset(static_cast<uint64_t *>(std::calloc(bitCount / 64 + 1, sizeof(uint64_t))));
    if (!words_)
        return false;
    bitCount_ = bitCount;
    if (value)
        cBitMap::SetRange(0, bitCount, true);
    return true;
}

bool cBitMap::TestBit(uint64_t index) const
{
    return index < bitCount_ && (words_[index / 64] & Bit(index)) != 0;
}

void cBitMap::SetBit(uint64_t index, bool value)
{
    if (index >= bitCount_)
        return;
    uint64_t &word = words_[index / 64];
    word = value ? word | Bit(index) : word & ~Bit(index);
}

void cBitMap::SetRange(uint64_t first, uint64_t count, bool value)
{
    uint64_t *words = words_.get();
    VisitWords(
        first, EndOf(first, count, bitCount_),
        [=](uint64_t word, uint64_t mask) { words[word] = value ? words[word] | mask : words[word] & ~mask; },
        [=](uint64_t from, uint64_t to) { std::fill(words + from, words + to, value ? kAllOnes : 0); });
}

bool cBitMap::AnySet(uint64_t first, uint64_t count) const
{
    const uint64_t end = EndOf(first, count, bitCount_);
    return first < end && CountRun(first, end, 0) < end - first;
}

uint64_t cBitMap::CountSetRun(uint64_t first, uint64_t limit) const
{
    return CountRun(first, limit, kAllOnes);
}

uint64_t cBitMap::CountClearRun(uint64_t first, uint64_t limit) const { return CountRun(first, limit, 0); }

uint64_t cBitMap::CountRun(uint64_t first, uint64_t limit, uint64_t wordOfRun) const
{
    const uint64_t end = std::min(limit, bitCount_);
    if (first >= end)
        return 0;
    uint64_t at = first;
    while (at < end) {
        const uint64_t others = (words_[at / 64] ^ wordOfRun) >> (at % 64);
        if (others != 0) {
            at += static_cast<uint64_t>(std::countr_zero(others));
            break;
        }
        at += 64 - at % 64;
    }
    return std::min(at, end) - first;
}

std::span<uint8_t> cBitMap::Bytes()
{
    return {reinterpret_cast<uint8_t *>(words_.get()), (bitCount_ + 7) / 8};
}

cSubBitMap::cSubBitMap(cBitMap &parent, uint64_t first, uint64_t count)
    : parent_(parent), first_(first), count_(EndOf(first, count, parent.GetSize()) - first)
{
}

bool cSubBitMap::TestBit(uint64_t index) const { return index < count_ && parent_.TestBit(first_ + index); }

void cSubBitMap::SetBit(uint64_t index, bool value)
{
    if (index < count_)
        parent_.SetBit(first_ + index, value);
}

void cSubBitMap::SetRange(uint64_t first, uint64_t count, bool value)
{
    if (first < count_)
        parent_.SetRange(first_ + first, std::min(count, count_ - first), value);
}

bool cSubBitMap::AnySet(uint64_t first, uint64_t count) const
{
    return first < count_ && parent_.AnySet(first_ + first, std::min(count, count_ - first));
}

uint64_t cSubBitMap::CountSetRun(uint64_t first, uint64_t limit) const
{
    return first < count_ ? parent_.CountSetRun(first_ + first, first_ + std::min(limit, count_)) : 0;
}

uint64_t cSubBitMap::CountClearRun(uint64_t first, uint64_t limit) const
{
    return first < count_ ? parent_.CountClearRun(first_ + first, first_ + std::min(limit, count_)) : 0;
}

} // namespace tessaro
