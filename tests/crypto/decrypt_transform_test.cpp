/*
 * Tests the transform that decrypts sectors as they are read. Images check the generators that
 * Linux has; the others go through UsesIV, which encrypts with libgcrypt under the expected IV and
 * lets the transform undo it. The rest pins down when a transform refuses to work and when two
 * count as the same.
 */
#include "crypto/decrypt_transform.h"
#include "crypto/judge.h"
#include "crypto/sha1.h"
#include "io/views/subrange_io.h"
#include "support/images.h"

namespace tessaro {
namespace {

using enum eCipher;
using enum eChaining;
using enum eSalt;

// The cases of images/make_encrypted.sh, in its order.
TEST(DecryptTransform, ReadsWhatDmCryptWrote)
{
    const struct {
        eCipher cipher;
        size_t keyBits;
        eChaining chaining;
        eSalt salt;
        std::u16string_view name;
    } cases[] = {
        {Aes, 128, Ecb, Null, u"aes128-ecb-null"},
        {Aes, 128, Cbc, Null, u"aes128-cbc-null"},
        {Aes, 192, Cbc, Plain32, u"aes192-cbc-plain32"},
        {Aes, 256, Cbc, Plain64, u"aes256-cbc-plain64"},
        {Aes, 128, Cbc, Plain128Be, u"aes128-cbc-plain128be"},
        {Aes, 256, Cbc, EssivSha256, u"aes256-cbc-essiv:sha256"},
        {Aes, 128, Cbc, Encrypt64, u"aes128-cbc-encrypt64"},
        {Aes, 128, Cbc, ElephantDiffuser, u"aes128-cbc-elephant_diffuser"},
        {Aes, 256, Cbc, ElephantDiffuser, u"aes256-cbc-elephant_diffuser"},
        {Aes, 256, Xts, Plain32, u"aes256-xts-plain32"},
        {Aes, 512, Xts, Plain64, u"aes512-xts-plain64"},
        {Serpent, 512, Xts, Plain64, u"serpent512-xts-plain64"},
        {Twofish, 128, Cbc, EssivSha256, u"twofish128-cbc-essiv:sha256"},
        {Camellia, 512, Xts, Plain64, u"camellia512-xts-plain64"},
        {Blowfish, 448, Cbc, Plain32, u"blowfish448-cbc-plain32"},
    };
    std::string plain;
    while (plain.size() < 2 * kBlockSize)
        plain += "Tessaro\n";
    const auto disk = OpenImage("dm-crypt");
    // Each case has two blocks of the image, so row n, counted from 0, starts at block 2n. A row
    // added or moved here needs the same change in the image.
    for (int64_t first = 0; const auto &[cipher, keyBits, chaining, salt, name] : cases) {
        cBytes key = Counting(64);
        // The transform expects the tweak key at byte 32 even behind a 16-byte data key, so bytes
        // 16 to 31 are copied there.
        if (salt == ElephantDiffuser && keyBits == 128) // Linux has the tweak key right behind the data key
            std::copy_n(&key[16], 16, &key[32]);
        // The last argument is above 32 bits so that plain32, which keeps only the low half, and
        // plain64 cannot be mistaken for each other.
        auto transform = std::make_unique<cIODecryptTransform>(key, keyBits, cipher, chaining, salt,
                                                               (uint64_t{1} << 32) + 5);
        // Has to come before the transform is moved into the view.
        EXPECT_TRUE(transform->Describe() == name) << first;
        cIOTransformIO view(std::make_unique<cSubrangeIO>(disk->Clone(), first, 2), std::move(transform), 1,
                            cIOTransformIO::ePosition::FirstBlock);
        const std::unique_ptr<cBaseIO> clone = view.Clone();
        for (cBaseIO *io : {static_cast<cBaseIO *>(&view), clone.get()}) {
            cBytes read(plain.size());
            EXPECT_EQ(io->ReadBlocksAt(0, read.data(), 2), 2u);
            EXPECT_TRUE(cByteView(read) == plain) << first;
        }
        EXPECT_TRUE(clone->IsSameSource(view));
        first += 2;
    }
}

// Whether a copy of the transform, which is AES-128 in CBC, uses this IV for the sector.
bool UsesIV(const cIODecryptTransform &transform, uint64_t sector, cByteView iv)
{
    // In CBC a wrong IV spoils only the first block, which the comparison covers. A longer IV,
    // such as the 20 bytes of an HMAC-SHA1, is cut to 16.
    cBytes unit =
        JudgeEncrypts(GCRY_CIPHER_AES128, GCRY_CIPHER_MODE_CBC, Counting(16), iv.Sub(0, 16), Counting(64));
    // Works on a copy, so Derive must carry over parameters that were set after construction.
    return transform.Derive()->Transform(unit, sector) && unit == Counting(64);
}

TEST(DecryptTransform, HasTheGeneratorsThatLinuxLacks)
{
    const auto make = [](eSalt salt) { return cIODecryptTransform(Counting(16), 128, Aes, Cbc, salt); };
    EXPECT_TRUE(UsesIV(make(Plain64Be), 0x0102030405060708, FromHex("01020304050607080000000000000000")));

    const cIODecryptTransform hmac = make(Hmac);
    auto &parameters = static_cast<cHMACSaltedCipher *>(hmac.GetCipherStack())->parameters;
    parameters = {.key = cSecretBytes(Counting(20)), .derivesIV = true, .field = {4, true}};
    EXPECT_TRUE(UsesIV(hmac, 0x01020304, HmacSha1(FromHex("01020304"), Counting(20))));
    // The number is reduced before it is written: 0x01020304 modulo 0x10000 is 0x0304, and in four
    // bytes, low byte first, that is 04 03 00 00.
    parameters.field.isBigEndian = false;
    parameters.sectorModulus = 0x10000;
    EXPECT_TRUE(UsesIV(hmac, 0x01020304, HmacSha1(FromHex("04030000"), Counting(20))));

    const auto encrypted = [](const char *block) {
        return JudgeEncrypts(GCRY_CIPHER_AES128, GCRY_CIPHER_MODE_ECB, Counting(16), {}, FromHex(block));
    };
    const cIODecryptTransform encr = make(Encr);
    auto &seeded = static_cast<cEncSaltedCipher *>(encr.GetCipherStack())->parameters;
    // The number is XORed over the first 8 bytes of the seed, so the last two of these become F1
    // F2. The two seed bytes left follow, then zeros up to 16, and the encrypted block is the IV.
    seeded = {.seed = cSecretBytes(cBytes(10, 0xF0)), .field = {8, true}};
    EXPECT_TRUE(UsesIV(encr, 0x0102, encrypted("f0f0f0f0f0f0f1f2f0f0000000000000")));
    // This seed of 7 bytes leaves no trace in the block, which holds just the number, low byte
    // first.
    seeded = {.seed = cSecretBytes(cBytes(7, 0xF0)), .field = {}};
    EXPECT_TRUE(UsesIV(encr, 0x0102, encrypted("02010000000000000000000000000000")));

    cBytes sector(512);
    for (const eSalt salt : {Hmac, Encr, ElephantDiffuser, Encrypt64})
        EXPECT_EQ(make(salt).GetCipherStack()->EncryptSector(sector, sector, 0), salt == Encrypt64);
}

TEST(DecryptTransform, RefusesEveryUnitWhenItsPartsDoNotFit)
{
    const cBytes key = Counting(64);
    cBytes unit(512);
    // No cipher stack comes from these: key sizes that the cipher lacks, values outside the enums,
    // or a data key cut short. Derive then gives nothing, and the transform is not even the same
    // as itself.
    cIODecryptTransform withoutStack[] = {
        {key, 128, Camellia, Cbc, Null},   {key, 512, Aes, Cbc, Null},
        {key, 128, eCipher(5), Cbc, Null}, {key, 128, Aes, eChaining(3), Null},
        {key, 128, Aes, Cbc, eSalt(10)},   {Counting(8), 128, Aes, Cbc, Null}};
    for (cIODecryptTransform &transform : withoutStack) {
        EXPECT_FALSE(transform.Transform(unit, 0) || transform.Derive() || transform.IsSame(transform));
        EXPECT_TRUE(transform.Describe().empty());
    }
    // These can still be derived, but neither they nor their copies decrypt. In the last two the
    // data key is complete and only the second key is missing.
    cIODecryptTransform unprepared[] = {{key, 448, Blowfish, Cbc, EssivSha256},
                                        {key, 128, Blowfish, Cbc, ElephantDiffuser},
                                        {Counting(16), 256, Aes, Xts, Plain64},
                                        {Counting(16), 128, Aes, Cbc, ElephantDiffuser}};
    for (cIODecryptTransform &transform : unprepared)
        EXPECT_FALSE(transform.Transform(unit, 0) || transform.Derive()->Transform(unit, 0));
}

TEST(DecryptTransform, IsTheSameByItsDataKey)
{
    cBytes key = Counting(32);
    const cIODecryptTransform transform(key, 256, Aes, Xts, Plain64);
    EXPECT_FALSE(transform.IsSame(cIODecryptTransform(key, 256, Aes, Xts, Plain64, 1)));
    // In 256-bit XTS the data key is bytes 0 to 15. Byte 16 begins the tweak key, which IsSame
    // leaves out.
    ++key[16];
    EXPECT_TRUE(transform.IsSame(cIODecryptTransform(key, 256, Aes, Xts, Plain64)));
    ++key[15];
    EXPECT_FALSE(transform.IsSame(cIODecryptTransform(key, 256, Aes, Xts, Plain64)));
}

} // namespace
} // namespace tessaro
