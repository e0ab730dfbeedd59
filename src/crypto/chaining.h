// The modes in which a block cipher runs over more than a block: ECB, CBC and XTS (IEEE 1619).
//
// SetIV begins a unit, mostly a sector, which may then come in several calls. Encryption and decryption each
// keep their own place in it. A last block that is not whole is filled with zeros; there is no ciphertext
// stealing, and a unit ends with such a block.

#pragma once

#include "crypto/block_cipher.h"

namespace tessaro {

enum class eChaining { Ecb = 0, Cbc = 1, Xts = 2 };

class cBlockCihperChaining {
public:
    virtual ~cBlockCihperChaining() = default;

    virtual eChaining GetChainingType() const = 0;

    // Both answer whether there is a cipher now. One that is only used must outlive its use.
    bool AttachCipher(std::unique_ptr<cBlockCipher> cipher);
    bool UseCipher(cBlockCipher *cipher);
    const cBlockCipher *GetCipher() const { return cipher_; }

    virtual void SetIV(cByteView /*iv*/) {}

    // Input and output may be the same. False for an empty input, too small an output, or a cipher without a
    // key. CBC and XTS encrypt a last part of a block into a whole one, for which the output must have room.
    bool Encrypt(cByteView in, std::span<uint8_t> out) { return Run(eDirection::Encrypt, in, out); }
    bool Decrypt(cByteView in, std::span<uint8_t> out) { return Run(eDirection::Decrypt, in, out); }
    bool Run(eDirection direction, cByteView in, std::span<uint8_t> out);

protected:
    virtual void OnNewCipher() {}
    virtual bool RunBlocks(eDirection direction, const uint8_t *in, uint8_t *out, size_t blocks) = 0;

    size_t blockSize_ = 0;

private:
    cBlockCipher *cipher_ = nullptr;
    std::unique_ptr<cBlockCipher> ownedCipher_;
};

class cBlockECB : public cBlockCihperChaining {
public:
    eChaining GetChainingType() const override { return eChaining::Ecb; }

private:
    bool RunBlocks(eDirection direction, const uint8_t *in, uint8_t *out, size_t blocks) override;
};

// The IV may have any length: it is XORed into the plain text from the unit's first byte on.
class cBlockCBC : public cBlockCihperChaining {
public:
    eChaining GetChainingType() const override { return eChaining::Cbc; }
    void SetIV(cByteView iv) override;

private:
    struct sChain {
        cCipherBlock last; // the ciphertext before
        size_t ivUsed;
    };

    void OnNewCipher() override;
    bool RunBlocks(eDirection direction, const uint8_t *in, uint8_t *out, size_t blocks) override;
    bool EncryptBlocks(const uint8_t *in, uint8_t *out, size_t blocks);
    bool DecryptBlocks(const uint8_t *in, uint8_t *out, size_t blocks);
    void AddIV(sChain &chain, uint8_t *plain, size_t size) const;

    cSecretBytes iv_;
    sSecret<sChain> encryption_;
    sSecret<sChain> decryption_;
};

// The IV is cut to a block, or filled with zeros. Nothing is transformed before the first.
class cBlockXTS : public cBlockCihperChaining {
public:
    eChaining GetChainingType() const override { return eChaining::Xts; }
    void SetIV(cByteView iv) override;

    // It comes with the cipher and is of its kind; whoever attached that gives this one its key.
    cBlockCipher *GetTweakCipher() const { return tweakCipher_.get(); }

private:
    void OnNewCipher() override;
    bool RunBlocks(eDirection direction, const uint8_t *in, uint8_t *out, size_t blocks) override;

    std::unique_ptr<cBlockCipher> tweakCipher_;
    sSecret<cCipherBlock> encryptionTweak_;
    sSecret<cCipherBlock> decryptionTweak_;
    bool hasTweaks_ = false;
};

// Null for a number that names no mode.
std::unique_ptr<cBlockCihperChaining> CreateChaining(eChaining type);

} // namespace tessaro
