// Twofish, with the tables of its key computed in full. Blocks and keys are little-endian words.

#pragma once

#include "crypto/block_cipher.h"

namespace tessaro {

class cTwoFishCipher : public cBlockCipher {
public:
    eCipher GetCipherType() const override { return eCipher::Twofish; }
    std::unique_ptr<cBlockCipher> NewInstance() const override { return std::make_unique<cTwoFishCipher>(); }

private:
    void ExpandKey(cByteView key) override;
    void ClearSchedule() override { schedule_.Clear(); }
    void Encrypt(const uint8_t *in, uint8_t *out) const override;
    void Decrypt(const uint8_t *in, uint8_t *out) const override;
    uint32_t G(uint32_t word) const;

    struct sSchedule {
        uint32_t boxes[4][256]; // the key's S-boxes, each times its column of the MDS matrix
        uint32_t subkeys[40];
    };
    sSecret<sSchedule> schedule_;
};

} // namespace tessaro
