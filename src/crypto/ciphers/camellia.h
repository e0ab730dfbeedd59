// Camellia (RFC 3713), with keys of 256 bits alone.

#pragma once

#include "crypto/block_cipher.h"

namespace tessaro {

class cCamelliaCipher : public cBlockCipher {
public:
    eCipher GetCipherType() const override { return eCipher::Camellia; }
    bool IsKeySizeSupported(size_t bits) const override { return bits == 256; }
    std::unique_ptr<cBlockCipher> NewInstance() const override { return std::make_unique<cCamelliaCipher>(); }

private:
    void ExpandKey(cByteView key) override;
    void ClearSchedule() override { schedule_.Clear(); }
    void Encrypt(const uint8_t *in, uint8_t *out) const override;
    void Decrypt(const uint8_t *in, uint8_t *out) const override;

    sSecret<std::array<uint64_t, 34>> schedule_; // in the order in which encryption uses them
};

} // namespace tessaro
