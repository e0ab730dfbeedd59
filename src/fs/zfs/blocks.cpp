#include "fs/zfs/blocks.h"

#include "base/checksums.h"
#include "base/codecs/block_codecs.h"
#include "crypto/sha256.h"
#include "fs/core/reading/decoding_handle.h"
#include "storage/raid/zfs_pool.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint64_t kChecksumMagic = 0x0210DA7AB10C7A11;
constexpr uint64_t kFarthestSector = uint64_t{1} << 52;

// The length of the stream u32, big-endian; then the stream.
sDecoded Lz4Decompress(cByteView stored, std::span<uint8_t> output)
{
    return stored.U32Be(0) > output.size() ? sDecoded() : DecodeLz4(stored.Sub(4, stored.U32Be(0)), output);
}

// The length of the frame u32, big-endian; version and level u32; then the frame without its magic.
sDecoded ZstdDecompress(cByteView stored, std::span<uint8_t> output)
{
    if (!stored.Has(8, stored.U32Be(0)))
        return {};
    std::string frame = "\x28\xB5\x2F\xFD";
    frame += stored.Sub(8, stored.U32Be(0)).Text();
    return DecodeZstdFrame(frame, output);
}

sDecoded DecodeStream(eZfsCodec codec, cByteView stored, std::span<uint8_t> output)
{
    switch (codec) {
    case eZfsCodec::Off:
        std::ranges::copy(stored.Sub(0, output.size()), output.begin());
        return {std::min(stored.Size(), output.size()), true};
    case eZfsCodec::Zeros:
        std::ranges::fill(output, uint8_t{0});
        return {output.size(), true};
    case eZfsCodec::On:
    case eZfsCodec::Lzjb:
        return LzjbDecompress(stored, output);
    case eZfsCodec::Zle:
        return ZleDecompress(stored, output);
    case eZfsCodec::Lz4:
        return Lz4Decompress(stored, output);
    case eZfsCodec::Zstd:
        return ZstdDecompress(stored, output);
    default:
        return codec >= eZfsCodec::Gzip1 && codec <= eZfsCodec::Gzip9 ? DecodeZlib(stored, output)
                                                                      : sDecoded();
    }
}

sDecoded DecodeEmbeddedData(const sZfsBlockPtr &pointer, std::span<uint8_t> output)
{
    std::vector<uint8_t> payload;
    for (size_t word = 0; word < pointer.words.size(); ++word) {
        for (int shift = 0; shift < 64 && word != 6 && word != 10; shift += 8)
            payload.push_back(static_cast<uint8_t>(pointer.words[word] >> shift));
    }
    return DecodeZfsBlock(pointer.GetCodec(), cByteView(payload).Sub(0, pointer.GetStoredSize()), output);
}

uint64_t OffsetOnVdev(const sZfsDva &dva) { return (dva.sector + cRaidZIO::kLabelBlocks) * kBlockSize; }

const cRaidIO *AsMirror(const cBaseIO &vdev) { return AsArray(&vdev, eRaidLevel::Raid1); }

struct sSource {
    cBaseIO *device;
    uint64_t offset;
};

// Only a mirror has disks to choose from.
sSource FindSource(cBaseIO &vdev, int32_t disk, const sZfsDva &dva)
{
    const cRaidIO *mirror = AsMirror(vdev);
    if (!mirror || disk < 0 || disk >= mirror->GetMemberCount())
        return {&vdev, OffsetOnVdev(dva)};
    const auto &half = mirror->GetMembers().GetMembers().at(disk);
    return {half.io.get(), static_cast<uint64_t>(half.firstBlock) * kBlockSize + OffsetOnVdev(dva)};
}

// Up to the first byte that cannot be read.
std::vector<uint8_t> ReadZfsBlockRaw(cBaseIO &vdev, int32_t disk, const sZfsDva &dva, uint32_t size)
{
    auto *set = dynamic_cast<cRaidZIO *>(&vdev);
    if (!set) {
        const sSource source = FindSource(vdev, disk, dva);
        return ReadStoredBytes(*source.device, source.offset, size);
    }
    std::vector<uint8_t> bytes(size);
    if (!set->ReadRaidZData(bytes.data(), size / kBlockSize,
                            static_cast<int64_t>(OffsetOnVdev(dva) / kBlockSize)))
        bytes.clear();
    return bytes;
}

