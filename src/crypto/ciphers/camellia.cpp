// The names F, FL, KL, KR, KA and KB are those of the RFC.

#include "crypto/ciphers/camellia.h"

#include "crypto/words.h"

namespace tessaro {
namespace {

// Encrypts and decrypts Camellia blocks in 24 Feistel rounds, with a layer of FL and its inverse
// between groups of six. At compile time the S-box and the byte diffusion are merged into kShares,
// so F is eight lookups; both the rounds and the key schedule use it. ExpandKey must run first and
// lays out 34 subkeys in encryption order. RunRounds reads them forwards or backwards, so one
// schedule serves both directions.
constexpr uint8_t kBox[256] = {
    112, 130, 44,  236, 179, 39,  192, 229, 228, 133, 87,  53,  234, 12,  174, 65,  35,  239, 107, 147,
    69,  25,  165, 33,  237, 14,  79,  78,  29,  101, 146, 189, 134, 184, 175, 143, 124, 235, 31,  206,
    62,  48,  220, 95,  94,  197, 11,  26,  166, 225, 57,  202, 213, 71,  93,  61,  217, 1,   90,  214,
    81,  86,  108, 77,  139, 13,  154, 102, 251, 204, 176, 45,  116, 18,  43,  32,  240, 177, 132, 153,
    223, 76,  203, 194, 52,  126, 118, 5,   109, 183, 169, 49,  209, 23,  4,   215, 20,  88,  58,  97,
    222, 27,  17,  28,  50,  15,  156, 22,  83,  24,  242, 34,  254, 68,  207, 178, 195, 181, 122, 145,
    36,  8,   232, 168, 96,  252, 105, 80,  170, 208, 160, 125, 161, 137, 98,  151, 84,  91,  30,  149,
    224, 255, 100, 210, 16,  196, 0,   72,  163, 247, 117, 219, 138, 3,   230, 218, 9,   63,  221, 148,
    135, 92,  131, 2,   205, 74,  144, 51,  115, 103, 246, 243, 157, 127, 191, 226, 82,  155, 216, 38,
    200, 55,  198, 59,  129, 150, 111, 75,  19,  190, 99,  46,  233, 121, 167, 140, 159, 110, 188, 142,
    41,  245, 249, 182, 47,  253, 180, 89,  120, 152, 6,   106, 231, 70,  113, 186, 212, 37,  171, 66,
    136, 162, 141, 250, 114, 7,   185, 85,  248, 238, 172, 10,  54,  73,  42,  104, 60,  56,  241, 164,
    64,  40,  211, 123, 187, 201, 67,  193, 21,  227, 173, 244, 119, 199, 128, 158};

// Used in pairs: each call of `derive` in ExpandKey takes two as the keys of its two steps.
constexpr uint64_t kSigma[6] = {0xA09E667F3BCC908B, 0xB67AE8584CAA73B2, 0xC6EF372FE94F82BE,
                                0x54FF53A5F1D36F1C, 0x10E527FADE682D1D, 0xB05688C2B3E6C1FD};

// What each byte of F's argument, from the highest down, adds to its result.
constexpr auto kShares = [] {
    // The four S-boxes are the first one with its input or output rotated; `reach` marks the result's bytes.
    constexpr struct {
        // Rotations to the left of the box's input and output. Input 0 gives 112 = 0x70; with
        // `after` 1 that becomes 0xE0, with 7 it becomes 0x38.
        int before, after;
        // Multiplying by this copies the byte to each marked place. A byte times 1 never carries
        // into the next, so 0x70 at place 0 gives 0x7070700070000070.
        uint64_t reach;
    } kPlaces[8] = {{0, 0, 0x0101010001000001}, {0, 1, 0x0001010101010000}, {0, 7, 0x0100010100010100},
                    {1, 0, 0x0101000100000101}, {0, 1, 0x0001010100010101}, {0, 7, 0x0100010101000101},
                    {1, 0, 0x0101000101010001}, {0, 0, 0x0101010001010100}};
    std::array<std::array<uint64_t, 256>, 8> shares = {};
    for (size_t place = 0; place < 8; ++place) {
        const auto [before, after, reach] = kPlaces[place];
        for (size_t byte = 0; byte < 256; ++byte)
            shares[place][byte] =
                reach * std::rotl(kBox[std::rotl(static_cast<uint8_t>(byte), before)], after);
    }
    return shares;
}();

// The caller has already added the subkey by XOR. Place 0 is the highest byte, hence 7 - place.
uint64_t F(uint64_t keyed)
{
    uint64_t result = 0;
#pragma GCC unroll 8
    for (unsigned place = 0; place < 8; ++place)
        result ^= kShares[place][ByteOf(keyed, 7 - place)];
    return result;
}

// The two steps of FL. Each undoes itself, so the inverse takes them in the other order.
uint64_t MixIntoLow(uint64_t x, uint64_t key)
{
    // The high word goes in and only the low word changes, so a second call computes the same
    // value and cancels it.
    return x ^ std::rotl(static_cast<uint32_t>((x & key) >> 32), 1);
}
// The shift binds before the XOR and drops the upper half, so only the low word of x | key reaches
// the high word.
uint64_t MixIntoHigh(uint64_t x, uint64_t key) { return x ^ (x | key) << 32; }

// Decryption takes the subkeys from the end, but the two of a whitening in their own order.
template <eDirection direction>
void RunRounds(const std::array<uint64_t, 34> &keys, const uint8_t *in, uint8_t *out)
{
    constexpr bool kIsForward = direction == eDirection::Encrypt;
    const uint64_t *before = &keys[kIsForward ? 0 : 32];
    const uint64_t *after = &keys[kIsForward ? 32 : 0];
    // Subkeys 0, 1, 32 and 33 are for whitening. The 24 rounds and three layers take the other 30:
    // from 2 up to 31, or from 31 down to 2.
    size_t used = 2;
    const auto next = [&] { return keys[kIsForward ? used++ : 33 - used++]; };

    uint64_t left = Load64Be(in) ^ before[0];
    uint64_t right = Load64Be(in + 8) ^ before[1];
    for (int round = 0; round < 24; round += 2) {
        if (round > 0 && round % 6 == 0) {
            // The order matters: the left half takes the first of the two subkeys in either
            // direction.
            const uint64_t leftKey = next(), rightKey = next();
            left = MixIntoHigh(MixIntoLow(left, leftKey), leftKey);
            right = MixIntoLow(MixIntoHigh(right, rightKey), rightKey);
        }
        // Two rounds per pass, each changing the other half, save the swap between them.
        right ^= F(left ^ next());
        left ^= F(right ^ next());
    }
    // The halves go out exchanged, which lets decryption run the same rounds with the subkeys
    // reversed.
    Store64Be(out, right ^ after[0]);
    Store64Be(out + 8, left ^ after[1]);
}

} // namespace

void cCamelliaCipher::ExpandKey(cByteView key)
{
    enum { KL, KR, KA, KB };
    using cHalves = std::array<uint64_t, 2>;
    sSecret<std::array<cHalves, 4>> k;
    const auto derive = [&k](size_t to, size_t a, size_t b, const uint64_t *sigma) {
        // The new value is complete before it is assigned, so `to` may equal `a`, as in the second
        // call.
        k[to] = {k[a][0] ^ k[b][0], k[a][1] ^ k[b][1]};
        k[to][1] ^= F(k[to][0] ^ sigma[0]);
        k[to][0] ^= F(k[to][1] ^ sigma[1]);
    };
    // KL is the first half of the key and KR the second, each with its high 64 bits first.
    k[KL] = {key.U64Be(0), key.U64Be(8)};
    k[KR] = {key.U64Be(16), key.U64Be(24)};
    derive(KA, KL, KR, &kSigma[0]);
    derive(KA, KA, KL, &kSigma[2]);
    derive(KB, KA, KR, &kSigma[4]);

    // Each pair of subkeys is one of the four, rotated left.
    static constexpr struct {
        size_t source, bits;
    } kPairs[17] = {{KL, 0},  {KB, 0},  {KR, 15}, {KA, 15}, {KR, 30}, {KB, 30}, {KL, 45},  {KA, 45}, {KL, 60},
                    {KR, 60}, {KB, 60}, {KL, 77}, {KA, 77}, {KR, 94}, {KA, 94}, {KL, 111}, {KB, 111}};
    for (size_t i = 0; i < schedule_.size(); ++i) {
        const auto [source, bits] = kPairs[i / 2];
        // A rotation by 64 or more swaps the halves. KL by 77 at i = 22 starts from half (22 + 1)
        // % 2 = 1, shifted by 13 and filled up with the top 13 bits of half 0.
        const size_t half = (i + bits / 64) % 2, shift = bits % 64;
        // Without the test for zero, the other half would be shifted by 64, which is undefined.
        schedule_[i] = k[source][half] << shift | (shift == 0 ? 0 : k[source][1 - half] >> (64 - shift));
    }
}

void cCamelliaCipher::Encrypt(const uint8_t *in, uint8_t *out) const
{
    RunRounds<eDirection::Encrypt>(schedule_, in, out);
}

void cCamelliaCipher::Decrypt(const uint8_t *in, uint8_t *out) const
{
    RunRounds<eDirection::Decrypt>(schedule_, in, out);
}

} // namespace tessaro
