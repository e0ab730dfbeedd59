// All tables stand at fixed sectors, and their records are numbered from 1.
//
//   sector 0, as of FAT32      11  u16  bytes per sector    13  u8  sectors per cluster    32  u32  sectors
//                              82  "NxFS    "
//   1569, 16 folders of 128     4  u32  first entry              8  u32  the entry behind the last
//                              14  u32  ring's first cluster    18  u32  its last one      22  64  name
//   1582, entries of 16         0  u32  signature                4  u32  first cluster
//                               8  u32  last cluster            12  u32  size
//   15647, names of 128         0  96   name                   106  u32  local time
//   128148, clusters from 0     6  u32  bytes of data           10  u32  the file's signature    14  the data

#include "fs/nxfs/vanxfs.h"

#include "base/text/code_pages.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/reader_tools.h"

#include <algorithm>
#include <array>

namespace tessaro {
namespace {

constexpr uint64_t kFileIds = uint64_t{1} << 32;
constexpr uint32_t kClusterHead = 14;

using cSector = std::array<uint8_t, kBlockSize>;

bool ReadBootSector(cBaseIO &volume, cSector &sector)
{
    const cByteView boot = sector;
    return volume.ReadBlocksAt(0, sector.data(), 1) == 1 && boot.Sub(82).StartsWith("NxFS    ") &&
           boot.U16(11) >= kBlockSize && boot.U8(13) != 0;
}

} // namespace

bool cVANxFS::Probe(cBaseIO &volume, const sPartRecord &)
{
    cSector sector{};
    return ReadBootSector(volume, sector);
}

bool cVANxFS::MountVolume()
{
    cSector sector{};
    const cByteView boot = sector;
    sTables tables;
    if (!ReadBootSector(*Metadata(), sector) || boot.U32(32) < kDataSector || !ReadFolders(tables))
        return false;
    ReadFiles(tables);
    clusterSize_ = uint32_t{boot.U16(11)} * boot.U8(13);
    clusterCount_ = (boot.U32(32) - kDataSector) / (clusterSize_ / kBlockSize);
    tables_ = std::make_shared<const sTables>(std::move(tables));
    return true;
}

// In one go and past the cache. A bad sector reads as zeros, and costs the records in it.
std::vector<uint8_t> cVANxFS::ReadTable(uint64_t sector, size_t size, sTables &tables) const
{
    std::vector<uint8_t> table(size);
    size_t lost = 0;
    table.resize(ReadBytesTolerant(*Volume(), sector * kBlockSize, table, eBadSectors::TableZeros, &lost));
    tables.isWhole &= lost == 0 && table.size() == size;
    return table;
}

bool cVANxFS::ReadFolders(sTables &tables) const
{
    constexpr uint32_t kMostEntries = 150000;
    const std::vector<uint8_t> table = ReadTable(1569, size_t{16} * 128, tables);
    for (uint64_t number = 1; number <= 16; ++number) {
        const cByteView record = cByteView(table).Sub((number - 1) * 128, 128);
        if (record.U8(22) == 0)
            continue;
        sFolder folder{MultiByteToWideText(record.Sub(22, 64).Text(), kUtf8CodePage), record.U32(4),
                       record.U32(8), record.U32(14), record.U32(18)};
        if (folder.firstEntry == 0 || folder.endEntry < folder.firstEntry || folder.endEntry > kMostEntries)
            return false;
        tables.folders[number] = std::move(folder);
    }
    return !tables.folders.empty();
}

// The tables are read as far as the folders use them.
void cVANxFS::ReadFiles(sTables &tables) const
{
    size_t count = 0;
    for (const auto &[id, folder] : tables.folders)
        count = std::max<size_t>(count, folder.endEntry - 1);
    const std::vector<uint8_t> entries = ReadTable(1582, count * 16, tables);
    const std::vector<uint8_t> names = ReadTable(15647, count * 128, tables);
    for (const auto &[id, folder] : tables.folders) {
        for (uint64_t number = folder.firstEntry; number < folder.endEntry; ++number) {
            const cByteView entry = cByteView(entries).Sub((number - 1) * 16, 16);
            const cByteView name = cByteView(names).Sub((number - 1) * 128, 128);
            if (entry.U32(12) == 0)
                continue;
            const uint32_t time = name.U8(0) != 0 ? TimeFromUnix(UnixTimeLocalToUtc(name.U32(106))) : kNoTime;
            tables.files[kFileIds + number] = {MultiByteToWideText(name.Sub(0, 96).Text(), kUtf8CodePage),
                                               id,
                                               entry.U32(0),
                                               entry.U32(4),
                                               entry.U32(8),
                                               entry.U32(12),
                                               time};
        }
    }
}

std::vector<uint8_t> cVANxFS::GetIdentity() const { return IdentityByPlace(*this); }

std::optional<cFSObject> cVANxFS::GetObjectById(uint64_t id)
{
    if (id == GetRootId())
        return MakeFsObject(*this, eFsObject::Folder, id, id, u"$");
    if (const auto folder = tables_->folders.find(id); folder != tables_->folders.end())
        return MakeFsObject(*this, eFsObject::Folder, id, GetRootId(), folder->second.name);
    const auto found = tables_->files.find(id);
    if (found == tables_->files.end())
        return std::nullopt;
    const sFile &file = found->second;
    cFSObject object = MakeFsObject(*this, eFsObject::File, id, file.folderId, file.name);
    object.size = file.size;
    object.modified = file.modified;
    return object;
}

eListing cVANxFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    const bool isRoot = IsRoot(folder);
    if (!isRoot && !tables_->folders.contains(folder.id))
        return eListing::NotFolder;
    if (!DeliverDots(folder, GetObjectById(GetRootId()), callback))
        return eListing::Stopped;

