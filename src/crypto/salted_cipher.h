// Ciphers of whole sectors. Each derives the IV from the sector's number in the way of one disk format, and
// leaves the rest to its chaining.

#pragma once

#include "crypto/chaining.h"

namespace tessaro {

// With the name that Linux's dm-crypt has for it, where that is another.
enum class eSalt {
    Null = 0,
    Plain32 = 1, // plain
    Plain64 = 2,
    EssivSha256 = 3,
    Encrypt64 = 4,        // eboiv
    ElephantDiffuser = 5, // elephant
    Plain64Be = 6,        // none: it is not Linux's plain64be
    Plain128Be = 7,       // plain64be
    Hmac = 8,
    Encr = 9,
};

class cChainedSaltedCipher {
public:
    virtual ~cChainedSaltedCipher() = default;

    virtual eSalt GetSaltType() const = 0;

    // The chaining has its cipher, and that its key. After false every sector is refused. A chaining that is
    // only used must outlive its use.
    bool AttachChaining(std::unique_ptr<cBlockCihperChaining> chaining);
    bool UseChaining(cBlockCihperChaining *chaining);
    cBlockCihperChaining *GetChaining() const { return chaining_; }

    // Input and output may be the same.
    virtual bool EncryptSector(cByteView in, std::span<uint8_t> out, uint64_t sector);
    virtual bool DecryptSector(cByteView in, std::span<uint8_t> out, uint64_t sector);

protected:
    // Makes the generator's own ciphers when it gets a chaining.
    virtual bool Prepare() { return true; }
    // Gives the chaining the sector's IV.
    virtual bool BeginSector(uint64_t sector) = 0;

private:
    cBlockCihperChaining *chaining_ = nullptr;
    std::unique_ptr<cBlockCihperChaining> ownedChaining_;
    bool isPrepared_ = false;
};

// The IV is the sector's number, as a number of so many bytes.
template <eSalt salt, size_t bytes, std::endian order>
class cPlainSaltedCipher : public cChainedSaltedCipher {
public:
    eSalt GetSaltType() const override { return salt; }

protected:
    bool BeginSector(uint64_t sector) override
    {
        cCipherBlock iv = {};
        for (size_t i = 0; i < 8 && i != bytes; ++i)
            iv[order == std::endian::little ? i : bytes - 1 - i] = static_cast<uint8_t>(sector >> 8 * i);
        GetChaining()->SetIV({iv.data(), bytes});
        return true;
    }
};
using cNullSaltedCipher = cPlainSaltedCipher<eSalt::Null, 0, std::endian::little>;
using cPlain32SaltedCipher = cPlainSaltedCipher<eSalt::Plain32, 4, std::endian::little>;
using cPlain64SaltedCipher = cPlainSaltedCipher<eSalt::Plain64, 8, std::endian::little>;
using cPlain64BESaltedCipher = cPlainSaltedCipher<eSalt::Plain64Be, 8, std::endian::big>;
using cPlain128BESaltedCipher = cPlainSaltedCipher<eSalt::Plain128Be, 16, std::endian::big>;

// The base of those whose IV is a number, encrypted by a second cipher of the data cipher's kind. They take
// data keys of up to 256 bits.
class cEncryptedIVSaltedCipher : public cChainedSaltedCipher {
protected:
    cByteView GetDataKey() const;
    bool PrepareIVCipher(cByteView key);
    bool SetEncryptedIV(uint64_t number, cByteView mask = {});

private:
    std::unique_ptr<cBlockCipher> ivCipher_;
};

// The sector's number, under the SHA-256 of the data key.
class cPlainEssivSHA256SaltedCipher : public cEncryptedIVSaltedCipher {
public:
    eSalt GetSaltType() const override { return eSalt::EssivSha256; }

protected:
    bool Prepare() override;
    bool BeginSector(uint64_t sector) override { return SetEncryptedIV(sector); }
};

// The sector's byte offset, under the data key: BitLocker's CBC.
class cEncrypt64SaltedCipher : public cEncryptedIVSaltedCipher {
public:
    eSalt GetSaltType() const override { return eSalt::Encrypt64; }

protected:
    bool Prepare() override { return PrepareIVCipher(GetDataKey()); }
    bool BeginSector(uint64_t sector) override { return SetEncryptedIV(sector * 512); }
};

// BitLocker's CBC with the Elephant diffuser, for ciphers with blocks of 16 bytes. It only decrypts.
class cEFDiffuseSaltedCipher : public cEncrypt64SaltedCipher {
public:
    eSalt GetSaltType() const override { return eSalt::ElephantDiffuser; }
    bool EncryptSector(cByteView, std::span<uint8_t>, uint64_t) override { return false; }
    bool DecryptSector(cByteView in, std::span<uint8_t> out, uint64_t sector) override;

    // It comes with the chaining; whoever attached that gives this one the tweak key.
    cBlockCipher *GetSectorKeyCipher() const { return sectorKeyCipher_.get(); }

protected:
    bool Prepare() override;

private:
    std::unique_ptr<cBlockCipher> sectorKeyCipher_;
};

// How a format writes a sector's number.
struct sSectorField {
    size_t length = 8; // 1 to 8 bytes
    bool isBigEndian = false;
};

// The HMAC-SHA1 of the sector's number. It only decrypts.
class cHMACSaltedCipher : public cEncrypt64SaltedCipher {
public:
    eSalt GetSaltType() const override { return eSalt::Hmac; }
    bool EncryptSector(cByteView, std::span<uint8_t>, uint64_t) override { return false; }

    struct sParameters {
        cSecretBytes key;
        uint64_t sectorModulus = 0; // 0 for none
        bool derivesIV = false;     // else each sector continues the chain of the one before
        sSectorField field;
    } parameters;

protected:
    bool BeginSector(uint64_t sector) override;
};

// A seed XOR the sector's number, under the data key. It only decrypts.
class cEncSaltedCipher : public cEncrypt64SaltedCipher {
public:
    eSalt GetSaltType() const override { return eSalt::Encr; }
    bool EncryptSector(cByteView, std::span<uint8_t>, uint64_t) override { return false; }

    struct sParameters {
        cSecretBytes seed; // less than 8 bytes are none
        sSectorField field;
    } parameters;

protected:
    bool BeginSector(uint64_t sector) override;
};

// Null for a number that names no generator.
std::unique_ptr<cChainedSaltedCipher> CreateSaltedCipher(eSalt type);

} // namespace tessaro
