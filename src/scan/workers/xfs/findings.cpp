#include "scan/workers/xfs/findings.h"

#include "base/date_time.h"
#include "io/base_io.h"

#include <algorithm>
#include <bit>

namespace tessaro::xfs_scan {
namespace {

// A freed inode has little else by which to tell it from other bytes: it was freed between 1990 and 2100.
constexpr int64_t kEarliestDeletion = 631'152'000;
constexpr int64_t kLatestDeletion = 4'102'444'800;

constexpr uint8_t kLastFileType = 8;

// An inode does not tell its size. These are the usual ones, and the least.
uint32_t AssumedSizeOf(const sXfsInode &inode) { return inode.IsVersion3() ? 512 : 256; }

sXfsBmapRoot ReadRoot(const sXfsInode &inode)
{
    return ReadBmapRoot(inode, AssumedSizeOf(inode), kXfsLargestInode);
}

bool IsPrintable(std::string_view text)
{
    return !text.empty() && std::ranges::all_of(text, [](uint8_t byte) { return byte >= ' '; });
}

bool IsFileType(uint8_t byte) { return byte != 0 && byte <= kLastFileType; }

void PackEntries(std::vector<uint8_t> &packed, const sXfsDirEntries &entries)
{
    for (const sXfsDirEntry &entry : entries.list) {
        if (entry.name != "." && entry.name != "..")
            PackEntry(packed, entry.inode, entry.name.substr(0, entry.name.find('\0')));
    }
}

uint64_t FindEntry(const sXfsDirEntries &entries, std::string_view name)
{
    const auto found = std::ranges::find(entries.list, name, &sXfsDirEntry::name);
    return found == entries.list.end() ? kXfsNone : found->inode;
}

// --- Folder blocks, which do not tell their size

struct sParsedBlock {
    sXfsDirBlock block; // of the size that was found
    sXfsDirEntries entries;
    bool hasFileTypes = false;
};

// On version 4 the tags behind the entries decide. When they do not, it makes no difference to the live ones.
bool HasFileTypes(const sXfsDirBlock &block)
{
    return block.IsVersion5() || block.ReadItems(true).end > block.ReadItems(false).end;
}

// The least size at which an index ends that has "." and "..". At a larger one the index of a neighbour may
// end, whose "." and ".." have the same offsets.
std::optional<sParsedBlock> ParseSingleBlock(cByteView bytes)
{
    for (uint32_t size = kBlockSize; size <= bytes.Size(); size *= 2) {
        const sXfsDirBlock block{bytes.Sub(0, size)};
        sXfsDirEntries entries = block.ReadIndexed();
        if (FindEntry(entries, ".") != kXfsNone && FindEntry(entries, "..") != kXfsNone)
            return sParsedBlock{block, std::move(entries), HasFileTypes(block)};
    }
    return std::nullopt;
}

// The block ends where the chain of tags does. Where that is no size of a block, it is damaged.
std::optional<sParsedBlock> ParseDataBlock(const sXfsDirBlock &block)
{
    const bool hasFileTypes = HasFileTypes(block);
    sXfsDirEntries entries = block.ReadItems(hasFileTypes);
    if (entries.end == block.GetHeaderSize())
        return std::nullopt;
    const uint64_t size = std::bit_ceil(std::max<uint64_t>(entries.end, kBlockSize));
    entries.isWhole = entries.end == size;
    return sParsedBlock{{block.bytes.Sub(0, size)}, std::move(entries), hasFileTypes};
}

std::optional<sParsedBlock> ParseVersion1Leaf(cByteView bytes)
{
    constexpr uint32_t kSize = 4096;
    const sXfsDirBlock block{bytes.Sub(0, kSize)};
    sXfsDirEntries entries = block.ReadVersion1Leaf();
    if (bytes.Size() < kSize || bytes.U64(0) != 0 || entries.end == 0)
        return std::nullopt;
    entries.isWhole = false; // nothing is salvaged in this form
    return sParsedBlock{block, std::move(entries)};
}

std::optional<sParsedBlock> ParseDirBlock(const sXfsDirBlock &block)
{
    switch (block.GetForm()) {
    case eXfsDirBlock::Single:
        return ParseSingleBlock(block.bytes);
    case eXfsDirBlock::Data:
        return ParseDataBlock(block);
    case eXfsDirBlock::Version1Leaf:
        return ParseVersion1Leaf(block.bytes);
    default:
        return std::nullopt;
    }
}

// Files get their inodes near their folder, and so have the same upper 32 bits.
uint64_t GuessUpperHalf(const sXfsDirBlock &block, const sXfsDirEntries &entries)
{
    uint64_t sum = 0;
    uint64_t count = 0;
    for (const sXfsDirEntry &entry : entries.list) {
        sum += entry.name == ".." ? 0 : entry.inode;
        count += entry.name != "..";
    }
    return (block.IsVersion5() ? block.GetOwner() : sum / std::max<uint64_t>(count, 1)) >> 32 << 32;
}

// --- Short-form folders

// A version 2 inode does not tell whether its volume has file types. A live folder ends with its size. In a
// deleted one a file type is told from the first byte of an inode number, which on small volumes is 0.
std::optional<eXfsShortform> FindLayout(const sXfsInode &inode)
{
    const cByteView fork = inode.GetDataFork();
    const sXfsDirEntries typed = ReadXfsShortform(fork, eXfsShortform::Typed);
    const bool isTyped =
        inode.GetSize() != 0
            ? typed.end == inode.GetSize()
            : std::ranges::all_of(typed.list, [&](const sXfsDirEntry &entry) {
                  const cByteView name = entry.name;
                  return IsFileType(fork.U8(static_cast<uint64_t>(name.end() - fork.begin())));
              });
    if (typed.isWhole && (isTyped || inode.IsVersion3()))
        return eXfsShortform::Typed;
    return inode.IsVersion3() ? std::nullopt : CheckXfsShortformLayout(fork);
}

// A folder that shrinks leaves its last entries behind its end. Answers whether there were any.
bool SalvageShortform(cByteView fork, uint64_t at, bool hasFileTypes, std::vector<uint8_t> &packed)
{
    const size_t before = packed.size();
    while (at < fork.Size()) {
        const std::string_view name = fork.Sub(at + 3, fork.U8(at)).Text();
        const uint64_t numberAt = at + 3 + name.size() + hasFileTypes;
        const uint64_t end = numberAt + GetXfsShortformWidth(fork);
        const uint16_t offset = fork.U16Be(at + 1);
        if (end > fork.Size() || offset == 0 || offset % 8 != 0 || !IsPrintable(name) ||
            (hasFileTypes && !IsFileType(fork.U8(numberAt - 1)))) {
            ++at;
            continue;
        }
        PackEntry(packed, ReadXfsShortformNumber(fork, numberAt), name);
        at = end;
    }
    return packed.size() > before;
}

template <class Map> bool HasKeyIn(const Map &map, uint64_t first, uint64_t count)
{
    const auto found = map->FindCeil(first);
    return found != map->end() && found->first - first < count;
}

} // namespace

void PackEntry(std::vector<uint8_t> &packed, uint64_t inode, std::string_view name)
{
    for (int shift = 0; shift < 64; shift += 8)
        packed.push_back(static_cast<uint8_t>(inode >> shift));
    packed.push_back(static_cast<uint8_t>(name.size()));
    packed.insert(packed.end(), name.begin(), name.end());
}

sXfsDirEntry UnpackEntry(cByteView &packed)
{
    const sXfsDirEntry entry{packed.U64(0), packed.Sub(9, packed.U8(8)).Text()};
    packed = packed.Sub(9 + entry.name.size());
    return entry;
}

bool cFindings::IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const
{
    return HasKeyIn(inodes, firstSector * kBlockSize, sectorCount * kBlockSize) ||
           HasKeyIn(dirBlocks, firstSector, sectorCount) ||
           HasKeyIn(symlinkBlocks, firstSector * kBlockSize, sectorCount * kBlockSize) ||
           HasKeyIn(bmapLeaves, firstSector, sectorCount);
}

// --- Blocks

bool cFindings::RecordSymlinkBlock(cByteView bytes, uint64_t sector)
{
    const uint32_t length = bytes.U32Be(8);
    if (!bytes.StartsWith("XSLM") || bytes.U32Be(4) != 0 || length == 0 ||
        length >= kXfsLargestBlock - kXfsRemoteHeader)
        return false;
    symlinkBlocks->GetOrInsert(sector * kBlockSize) = length;
    return true;
}

bool cFindings::RecordDirBlock(cByteView bytes, uint64_t sector)
{
    const std::optional<sParsedBlock> parsed = ParseDirBlock({bytes.Sub(0, kXfsLargestBlock)});
    if (!parsed || dirBlocks->contains(sector))
        return parsed.has_value();
    const auto &[block, entries, hasFileTypes] = *parsed;

    packed_.clear();
    PackEntries(packed_, entries);
    const size_t liveBytes = packed_.size();
    if (entries.isWhole)
        SalvageDirEntries(block, entries, hasFileTypes);
    const cByteView kept = pages_.Keep(packed_);
    dirBlocks->GetOrInsert(sector) = {.dot = FindEntry(entries, "."),
                                      .dotDot = FindEntry(entries, ".."),
                                      .owner = block.GetOwner(),
                                      .ownSector = block.GetOwnSector(),
                                      .live = kept.Sub(0, liveBytes),
                                      .salvaged = kept.Sub(liveBytes),
                                      .blockSize = static_cast<uint32_t>(block.bytes.Size())};
    return true;
}

// A deleted entry keeps its name. The head of a free region takes the upper half of its inode number, unless
// the entry joined the region before it.
void cFindings::SalvageDirEntries(const sXfsDirBlock &block, const sXfsDirEntries &entries, bool hasFileTypes)
{
    const cByteView bytes = block.bytes;
    const uint64_t upperHalf = GuessUpperHalf(block, entries);
    const auto salvage = [&](uint64_t at, uint64_t end) {
        while (at < end) {
            const bool isHead = bytes.U16Be(at) == 0xFFFF;
            const uint64_t inode = isHead ? upperHalf + bytes.U32Be(at + 4) : bytes.U64Be(at);
            const uint64_t size = GetXfsDirEntrySize(bytes.U8(at + 8), hasFileTypes);
            const std::string_view name = bytes.Sub(at + 9, bytes.U8(at + 8)).Text();
            const bool isEntry = size <= end - at && IsPrintable(name) &&
                                 (isHead ? bytes.U16Be(at + 2) % 8 == 0 && bytes.U16Be(at + 2) < bytes.Size()
                                         : inode >= 8 && CanBeBlock(inode / 2)); // two inodes a sector
            if (isEntry)
                PackEntry(packed_, inode, name);
            at += isEntry ? size : 8;
        }
    };

    std::vector<sXfsDirEntry> inOrder = entries.list;
    std::ranges::sort(inOrder, {}, &sXfsDirEntry::at);
    uint64_t free = block.GetHeaderSize();
    for (const sXfsDirEntry &entry : inOrder) {
        salvage(free, entry.at);
        free = std::max(free, entry.at + GetXfsDirEntrySize(entry.name.size(), hasFileTypes));
    }
    salvage(free, entries.end);
}

bool cFindings::RecordBmapBlock(cByteView bytes, uint64_t sector)
{
    std::optional<sXfsBmapBlock> block = ReadXfsBmapBlock(bytes.Sub(0, kXfsLargestBlock));
    if (!block)
        return false;
    if (block->level > 0) {
        for (uint16_t size = 4096; size >= kBlockSize && bytes.Size() >= 4096; size /= 2) {
            block = ReadXfsBmapBlock(bytes.Sub(0, size));
            if (block && CanBeBlock(block->firstChild)) {
                bmapNodes->GetOrInsert(sector) = {block->firstChild, size, block->level};
                return true;
            }
        }
        return false;
    }

    uint64_t end = 0;
    for (uint64_t at = 0; at < block->records.Size(); at += kXfsExtentSize) {
        const sXfsExtent extent = UnpackXfsBmbtRecord(block->records.Sub(at));
        if (extent.fileBlock < end || extent.blockCount == 0 || !CanBeBlock(extent.startBlock))
            return false;
        end = extent.fileBlock + extent.blockCount;
    }
    if (block->right != kXfsNone && !CanBeBlock(block->right))
        return false;
    block->records = pages_.Keep(block->records);
    bmapLeaves->GetOrInsert(sector) = *block;
    return true;
}

bool cFindings::RecordLogRecord(cByteView bytes)
{
    return log_.Read(bytes, [this](const sXfsLoggedInode &inode) {
        sLoggedFileRec &file = loggedFiles->GetOrInsert({inode.number, inode.generation});
        // Deleting a file takes its size first, and then its extents from the end on.
        if (inode.size == 0 && file.extents.StartsWith(inode.extents.Text()))
            return;
        if (!inode.extents.IsEmpty() && inode.logPosition >= file.extentsWrite) {
            file.extentsWrite = inode.logPosition;
            if (inode.extents != file.extents)
                file.extents = pages_.Keep(inode.extents);
        }
        if (inode.logPosition >= file.lastWrite) {
            file.lastWrite = inode.logPosition;
            file.size = inode.size;
            file.extentCount = inode.extentCount;
            file.volume = inode.volumeUuid.U32(0);
        }
    });
}

// --- Inodes

void cFindings::RecordInode(cByteView bytes, uint64_t position)
{
    const sXfsInode inode{bytes.Sub(0, kXfsLargestInode)};
    if (!inode.IsValid() || (inode.IsVersion3() && inode.GetOwnNumber() == 0))
        return;
    sInodeRec record{.ownNumber = inode.GetOwnNumber(),
                     .modified = UnixTimeFromSeconds(inode.GetTime(sXfsInode::kModified)),
                     .accessed = UnixTimeFromSeconds(inode.GetTime(sXfsInode::kAccessed)),
                     .changed = UnixTimeFromSeconds(inode.GetTime(sXfsInode::kChanged)),
                     .generation = inode.GetGeneration(),
                     .volume = inode.GetVolumeUuid().U32(0),
                     .lastWrite = inode.GetLastWrite(),
                     .ownerBits = inode.GetOwnerBits()};
    const bool isLive =
        inode.GetType() != eXfsType::Free && (inode.GetSize() != 0 || inode.GetLinkCount() != 0);
    if (!(isLive ? RecordLiveInode(inode, record) : RecordDeletedInode(inode, record)))
        return;
    inodes->try_emplace(inodes->end(), position, record);
    if (const std::optional<sXfsAttrFork> fork = FindXfsAttrFork(inode))
        attrForks->try_emplace(attrForks->end(), position,
                               sXfsAttrFork{fork->format, pages_.Keep(fork->bytes)});
}

bool cFindings::RecordLiveInode(const sXfsInode &inode, sInodeRec &record)
{
    const eXfsType type = inode.GetType();
    const bool isFolder = type == eXfsType::Folder;
    const bool isLink = type == eXfsType::Link;
    record.size = inode.GetSize();
    // A sparse file may be larger than the disk. Only a version 3 inode can prove in another way that it is
    // one.
    if ((!isFolder && !isLink && type != eXfsType::File) ||
        (!inode.IsVersion3() && record.size / kBlockSize > sourceSectors_))
        return false;
    if (type == eXfsType::File && inode.IsRealTime() && inode.GetDataFormat() != eXfsFork::Local) {
        record.kind = eInode::BTFile; // without candidates: its data cannot be found
        return true;
    }
    if (inode.GetBlockCount() > sourceSectors_)
        return false;

    const cByteView fork = inode.GetDataFork();
    switch (inode.GetDataFormat()) {
    case eXfsFork::Local:
        if (isFolder)
            return RecordShortformDir(inode, eInode::LclFolder, record);
        if (!isLink || !fork.Has(0, record.size))
            return false;
        record.kind = eInode::LclLink;
        record.bytes = pages_.Keep(fork.Sub(0, record.size));
        return true;
    case eXfsFork::Extents: {
        const std::optional<cByteView> extents = TakeXfsExtents(fork, inode.GetDataExtentCount());
        record.kind = isFolder ? eInode::EMFolder : isLink ? eInode::EMLink : eInode::EMFile;
        record.bytes = pages_.Keep(extents.value_or(cByteView()));
        return extents && (!extents->IsEmpty() || record.kind == eInode::EMFile);
    }
    case eXfsFork::Tree:
        return RecordBmapRoot(ReadRoot(inode), isFolder ? eInode::BTFolder : eInode::BTFile, record);
    }
    return false;
}

// The driver clears mode, size and extent count, and calls the fork a list of extents whatever it was. It
// leaves the fork's bytes and the modification time.
bool cFindings::RecordDeletedInode(const sXfsInode &inode, sInodeRec &record)
{
    const int64_t deleted = inode.GetTime(sXfsInode::kChanged);
    if (inode.GetLinkCount() != 0 || deleted < kEarliestDeletion || deleted > kLatestDeletion)
        return false;
    const cByteView fork = inode.GetDataFork();
    switch (inode.GetDataFormat()) {
    case eXfsFork::Tree:
        return RecordBmapRoot(ReadRoot(inode), eInode::BTDelObj, record);
    case eXfsFork::Extents: {
        const uint64_t count = CountExtentRecords(fork);
        if (count == 0 &&
            (RecordBmapRoot(ReadFreedBmapRoot(fork), eInode::BTDelObj, record) ||
             RecordShortformDir(inode, eInode::LclDelFolder, record) || RecordDeletedLocalLink(fork, record)))
            return true;
        // Of a file that was deleted before its inode was ever written, the log alone knows the extents.
        record.kind = eInode::EMDelObj;
        record.bytes = pages_.Keep(*TakeXfsExtents(fork, count));
        return count != 0 || inode.IsVersion3();
    }
    case eXfsFork::Local:
        return RecordShortformDir(inode, eInode::LclDelFolder, record) ||
               RecordDeletedLocalLink(fork, record);
    }
    return false;
}

// The records from the start of a file up to its first hole; what follows that cannot be told from stale
// ones.
uint64_t cFindings::CountExtentRecords(cByteView fork) const
{
    uint64_t count = 0;
    for (uint64_t end = 0; fork.Has(count * kXfsExtentSize, kXfsExtentSize); ++count) {
        const sXfsExtent extent = UnpackXfsBmbtRecord(fork.Sub(count * kXfsExtentSize));
        if (extent.fileBlock != end || !CanBeBlock(extent.startBlock) || extent.blockCount == 0 ||
            extent.blockCount > sourceSectors_)
            break;
        end += extent.blockCount;
    }
    return count;
}

bool cFindings::RecordBmapRoot(sXfsBmapRoot root, eInode kind, sInodeRec &record)
{
    std::erase_if(root.candidates, [this](uint64_t block) { return !CanBeBlock(block); });
    if (root.candidates.empty())
        return false;
    record.kind = kind;
    record.level = root.level;
    record.bytes =
        pages_.Keep({reinterpret_cast<const uint8_t *>(root.candidates.data()), 8 * root.candidates.size()});
    return true;
}

bool cFindings::RecordShortformDir(const sXfsInode &inode, eInode kind, sInodeRec &record)
{
    const cByteView fork = inode.GetDataFork();
    const std::optional<eXfsShortform> layout = FindLayout(inode);
    if (!layout || ReadXfsShortformParent(fork, *layout) == 0)
        return false;
    const sXfsDirEntries entries = ReadXfsShortform(fork, *layout);
    packed_.clear();
    PackEntries(packed_, entries);
    record.liveBytes = static_cast<uint16_t>(packed_.size());

    // An empty folder has not shown whether it has file types.
    const cByteView certain = fork.Sub(0, AssumedSizeOf(inode) - inode.GetCoreSize());
    const bool wasTyped =
        layout == eXfsShortform::Typed && SalvageShortform(certain, entries.end, true, packed_);
    if (layout == eXfsShortform::Plain || (!wasTyped && !inode.IsVersion3() && entries.list.empty()))
        SalvageShortform(certain, entries.end, false, packed_);

    record.kind = kind;
    record.size = ReadXfsShortformParent(fork, *layout);
    record.bytes = pages_.Keep(packed_);
    return true;
}

bool cFindings::RecordDeletedLocalLink(cByteView fork, sInodeRec &record)
{
    const std::string_view target = fork.Text().substr(0, fork.Text().find('\0'));
    if (!IsPrintable(target))
        return false;
    record.kind = eInode::LclLinkDel;
    record.bytes = pages_.Keep(target);
    return true;
}

} // namespace tessaro::xfs_scan