    const uint64_t first = isRoot ? 1 : kFileIds + tables_->folders.at(folder.id).firstEntry;
    const uint64_t end = isRoot ? 17 : kFileIds + tables_->folders.at(folder.id).endEntry;
    for (uint64_t id = first; id < end; ++id) {
        const std::optional<cFSObject> object = GetObjectById(id);
        if (object && !callback(*object))
            return eListing::Stopped;
    }
    return tables_->isWhole ? eListing::Complete : eListing::Damaged;
}

std::unique_ptr<cObjectHandle> cVANxFS::OpenObject(const cFSObject &object)
{
    const auto found = tables_->files.find(object.id);
    if (found == tables_->files.end())
        return nullptr;
    const sFile &file = found->second;
    const sFolder &folder = tables_->folders.at(file.folderId);
    const auto isInRing = [&](uint32_t cluster) {
        return cluster >= folder.ringFirst && cluster <= folder.ringLast;
    };
    const auto positionOf = [this](uint64_t cluster) {
        return kDataSector * kBlockSize + cluster * clusterSize_;
    };
    if (!isInRing(file.firstCluster) || !isInRing(file.lastCluster) ||
        positionOf(folder.ringLast) >= GetPartitionSectors() * kBlockSize)
        return nullptr;

    cExtentMap runs(eGaps::Lost);
    for (uint32_t cluster = file.firstCluster;;
         cluster = cluster == folder.ringLast ? folder.ringFirst : cluster + 1) {
        std::array<uint8_t, kClusterHead> bytes{};
        const cByteView head = bytes;
        if (ReadBytesTolerant(*Volume(), positionOf(cluster), bytes) < bytes.size() ||
            head.U32(10) != file.signature || head.U32(6) > clusterSize_ - kClusterHead)
            return nullptr;
        runs.AppendRun(static_cast<int64_t>(positionOf(cluster) + kClusterHead), head.U32(6));
        if (cluster == file.lastCluster)
            break;
    }
    const uint64_t size = runs.GetEnd();
    return std::make_unique<cDirectlyMappedObjectHandle>(Volume(), std::move(runs), size);
}

} // namespace tessaro
