// A round takes several cycles, but a new one can begin in each; so eight registers go through the rounds
// side by side. The two widths cannot share a template: a function is compiled for one set of instructions.

#include "crypto/ciphers/aes_instructions.h"

#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace tessaro {

#ifdef __x86_64__
namespace {

using enum eDirection;

// Runs AES on many blocks at once with x86-64 instructions, over schedules that are already
// expanded. A caller asks GetAesInstructions first, then uses RunAesBlocks for independent blocks
// or RunAesXts for XTS; each picks a template by direction. RunAesBlocks handles all the blocks,
// whereas RunAesXts does whole batches, returns how many blocks that was and leaves `tweak` ready
// for the next one. Decryption needs the schedule of the equivalent inverse cipher, as the
// processor's decrypting rounds are built for it.
constexpr size_t kLanes = 8;
// x^128 is replaced by x^7 + x^2 + x + 1 in the field of XTS.
constexpr int kXtsPolynomial = 0x87;

// The unaligned forms, so buffers and schedules may start at any address.
__m128i Load(const void *from) { return _mm_loadu_si128(static_cast<const __m128i *>(from)); }
void Store(void *to, __m128i block) { _mm_storeu_si128(static_cast<__m128i *>(to), block); }

// --- A block to a register

#pragma GCC push_options
#pragma GCC target("aes,pclmul")

template <eDirection direction, size_t lanes>
[[gnu::always_inline]] inline void RunRounds(const sAesSchedule &keys, __m128i (&state)[lanes])
{
#pragma GCC unroll 8
    for (__m128i &lane : state)
        lane ^= Load(keys.words);
    // Round 0 was the plain XOR above, and the last round has an instruction of its own because it
    // leaves out MixColumns. This loop takes keys 1 to rounds - 1.
    for (unsigned round = 1; round < keys.rounds; ++round) {
        const __m128i key = Load(&keys.words[4 * round]);
#pragma GCC unroll 8
        for (__m128i &lane : state)
            lane = direction == Encrypt ? _mm_aesenc_si128(lane, key) : _mm_aesdec_si128(lane, key);
    }
    const __m128i key = Load(&keys.words[4 * keys.rounds]);
#pragma GCC unroll 8
    for (__m128i &lane : state)
        lane = direction == Encrypt ? _mm_aesenclast_si128(lane, key) : _mm_aesdeclast_si128(lane, key);
}

template <eDirection direction, size_t lanes = kLanes>
void RunBlocks(const sAesSchedule &keys, const uint8_t *in, uint8_t *out, size_t blocks)
{
    // A batch is loaded in full before any of it is stored, so it may be processed in place. With
    // 19 blocks, two batches of eight run here and the single-lane instance does the last three.
    for (; blocks >= lanes; blocks -= lanes, in += 16 * lanes, out += 16 * lanes) {
        __m128i state[lanes];
#pragma GCC unroll 8
        for (size_t i = 0; i < lanes; ++i)
            state[i] = Load(in + 16 * i);
        RunRounds<direction>(keys, state);
#pragma GCC unroll 8
        for (size_t i = 0; i < lanes; ++i)
            Store(out + 16 * i, state[i]);
    }
    // The condition ends the recursion: with one lane nothing can be left over.
    if constexpr (lanes > 1)
        RunBlocks<direction, 1>(keys, in, out, blocks);
}

// The tweak of the block that lies `steps` further on: a shift, whose overflow comes back times the
// polynomial.
[[gnu::always_inline]] inline __m128i Advanced(__m128i tweak, int steps)
{
    // The top `steps` bits of each 64-bit half. Those of the low half move into the high half;
    // those of the high half leave the block and return to the low end times the polynomial. With
    // bit 127 alone set and one step, the result is 0x87.
    const __m128i carries = _mm_srli_epi64(tweak, 64 - steps);
    return _mm_slli_epi64(tweak, steps) ^ _mm_slli_si128(carries, 8) ^
           _mm_clmulepi64_si128(carries, _mm_set1_epi64x(kXtsPolynomial), 1);
}

template <eDirection direction>
size_t RunNarrowXts(const sAesSchedule &keys, const uint8_t *in, uint8_t *out, size_t blocks,
                    cCipherBlock &tweak)
{
    __m128i first = Load(tweak.data());
    for (size_t left = blocks / kLanes; left > 0; --left, in += 16 * kLanes, out += 16 * kLanes) {
        __m128i tweaks[kLanes], state[kLanes];
#pragma GCC unroll 8
        for (size_t i = 0; i < kLanes; ++i) {
            // Each tweak comes straight from the first, not from its neighbour, so none has to
            // wait for another.
            tweaks[i] = i == 0 ? first : Advanced(first, static_cast<int>(i));
            state[i] = Load(in + 16 * i) ^ tweaks[i];
        }
        first = Advanced(first, kLanes);
        RunRounds<direction>(keys, state);
#pragma GCC unroll 8
        for (size_t i = 0; i < kLanes; ++i)
            Store(out + 16 * i, state[i] ^ tweaks[i]);
    }
    // Now the tweak of the first block not yet done. If there was no whole batch, it is unchanged.
    Store(tweak.data(), first);
    return blocks - blocks % kLanes;
}

// --- Two blocks to a register

#pragma GCC target("avx2,vaes,vpclmulqdq")

[[gnu::always_inline]] inline __m256i Advanced(__m256i tweaks, int steps)
{
    // The shifts and the multiplication stay within each 128-bit half, so both tweaks advance
    // independently by the same number of steps.
    const __m256i carries = _mm256_srli_epi64(tweaks, 64 - steps);
    return _mm256_slli_epi64(tweaks, steps) ^ _mm256_slli_si256(carries, 8) ^
           _mm256_clmulepi64_epi128(carries, _mm256_set1_epi64x(kXtsPolynomial), 1);
}

template <eDirection direction>
[[gnu::always_inline]] inline void RunWideRounds(const sAesSchedule &keys, __m256i (&state)[kLanes])
{
#pragma GCC unroll 8
    // Both halves of a register hold different blocks but need the same round key, hence the
    // broadcast.
    for (__m256i &lane : state)
        lane ^= _mm256_broadcastsi128_si256(Load(keys.words));
    for (unsigned round = 1; round < keys.rounds; ++round) {
        const __m256i key = _mm256_broadcastsi128_si256(Load(&keys.words[4 * round]));
#pragma GCC unroll 8
        for (__m256i &lane : state)
            lane = direction == Encrypt ? _mm256_aesenc_epi128(lane, key) : _mm256_aesdec_epi128(lane, key);
    }
    const __m256i key = _mm256_broadcastsi128_si256(Load(&keys.words[4 * keys.rounds]));
#pragma GCC unroll 8
    for (__m256i &lane : state)
        lane =
            direction == Encrypt ? _mm256_aesenclast_epi128(lane, key) : _mm256_aesdeclast_epi128(lane, key);
}

template <eDirection direction>
size_t RunWideXts(const sAesSchedule &keys, const uint8_t *in, uint8_t *out, size_t blocks,
                  cCipherBlock &tweak)
{
    constexpr size_t kAtOnce = 2 * kLanes;
    // The low half holds the tweak of the first block, the high half that of the second.
    __m256i first = _mm256_set_m128i(Advanced(Load(tweak.data()), 1), Load(tweak.data()));
    for (size_t left = blocks / kAtOnce; left > 0; --left, in += 16 * kAtOnce, out += 16 * kAtOnce) {
        __m256i tweaks[kLanes], state[kLanes];
#pragma GCC unroll 8
        for (size_t i = 0; i < kLanes; ++i) {
            // A register covers two blocks, so lane i is 2 * i steps on: lane 3 holds the tweaks
            // of blocks 6 and 7.
            tweaks[i] = i == 0 ? first : Advanced(first, static_cast<int>(2 * i));
            state[i] = _mm256_loadu_si256(reinterpret_cast<const __m256i *>(in + 32 * i)) ^ tweaks[i];
        }
        first = Advanced(first, kAtOnce);
        RunWideRounds<direction>(keys, state);
#pragma GCC unroll 8
        for (size_t i = 0; i < kLanes; ++i)
            _mm256_storeu_si256(reinterpret_cast<__m256i *>(out + 32 * i), state[i] ^ tweaks[i]);
    }
    // The low half belongs to the next block; the high half, one step ahead, is dropped.
    Store(tweak.data(), _mm256_castsi256_si128(first));
    // Up to 15 blocks can remain for the caller: of 35, 32 are done.
    return blocks - blocks % kAtOnce;
}

#pragma GCC pop_options

} // namespace

