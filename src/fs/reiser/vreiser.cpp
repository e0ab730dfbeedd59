#include "fs/reiser/vreiser.h"

#include "base/text/code_pages.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/allocation_read.h"
#include "fs/core/reading/entries_by_number.h"
#include "fs/core/reading/reader_tools.h"
#include "fs/core/reading/unix_mode.h"

#include <algorithm>

namespace tessaro {
namespace {

using reiser::eItem;
using reiser::IsDots;
using reiser::sItem;
using reiser::sStatData;

constexpr int64_t kSuperblockSector = 128;

// Empty when there is none.
std::vector<uint8_t> ReadSuperblock(cBaseIO &volume)
{
    std::vector<uint8_t> sector(kBlockSize);
    const cByteView magic = cByteView(sector).Sub(52);
    if (volume.ReadBlocksAt(kSuperblockSector, sector.data(), 1) != 1 || !magic.StartsWith("ReIsEr"))
        return {};
    // In 3.5 the list of free object ids begins where 3.6 has its further fields.
    if (magic.StartsWith("ReIsErFs"))
        std::fill(sector.begin() + 76, sector.end(), uint8_t{0});
    return sector;
}

} // namespace

cVReiser::cVReiser(const cVReiser &other) : cVFS(other), superblock_(other.superblock_)
{
    if (Metadata())
        OpenTree();
}

bool cVReiser::Probe(cBaseIO &volume, const sPartRecord &) { return !ReadSuperblock(volume).empty(); }

bool cVReiser::MountVolume()
{
    superblock_ = ReadSuperblock(*Metadata());
    if (!reiser::IsBlockSize(GetBlockSize()))
        return false;
    OpenTree();
    LabelPartition(GetRecord(),
                   MultiByteToWideText(cByteView(superblock_).Sub(100, 16).Text(), kUtf8CodePage));
    return true;
}

void cVReiser::OpenTree() { tree_.emplace(Metadata(), GetBlockSize(), cByteView(superblock_).U32(8)); }

std::vector<uint8_t> cVReiser::GetIdentity() const
{
    std::vector<uint8_t> identity{static_cast<uint8_t>(GetTypeCode())};
    for (const cByteView field : {cByteView(superblock_).Sub(84, 16), cByteView(superblock_).Sub(0, 4)})
        std::ranges::copy(field, std::back_inserter(identity));
    return identity;
}

uint32_t cVReiser::GetCreationTime() { return TimeFromUnix(cByteView(superblock_).U32(120)); }

// Each bitmap is the first of the blocks that it stands for; only the first one follows the superblock.
std::optional<sFreeSpaceHolder> cVReiser::CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                              const sFreeSpaceOptions &options)
{
    const uint64_t blockSize = GetBlockSize();
    auto space = MakeFreeSpace(*this, static_cast<uint64_t>(Volume()->GetBlockCount()));
    if (!space)
        return std::nullopt;

    const std::span<uint8_t> bits = space->used.Bytes();
    for (uint64_t at = 0; at < bits.size(); at += blockSize) {
        const uint64_t place = at == 0 ? kSuperblockSector * kBlockSize + blockSize : at * 8 * blockSize;
        if (!ReadAllocation(*Volume(), place, bits.subspan(at, std::min(blockSize, bits.size() - at)),
                            options))
            return std::nullopt;
        if (progress && !progress->ReportPercent(static_cast<double>(at * 100 / bits.size())))
            return std::nullopt;
    }
    return space;
}

// --- Objects

std::optional<cFSObject> cVReiser::GetReiserObjectRecord(uint64_t id)
{
    std::optional<sStatData> stat;
    std::string target;
    tree_->Search(id, id, [&](const sItem &item, uint32_t) {
        if (!stat)
            stat = item.GetStatData();
        else if (item.type == eItem::Direct && item.fileOffset == target.size())
            target += item.body.Text();
        return stat && KindOfUnixMode(stat->mode) == eFsObject::Link && target.size() < stat->size;
    });

    cFSObject object = MakeFsObject(*this, eFsObject::Bad, id, GetRootId());
    if (!stat)
        return object;
    const std::optional<eFsObject> kind = KindOfUnixMode(stat->mode);
    if (!kind)
        return std::nullopt;
    if (kind == eFsObject::Link && target.size() < stat->size)
        return object;
    object.kind = *kind;
    object.size = stat->size;
    object.modified = TimeFromUnix(stat->modified);
    object.created = TimeFromUnix(stat->changed);
    object.accessed = TimeFromUnix(stat->accessed);
    object.attributes = AttributesOfUnixMode(stat->mode, stat->links);
    object.linkTarget = MultiByteToWideText(std::string_view(target).substr(0, stat->size), codePage_);
    return object;
}

