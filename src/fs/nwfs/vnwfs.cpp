// The FAT has 8 bytes for each block: u32 its position in its chain, u32 the next block. The last bytes of a
// file may be a tail (suballocation): tails of the same number of sectors lie side by side in a file of their
// own. In place of a block's number there stands then 0x80000000 | sectors << 24 | the number of the tail.
//
// The directory has entries of 128 bytes:
//
//   file, folder    0  u32  parent     4  u32  attributes    11  u8  length of the name     12  name
//                  48  u32  size      52  u32  first block
//                 120  u32  its own number                  124  u32  the entry of a further name
//   further name   10  u8   name space: 1 Macintosh, 4 long  11, 12  as above
//                 120  u32  the entry whose name it is
//   tail files      0  u32  0xFFFFFFFB      9  u8  group
//                  16  28 x u32  first blocks of the files for tails of 28 x group sectors and more

#include "fs/nwfs/vnwfs.h"

#include "base/text/code_pages.h"
#include "fs/core/reading/reader_tools.h"
#include "storage/parsers/volumes/netware.h"

#include <algorithm>
#include <array>

namespace tessaro {
namespace {

constexpr uint32_t kEndOfChain = 0xFFFFFFFF;
constexpr uint32_t kTailFilesEntry = 0xFFFFFFFB;
constexpr uint32_t kTailFilesPerEntry = 28;
constexpr uint32_t kIsFolder = 0x10;
constexpr uint32_t kIsCompressed = 0x04000000;
constexpr uint64_t kEntrySize = 128;

using cEntryBytes = std::array<uint8_t, kEntrySize>;

bool IsBlock(uint32_t link) { return link >> 31 == 0; }
bool IsTail(uint32_t link) { return !IsBlock(link) && link != kEndOfChain; }

std::string NameOf(cByteView entry, size_t longest)
{
    return std::string(entry.Sub(12, longest).Sub(0, entry.U8(11)).Text());
}

} // namespace

// --- Mounting

bool cVNWFS::Probe(cBaseIO &, const sPartRecord &record) { return record.Find<cNWPartData>() != nullptr; }

bool cVNWFS::MountVolume()
{
    constexpr uint32_t kMostSectorsPerBlock = 128;
    const cNWPartData *segment = GetRecord().Find<cNWPartData>();
    if (!segment || segment->sectorsPerBlock == 0 || segment->sectorsPerBlock > kMostSectorsPerBlock)
        return false;
    blockSize_ = segment->sectorsPerBlock * kBlockSize;
    SetCodePage(kDosCodePage);
    // The FAT's own chain is followed through as much of the FAT as is known by then.
    if (!MapWholeChain(segment->allocationTableBlock, fat_) ||
        !MapWholeChain(segment->directoryBlock, directory_))
        return false;
    index_ = std::make_shared<const sIndex>(IndexDirectory());
    return true;
}

std::vector<uint8_t> cVNWFS::GetIdentity() const { return IdentityByPlace(*this); }

// The record must not lie across two blocks.
bool cVNWFS::ReadMapped(const cExtentMap &file, uint64_t offset, std::span<uint8_t> record) const
{
    return offset < file.GetEnd() &&
           ReadBytesTolerant(*Metadata(), static_cast<uint64_t>(file.MapOffset(offset)), record,
                             eBadSectors::Short) == record.size();
}

// --- Chains

std::optional<cVNWFS::sFatEntry> cVNWFS::ReadFatEntry(uint32_t block) const
{
    std::array<uint8_t, 8> bytes{};
    if (!ReadMapped(fat_, uint64_t{block} * bytes.size(), bytes))
        return std::nullopt;
    return sFatEntry{cByteView(bytes).U32(0), cByteView(bytes).U32(4)};
}

bool cVNWFS::IsBlockInUse(uint32_t block) const
{
    const std::optional<sFatEntry> entry = ReadFatEntry(block);
    return entry && entry->next != 0;
}

// Maps blocks until they hold the size or end, and answers the link that follows them. Nothing when a block
// is not in its position, as one is that comes a second time.
std::optional<uint32_t> cVNWFS::FollowChain(uint32_t block, uint64_t size, cExtentMap &runs) const
{
    for (uint32_t position = 0; IsBlock(block) && runs.GetEnd() < size; ++position) {
        runs.AppendRun(int64_t{block} * blockSize_, blockSize_);
        const std::optional<sFatEntry> entry = ReadFatEntry(block);
        if (!entry || entry->next == 0)
            return kEndOfChain;
        if (entry->position != position)
            return std::nullopt;
        block = entry->next;
    }
    return block;
}

bool cVNWFS::MapWholeChain(uint32_t block, cExtentMap &runs) const
{
    const std::optional<uint32_t> end = FollowChain(block, UINT32_MAX, runs);
    return end && !IsTail(*end);
}

const cExtentMap *cVNWFS::FindTailFile(uint32_t sectors)
{
    if (!tailFiles_.contains(sectors)) {
        const auto start = index_->tailFileStarts.find(sectors);
        cExtentMap runs;
        const bool isThere = start != index_->tailFileStarts.end() && MapWholeChain(start->second, runs);
        tailFiles_[sectors] = isThere ? std::optional(std::move(runs)) : std::nullopt;
    }
    const std::optional<cExtentMap> &file = tailFiles_[sectors];
    return file ? &*file : nullptr;
}

std::unique_ptr<cObjectHandle> cVNWFS::OpenObject(const cFSObject &object)
{
    const std::optional<sEntry> file = ReadEntry(object.id);
    if (!file || (file->attributes & (kIsFolder | kIsCompressed)) != 0)
        return nullptr;
    cExtentMap runs(eGaps::Lost);
    const std::optional<uint32_t> link = FollowChain(file->firstBlock, file->size, runs);
    if (!link)
        return nullptr;
    if (IsTail(*link) && runs.GetEnd() < file->size) {
        const uint32_t sectors = *link >> 24 & 0x7F;
        const cExtentMap *tails = FindTailFile(sectors);
        if (!tails)
            return nullptr;
        const uint64_t tailSize = uint64_t{sectors} * kBlockSize;
        const uint64_t rest = file->size - runs.GetEnd();
        if (rest <= tailSize)
            InsertHostedRuns(runs, runs.GetEnd(), *tails, (*link & 0xFFFFFF) * tailSize, rest);
    }
    return std::make_unique<cDirectlyMappedObjectHandle>(Volume(), std::move(runs), file->size);
}

// --- The directory

cVNWFS::sEntry cVNWFS::ParseEntry(uint32_t number, cByteView bytes) const
{
    sEntry entry{number, bytes.U32(0), bytes.U32(4), bytes.U32(48), bytes.U32(52), NameOf(bytes, 12)};
    cEntryBytes furtherBytes{};
    const cByteView further = furtherBytes;
    if (bytes.U32(124) != 0 && ReadMapped(directory_, bytes.U32(124) * kEntrySize, furtherBytes) &&
        further.U32(120) == number && (further.U8(10) == 1 || further.U8(10) == 4))
        entry.name = NameOf(further, further.U8(10) == 1 ? 32 : 80);
    return entry;
}

std::optional<cVNWFS::sEntry> cVNWFS::ReadEntry(uint64_t id) const
{
    if (id == GetRootId())
        return sEntry{0, 0, kIsFolder, 0, 0, {}};
    cEntryBytes bytes{};
    if (id > UINT32_MAX || !ReadMapped(directory_, id * kEntrySize, bytes))
        return std::nullopt;
    return ParseEntry(static_cast<uint32_t>(id), bytes);
}

cVNWFS::sIndex cVNWFS::IndexDirectory() const
{
    sIndex index;
    const uint64_t size = directory_.GetEnd();
    // The directory may have gone on where the FAT cannot be read, or calls its last block free.
    index.isWhole =
        size > 0 && IsBlockInUse(static_cast<uint32_t>(directory_.MapOffset(size - 1) / blockSize_));
    for (uint32_t number = 0; number < size / kEntrySize; ++number) {
        cEntryBytes bytes{};
        const cByteView entry = bytes;
        if (!ReadMapped(directory_, number * kEntrySize, bytes)) {
            index.isWhole = false;
        } else if (entry.U32(0) == kTailFilesEntry) {
            for (uint32_t i = 0; i < kTailFilesPerEntry; ++i) {
                if (const uint32_t start = entry.U32(16 + 4 * i); start != 0)
                    index.tailFileStarts.try_emplace(entry.U8(9) * kTailFilesPerEntry + i, start);
            }
        } else if (entry.U32(120) == number && number != GetRootId()) {
            index.entries.push_back(ParseEntry(number, entry));
        }
    }
    std::ranges::stable_sort(index.entries, {}, &sEntry::parent);
    return index;
}

cFSObject cVNWFS::MakeObject(const sEntry &entry)
{
    const bool isFolder = (entry.attributes & kIsFolder) != 0;
    cFSObject object = MakeFsObject(*this, isFolder ? eFsObject::Folder : eFsObject::File, entry.number,
                                    entry.parent, MultiByteToWideText(entry.name, codePage_));
    if (!isFolder) {
        object.size = entry.size;
        object.attributes = (entry.attributes & kIsCompressed) != 0 ? fs_attribute::kCompressed : 0;
    }
    return object;
}

std::optional<cFSObject> cVNWFS::GetObjectById(uint64_t id)
{
    const std::optional<sEntry> entry = ReadEntry(id);
    return entry ? std::optional(MakeObject(*entry)) : std::nullopt;
}

int64_t cVNWFS::GetObjectRecordOffset(const cFSObject &object)
{
    return directory_.MapOffset(object.id * kEntrySize);
}

eListing cVNWFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    if (!folder.IsFolder())
        return eListing::NotFolder;
    const std::optional<cFSObject> parent = IsRoot(folder) ? folder : GetObjectById(folder.parentId);
    if (!DeliverDots(folder, parent, callback))
        return eListing::Stopped;
    if (!parent || !parent->IsFolder())
        return eListing::Damaged;

    for (const sEntry &entry : std::ranges::equal_range(index_->entries, folder.id, {}, &sEntry::parent)) {
        if (!callback(MakeObject(entry)))
            return eListing::Stopped;
    }
    return index_->isWhole ? eListing::Complete : eListing::Damaged;
}

} // namespace tessaro
