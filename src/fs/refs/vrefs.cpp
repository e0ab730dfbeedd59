// The superblock      48  16       identifier of the volume
//                    160  2 x u64  the checkpoints
// A checkpoint         8  u64      its version
//                    152  u64      root of the object table
//                    200  u64      root of the allocation table, whose id is 13
// A value of that      0  u64      first page
//                     20  u32      clusters
//                     52  u32      bytes of the bitmap
//                     56           a bit for each cluster, set where it is used

#include "fs/refs/vrefs.h"

#include "base/rounding.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint32_t kPagesInCluster = 4;

// 0 for a volume of another version, or an impossible size.
uint32_t PageSizeOf(const std::optional<sReFsBootSector> &boot)
{
    constexpr uint64_t kLargest = 65536;
    const uint64_t size = boot && boot->majorVersion <= 1 ? boot->clusterSize / kPagesInCluster : 0;
    return size <= kLargest && size % kBlockSize == 0 ? static_cast<uint32_t>(size) : 0;
}

// The first sector of a page that carries its number; else empty.
std::vector<uint8_t> ReadPageHead(cBaseIO &volume, uint64_t page, uint32_t pageSize)
{
    std::vector<uint8_t> head(kBlockSize);
    if (page == 0 || pageSize == 0 || page >= cExtentMap::kLongest / pageSize ||
        !volume.ReadBytesExact(head.data(), page * pageSize, kBlockSize) || cByteView(head).U64(0) != page)
        head.clear();
    return head;
}

} // namespace

cVReFS::cVReFS(const cVReFS &other) : cVReFSFamily(other), tables_(other.tables_)
{
    tables_.place.disk = Metadata();
}

bool cVReFS::Probe(cBaseIO &volume, const sPartRecord & /*record*/)
{
    return !ReadPageHead(volume, kSuperblock, PageSizeOf(ReadReFsBootSector(volume))).empty();
}

bool cVReFS::MountVolume()
{
    const std::optional<sReFsBootSector> boot = ReadReFsBootSector(*Metadata());
    tables_.pageSize = PageSizeOf(boot);
    const std::vector<uint8_t> bytes = ReadPageHead(*Metadata(), kSuperblock, tables_.pageSize);
    const cByteView superblock(bytes);
    if (superblock.IsEmpty())
        return false;
    blockCount_ = boot->sectorCount / (tables_.pageSize / kBlockSize);
    std::ranges::copy(superblock.Sub(48, identifier_.size()), identifier_.begin());

    const std::vector<uint8_t> first = ReadPageHead(*Metadata(), superblock.U64(160), tables_.pageSize);
    const std::vector<uint8_t> second = ReadPageHead(*Metadata(), superblock.U64(168), tables_.pageSize);
    const cByteView checkpoint =
        first.empty() || cByteView(second).U64(8) > cByteView(first).U64(8) ? second : first;
    tables_.place = GetPlace();
    tables_.objectTable = {checkpoint.U64(152)};
    allocationTable_ = {checkpoint.U64(200)};
    return !checkpoint.IsEmpty();
}

void cVReFS::ReadParentLink(const sReFsEntry &ownRecord, cFSObject &folder)
{
    if (const std::optional<sReFs1ParentLink> link = ReadReFs1ParentLink(ownRecord)) {
        folder.parentId = IdOfReFsFolder(link->parent);
        folder.name = link->name.WideText();
    }
}

std::optional<sFreeSpaceHolder> cVReFS::CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                            const sFreeSpaceOptions & /*options*/)
{
    const uint64_t clusters = blockCount_ / kPagesInCluster;
    std::optional<sFreeSpaceHolder> space = CreateSpace(clusters, kPagesInCluster * tables_.pageSize, false);
    if (!space)
        return std::nullopt;
    const auto copyBits = [&](const cReFsRow &row, const sReFsPage *) {
        const cByteView value = row.Value().Sub(0, row.GetValueLength());
        const uint64_t first = value.U64(0) / kPagesInCluster;
        const uint64_t count = value.U32(20);
        if (count == 0 || count != uint64_t{8} * value.U32(52) || !value.Has(56, count / 8) ||
            first >= clusters)
            return true;
        std::ranges::copy(value.Sub(56, DivideUp(std::min(count, clusters - first), 8)),
                          space->used.Bytes().data() + first / 8);
        return !progress ||
               progress->ReportPercent(100.0 * static_cast<double>(first) / static_cast<double>(clusters));
    };
    if (tables_.WalkTree(allocationTable_, {.tables = {13}, .endsAtDamage = true}, copyBits) !=
        eListing::Complete)
        return std::nullopt;
    return space;
}

} // namespace tessaro
