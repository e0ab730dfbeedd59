// Blowfish. A block is two big-endian words.

#pragma once

#include "crypto/block_cipher.h"

namespace tessaro {

// Holds the Blowfish key schedule and offers the cipher through cBlockCipher; ExpandKey fills the
// schedule, which the const methods only read.
class cBlowFishCipher : public cBlockCipher {
public:
    eCipher GetCipherType() const override { return eCipher::Blowfish; }
    bool IsKeySizeSupported(size_t bits) const override
    {
        // Whole steps of 64 bits: 64, 128 and so on up to 448.
        return bits >= 64 && bits <= 448 && bits % 64 == 0;
    }
    size_t GetBlockSize() const override { return 8; }
    std::unique_ptr<cBlockCipher> NewInstance() const override { return std::make_unique<cBlowFishCipher>(); }

private:
    void ExpandKey(cByteView key) override;
    void ClearSchedule() override { schedule_.Clear(); }
    void Encrypt(const uint8_t *in, uint8_t *out) const override;
    void Decrypt(const uint8_t *in, uint8_t *out) const override;
    void RunRounds(eDirection direction, const uint8_t *in, uint8_t *out) const;

    // 18 + 1024 = 1042 words, with the S-boxes starting at index 18.
    sSecret<std::array<uint32_t, 18 + 4 * 256>> schedule_; // the P-array, then the S-boxes
};

} // namespace tessaro
