#include "crypto/chaining.h"

#include "crypto/words.h"

#include <algorithm>

namespace tessaro {
namespace {

// Blocks that do not depend on each other go to the cipher in rows of this many bytes.
constexpr size_t kRow = 512;

// The tweak is a little-endian number of one or two words.
void MultiplyByX(cCipherBlock &tweak, size_t size)
{
    uint64_t carry = (tweak[size - 1] & 0x80) != 0 ? 0x87 : 0;
    for (size_t at = 0; at < size; at += 8) {
        const auto word = LoadWord<uint64_t>(&tweak[at]);
        StoreWord(&tweak[at], word << 1 ^ carry);
        carry = word >> 63;
    }
}

} // namespace

bool cBlockCihperChaining::AttachCipher(std::unique_ptr<cBlockCipher> cipher)
{
    ownedCipher_ = std::move(cipher);
    return UseCipher(ownedCipher_.get());
}

bool cBlockCihperChaining::UseCipher(cBlockCipher *cipher)
{
    if (cipher != ownedCipher_.get())
        ownedCipher_.reset();
    cipher_ = cipher;
    blockSize_ = cipher ? cipher->GetBlockSize() : 0;
    OnNewCipher();
    return cipher != nullptr;
}

bool cBlockCihperChaining::Run(eDirection direction, cByteView in, std::span<uint8_t> out)
{
    if (!cipher_ || in.IsEmpty())
        return false;
    const size_t blocks = in.Size() / blockSize_;
    const size_t whole = blocks * blockSize_;
    const cByteView tail = in.Sub(whole);
    const bool fillsUp =
        !tail.IsEmpty() && direction == eDirection::Encrypt && GetChainingType() != eChaining::Ecb;
    const size_t tailOut = fillsUp ? blockSize_ : tail.Size();
    if (out.size() < whole + tailOut || !RunBlocks(direction, in.Data(), out.data(), blocks))
        return false;
    if (tail.IsEmpty())
        return true;

    sSecret<cCipherBlock> block;
    std::ranges::copy(tail, block.begin());
    if (!RunBlocks(direction, block.data(), block.data(), 1))
        return false;
    std::copy_n(block.begin(), tailOut, &out[whole]);
    return true;
}

// --- ECB

bool cBlockECB::RunBlocks(eDirection direction, const uint8_t *in, uint8_t *out, size_t blocks)
{
    return GetCipher()->Run(direction, in, out, blocks);
}

// --- CBC

void cBlockCBC::SetIV(cByteView iv)
{
    iv_.Assign(iv);
    OnNewCipher();
}

void cBlockCBC::OnNewCipher()
{
    encryption_.Clear();
    decryption_.Clear();
}

void cBlockCBC::AddIV(sChain &chain, uint8_t *plain, size_t size) const
{
    const cByteView iv = iv_.View().Sub(chain.ivUsed, size);
    XorBytes(plain, plain, iv.Data(), iv.Size());
    chain.ivUsed += iv.Size();
}

bool cBlockCBC::RunBlocks(eDirection direction, const uint8_t *in, uint8_t *out, size_t blocks)
{
    return direction == eDirection::Encrypt ? EncryptBlocks(in, out, blocks) : DecryptBlocks(in, out, blocks);
}

bool cBlockCBC::EncryptBlocks(const uint8_t *in, uint8_t *out, size_t blocks)
{
    sSecret<cCipherBlock> work;
    for (; blocks > 0; --blocks, in += blockSize_, out += blockSize_) {
        XorBytes(work.data(), in, encryption_.last.data(), blockSize_);
        AddIV(encryption_, work.data(), blockSize_);
        if (!GetCipher()->EncryptBlock(work.data(), out))
            return false;
        std::copy_n(out, blockSize_, encryption_.last.begin());
    }
    return true;
}

bool cBlockCBC::DecryptBlocks(const uint8_t *in, uint8_t *out, size_t blocks)
{
    uint8_t ciphertext[sizeof(cCipherBlock) + kRow]; // the block before the row, then the row
    for (size_t at = 0, end = blocks * blockSize_; at < end; at += kRow) {
        const size_t size = std::min(kRow, end - at);
        std::ranges::copy(decryption_.last, ciphertext);
        std::copy_n(in + at, size, ciphertext + blockSize_);
        if (!GetCipher()->Run(eDirection::Decrypt, in + at, out + at, size / blockSize_))
            return false;
        XorBytes(out + at, out + at, ciphertext, size);
        AddIV(decryption_, out + at, size);
        std::copy_n(ciphertext + size, blockSize_, decryption_.last.begin());
    }
    return true;
}

// --- XTS

void cBlockXTS::OnNewCipher()
{
    tweakCipher_ = GetCipher() ? GetCipher()->NewInstance() : nullptr;
    hasTweaks_ = false;
}

void cBlockXTS::SetIV(cByteView iv)
{
    cCipherBlock block = {};
    std::ranges::copy(iv.Sub(0, blockSize_), block.begin());
    if (!tweakCipher_ || !tweakCipher_->EncryptBlock(block.data(), encryptionTweak_.data()))
        return;
    decryptionTweak_ = encryptionTweak_;
    hasTweaks_ = true;
}

bool cBlockXTS::RunBlocks(eDirection direction, const uint8_t *in, uint8_t *out, size_t blocks)
{
    if (!hasTweaks_)
        return false;
    cCipherBlock &tweak = direction == eDirection::Encrypt ? encryptionTweak_ : decryptionTweak_;
    for (size_t at = 0, end = blocks * blockSize_; at < end; at += kRow) {
        const size_t size = std::min(kRow, end - at);
        sSecret<std::array<uint8_t, kRow>> tweaks, work;
        for (size_t block = 0; block < size; block += blockSize_) {
            std::copy_n(tweak.begin(), blockSize_, &tweaks[block]);
            MultiplyByX(tweak, blockSize_);
        }
        XorBytes(work.data(), in + at, tweaks.data(), size);
        if (!GetCipher()->Run(direction, work.data(), work.data(), size / blockSize_))
            return false;
        XorBytes(out + at, work.data(), tweaks.data(), size);
    }
    return true;
}

std::unique_ptr<cBlockCihperChaining> CreateChaining(eChaining type)
{
    switch (type) {
    case eChaining::Ecb:
        return std::make_unique<cBlockECB>();
    case eChaining::Cbc:
        return std::make_unique<cBlockCBC>();
    case eChaining::Xts:
        return std::make_unique<cBlockXTS>();
    }
    return nullptr;
}

} // namespace tessaro