using cSum = std::array<uint64_t, 4>;

cSum ComputeFletcher2(cOrderedView block)
{
    cSum sum = {};
    for (uint64_t at = 0; at < block.bytes.Size(); at += 16) {
        for (size_t half = 0; half < 2; ++half) {
            sum[half] += block.U64(at + 8 * half);
            sum[half + 2] += sum[half];
        }
    }
    return sum;
}

cSum ComputeFletcher4(cOrderedView block)
{
    cSum sum = {};
    for (uint64_t at = 0; at < block.bytes.Size(); at += 4) {
        sum[0] += block.U32(at);
        sum[1] += sum[0];
        sum[2] += sum[1];
        sum[3] += sum[2];
    }
    return sum;
}

// Its words are big-endian on all machines.
cSum ComputeSha256(cByteView block)
{
    cSha256 hash;
    hash.Update(block);
    const cSha256::cDigest digest = hash.Final();
    cSum sum;
    for (size_t word = 0; word < sum.size(); ++word)
        sum[word] = cByteView(digest).U64Be(8 * word);
    return sum;
}

} // namespace

sZfsDva sZfsBlockPtr::GetDva(size_t copy) const
{
    const uint64_t first = words[2 * copy];
    const uint64_t second = words[2 * copy + 1];
    return {static_cast<uint32_t>(first >> 32), static_cast<uint32_t>(first & 0xFFFFFF), second & INT64_MAX,
            second >> 63 != 0};
}

sZfsBlockPtr sZfsBlockPtr::OnlyCopy(size_t copy) const
{
    sZfsBlockPtr only = *this;
    std::fill_n(only.words.begin(), 2 * kCopies, 0);
    std::copy_n(&words[2 * copy], 2, only.words.begin());
    return only;
}

sZfsBlockPtr DecodeBlockPointer(cOrderedView bytes)
{
    sZfsBlockPtr pointer;
    for (size_t word = 0; word < pointer.words.size(); ++word)
        pointer.words[word] = bytes.U64(8 * word);
    return pointer;
}

bool VerifyEmbeddedChecksum(cOrderedView block, uint64_t offset)
{
    const size_t sumAt = block.bytes.Size() - 32;
    if (block.bytes.Size() < 40 || block.U64(sumAt - 8) != kChecksumMagic)
        return false;
    if (kAcceptsAnyChecksum)
        return true;
    std::array<uint8_t, 32> verifier = {};
    for (size_t i = 0; i < 8; ++i)
        verifier[block.isBigEndian ? 7 - i : i] = static_cast<uint8_t>(offset >> 8 * i);
    cSha256 hash;
    hash.Update(block.bytes.Sub(0, sumAt));
    hash.Update(verifier);
    const cSha256::cDigest digest = hash.Final();
    return std::ranges::all_of(std::array<size_t, 4>{0, 8, 16, 24}, [&](size_t at) {
        return cByteView(digest).U64Be(at) == block.U64(sumAt + at);
    });
}

bool HasRightSum(const sZfsBlockPtr &pointer, cByteView stored)
{
    const cOrderedView block{stored, pointer.IsBigEndian()};
    cSum sum;
    if (kAcceptsAnyChecksum)
        return true;
    if (pointer.GetSum() == eZfsSum::Fletcher2)
        sum = ComputeFletcher2(block);
    else if (pointer.GetSum() == eZfsSum::Fletcher4)
        sum = ComputeFletcher4(block);
    else if (pointer.GetSum() == eZfsSum::Sha256)
        sum = ComputeSha256(stored);
    else
        return true;
    return std::equal(sum.begin(), sum.begin() + (pointer.IsEncrypted() ? 2 : 4), &pointer.words[12]);
}

sDecoded DecodeZfsBlock(eZfsCodec codec, cByteView stored, std::span<uint8_t> output)
{
    const sDecoded decoded = DecodeStream(codec, stored, output);
    return {decoded.size, decoded.isWhole && decoded.size == output.size()};
}

std::shared_ptr<cZfsPool> cZfsPool::Clone() const
{
    std::map<uint32_t, sVdev> vdevs = vdevs_;
    for (auto &[number, vdev] : vdevs) {
        vdev.io = vdev.io->Clone();
        if (!vdev.io)
            return nullptr;
    }
    return std::make_shared<cZfsPool>(std::move(vdevs));
}

