// Bytes for the tests of ciphers, and libgcrypt as their judge.

#pragma once

#include "base/byte_view.h"
#include "support/hex.h"

#include <gcrypt.h>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace tessaro {

using cBytes = std::vector<uint8_t>;

inline cBytes Copied(cByteView bytes) { return {bytes.begin(), bytes.end()}; }

// 00 01 02 ...
inline cBytes Counting(size_t size)
{
    // Past 255 the count starts again at 0.
    cBytes bytes(size);
    for (size_t i = 0; i < size; ++i)
        bytes[i] = static_cast<uint8_t>(i);
    return bytes;
}

inline cBytes RandomBytes(std::mt19937 &random, size_t size)
{
    cBytes bytes(size);
    for (uint8_t &byte : bytes)
        byte = static_cast<uint8_t>(random());
    return bytes;
}

inline cBytes JudgeEncrypts(int cipher, int mode, cByteView key, cByteView iv, cBytes data)
{
    // libgcrypt initialises itself in this call, which has to precede the others and may be
    // repeated.
    gcry_check_version(nullptr);
    gcry_cipher_hd_t handle = nullptr;
    EXPECT_EQ(gcry_cipher_open(&handle, cipher, mode, 0), 0u);
    // A random key may be one that libgcrypt calls weak and would otherwise refuse.
    gcry_cipher_ctl(handle, GCRYCTL_SET_ALLOW_WEAK_KEY, nullptr, 1);
    gcry_cipher_setkey(handle, key.Data(), key.Size());
    if (!iv.IsEmpty())
        gcry_cipher_setiv(handle, iv.Data(), iv.Size());
    // No input buffer means that data, the function's own copy, is encrypted in place.
    EXPECT_EQ(gcry_cipher_encrypt(handle, data.data(), data.size(), nullptr, 0), 0u);
    gcry_cipher_close(handle);
    return data;
}

} // namespace tessaro
