#include "fs/btrfs/checksum.h"

#include "base/checksums.h"
#include "crypto/sha256.h"

#include <array>
#include <bit>

namespace tessaro {
namespace {

// XXH64 with the seed 0: four lanes take 8 bytes each in turn, and are mixed in the end with what is left
// over.
uint64_t ComputeXxHash64(cByteView data)
{
    constexpr uint64_t kPrime1 = 0x9E3779B185EBCA87, kPrime2 = 0xC2B2AE3D27D4EB4F,
                       kPrime3 = 0x165667B19E3779F9, kPrime4 = 0x85EBCA77C2B2AE63,
                       kPrime5 = 0x27D4EB2F165667C5;
    const auto round = [](uint64_t lane, uint64_t word) {
        return std::rotl(lane + word * kPrime2, 31) * kPrime1;
    };
    const size_t size = data.Size();
    uint64_t sum = kPrime5;
    if (size >= 32) {
        std::array<uint64_t, 4> lanes{kPrime1 + kPrime2, kPrime2, 0, 0 - kPrime1};
        for (; data.Size() >= 32; data = data.Sub(32)) {
            for (size_t i = 0; i < lanes.size(); ++i)
                lanes[i] = round(lanes[i], data.U64(8 * i));
        }
        sum = std::rotl(lanes[0], 1) + std::rotl(lanes[1], 7) + std::rotl(lanes[2], 12) +
              std::rotl(lanes[3], 18);
        for (const uint64_t lane : lanes)
            sum = (sum ^ round(0, lane)) * kPrime1 + kPrime4;
    }
    sum += size;
    for (; data.Size() >= 8; data = data.Sub(8))
        sum = std::rotl(sum ^ round(0, data.U64(0)), 27) * kPrime1 + kPrime4;
    if (data.Size() >= 4) {
        sum = std::rotl(sum ^ data.U32(0) * kPrime1, 23) * kPrime2 + kPrime3;
        data = data.Sub(4);
    }
    for (const uint8_t byte : data)
        sum = std::rotl(sum ^ byte * kPrime5, 11) * kPrime1;
    sum = (sum ^ sum >> 33) * kPrime2;
    sum = (sum ^ sum >> 29) * kPrime3;
    return sum ^ sum >> 32;
}

bool IsSha256(cByteView stored, cByteView data)
{
    cSha256 hash;
    hash.Update(data);
    return stored.Sub(0, sizeof(cSha256::cDigest)) == hash.Final();
}

} // namespace

size_t GetLengthOf(eBtrfsChecksum kind)
{
    switch (kind) {
    case eBtrfsChecksum::Crc32C:
        return 4;
    case eBtrfsChecksum::XxHash64:
        return 8;
    case eBtrfsChecksum::Sha256:
        return 32;
    default:
        return 0;
    }
}

bool IsRightChecksum(eBtrfsChecksum kind, cByteView stored, cByteView data)
{
    switch (kind) {
    case eBtrfsChecksum::Crc32C:
        return stored.U32(0) == ComputeCrc32C(data);
    case eBtrfsChecksum::XxHash64:
        return stored.U64(0) == ComputeXxHash64(data);
    case eBtrfsChecksum::Sha256:
        return IsSha256(stored, data);
    default:
        return true;
    }
}

} // namespace tessaro
