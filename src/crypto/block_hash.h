// What MD5, SHA-1 and SHA-256 have in common: the message goes through a state in blocks of 64 bytes, and
// ends with a one bit, zeros and its length. The state is then the digest.

#pragma once

#include "crypto/secret.h"

#include <algorithm>
#include <array>

namespace tessaro {

// An algorithm has kStart, kOrder (of the length and the digest's words) and Compress.
template <class Algorithm> class cBlockHash {
public:
    using cState = std::remove_const_t<decltype(Algorithm::kStart)>;
    using cDigest = std::array<uint8_t, sizeof(cState)>;
    static constexpr size_t kBlock = 64;

    cBlockHash() { std::ranges::copy(Algorithm::kStart, state_.begin()); }

    void Update(cByteView data)
    {
        const size_t held = byteCount_ % kBlock;
        byteCount_ += data.Size();
        if (held > 0) {
            const cByteView head = data.Sub(0, kBlock - held);
            std::ranges::copy(head, pending_.begin() + held);
            if (held + head.Size() < kBlock)
                return;
            Algorithm::Compress(state_, pending_.data(), 1);
            data = data.Sub(head.Size());
        }
        const size_t blocks = data.Size() / kBlock;
        Algorithm::Compress(state_, data.Data(), blocks);
        std::ranges::copy(data.Sub(blocks * kBlock), pending_.begin());
    }

    // Ends the message; the object is good for no other.
    cDigest Final()
    {
        std::array<uint8_t, kBlock + 8> padding = {0x80};
        // Up to 8 bytes before a block's end, where the length stands.
        const size_t zeros = (2 * kBlock - 8 - byteCount_ % kBlock - 1) % kBlock + 1;
        Store(&padding[zeros], byteCount_ * 8);
        Update(cByteView(padding.data(), zeros + 8));

        cDigest digest;
        for (size_t i = 0; i < state_.size(); ++i)
            Store(&digest[4 * i], state_[i]);
        return digest;
    }

private:
    template <class Word> static void Store(uint8_t *to, Word word)
    {
        std::memcpy(to, &word, sizeof(word));
        if (Algorithm::kOrder == std::endian::big)
            std::reverse(to, to + sizeof(word));
    }

    sSecret<cState> state_;
    sSecret<std::array<uint8_t, kBlock>> pending_; // the bytes behind the last whole block
    uint64_t byteCount_ = 0;
};

} // namespace tessaro
