// Serpent, as submitted for AES. Blocks and keys are little-endian words.

#pragma once

#include "crypto/block_cipher.h"

namespace tessaro {

class cSerpentCipher : public cBlockCipher {
public:
    eCipher GetCipherType() const override { return eCipher::Serpent; }
    std::unique_ptr<cBlockCipher> NewInstance() const override { return std::make_unique<cSerpentCipher>(); }

private:
    void ExpandKey(cByteView key) override;
    void ClearSchedule() override { schedule_.Clear(); }
    void Encrypt(const uint8_t *in, uint8_t *out) const override;
    void Decrypt(const uint8_t *in, uint8_t *out) const override;

    sSecret<std::array<std::array<uint32_t, 4>, 33>> schedule_;
};

} // namespace tessaro