bool cZfsPool::IsSameAs(const cZfsPool &other) const
{
    return std::ranges::equal(vdevs_, other.vdevs_, [](const auto &a, const auto &b) {
        return a.second.io->IsSameSource(*b.second.io);
    });
}

// Null when that copy cannot be read from what is at hand.
const cZfsPool::sVdev *cZfsPool::FindVdev(const sZfsBlockPtr &pointer, size_t copy) const
{
    const sZfsDva dva = pointer.GetDva(copy);
    const auto vdev = vdevs_.find(dva.vdev);
    if (vdev == vdevs_.end() || pointer.IsEmbedded() || dva.allocated == 0 || dva.isGang ||
        dva.sector > kFarthestSector || pointer.GetBirth() > vdev->second.lastTransaction)
        return nullptr;
    return &vdev->second;
}

std::optional<cZfsPool::sPlace> cZfsPool::Locate(const sZfsBlockPtr &pointer) const
{
    for (size_t copy = 0; copy < sZfsBlockPtr::kCopies; ++copy) {
        const sVdev *vdev = FindVdev(pointer, copy);
        if (!vdev || dynamic_cast<const cRaidZIO *>(vdev->io.get()))
            continue;
        const sZfsDva dva = pointer.GetDva(copy);
        const sSource source = FindSource(*vdev->io, vdev->wholeDisk.value_or(kAllDisks), dva);
        return sPlace{source.device, source.offset, static_cast<int64_t>(vdev->start + OffsetOnVdev(dva)),
                      !vdev->wholeDisk || AsMirror(*vdev->io), vdev->wholeDisk.has_value()};
    }
    return std::nullopt;
}

sDecoded cZfsPool::ReadZfsBlock(const sZfsBlockPtr &pointer, std::span<uint8_t> output)
{
    if (pointer.IsEmbedded())
        return DecodeEmbeddedData(pointer, output);
    if (pointer.GetCodec() == eZfsCodec::Zeros)
        return DecodeZfsBlock(eZfsCodec::Zeros, {}, output);

    std::vector<std::vector<uint8_t>> doubtful;
    const uint32_t size = pointer.GetStoredSize();
    for (size_t copy = 0; copy < sZfsBlockPtr::kCopies && size <= kLargestBlock; ++copy) {
        const sVdev *vdev = FindVdev(pointer, copy);
        const cRaidIO *mirror = vdev ? AsMirror(*vdev->io) : nullptr;
        const int32_t disks = mirror ? mirror->GetMemberCount() : 0;
        for (int32_t disk = kAllDisks; vdev && disk < disks; ++disk) {
            std::vector<uint8_t> stored = ReadZfsBlockRaw(*vdev->io, disk, pointer.GetDva(copy), size);
            if (stored.size() == size && HasRightSum(pointer, stored)) {
                if (const sDecoded decoded = DecodeZfsBlock(pointer.GetCodec(), stored, output);
                    decoded.isWhole)
                    return decoded;
            }
            if (vdev->wholeDisk == kAllDisks || vdev->wholeDisk == disk)
                doubtful.push_back(std::move(stored));
        }
    }
    sDecoded decoded;
    for (size_t i = 0; i < doubtful.size() && !decoded.isWhole; ++i)
        decoded = DecodeZfsBlock(pointer.GetCodec(), doubtful[i], output);
    return decoded;
}

sZfsBlock cZfsPool::ReadMetadata(const sZfsBlockPtr &pointer)
{
    if (pointer.GetLogicalSize() > kLargestBlock)
        return {};
    const auto load = [&] {
        std::vector<uint8_t> block(pointer.GetLogicalSize());
        return ReadZfsBlock(pointer, block).isWhole ? std::move(block) : std::vector<uint8_t>();
    };
    const cByteView words(reinterpret_cast<const uint8_t *>(pointer.words.data()), sizeof pointer.words);
    const cNodeBytes bytes = metadata_.Get(std::string(words.Text()), load);
    return bytes ? sZfsBlock{{*bytes, pointer.IsBigEndian()}, bytes} : sZfsBlock();
}

} // namespace tessaro
