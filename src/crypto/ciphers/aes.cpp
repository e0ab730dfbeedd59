// A column of the state is a little-endian word here.

#include "crypto/ciphers/aes.h"

#include "crypto/words.h"

namespace tessaro {
namespace {

// Runs AES on single blocks by table lookups. The S-boxes, and the round tables that join SubBytes
// with MixColumns, are computed at compile time from multiplication in the field. ExpandKey must
// come first: it fills encryption_ and derives decryption_ from it, for the equivalent inverse
// cipher. Encrypt and Decrypt then share RunRounds and differ in the schedule, the tables and the
// shift of the rows.
constexpr uint8_t Times(unsigned a, unsigned b) { return MultiplyInField(a, b, 0x11B); }

using cBox = std::array<uint8_t, 256>;

// The inverse in the field, then the affine map. The powers of 3 are all elements but zero.
constexpr cBox kBox = [] {
    uint8_t powers[256] = {1};
    for (size_t i = 1; i < 256; ++i)
        powers[i] = Times(powers[i - 1], 3);
    // Zero has no inverse and is no power of 3, so the loop below misses it; its entry is the
    // affine constant alone.
    cBox box = {0x63};
    for (size_t i = 0; i < 255; ++i) {
        // 3^255 is 1, so the inverse of 3^i is 3^(255 - i). For i = 0 both are 1, and box[1]
        // becomes 0x1F ^ 0x63 = 0x7C.
        const uint8_t b = powers[255 - i];
        box[powers[i]] = b ^ std::rotl(b, 1) ^ std::rotl(b, 2) ^ std::rotl(b, 3) ^ std::rotl(b, 4) ^ 0x63;
    }
    return box;
}();

constexpr cBox kInverseBox = [] {
    cBox box = {};
    for (size_t i = 0; i < 256; ++i)
        box[kBox[i]] = static_cast<uint8_t>(i);
    return box;
}();

// For each row: what a byte in it adds to its column by SubBytes and MixColumns.
using cRoundTables = std::array<std::array<uint32_t, 256>, 4>;

constexpr cRoundTables MakeRoundTables(const cBox &box, std::array<unsigned, 4> factors)
{
    cRoundTables tables = {};
    for (size_t byte = 0; byte < 256; ++byte) {
        uint32_t column = 0;
        for (size_t row = 0; row < 4; ++row)
            column |= uint32_t{Times(box[byte], factors[row])} << 8 * row;
        // The matrix is circulant, so the column for row r is that for row 0 moved on by r bytes.
        // For byte 0 in encryption, row 0 has 0xA56363C6 and row 1 has 0x6363C6A5.
        for (size_t row = 0; row < 4; ++row)
            tables[row][byte] = std::rotl(column, static_cast<int>(8 * row));
    }
    return tables;
}

constexpr cRoundTables kRound = MakeRoundTables(kBox, {2, 1, 1, 3});
constexpr cRoundTables kInverseRound = MakeRoundTables(kInverseBox, {14, 9, 13, 11});

uint32_t SubWord(uint32_t word)
{
    uint32_t result = 0;
    for (unsigned row = 0; row < 4; ++row)
        result |= uint32_t{kBox[ByteOf(word, row)]} << 8 * row;
    return result;
}

uint32_t InvMixColumn(uint32_t word)
{
    uint32_t result = 0;
    // The tables apply the inverse box first; going through kBox cancels that and leaves
    // InvMixColumns alone.
    for (unsigned row = 0; row < 4; ++row)
        result ^= kInverseRound[row][kBox[ByteOf(word, row)]];
    return result;
}

// ShiftRows takes row r from `shift` * r columns further on.
template <unsigned shift>
void RunRounds(const sAesSchedule &keys, const cRoundTables &tables, const cBox &box, const uint8_t *in,
               uint8_t *out)
{
    std::array<uint32_t, 4> state;
    for (unsigned column = 0; column < 4; ++column)
        state[column] = LoadWord<uint32_t>(in + 4 * column) ^ keys.words[column];
    const auto shifted = [&state](unsigned column, unsigned row) {
        return ByteOf(state[(column + shift * row) % 4], row);
    };

    for (unsigned round = 1; round < keys.rounds; ++round) {
        const auto mixed = [&](unsigned column) {
            return keys.words[4 * round + column] ^ tables[0][shifted(column, 0)] ^
                   tables[1][shifted(column, 1)] ^ tables[2][shifted(column, 2)] ^
                   tables[3][shifted(column, 3)];
        };
        // All four columns are computed from the old state before it is replaced.
        state = {mixed(0), mixed(1), mixed(2), mixed(3)};
    }
#pragma GCC unroll 4
    // The last round has no MixColumns, hence the plain box. The input has been read in full by
    // now, so `out` may be the same block as `in`.
    for (unsigned column = 0; column < 4; ++column) {
        uint32_t word = keys.words[4 * keys.rounds + column];
#pragma GCC unroll 4
        for (unsigned row = 0; row < 4; ++row)
            word ^= uint32_t{box[shifted(column, row)]} << 8 * row;
        StoreWord(out + 4 * column, word);
    }
}

} // namespace

void cAESCipher::ExpandKey(cByteView key)
{
    // Keys of 4, 6 or 8 words give 10, 12 or 14 rounds; the longest fills all 60 words.
    const auto keyWords = static_cast<unsigned>(key.Size() / 4);
    const unsigned rounds = encryption_.rounds = decryption_.rounds = keyWords + 6;
    uint32_t *words = encryption_.words;
    std::memcpy(words, key.Data(), key.Size());

    uint8_t constant = 1;
    for (unsigned i = keyWords; i < 4 * (rounds + 1); ++i) {
        uint32_t word = words[i - 1];
        if (i % keyWords == 0) {
            // In a little-endian word, rotating right by 8 moves the second byte to the first
            // place, and the constant falls on that place.
            word = SubWord(std::rotr(word, 8)) ^ constant;
            constant = Times(constant, 2);
        } else if (keyWords == 8 && i % 4 == 0) {
            word = SubWord(word);
        }
        words[i] = words[i - keyWords] ^ word;
    }

    // The rounds are reversed, but not the four words within one. Moving a key past InvMixColumns
    // transforms it likewise; the first and last keys have no such step next to them.
    for (unsigned i = 0; i < 4 * (rounds + 1); ++i) {
        const unsigned round = i / 4;
        const uint32_t word = words[4 * (rounds - round) + i % 4];
        decryption_.words[i] = round == 0 || round == rounds ? word : InvMixColumn(word);
    }
}

void cAESCipher::ClearSchedule()
{
    // Both hold the key itself: encryption_ begins with its words, and the last round of
    // decryption_ is the first four of them.
    encryption_.Clear();
    decryption_.Clear();
}

void cAESCipher::Encrypt(const uint8_t *in, uint8_t *out) const
{
    RunRounds<1>(encryption_, kRound, kBox, in, out);
}

void cAESCipher::Decrypt(const uint8_t *in, uint8_t *out) const
{
    RunRounds<3>(decryption_, kInverseRound, kInverseBox, in, out);
}

} // namespace tessaro
