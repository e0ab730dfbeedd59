// AES (FIPS-197): by the processor's instructions where it has them, else by tables.

#pragma once

#include "crypto/block_cipher.h"
#include "crypto/ciphers/aes_instructions.h"

namespace tessaro {

class cAESCipher : public cBlockCipher {
public:
    // Less than the processor has may be asked for, to compare the ways.
    explicit cAESCipher(eAesInstructions most = eAesInstructions::Wide);

    eCipher GetCipherType() const override { return eCipher::Aes; }
    std::unique_ptr<cBlockCipher> NewInstance() const override
    {
        return std::make_unique<cAESCipher>(instructions_);
    }
    size_t RunXts(eDirection direction, const uint8_t *in, uint8_t *out, size_t blocks,
                  cCipherBlock &tweak) const override;

private:
    void ExpandKey(cByteView key) override;
    void ClearSchedule() override;
    void Encrypt(const uint8_t *in, uint8_t *out) const override;
    void Decrypt(const uint8_t *in, uint8_t *out) const override;
    void RunBlocks(eDirection direction, const uint8_t *in, uint8_t *out, size_t blocks) const override;
    const sAesSchedule &ScheduleOf(eDirection direction) const;

    eAesInstructions instructions_;
    sSecret<sAesSchedule> encryption_;
    sSecret<sAesSchedule> decryption_; // of the equivalent inverse cipher
};

} // namespace tessaro
