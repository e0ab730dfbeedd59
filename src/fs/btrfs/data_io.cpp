#include "fs/btrfs/data_io.h"

#include "base/rounding.h"
#include "fs/core/reading/requests.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint64_t kChecksumTree = 7;
constexpr uint64_t kChecksumObject = -10;
constexpr size_t kMostSectors = 64; // that are judged at once

} // namespace

cBtrfsDataIO::cBtrfsDataIO(const cBtrfsSuperblock &superblock, std::shared_ptr<cBtrfsLogicalIO> logical)
    : superblock_(superblock), logical_(std::move(logical)), trees_(superblock_, logical_)
{
}

std::unique_ptr<cBaseIO> cBtrfsDataIO::Clone() const
{
    std::unique_ptr<cBaseIO> logical = logical_->Clone();
    return logical ? std::make_unique<cBtrfsDataIO>(
                         superblock_,
                         std::shared_ptr<cBtrfsLogicalIO>(static_cast<cBtrfsLogicalIO *>(logical.release())))
                   : nullptr;
}

bool cBtrfsDataIO::IsSameSource(const cBaseIO &other) const
{
    const auto *data = dynamic_cast<const cBtrfsDataIO *>(&other);
    return data && logical_->IsSameSource(*data->logical_);
}

std::vector<std::string> cBtrfsDataIO::FindChecksums(uint64_t address, size_t sectors)
{
    std::vector<std::string> checksums(sectors);
    const size_t length = GetLengthOf(superblock_.GetChecksumKind());
    if (length == 0)
        return checksums;
    if (!checksumTree_) {
        checksumTree_.emplace();
        trees_.SearchTree(superblock_.GetRootTree(), kChecksumTree, eBtrfsItem::Root,
                          [&](const sBtrfsItem &item) {
                              checksumTree_ = GetRootOf(item.data);
                              return false;
                          });
    }

    // An item that begins before the first sector may reach it; none is longer than a node.
    const uint64_t sectorSize = superblock_.GetSectorSize();
    const uint64_t longest = superblock_.GetNodeSize() / length * sectorSize;
    const sBtrfsKey first{kChecksumObject, eBtrfsItem::Checksums, address - std::min(address, longest)};
    const sBtrfsKey last{kChecksumObject, eBtrfsItem::Checksums, address + (sectors - 1) * sectorSize};
    trees_.VisitRange(*checksumTree_, first, last, [&](const sBtrfsItem &item) {
        for (size_t i = 0; i < sectors; ++i) {
            const uint64_t sector = address + i * sectorSize;
            const uint64_t at = (sector - item.key.offset) / sectorSize * length;
            if (sector >= item.key.offset && item.data.Has(at, length))
                checksums[i] = item.data.Sub(at, length).Text();
        }
        return true;
    });
    return checksums;
}

std::vector<uint8_t> cBtrfsDataIO::ReadRightSectors(uint64_t address, size_t sectors)
{
    const size_t sectorSize = superblock_.GetSectorSize();
    const std::vector<std::string> checksums = FindChecksums(address, sectors);
    std::vector<uint8_t> bytes(sectors * sectorSize);
    const auto isRight = [&](size_t sector) {
        const cByteView data = cByteView(bytes).Sub(sector * sectorSize, sectorSize);
        return checksums[sector].empty() ||
               IsRightChecksum(superblock_.GetChecksumKind(), checksums[sector], data);
    };
    for (size_t copy = 0; copy < logical_->CountCopies(address); ++copy) {
        const size_t came = logical_->ReadCopy(address, copy, bytes) / sectorSize;
        size_t right = 0;
        while (right < came && isRight(right))
            ++right;
        if (right > 0) {
            bytes.resize(right * sectorSize);
            return bytes;
        }
    }
    return {};
}

uint32_t cBtrfsDataIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/)
{
    const uint64_t sectorSize = superblock_.GetSectorSize();
    if (logical_->CountCopies(static_cast<uint64_t>(first) * kBlockSize) < 2)
        return logical_->ReadBlocksAt(first, buffer, count);

    uint32_t done = 0;
    size_t most = kMostSectors; // fewer where no copy is right, or each sector would cost as many
    while (done < count) {
        const uint64_t address = static_cast<uint64_t>(first + done) * kBlockSize;
        const uint64_t skipped = address % sectorSize;
        const std::span<uint8_t> rest(buffer + size_t{done} * kBlockSize, size_t{count - done} * kBlockSize);
        const uint64_t sectors = DivideUp(skipped + rest.size(), sectorSize);
        const std::vector<uint8_t> bytes =
            ReadRightSectors(address - skipped, std::min<uint64_t>(sectors, most));
        most = bytes.empty() ? 1 : std::min(2 * most, kMostSectors);
        if (!bytes.empty()) {
            const cByteView right = cByteView(bytes).Sub(skipped, rest.size());
            std::ranges::copy(right, rest.begin());
            done += static_cast<uint32_t>(right.Size() / kBlockSize);
            continue;
        }
        const auto blocks = static_cast<uint32_t>(AtMost(rest, sectorSize - skipped).size() / kBlockSize);
        const uint32_t came = logical_->ReadBlocksAt(first + done, rest.data(), blocks);
        done += came;
        if (came < blocks)
            break;
    }
    return done;
}

} // namespace tessaro
