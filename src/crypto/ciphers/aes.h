// AES (FIPS-197), by tables.

#pragma once

#include "crypto/block_cipher.h"

namespace tessaro {

// Keeps the round keys of AES for both directions; ExpandKey has to fill the two schedules before
// Encrypt or Decrypt reads them.
struct sAesSchedule {
    // Four words before the first round and four per round: 4 * (14 + 1) = 60 at most.
    uint32_t words[60];
    unsigned rounds;
};

class cAESCipher : public cBlockCipher {
public:
    eCipher GetCipherType() const override { return eCipher::Aes; }
    std::unique_ptr<cBlockCipher> NewInstance() const override { return std::make_unique<cAESCipher>(); }

private:
    void ExpandKey(cByteView key) override;
    void ClearSchedule() override;
    void Encrypt(const uint8_t *in, uint8_t *out) const override;
    void Decrypt(const uint8_t *in, uint8_t *out) const override;

    sSecret<sAesSchedule> encryption_;
    sSecret<sAesSchedule> decryption_; // of the equivalent inverse cipher
};

} // namespace tessaro
