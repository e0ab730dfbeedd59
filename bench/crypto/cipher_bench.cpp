// Sectors decrypted in place, each with its own IV, by us and by libgcrypt. The argument is the sector's
// size.

#include "crypto/decrypt_transform.h"

#include <benchmark/benchmark.h>
#include <gcrypt.h>
#include <numeric>

namespace tessaro {
namespace {

// The bytes 0 to 63, enough for the longest key used here, 512 bits. Shorter keys are taken from
// the front.
const std::vector<uint8_t> kKey = [] {
    std::vector<uint8_t> key(64);
    std::iota(key.begin(), key.end(), uint8_t{0});
    return key;
}();

// Decrypts 256 KiB in place, unit by unit, and each iteration works on what the last one left. The
// size of a unit has to divide 256 KiB, or the last subspan would reach past the end.
void DecryptSectors(benchmark::State &state, auto decrypt)
{
    std::vector<uint8_t> data(256 << 10);
    const auto size = static_cast<size_t>(state.range(0));
    for (auto _ : state) {
        // The IV comes from the number of the unit: with units of 512 bytes, the one at byte 1024
        // is sector 2.
        for (size_t at = 0; at < data.size(); at += size) {
            // A refused unit ends the benchmark with an error, so no speed is reported for work
            // that was not done.
            if (!decrypt(std::span(data).subspan(at, size), at / size))
                return state.SkipWithError("refused");
        }
    }
    state.SetBytesProcessed(state.iterations() * std::ssize(data));
}

void Ours(benchmark::State &state, eCipher cipher, size_t keyBits, eChaining chaining,
          eSalt salt = eSalt::Plain64)
{
    cIODecryptTransform transform(kKey, keyBits, cipher, chaining, salt);
    DecryptSectors(
        state, [&](std::span<uint8_t> unit, uint64_t sector) { return transform.Transform(unit, sector); });
}

void Libgcrypt(benchmark::State &state, int cipher, size_t keyBits, int mode)
{
    // libgcrypt wants this call before any other, as it initialises the library.
    gcry_check_version(nullptr);
    gcry_cipher_hd_t handle = nullptr;
    gcry_cipher_open(&handle, cipher, mode, 0);
    gcry_cipher_setkey(handle, kKey.data(), keyBits / 8);
    DecryptSectors(state, [&](std::span<uint8_t> unit, uint64_t sector) {
        // The sector number fills the first 8 of the 16 bytes and the rest are zero. It is set
        // anew for every unit, since otherwise the chaining would not start over.
        const uint64_t iv[2] = {sector, 0};
        gcry_cipher_setiv(handle, iv, sizeof(iv));
        // With no input given, libgcrypt decrypts the output buffer in place.
        return gcry_cipher_decrypt(handle, unit.data(), unit.size(), nullptr, 0) == 0;
    });
    gcry_cipher_close(handle);
}

BENCHMARK_CAPTURE(Ours, aes256_xts, eCipher::Aes, 256, eChaining::Xts)->Arg(512)->Arg(4096);
// An XTS key is two AES keys in a row, so 256 bits go with AES-128 here and 512 bits with AES-256
// below.
BENCHMARK_CAPTURE(Libgcrypt, aes256_xts, GCRY_CIPHER_AES128, 256, GCRY_CIPHER_MODE_XTS)->Arg(512)->Arg(4096);
BENCHMARK_CAPTURE(Ours, aes512_xts, eCipher::Aes, 512, eChaining::Xts)->Arg(512)->Arg(4096);
BENCHMARK_CAPTURE(Libgcrypt, aes512_xts, GCRY_CIPHER_AES256, 512, GCRY_CIPHER_MODE_XTS)->Arg(512)->Arg(4096);
BENCHMARK_CAPTURE(Ours, aes256_cbc, eCipher::Aes, 256, eChaining::Cbc)->Arg(512);
BENCHMARK_CAPTURE(Libgcrypt, aes256_cbc, GCRY_CIPHER_AES256, 256, GCRY_CIPHER_MODE_CBC)->Arg(512);
BENCHMARK_CAPTURE(Ours, aes256_elephant, eCipher::Aes, 256, eChaining::Cbc, eSalt::ElephantDiffuser)
    ->Arg(512);
BENCHMARK_CAPTURE(Ours, serpent512_xts, eCipher::Serpent, 512, eChaining::Xts)->Arg(512);
BENCHMARK_CAPTURE(Ours, twofish512_xts, eCipher::Twofish, 512, eChaining::Xts)->Arg(512);
BENCHMARK_CAPTURE(Ours, camellia512_xts, eCipher::Camellia, 512, eChaining::Xts)->Arg(512);
BENCHMARK_CAPTURE(Ours, blowfish448_cbc, eCipher::Blowfish, 448, eChaining::Cbc)->Arg(512);

} // namespace
} // namespace tessaro
