/*
 * Runs whole sectors through a chaining after a generator has set the IV that belongs to the
 * sector's number. Attaching a chaining calls the generator's Prepare, which may read the data key
 * and make further ciphers, so the chaining's cipher must be keyed first. The outcome is kept in
 * isPrepared_, without which the base refuses every sector. Generators with encrypted IVs share
 * one helper for them, and the diffuser adds its own passes over the sector once the chaining has
 * decrypted it.
 */
#include "crypto/salted_cipher.h"

#include "crypto/sha1.h"
#include "crypto/sha256.h"
#include "crypto/words.h"

#include <algorithm>

namespace tessaro {
namespace {

// The field's eight bytes as a little-endian number. Behind a short big-endian number stay the last bytes of
// its long form.
uint64_t EncodeSector(uint64_t sector, sSectorField field)
{
    if (!field.isBigEndian)
        return sector;
    const size_t bits = 8 * std::clamp<size_t>(field.length, 1, 8);
    const uint64_t swapped = __builtin_bswap64(sector);
    // Sector 0x0102 with length 4 becomes the bytes 00 00 01 02 00 00 01 02: the short number,
    // then the last four bytes of the long one. Length 8 is handled apart because a shift by 64
    // bits is undefined.
    return bits == 64 ? swapped : swapped >> bits << bits | swapped >> (64 - bits);
}

// One of the diffuser's two halves, backwards. Each word is mixed with the two that lie `near` and `far`
// words further on, around the sector's end.
template <int cycles, int near, int far, std::array<int, 4> rotations>
void Undiffuse(std::span<uint8_t> sector)
{
    const ptrdiff_t count = std::ssize(sector) / 4;
    uint8_t *bytes = sector.data();
    const auto word = [=](ptrdiff_t i) {
        // The remainder of a negative number is negative or zero, so count is added before the
        // second one: among 128 words, -5 becomes 123.
        if (i < 0 || i >= count) [[unlikely]]
            i = (i % count + count) % count;
        return LoadWord<uint32_t>(bytes + 4 * i);
    };
    for (int cycle = 0; cycle < cycles; ++cycle) {
        for (ptrdiff_t i = 0; i < count; ++i) {
            const int rotation = rotations[static_cast<size_t>(i) % 4];
            // Each word is stored at once and later steps read the new value, so the upward order
            // is part of the result. Collecting the words in a second buffer would give other
            // bytes.
            StoreWord(bytes + 4 * i, word(i) + (word(i + near) ^ std::rotl(word(i + far), rotation)));
        }
    }
}

} // namespace

bool cChainedSaltedCipher::AttachChaining(std::unique_ptr<cBlockCihperChaining> chaining)
{
    // Stored before the call, so that UseChaining recognises the pointer as the owned one and
    // keeps it.
    ownedChaining_ = std::move(chaining);
    return UseChaining(ownedChaining_.get());
}

bool cChainedSaltedCipher::UseChaining(cBlockCihperChaining *chaining)
{
    // Using another chaining, or null, gives up the owned one. Null also leaves the generator
    // unprepared.
    if (chaining != ownedChaining_.get())
        ownedChaining_.reset();
    chaining_ = chaining;
    isPrepared_ = chaining && Prepare();
    return isPrepared_;
}

bool cChainedSaltedCipher::EncryptSector(cByteView in, std::span<uint8_t> out, uint64_t sector)
{
    return isPrepared_ && BeginSector(sector) && chaining_->Encrypt(in, out);
}

bool cChainedSaltedCipher::DecryptSector(cByteView in, std::span<uint8_t> out, uint64_t sector)
{
    return isPrepared_ && BeginSector(sector) && chaining_->Decrypt(in, out);
}

// --- Encrypted IVs

cByteView cEncryptedIVSaltedCipher::GetDataKey() const
{
    const cBlockCipher *cipher = GetChaining()->GetCipher();
    return cipher ? cipher->GetKey() : cByteView();
}

bool cEncryptedIVSaltedCipher::PrepareIVCipher(cByteView key)
{
    // The key is also empty when the chaining has no cipher, so the lines below can rely on having
    // one.
    if (GetDataKey().IsEmpty() || GetDataKey().Size() > 32)
        return false;
    ivCipher_ = GetChaining()->GetCipher()->NewInstance();
    return ivCipher_->SetKey(key);
}

bool cEncryptedIVSaltedCipher::SetEncryptedIV(uint64_t number, cByteView mask)
{
    const size_t size = ivCipher_->GetBlockSize();
    sSecret<cCipherBlock> iv;
    // The number takes the first eight bytes and the rest stay zero, until the mask is XORed over
    // at most one block. With blocks of 8 bytes the number fills the whole IV.
    StoreWord(iv.data(), number);
    XorBytes(iv.data(), iv.data(), mask.Data(), std::min(mask.Size(), size));
    if (!ivCipher_->EncryptBlock(iv.data(), iv.data()))
        return false;
    GetChaining()->SetIV({iv.data(), size});
    return true;
}

bool cPlainEssivSHA256SaltedCipher::Prepare()
{
    cSha256 hash;
    hash.Update(GetDataKey());
    cSha256::cDigest key = hash.Final();
    // The digest has 32 bytes, so the IV cipher gets a 256-bit key even when the data key has 128
    // bits.
    const bool isPrepared = PrepareIVCipher(key);
    Wipe(key);
    return isPrepared;
}

bool cEFDiffuseSaltedCipher::Prepare()
{
    if (!cEncrypt64SaltedCipher::Prepare())
        return false;
    sectorKeyCipher_ = GetChaining()->GetCipher()->NewInstance();
    return true;
}

bool cEFDiffuseSaltedCipher::DecryptSector(cByteView in, std::span<uint8_t> out, uint64_t sector)
{
    if (!cEncrypt64SaltedCipher::DecryptSector(in, out, sector) || sectorKeyCipher_->GetBlockSize() != 16)
        return false;
    // Two blocks make the sector key: the byte offset, and the same with 0x80 as its last byte.
    // Sector 3 writes 1536 at 0 and at 16.
    sSecret<std::array<uint8_t, 32>> key;
    StoreWord(&key[0], sector * 512);
    StoreWord(&key[16], sector * 512);
    key[31] = 0x80;
    if (!sectorKeyCipher_->Run(eDirection::Encrypt, key.data(), key.data(), 2))
        return false;

    // The diffuser wraps around at the end of its span, so it must see exactly the sector, even in
    // a longer output.
    out = out.first(in.Size());
    // Encryption applies the sector key, then A, then B, and the chaining last, so the steps are
    // undone in the opposite order.
    Undiffuse<3, 2, 5, {0, 10, 0, 25}>(out);  // B
    Undiffuse<5, -2, -5, {9, 0, 13, 0}>(out); // A
    // The 32 bytes repeat, 16 times in a sector of 512. A shorter rest is left as it is.
    for (; out.size() >= key.size(); out = out.subspan(key.size()))
        XorBytes(out.data(), out.data(), key.data(), key.size());
    return true;
}

bool cHMACSaltedCipher::BeginSector(uint64_t sector)
{
    if (!parameters.derivesIV)
        return true;
    // With a modulus of 8, sector 10 is hashed as sector 2.
    if (parameters.sectorModulus != 0)
        sector %= parameters.sectorModulus;
    uint8_t field[8];
    StoreWord(field, EncodeSector(sector, parameters.field));
    // Only the field's own bytes are hashed, and the 20 bytes of the result are cut to the
    // cipher's block.
    const cSha1::cDigest iv =
        HmacSha1(cByteView(field).Sub(0, parameters.field.length), parameters.key.View());
    GetChaining()->SetIV(cByteView(iv).Sub(0, GetChaining()->GetCipher()->GetBlockSize()));
    return true;
}

bool cEncSaltedCipher::BeginSector(uint64_t sector)
{
    const cByteView seed = parameters.seed.View();
    // The number goes in as it is, not times 512 as in the base, whose Prepare still supplies the
    // IV cipher.
    return SetEncryptedIV(EncodeSector(sector, parameters.field), seed.Size() < 8 ? cByteView() : seed);
}

std::unique_ptr<cChainedSaltedCipher> CreateSaltedCipher(eSalt type)
{
    switch (type) {
    case eSalt::Null:
        return std::make_unique<cNullSaltedCipher>();
    case eSalt::Plain32:
        return std::make_unique<cPlain32SaltedCipher>();
    case eSalt::Plain64:
        return std::make_unique<cPlain64SaltedCipher>();
    case eSalt::EssivSha256:
        return std::make_unique<cPlainEssivSHA256SaltedCipher>();
    case eSalt::Encrypt64:
        return std::make_unique<cEncrypt64SaltedCipher>();
    case eSalt::ElephantDiffuser:
        return std::make_unique<cEFDiffuseSaltedCipher>();
    case eSalt::Plain64Be:
        return std::make_unique<cPlain64BESaltedCipher>();
    case eSalt::Plain128Be:
        return std::make_unique<cPlain128BESaltedCipher>();
    case eSalt::Hmac:
        return std::make_unique<cHMACSaltedCipher>();
    case eSalt::Encr:
        return std::make_unique<cEncSaltedCipher>();
    }
    return nullptr;
}

} // namespace tessaro
