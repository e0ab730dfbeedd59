#include "crypto/block_cipher.h"

#include "crypto/ciphers/aes.h"
#include "crypto/ciphers/blowfish.h"
#include "crypto/ciphers/camellia.h"
#include "crypto/ciphers/serpent.h"
#include "crypto/ciphers/twofish.h"

namespace tessaro {

bool cBlockCipher::SetKey(cByteView key)
{
    if (!IsKeySizeSupported(8 * key.Size()))
        return false;
    ClearSchedule(); // a shorter key would leave the end of the old one's
    ExpandKey(key);
    key_ = cSecretBytes(key);
    hasKey_ = true;
    return true;
}

void cBlockCipher::ClearKey()
{
    ClearSchedule();
    Wipe(key_.Span());
    hasKey_ = false;
}

bool cBlockCipher::Run(eDirection direction, const uint8_t *in, uint8_t *out, size_t blocks) const
{
    if (!hasKey_ || !in || !out)
        return false;
    for (const size_t size = GetBlockSize(); blocks > 0; --blocks, in += size, out += size) {
        if (direction == eDirection::Encrypt)
            Encrypt(in, out);
        else
            Decrypt(in, out);
    }
    return true;
}

std::unique_ptr<cBlockCipher> CreateBlockCipher(eCipher type)
{
    switch (type) {
    case eCipher::Aes:
        return std::make_unique<cAESCipher>();
    case eCipher::Serpent:
        return std::make_unique<cSerpentCipher>();
    case eCipher::Blowfish:
        return std::make_unique<cBlowFishCipher>();
    case eCipher::Twofish:
        return std::make_unique<cTwoFishCipher>();
    case eCipher::Camellia:
        return std::make_unique<cCamelliaCipher>();
    }
    return nullptr;
}

} // namespace tessaro
