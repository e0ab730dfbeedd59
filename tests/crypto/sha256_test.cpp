/*
 * Checks SHA-256 against fixed digests, compared as hex text. Each message is hashed again for
 * every piece size, so the digest must not depend on how the calls to Update cut it.
 */
#include "crypto/sha256.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

std::string Hex(const cSha256::cDigest &digest)
{
    std::string text;
    // The high half comes first: 0xE3 shifted by 4 gives 14, an 'e', and shifted by 0 and masked
    // with 15 it gives 3.
    for (const uint8_t byte : digest)
        for (const int shift : {4, 0})
            text += "0123456789abcdef"[byte >> shift & 15];
    return text;
}

std::string HashOf(std::string_view message, size_t piece)
{
    cSha256 hash;
    for (size_t at = 0; at < message.size(); at += piece)
        hash.Update(message.substr(at, piece));
    return Hex(hash.Final());
}

TEST(Sha256, GivesThePublishedDigestsHoweverTheMessageComes)
{
    // Padding takes at least 9 bytes, so 55 is the longest message that fits one block with it, 56
    // needs a second, and 64 is followed by a block of padding alone.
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
        for (const size_t piece : {size_t{1}, size_t{63}, size_t{64}, size_t{65}, message.size() + 1})
            EXPECT_EQ(HashOf(message, piece), digest) << message.size() << " bytes in pieces of " << piece;
    }
}

} // namespace
} // namespace tessaro
