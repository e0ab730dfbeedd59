/*
 * Runs the hashes over known messages and then over random ones, for which libgcrypt gives the
 * expected digest. HashOf splits a message into pieces, so that the buffering between calls to
 * Update is tested along with the hash. SHA-256 is also run through its plain compression.
 */
#include "crypto/judge.h"
#include "crypto/md5.h"
#include "crypto/sha1.h"
#include "crypto/sha256.h"

namespace tessaro {
namespace {

template <class Hash> cBytes HashOf(cByteView message, size_t piece = 64)
{
    Hash hash;
    // An empty message never enters the loop, and Final alone gives its digest. With a piece of 0
    // the loop would not end.
    for (size_t at = 0; at < message.Size(); at += piece)
        hash.Update(message.Sub(at, piece));
    return Copied(hash.Final());
}

// Its static Compress hides the one of sSha256, so cBlockHash<sPlainSha256> goes straight to
// CompressPlain.
struct sPlainSha256 : sSha256 {
    static void Compress(cSha256::cState &state, const uint8_t *data, size_t blocks)
    {
        CompressPlain(state, data, blocks);
    }
};

TEST(Sha256, GivesThePublishedDigestsHoweverTheMessageComes)
{
    const struct {
        std::string message;
        const char *digest;
    } cases[] = {
        {"", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
        {"abc", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq",
         "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1"},
        {std::string(1000000, 'a'), "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0"},
        {std::string(55, 'x'), "d5e285683cd4efc02d021a5c62014694958901005d6f71e89e0989fac77e4072"},
        {std::string(56, 'x'), "04c26261370ee7541549d16dee320c723e3fd14671e66a099afe0a377c16888e"},
        {std::string(64, 'x'), "7ce100971f64e7001e8fe5a51973ecdfe1ced42befe7ee8d5fd6219506b5393c"},
    };
    for (const auto &[message, digest] : cases) {
        // Sizes around the 64-byte block. The last one passes the message whole, and its + 1 keeps
        // it from being 0 for the empty message.
        for (const size_t piece : {size_t{1}, size_t{63}, size_t{64}, size_t{65}, message.size() + 1})
            EXPECT_EQ(HashOf<cSha256>(message, piece), FromHex(digest))
                << message.size() << " bytes in pieces of " << piece;
    }
}

TEST(Hashes, Sha1HmacAndMd5GiveThePublishedDigests)
{
    // The string_view leaves out the closing zero of the literal.
    const auto text = [](std::string_view message) { return cByteView(message); };
    EXPECT_EQ(HashOf<cSha1>(text("abc")), FromHex("a9993e364706816aba3e25717850c26c9cd0d89d"));
    EXPECT_EQ(HashOf<cSha1>(text("abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq")),
              FromHex("84983e441c3bd26ebaae4aa1f95129e5e54670f1"));
    EXPECT_EQ(HashOf<cMd5>({}), FromHex("d41d8cd98f00b204e9800998ecf8427e"));
    EXPECT_EQ(HashOf<cMd5>(text("abc")), FromHex("900150983cd24fb0d6963f7d28e17f72"));
    EXPECT_EQ(HashOf<cMd5>(text("message digest")), FromHex("f96b697d7cb7938d525a2f31aaf161d0"));
    EXPECT_EQ(Copied(HmacSha1(text("Hi There"), cBytes(20, 0x0B))),
              FromHex("b617318655057264e28bc0b6fb378c8ef146be00"));
    // The key is longer than the 64-byte block, so HMAC hashes it first.
    EXPECT_EQ(
        Copied(HmacSha1(text("Test Using Larger Than Block-Size Key - Hash Key First"), cBytes(80, 0xAA))),
        FromHex("aa4ae5e15272d00e95705637ce8a3b55ed402112"));
}

cBytes JudgeHashes(int algorithm, const cBytes &message, const cBytes &hmacKey = {})
{
    gcry_check_version(nullptr);
    gcry_md_hd_t handle = nullptr;
    // An empty key asks for a plain digest, so this function cannot give the HMAC under an empty
    // key.
    gcry_md_open(&handle, algorithm, hmacKey.empty() ? 0 : GCRY_MD_FLAG_HMAC);
    if (!hmacKey.empty())
        gcry_md_setkey(handle, hmacKey.data(), hmacKey.size());
    gcry_md_write(handle, message.data(), message.size());
    // gcry_md_read points into the handle, so the digest is copied before the handle is closed.
    const cBytes digest = Copied({gcry_md_read(handle, 0), gcry_md_get_algo_dlen(algorithm)});
    gcry_md_close(handle);
    return digest;
}

TEST(Hashes, AgreeWithLibgcryptAtEveryLength)
{
    std::mt19937 random(1);
    for (size_t round = 0; round < 2000; ++round) {
        // Lengths run from 0 to 299 and each comes at least six times; keys of 1 to 131 bytes fall
        // on both sides of the block size. As 300 is no multiple of 131, a length meets another
        // key each time.
        const cBytes message = RandomBytes(random, round % 300), key = RandomBytes(random, 1 + round % 131);
        const size_t piece = 1 + random() % 200;
        ASSERT_EQ(HashOf<cMd5>(message, piece), JudgeHashes(GCRY_MD_MD5, message));
        ASSERT_EQ(HashOf<cSha1>(message, piece), JudgeHashes(GCRY_MD_SHA1, message));
        ASSERT_EQ(HashOf<cSha256>(message, piece), JudgeHashes(GCRY_MD_SHA256, message));
        ASSERT_EQ(HashOf<cBlockHash<sPlainSha256>>(message, piece), JudgeHashes(GCRY_MD_SHA256, message));
        ASSERT_EQ(Copied(HmacSha1(message, key)), JudgeHashes(GCRY_MD_SHA1, message, key));
    }
}

} // namespace
} // namespace tessaro