eAesInstructions GetAesInstructions()
{
    // The narrow code needs pclmul as well, since Advanced multiplies with it.
    if (!__builtin_cpu_supports("aes") || !__builtin_cpu_supports("pclmul"))
        return eAesInstructions::None;
    // The wide functions are compiled for all three sets together, so one missing set rules them
    // out.
    const bool isWide = __builtin_cpu_supports("avx2") && __builtin_cpu_supports("vaes") &&
                        __builtin_cpu_supports("vpclmulqdq");
    return isWide ? eAesInstructions::Wide : eAesInstructions::Narrow;
}

void RunAesBlocks(eDirection direction, const sAesSchedule &keys, const uint8_t *in, uint8_t *out,
                  size_t blocks)
{
    (direction == Encrypt ? RunBlocks<Encrypt> : RunBlocks<Decrypt>)(keys, in, out, blocks);
}

// `keys` must be the schedule for `direction`. The caller has to rule out None beforehand, as
// whatever is not Wide takes the narrow path.
size_t RunAesXts(eAesInstructions instructions, eDirection direction, const sAesSchedule &keys,
                 const uint8_t *in, uint8_t *out, size_t blocks, cCipherBlock &tweak)
{
    if (instructions == eAesInstructions::Wide)
        return (direction == Encrypt ? RunWideXts<Encrypt> : RunWideXts<Decrypt>)(keys, in, out, blocks,
                                                                                  tweak);
    return (direction == Encrypt ? RunNarrowXts<Encrypt> : RunNarrowXts<Decrypt>)(keys, in, out, blocks,
                                                                                  tweak);
}

#else

eAesInstructions GetAesInstructions() { return eAesInstructions::None; }
void RunAesBlocks(eDirection, const sAesSchedule &, const uint8_t *, uint8_t *, size_t) {}
size_t RunAesXts(eAesInstructions, eDirection, const sAesSchedule &, const uint8_t *, uint8_t *, size_t,
                 cCipherBlock &)
{
    // No block is done and the tweak stays as it was, so all the work remains with the caller.
    return 0;
}

#endif

} // namespace tessaro
