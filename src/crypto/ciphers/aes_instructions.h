// AES by the processor's own instructions.

#pragma once

#include "crypto/block_cipher.h"

namespace tessaro {

struct sAesSchedule {
    uint32_t words[60];
    unsigned rounds;
};

// Narrow ones (AES-NI) take a block at a time, wide ones (VAES) two.
enum class eAesInstructions { None, Narrow, Wide };
eAesInstructions GetAesInstructions();

// Only for a processor that has them. They are cBlockCipher's Run and RunXts.
void RunAesBlocks(eDirection direction, const sAesSchedule &keys, const uint8_t *in, uint8_t *out,
                  size_t blocks);
size_t RunAesXts(eAesInstructions instructions, eDirection direction, const sAesSchedule &keys,
                 const uint8_t *in, uint8_t *out, size_t blocks, cCipherBlock &tweak);

} // namespace tessaro
