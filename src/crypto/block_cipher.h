// A block cipher with one key. Chaining modes and IV generators know a cipher by this class alone.
//
// An object serves one thread at a time. Its key, and all that was derived from it, is wiped when it goes.

#pragma once

#include "crypto/secret.h"

#include <array>
#include <memory>

namespace tessaro {

enum class eCipher { Aes = 1, Serpent = 2, Blowfish = 3, Twofish = 4, Camellia = 7 };
enum class eDirection { Encrypt, Decrypt };

// Room for a block of any cipher.
using cCipherBlock = std::array<uint8_t, 16>;

class cBlockCipher {
public:
    virtual ~cBlockCipher() = default;

    virtual eCipher GetCipherType() const = 0;
    virtual bool IsKeySizeSupported(size_t bits) const { return bits == 128 || bits == 192 || bits == 256; }
    virtual size_t GetBlockSize() const { return 16; }
    // A cipher of the same kind without a key.
    virtual std::unique_ptr<cBlockCipher> NewInstance() const = 0;

    // A key of a size that is not supported changes nothing.
    bool SetKey(cByteView key);
    // The key keeps its size and becomes zeros.
    void ClearKey();
    cByteView GetKey() const { return key_.View(); }
    size_t GetKeySize() const { return 8 * GetKey().Size(); } // in bits

    // Input and output may be the same. False, with nothing written, without a key or for a null pointer.
    bool EncryptBlock(const uint8_t *in, uint8_t *out) const { return Run(eDirection::Encrypt, in, out, 1); }
    bool DecryptBlock(const uint8_t *in, uint8_t *out) const { return Run(eDirection::Decrypt, in, out, 1); }
    // The same for a row of blocks, each by itself.
    bool Run(eDirection direction, const uint8_t *in, uint8_t *out, size_t blocks) const;

protected:
    virtual void ExpandKey(cByteView key) = 0;
    virtual void ClearSchedule() = 0;
    virtual void Encrypt(const uint8_t *in, uint8_t *out) const = 0;
    virtual void Decrypt(const uint8_t *in, uint8_t *out) const = 0;

private:
    cSecretBytes key_;
    bool hasKey_ = false;
};

// Null for a number that names no cipher.
std::unique_ptr<cBlockCipher> CreateBlockCipher(eCipher type);

} // namespace tessaro
