/*
 * Holds the block ciphers and their chaining modes to published vectors and to libgcrypt on random
 * input, then tries their edges: wrong key sizes, cleared keys, part blocks and long IVs. Chain
 * builds a keyed chaining with its IV set, and Through runs it into a new buffer. Decryption may
 * be split over several calls on one chaining, which keeps its place between them.
 */
#include "crypto/chaining.h"
#include "crypto/ciphers/aes.h"
#include "crypto/judge.h"

namespace tessaro {
namespace {

using enum eCipher;
using enum eChaining;

// For XTS the key is the pair.
std::unique_ptr<cBlockCihperChaining> Chain(std::unique_ptr<cBlockCipher> cipher, eChaining mode,
                                            cByteView key, cByteView iv)
{
    std::unique_ptr<cBlockCihperChaining> chaining = CreateChaining(mode);
    // The key goes in before the cipher is moved away, as the pointer is empty afterwards. Of a
    // 32-byte XTS key, bytes 0 to 15 go here and 16 to 31 to the tweak cipher.
    EXPECT_TRUE(cipher->SetKey(key.Sub(0, mode == Xts ? key.Size() / 2 : key.Size())));
    chaining->AttachCipher(std::move(cipher));
    if (mode == Xts)
        static_cast<cBlockXTS &>(*chaining).GetTweakCipher()->SetKey(key.Sub(key.Size() / 2));
    chaining->SetIV(iv);
    return chaining;
}

cBytes Through(cBlockCihperChaining &chaining, eDirection direction, const cBytes &in, size_t outSize = 0)
{
    // A part block may need more room than it has bytes: 21 bytes encrypted in CBC fill 32. The
    // caller asks for that with outSize.
    cBytes out(std::max(in.size(), outSize));
    EXPECT_TRUE(chaining.Run(direction, in, out));
    return out;
}

TEST(Ciphers, GiveThePublishedVectors)
{
    const std::string zeros16(32, '0'), fips = "00112233445566778899aabbccddeeff";
    const std::string counting = "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f";
    const std::string rfc = "0123456789abcdeffedcba9876543210", nistKey = "2b7e151628aed2a6abf7158809cf4f3c";
    const std::string nist = "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51";
    const struct {
        eCipher cipher;
        std::string key, plain, encrypted;
        // Rows that name no mode run in ECB without an IV. An IV may be shorter than a block, like
        // the five bytes of the second XTS row.
        eChaining mode = Ecb;
        std::string iv = {};
    } cases[] = {
        // FIPS-197, SP 800-38A, IEEE 1619
        {Aes, counting.substr(0, 32), fips, "69c4e0d86a7b0430d8cdb78070b4c55a"},
        {Aes, counting.substr(0, 48), fips, "dda97ca4864cdfe06eaf70a0ec0d7191"},
        {Aes, counting, fips, "8ea2b7ca516745bfeafc49904b496089"},
        {Aes, nistKey, nist, "3ad77bb40d7a3660a89ecaf32466ef97f5d3d58503b9699de785895a96fdbaaf"},
        {Aes, nistKey, nist, "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2", Cbc,
         counting.substr(0, 32)},
        {Aes, zeros16 + zeros16, zeros16 + zeros16,
         "917cf69ebd68b2ec9b9fe9a3eadda692cd43d2f59598ed858c02c2652fbf922e", Xts},
        {Aes, std::string(32, '1') + std::string(32, '2'), std::string(64, '4'),
         "c454185e6a16936e39334038acef838bfb186fff7480adc4289382ecd6d394f0", Xts, "3333333333"},
        // Those of the other ciphers' authors, and RFC 3713
        {Serpent, zeros16, "d29d576fcea3a3a7ed9099f29273d78e", "b2288b968ae8b08648d1ce9606fd992d"},
        {Serpent, zeros16 + zeros16, "d095576fcea3e3a7ed98d9f29073d78e", "b90ee5862de69168f2bdd5125b45472b"},
        {Twofish, zeros16, zeros16, "9f589f5cf6122c32b6bfec2f2ae8c35a"},
        {Twofish, rfc + fips.substr(0, 16), zeros16, "cfd1d2e5a9be9cdf501f13b892bd2248"},
        {Twofish, rfc + fips, zeros16, "37527be0052334b89f0cfccae87cfa20"},
        {Blowfish, "0000000000000000", "0000000000000000", "4ef997456198dd78"},
        {Blowfish, "0123456789abcdef", "1111111111111111", "61f9c3802281b096"},
        {Blowfish, "f0e1d2c3b4a5968778695a4b3c2d1e0f", "fedcba9876543210", "93142887ee3be15c"},
        {Blowfish, "f0e1d2c3b4a5968778695a4b3c2d1e0f0011223344556677", "fedcba9876543210",
         "05044b62fa52d080"},
        {Camellia, rfc + fips, rfc, "9acc237dff16d76c20ef7c919e3a7509"},
    };
    for (const auto &[cipher, key, plain, encrypted, mode, iv] : cases) {
        const auto chaining = Chain(CreateBlockCipher(cipher), mode, FromHex(key), FromHex(iv));
        EXPECT_EQ(Through(*chaining, eDirection::Encrypt, FromHex(plain)), FromHex(encrypted)) << encrypted;
        // The IV is not set again: decryption has to start from it although encryption has just
        // run.
        EXPECT_EQ(Through(*chaining, eDirection::Decrypt, FromHex(encrypted)), FromHex(plain)) << encrypted;
    }
}

// Decryption runs in place, and in two calls.
void CompareWithJudge(const cBlockCipher &kind, int judge, size_t keySize, std::mt19937 &random)
{
    // The same index picks libgcrypt's mode here and is cast to eChaining, so the order must be
    // that of the enum.
    constexpr int kModes[] = {GCRY_CIPHER_MODE_ECB, GCRY_CIPHER_MODE_CBC, GCRY_CIPHER_MODE_XTS};
    const size_t block = kind.GetBlockSize();
    // XTS needs blocks of 16 bytes, so Blowfish with its 8 draws from the first two modes. At
    // least two blocks leave room for a cut inside the data.
    const size_t mode = random() % (block == 16 ? 3 : 2), blocks = 2 + random() % 70;
    const cBytes key = RandomBytes(random, eChaining(mode) == Xts ? 2 * keySize : keySize);
    const cBytes iv = RandomBytes(random, block), plain = RandomBytes(random, blocks * block);
    const auto chaining = Chain(kind.NewInstance(), eChaining(mode), key, iv);

    cBytes data = Through(*chaining, eDirection::Encrypt, plain);
    ASSERT_EQ(data, JudgeEncrypts(judge, kModes[mode], key, iv, plain)) << "mode " << mode;
    // Falls on a block boundary with at least one block on either side: of 5 blocks, after the
    // first to the fourth. The second call must take up the chain where the first left it.
    const size_t cut = (1 + random() % (blocks - 1)) * block;
    for (const std::span<uint8_t> part : {std::span(data).first(cut), std::span(data).subspan(cut)})
        ASSERT_TRUE(chaining->Decrypt(part, part));
    ASSERT_EQ(data, plain) << "mode " << mode;
}

TEST(Ciphers, AgreeWithLibgcrypt)
{
    std::mt19937 random(2);
    // A failed ASSERT only leaves CompareWithJudge, so the loop itself has to stop at the first
    // failure.
    for (size_t round = 0; round < 300 && !HasFailure(); ++round) {
        CompareWithJudge(*CreateBlockCipher(Aes), GCRY_CIPHER_AES128 + int(round % 3), 16 + 8 * (round % 3),
                         random);
        CompareWithJudge(*CreateBlockCipher(Serpent), GCRY_CIPHER_SERPENT128 + int(round % 3),
                         16 + 8 * (round % 3), random);
        // Keys of 16 and 32 bytes; a published vector above covers 24.
        CompareWithJudge(*CreateBlockCipher(Twofish), GCRY_CIPHER_TWOFISH, 16 + 16 * (round % 2), random);
        CompareWithJudge(*CreateBlockCipher(Blowfish), GCRY_CIPHER_BLOWFISH, 8 + 8 * (round % 7), random);
        CompareWithJudge(*CreateBlockCipher(Camellia), GCRY_CIPHER_CAMELLIA256, 32, random);
    }
}

TEST(Ciphers, TakeOnlyTheirOwnKeySizesAndForgetTheKey)
{
    const std::pair<eCipher, std::vector<size_t>> cases[] = {{Aes, {16, 24, 32}},
                                                             {Serpent, {16, 24, 32}},
                                                             {Twofish, {16, 24, 32}},
                                                             {Camellia, {32}},
                                                             {Blowfish, {8, 16, 24, 32, 40, 48, 56}}};
    for (const auto &[type, sizes] : cases) {
        const auto cipher = CreateBlockCipher(type);
        EXPECT_EQ(cipher->GetCipherType(), type);
        std::vector<size_t> taken;
        for (size_t size = 0; size <= 64; ++size) {
            if (cipher->SetKey(Counting(size)))
                taken.push_back(size);
        }
        EXPECT_EQ(taken, sizes);
        // Larger sizes were tried after the last good one, and a refused key must leave the
        // earlier key in place.
        EXPECT_EQ(Copied(cipher->GetKey()), Counting(sizes.back()));
        EXPECT_EQ(cipher->NewInstance()->GetKeySize(), 0u);

        cCipherBlock block = {};
        EXPECT_FALSE(cipher->EncryptBlock(nullptr, block.data()));
        cipher->ClearKey();
        // ClearKey zeroes the bytes but keeps their number, and the cipher then refuses to work on
        // a block.
        EXPECT_EQ(Copied(cipher->GetKey()), cBytes(sizes.back()));
        EXPECT_FALSE(cipher->DecryptBlock(block.data(), block.data()));
    }
}

TEST(Ciphers, LeaveNoKeyInTheirMemory)
{
    // The object is built in a buffer of the test, so its bytes can still be read once it is
    // destroyed.
    alignas(cAESCipher) uint8_t place[sizeof(cAESCipher)] = {};
    const std::string key = "a key of 16 byte";
    const auto holdsKey = [&] { return cByteView(place).Text().find(key) != key.npos; };
    cAESCipher *cipher = std::construct_at(reinterpret_cast<cAESCipher *>(place));
    cipher->SetKey(key);
    // Shows that the search can find the key at all; without this the check after the destructor
    // would prove nothing.
    EXPECT_TRUE(holdsKey());
    std::destroy_at(cipher);
    EXPECT_FALSE(holdsKey());
}

TEST(Chaining, FillsALastPartOfABlockWithZeros)
{
    for (const eChaining mode : {Ecb, Cbc, Xts}) {
        for (const eDirection direction : {eDirection::Encrypt, eDirection::Decrypt}) {
            const auto make = [&] { return Chain(CreateBlockCipher(Aes), mode, Counting(32), Counting(16)); };
            cBytes filled = Counting(21);
            filled.resize(32);
            cBytes expected = Through(*make(), direction, filled);
            // ECB, and decryption in all three modes, give back as many bytes as came in.
            // Encryption in CBC and XTS gives the whole last block, 32 bytes for 21.
            if (mode == Ecb || direction == eDirection::Decrypt)
                expected.resize(21);
            EXPECT_EQ(Through(*make(), direction, Counting(21), expected.size()), expected);
            // One byte too little room, no input, or no attached cipher makes Run fail.
            EXPECT_FALSE(make()->Run(direction, Counting(21), std::span(filled).first(expected.size() - 1)));
            EXPECT_FALSE(make()->Run(direction, {}, filled));
            EXPECT_FALSE(CreateChaining(mode)->Run(direction, filled, filled));
        }
    }
}

TEST(Chaining, CbcStreamsALongIvAndXtsCutsIt)
{
    const auto encrypt = [](eChaining mode, const cBytes &iv, const cBytes &plain) {
        return Through(*Chain(CreateBlockCipher(Aes), mode, Counting(32), iv), eDirection::Encrypt, plain);
    };
    // With zeros as plaintext, the second 16 bytes of the IV are mixed into the second block just
    // as plaintext would be. So the result equals that of encrypting the same 32 bytes without an
    // IV.
    EXPECT_EQ(encrypt(Cbc, Counting(32), cBytes(32)), encrypt(Cbc, {}, Counting(32)));
    EXPECT_EQ(encrypt(Xts, Counting(32), cBytes(32)), encrypt(Xts, Counting(16), cBytes(32)));
}

} // namespace
} // namespace tessaro
