#include "fs/hfsplus/records.h"

#include "fs/core/fs_time.h"
#include "fs/core/reading/apple_streams.h"
#include "fs/core/reading/names.h"

#include <algorithm>

namespace tessaro {
namespace {

using namespace std::literals;

// A lost sector may cut the record of an object. Behind its id, that of a folder still leads to all that it
// holds. Up to its mode a record says who a file is, and up to the extents of its data how long; reading it
// tells what is missing.
constexpr size_t kLeastSize = 12;
constexpr size_t kLeastFileSize = 44;
constexpr size_t kExtentsOfDataAt = 104;

enum class eMode : uint8_t { Folder = 4, File = 8, SymbolicLink = 10 };

// Behind the number of its letters; nothing when it is too long or does not lie in the bytes.
std::optional<cByteView> ReadName(cByteView bytes, size_t at)
{
    const uint32_t letters = bytes.U16Be(at);
    if (letters > kLongestHfsName || !bytes.Has(at, 2 + 2 * letters))
        return std::nullopt;
    return bytes.Sub(at + 2, 2 * letters);
}

bool BeginsWith(cByteView name, std::string_view ascii)
{
    for (size_t i = 0; i < ascii.size(); ++i) {
        if (name.U16Be(2 * i) != ascii[i])
            return false;
    }
    return name.Size() >= 2 * ascii.size();
}

eCatalogKind KindOfFile(cByteView data, eMode mode)
{
    // The Finder's alias of a folder has the same type and creator, but is in no chain of links.
    constexpr uint16_t kHasLinkChain = 0x20;
    const cByteView typeAndCreator = data.Sub(48, 8);
    const bool isEmpty = data.U64Be(88) == 0;
    if (isEmpty && typeAndCreator.StartsWith("hlnkhfs+"))
        return eCatalogKind::FileLink;
    if (isEmpty && typeAndCreator.StartsWith("fdrpMACS") && (data.U16Be(2) & kHasLinkChain) != 0)
        return eCatalogKind::FolderLink;
    return mode == eMode::SymbolicLink ? eCatalogKind::SymbolicLink : eCatalogKind::File;
}

std::optional<sCatalogRecord> ReadObject(const sBTreeRecord &record, bool isFolder)
{
    const cByteView data = record.data;
    const std::optional<cByteView> name = ReadName(record.key, kCatalogNameAt);
    if (!name || name->IsEmpty() || data.Size() < kLeastSize)
        return std::nullopt;

    const auto mode = static_cast<eMode>(data.U8(42) >> 4);
    sCatalogRecord read;
    read.kind = isFolder ? eCatalogKind::Folder : KindOfFile(data, mode);
    read.hasFittingMode = data.U16Be(42) == 0 || mode == (isFolder ? eMode::Folder : eMode::File) ||
                          read.kind == eCatalogKind::SymbolicLink || read.IsHardLink();
    read.id = data.U32Be(8);
    read.parent = record.id;
    read.created = TimeFromHfs(data.U32Be(12));
    read.modified = TimeFromHfs(data.U32Be(16));
    read.accessed = TimeFromHfs(data.U32Be(24));
    read.name = *name;
    read.finderInfo = data.Sub(48, 32);
    if (!isFolder) {
        read.isNameOnly = data.Size() < kLeastFileSize;
        read.hasFittingMode &= !read.isNameOnly;
        read.isCompressed = (data.U8(41) & kBsdCompressed) != 0 || data.Size() < kExtentsOfDataAt;
        read.linkNumber = data.U32Be(44);
        read.data = sHfsFork::Read(data.Sub(88));
        read.resource = sHfsFork::Read(data.Sub(168));
    }
    return read;
}

std::optional<sCatalogRecord> ReadThread(const sBTreeRecord &record)
{
    const std::optional<cByteView> name = ReadName(record.data, 8);
    if (!name)
        return std::nullopt;
    sCatalogRecord read;
    read.id = record.id;
    read.parent = record.data.U32Be(4);
    read.name = *name;
    if (read.parent != 0 && record.data.U16Be(2) == 0)
        read.kind = eCatalogKind::Thread;
    return read;
}

} // namespace

sKeyFormat CatalogKeysOf(uint32_t treeAttributes)
{
    sKeyFormat keys = kCatalogKeys;
    if ((treeAttributes & sBTreeHeader::kBigKeys) == 0)
        keys.lengthSize = 1;
    if ((treeAttributes & sBTreeHeader::kVariableKeys) == 0)
        keys.paddedSize = kPaddedCatalogKey;
    return keys;
}

// --- Forks

sHfsFork sHfsFork::Read(cByteView bytes)
{
    return {bytes.U64Be(0), bytes.U32Be(12), UsedExtents(bytes.Sub(16))};
}

cByteView UsedExtents(cByteView extents)
{
    size_t used = 0;
    while (used < 8 && extents.U32Be(8 * used + 4) != 0)
        ++used;
    return extents.Sub(0, 8 * used);
}

uint64_t CountBlocks(cByteView extents)
{
    uint64_t blocks = 0;
    for (size_t at = 0; at < extents.Size(); at += 8)
        blocks += extents.U32Be(at + 4);
    return blocks;
}

void sHfsBlocks::Place(cExtentMap &runs, uint64_t forkBlock, cByteView extents) const
{
    const auto numberAt = [&](size_t at) -> uint64_t {
        return numberSize == 2 ? extents.U16Be(at) : extents.U32Be(at);
    };
    const uint64_t usable = std::min(count, cExtentMap::kLongest / size);
    for (size_t at = 0; numberAt(at + numberSize) != 0 && forkBlock < usable; at += 2u * numberSize) {
        const uint64_t first = numberAt(at);
        const uint64_t blocks = numberAt(at + numberSize);
        const uint64_t start = static_cast<uint64_t>(origin) + first * size;
        const uint64_t beforeDevice = static_cast<int64_t>(start) < 0 ? 0 - start : 0;
        if (first + blocks <= usable && beforeDevice < blocks * size)
            runs.InsertRun(forkBlock * size + beforeDevice, static_cast<int64_t>(start + beforeDevice),
                           blocks * size - beforeDevice);
        forkBlock += blocks;
    }
}

cExtentMap sHfsBlocks::Map(const sHfsFork &fork, const cAddOverflow &addOverflow) const
{
    cExtentMap runs(eGaps::Lost);
    Place(runs, 0, fork.extents);
    if (runs.GetEnd() < fork.size && addOverflow)
        addOverflow(runs);
    runs.TruncateAt(fork.size);
    return runs;
}

std::optional<std::string> ReadLinkTarget(std::shared_ptr<cBaseIO> volume, cExtentMap runs, uint64_t size)
{
    constexpr uint64_t kLongestPath = 4096;
    cDirectlyMappedObjectHandle data(std::move(volume), std::move(runs), size, eBadSectors::Short);
    const auto bytes = data.ReadAll(kLongestPath);
    const std::string_view target = bytes ? UpToZero(cByteView(*bytes).Text()) : std::string_view();
    return target.empty() ? std::nullopt : std::optional<std::string>(target);
}

sHfsFork cHfsVolumeHeader::GetFork(uint32_t file) const
{
    constexpr uint32_t kOrder[] = {hfs_id::kAllocation, hfs_id::kExtents, hfs_id::kCatalog,
                                   hfs_id::kAttributes, hfs_id::kStartup};
    const auto index = static_cast<size_t>(std::ranges::find(kOrder, file) - kOrder);
    return sHfsFork::Read(bytes_.Sub(112 + sHfsFork::kSize * index, sHfsFork::kSize));
}

// --- Records

std::optional<sCatalogRecord> sCatalogRecord::Read(const sBTreeRecord &record)
{
    switch (record.data.U16Be(0)) {
    case 1:
        return ReadObject(record, true);
    case 2:
        return ReadObject(record, false);
    case 3:
        return ReadThread(record);
    case 4:
        return sCatalogRecord();
    default:
        return std::nullopt;
    }
}

std::optional<sExtentsRecord> sExtentsRecord::Read(const sBTreeRecord &record)
{
    if (!record.key.Has(0, 12) || !record.data.Has(0, 64))
        return std::nullopt;
    return sExtentsRecord{record.id, eFork{record.key.U8(2)}, record.key.U32Be(8), UsedExtents(record.data)};
}

std::optional<sAttributeRecord> sAttributeRecord::Read(const sBTreeRecord &record)
{
    const cByteView data = record.data;
    const std::optional<cByteView> name = ReadName(record.key, kAttributeNameAt);
    if (name && data.U32Be(0) == 0x20 && data.Has(8, sHfsFork::kSize))
        return sAttributeRecord{record.id, true, *name, data.Sub(8, sHfsFork::kSize)};
    const uint32_t size = data.U32Be(12);
    if (name && data.U32Be(0) == 0x10 && size != 0 && size <= kLargestNode && data.Has(16, size))
        return sAttributeRecord{record.id, false, *name, data.Sub(16, size)};
    return std::nullopt;
}

// --- Names

_guardchar<char16_t> WithoutSlashes(_guardchar<char16_t> name)
{
    std::ranges::replace(name, u'/', u':');
    return name;
}

_guardchar<char16_t> DecodeHfsName(cByteView name) { return WithoutSlashes(DecodeUtf16BeName(name)); }

std::optional<eCatalogKind> LinksServedBy(const sCatalogRecord &folder)
{
    if (folder.kind != eCatalogKind::Folder || folder.parent != hfs_id::kRoot)
        return std::nullopt;
    if (folder.name.Size() == 2 * 21 && BeginsWith(folder.name, "\0\0\0\0HFS+ Private Data"sv))
        return eCatalogKind::FileLink;
    if (folder.name.Size() == 2 * 29 && BeginsWith(folder.name, ".HFS+ Private Directory Data"))
        return eCatalogKind::FolderLink;
    return std::nullopt;
}

std::optional<uint32_t> LinkNumberOf(const sCatalogRecord &target)
{
    const std::string_view prefix = target.kind == eCatalogKind::Folder ? "dir_" : "iNode";
    if (!target.IsObject() || target.IsHardLink() || !BeginsWith(target.name, prefix))
        return std::nullopt;
    const cByteView digits = target.name.Sub(2 * prefix.size());
    uint64_t number = 0;
    for (size_t at = 0; at < digits.Size(); at += 2) {
        const uint32_t digit = digits.U16Be(at) - uint32_t{'0'};
        number = 10 * number + digit;
        if (digit > 9 || number > UINT32_MAX)
            return std::nullopt;
    }
    return digits.IsEmpty() ? std::nullopt : std::optional(static_cast<uint32_t>(number));
}

} // namespace tessaro
