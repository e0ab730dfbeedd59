// Decryption as the algorithm of a cIOTransformIO: a cipher in a chaining in an IV generator.
//
// The key is laid out like this:
//
//   ECB, CBC      the data key
//   XTS           the data key, then a tweak key as long; `keyBits` counts both
//   the diffuser  the data key at 0, the tweak key at 32; `keyBits` counts one

#pragma once

#include "crypto/salted_cipher.h"
#include "io/views/transform_io.h"

namespace tessaro {

class cIODecryptTransform : public cIOTransformationAlg {
public:
    // The offset is added to the position of every unit. With parts that do not fit each other or the key,
    // the transform refuses every unit.
    cIODecryptTransform(cByteView key, size_t keyBits, eCipher cipher, eChaining chaining, eSalt salt,
                        uint64_t sectorOffset = 0);

    bool Transform(std::span<uint8_t> unit, uint64_t position) override;
    std::unique_ptr<cIOTransformationAlg> Derive() const override;
    // Of the keys, only the data keys are compared.
    bool IsSame(const cIOTransformationAlg &other) const override;
    _guardchar<char16_t> Describe() const override;

    // To set the parameters of a generator that has some; null when there is no stack.
    cChainedSaltedCipher *GetCipherStack() const { return stack_.get(); }

private:
    const cBlockCipher &GetDataCipher() const { return *stack_->GetChaining()->GetCipher(); }
    cSecretBytes ExportKey() const;

    std::unique_ptr<cChainedSaltedCipher> stack_;
    size_t keyBits_;
    eCipher cipher_;
    eChaining chaining_;
    eSalt salt_;
    uint64_t sectorOffset_;
};

} // namespace tessaro