eListing cVReiser::ForEachEntry(uint64_t folder, const cOnEntry &onEntry)
{
    bool goesOn = true;
    bool isWhole = true;
    bool hasEntries = false; // a folder has "." at least
    const eListing ended = tree_->Search(folder, folder, [&](const sItem &item, uint32_t) {
        if (item.type != eItem::Folder)
            return true;
        hasEntries = true;
        isWhole &= item.ForEachEntry([&](uint64_t id, std::string_view name) {
            goesOn = onEntry(id, name);
            return goesOn;
        });
        return goesOn;
    });
    return ended == eListing::Complete && !(isWhole && hasEntries) ? eListing::Damaged : ended;
}

std::optional<cFSObject> cVReiser::GetObjectById(uint64_t id)
{
    std::optional<cFSObject> object = GetReiserObjectRecord(id);
    if (!object || object->kind == eFsObject::Bad)
        return std::nullopt;
    if (!object->IsFolder() || id == GetRootId())
        return object;
    ForEachEntry(id, [&](uint64_t target, std::string_view name) {
        if (name == "..")
            object->parentId = target;
        return name != "..";
    });
    ForEachEntry(object->parentId, [&](uint64_t target, std::string_view name) {
        if (target == id && !IsDots(name))
            object->name = MultiByteToWideText(name, codePage_);
        return object->name.empty();
    });
    return object;
}

eListing cVReiser::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    if (!folder.IsFolder())
        return eListing::NotFolder;
    const auto deliver = [&](uint64_t id, std::string_view name) {
        std::optional<cFSObject> child = GetReiserObjectRecord(id);
        if (!child || (IsDots(name) && !child->IsFolder()))
            return true;
        child->parentId = folder.id;
        child->name = MultiByteToWideText(name, codePage_);
        return callback(*child);
    };
    cEntriesByNumber entries(deliver);
    const eListing ended = ForEachEntry(folder.id, [&](uint64_t id, std::string_view name) {
        // The ".." of the root names an object that does not exist.
        return IsDots(name) ? deliver(IsRoot(folder) ? folder.id : id, name) : entries.Add(id, name);
    });
    if (ended == eListing::Stopped || !entries.Flush())
        return eListing::Stopped;
    if (ended == eListing::Damaged)
        ReportDamagedFolder(folder, -1);
    return ended;
}

int64_t cVReiser::GetObjectRecordOffset(const cFSObject &object)
{
    int64_t offset = -1;
    tree_->Search(object.id, object.id, [&](const sItem &item, uint32_t block) {
        if (item.type == eItem::Stat)
            offset = int64_t{block} * GetBlockSize() + item.location;
        return false;
    });
    return offset;
}

std::unique_ptr<cObjectHandle> cVReiser::OpenObject(const cFSObject &object)
{
    if (object.kind != eFsObject::File && object.kind != eFsObject::Link)
        return nullptr;
    cExtentMap runs(eGaps::Lost);
    uint64_t stored = 0;
    tree_->Search(object.id, object.id, [&](const sItem &item, uint32_t block) {
        if (const std::optional<sStatData> stat = item.GetStatData())
            stored = uint64_t{stat->sectors} * kBlockSize;
        item.AddRunsTo(runs, block, GetBlockSize());
        return runs.GetEnd() < object.size;
    });
    const uint64_t found = runs.CountStored();
    runs.TruncateAt(object.size);

    // Holes have block numbers too, so what is not mapped lay in a leaf that is lost.
    if (runs.CountMapped() < object.size)
        return nullptr;
    // Numbers that were lost are zeros as those of holes are. How a tail counts differs by one block.
    if (found + GetBlockSize() < stored)
        runs.LoseHoles(stored - found);
    return std::make_unique<cDirectlyMappedObjectHandle>(Volume(), std::move(runs), object.size);
}

} // namespace tessaro
