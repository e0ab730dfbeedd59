// The superblock leads to a chain of leaves whose records name the volumes, or a tree of them. Each volume
// has a chain of its own, whose records name its two trees. What stands in brackets is for pools of 64 bits.
//
//   superblock, block 1     0  "SPB5" ("SB64")    16  16  identifier    168  u32  creation time
//                         188  u64  first leaf   196  u64  blocks       204  name
//   type data of a volume   0  "ZVL "             24  u64  first leaf    88  64 characters: name
//
//   directory block        32  u32 (u64)  next leaf      36 (40)  first child; the top bit alone means none
//                          At its end a u32 offset for each entry, from 64 (72) in a leaf, else from 48 (60).
//     entry of a leaf       8  u64  folder       16  u64  object      26  u16  characters, and those
//     entry of an index     4  u32 (0  u64)  child     8  u64  first folder in it
//
//   data area of a file    layouts 1, 2:  4  u32  block of further extents    16  extents of two u32
//                          layout 3:     28  extents of two u64
//     extent               the file's block before which it ends; its first block in the pool, 0 for a hole
//     further extents       0  "PAMR"     6  u16  their number + 1     32  u64  the file     52  the extents

#include "fs/nss/vnss.h"

#include "fs/core/fs_time.h"
#include "fs/core/reading/reader_tools.h"

#include <set>
#include <unordered_set>

namespace tessaro {
namespace {

constexpr uint64_t kVolumeIds = uint64_t{1} << 48;
constexpr uint64_t kTopFolder = 127; // the objects before it are the volume's own
constexpr uint64_t kMostBlocks = cExtentMap::kLongest / kNssBlockSize;
constexpr int kMostLevels = 16;
constexpr uint32_t kLow31Bits = 0x7FFFFFFF;

// Empty for a block that is no superblock.
std::string_view LeafMagicOf(cByteView superblock)
{
    return superblock.StartsWith("SPB5") ? "LEAF" : superblock.StartsWith("SB64") ? "BtqZ" : "";
}

// False at an extent that ends before the one in front of it.
bool AppendExtents(cExtentMap &runs, cByteView extents, size_t width)
{
    for (; extents.Has(0, 2 * width); extents = extents.Sub(2 * width)) {
        const uint64_t end = width == 8 ? extents.U64(0) : extents.U32(0);
        const uint64_t block = width == 8 ? extents.U64(8) : extents.U32(4);
        if (end > kMostBlocks || block > kMostBlocks || end * kNssBlockSize < runs.GetEnd())
            return false;
        const int64_t position = block == 0 ? kSparse : static_cast<int64_t>(block * kNssBlockSize);
        if (!runs.AppendRun(position, end * kNssBlockSize - runs.GetEnd()))
            return false;
    }
    return true;
}

class cDirectoryBlock {
public:
    cDirectoryBlock(cByteView bytes, bool is64Bit) : bytes_(bytes), is64Bit_(is64Bit) {}

    bool IsSound() const { return bytes_.StartsWith("DirH") && bytes_.Has(0, 4 * GetCount()); }
    bool IsLeaf() const { return GetNextLeaf() || !LinkAt(is64Bit_ ? 40 : 36); }
    std::optional<uint64_t> GetNextLeaf() const { return LinkAt(32); }
    uint64_t GetCount() const { return bytes_.U16(6); }
    cByteView GetEntry(uint64_t index) const
    {
        const uint64_t start = IsLeaf() ? (is64Bit_ ? 72 : 64) : (is64Bit_ ? 60 : 48);
        return bytes_.Sub(start + bytes_.U32(kNssBlockSize - 4 * (GetCount() - index)));
    }

    // Of an index: where the names of the folder begin. Nothing when an entry leaves the block.
    std::optional<uint64_t> FindChild(uint64_t folder) const
    {
        std::optional<uint64_t> child = LinkAt(is64Bit_ ? 40 : 36);
        for (uint64_t i = 0; i < GetCount(); ++i) {
            const cByteView entry = GetEntry(i);
            if (!entry.Has(0, 16))
                return std::nullopt;
            if (entry.U64(8) >= folder)
                break;
            child = is64Bit_ ? entry.U64(0) : entry.U32(4);
        }
        return child;
    }

private:
    std::optional<uint64_t> LinkAt(uint64_t at) const
    {
        const uint64_t none = uint64_t{1} << (is64Bit_ ? 63 : 31);
        const uint64_t link = is64Bit_ ? bytes_.U64(at) : bytes_.U32(at);
        return link == none ? std::nullopt : std::optional(link & (none - 1));
    }

    cByteView bytes_;
    bool is64Bit_;
};

} // namespace

// --- Blocks

// Empty when it cannot be read.
std::vector<uint8_t> cVNSS::ReadBlock(uint64_t block) const
{
    std::vector<uint8_t> bytes(kNssBlockSize);
    if (block > kMostBlocks || !ReadMetadata(block * kNssBlockSize, bytes))
        bytes.clear();
    return bytes;
}

bool cVNSS::IsObjectTree(uint64_t block) const
{
    const std::vector<uint8_t> bytes = ReadBlock(block);
    const std::string_view magic = cByteView(bytes).Sub(0, 4).Text();
    return magic == "LEAF" || magic == "BRCH" || magic == "BtqZ";
}

bool cVNSS::IsDirectoryTree(uint64_t block) const { return cByteView(ReadBlock(block)).StartsWith("DirH"); }

// False when the chain is damaged, or the callback has answered false.
bool cVNSS::WalkLeafChain(uint64_t first, const std::function<bool(cNssRecord)> &callback) const
{
    std::set<uint64_t> visited;
    for (uint64_t block = first; block != 0;) {
        const std::vector<uint8_t> bytes = ReadBlock(block);
        const cByteView leaf = bytes;
        if (!visited.insert(block).second || !leaf.StartsWith(LeafMagicOf(Superblock())) ||
            !ForEachNssRecord(leaf, callback))
            return false;
        block = leaf.U32(32) & kLow31Bits;
    }
    return true;
}

// --- Mounting

bool cVNSS::Probe(cBaseIO &volume, const sPartRecord &)
{
    std::array<uint8_t, kBlockSize> bytes{};
    const cByteView sector = bytes;
    if (!volume.ReadBytesExact(bytes.data(), kNssBlockSize, kBlockSize))
        return false;
    const std::string_view magic = LeafMagicOf(sector);
    const uint64_t firstLeaf = sector.U64(188);
    return !magic.empty() && firstLeaf <= kMostBlocks &&
           volume.ReadBytesExact(bytes.data(), firstLeaf * kNssBlockSize, kBlockSize) &&
           sector.StartsWith(magic);
}

bool cVNSS::MountVolume()
{
    if (!ReadMetadata(kNssBlockSize, superblock_) || LeafMagicOf(Superblock()).empty())
        return false;
    sNSSVolume own{u"[root]"}; // of a pool that names no volumes
    const bool isSound = WalkLeafChain(Superblock().U32(188) & kLow31Bits, [&](cNssRecord record) {
        using enum eNssRecord;
        const eNssRecord type = record.GetType();
        if (type == ObjectTree)
            own.objectTree = record.GetTypeData().U32(0);
        if (type == DirectoryTree || type == DirectoryTree64)
            own.directoryTree = record.GetTypeData().U32(0);
        if (type == ObjectTree64)
            return Is64Bit() && WalkVolumeTree(record.GetTypeData().U64(0));
        return type != eNssRecord::Volume || AddVolume(record);
    });
    if (!isSound)
        return false;
    if (volumes_.empty() && IsObjectTree(own.objectTree) && IsDirectoryTree(own.directoryTree))
        volumes_.push_back(own);
    LabelPartition(GetRecord(), UpToZero(Superblock().Sub(204).WideText()));
    return !volumes_.empty();
}

// False when there are more than the ids have room for.
bool cVNSS::AddVolume(cNssRecord record)
{
    const cByteView data = record.GetTypeData();
    if (data.StartsWith("ZVL ")) {
        sNSSVolume &volume = volumes_.emplace_back();
        volume.name = UpToZero(data.Sub(88, 128).WideText());
        FindVolumeTrees(data.U64(24) & INT64_MAX, volume);
    }
    return volumes_.size() <= UINT16_MAX;
}

void cVNSS::FindVolumeTrees(uint64_t first, sNSSVolume &volume) const
{
    WalkLeafChain(first, [&](cNssRecord record) {
        using enum eNssRecord;
        if (record.GetKey() >= kTopFolder)
            return false;
        const eNssRecord type = record.GetType();
        const uint64_t root = BlockNumberAt(record.GetTypeData());
        if ((type == ObjectTree || type == ObjectTree64) && IsObjectTree(root))
            volume.objectTree = root;
        if ((type == DirectoryTree || type == DirectoryTree64) && IsDirectoryTree(root))
            volume.directoryTree = root;
        return volume.objectTree == 0 || volume.directoryTree == 0;
    });
}

bool cVNSS::WalkVolumeTree(uint64_t root)
{
    const auto addVolume = [this](cNssRecord record) {
        return record.GetType() != eNssRecord::Volume64 || AddVolume(record);
    };
    std::set<uint64_t> visited;
    std::vector<uint64_t> ahead = {root}; // the next one last
    while (!ahead.empty()) {
        const std::vector<uint8_t> bytes = ReadBlock(ahead.back());
        const cByteView block = bytes;
        if (!visited.insert(ahead.back()).second)
            return false;
        ahead.pop_back();
        if (block.StartsWith("BtqZ") && ForEachNssRecord(block, addVolume))
            continue;
        const auto children = block.StartsWith("BRCH") ? NssChildrenOf(block, true) : std::nullopt;
        if (!children)
            return false;
        for (auto child = children->rbegin(); child != children->rend(); ++child)
            ahead.push_back(child->block);
    }
    return true;
}

std::vector<uint8_t> cVNSS::GetIdentity() const
{
    std::vector<uint8_t> identity(superblock_.begin() + 15, superblock_.begin() + 32);
    identity.front() = static_cast<uint8_t>(GetTypeCode());
    return identity;
}

uint32_t cVNSS::GetCreationTime() { return TimeFromUnix(Superblock().U32(168)); }

// --- Objects

const sNSSVolume *cVNSS::FindVolume(uint64_t id) const
{
    const uint64_t number = id / kVolumeIds;
    return number >= 1 && number <= volumes_.size() ? &volumes_[number - 1] : nullptr;
}

cVNSS::sFoundRecord cVNSS::SearchObjectTree(uint64_t id) const
{
    const sNSSVolume *volume = FindVolume(id);
    const uint64_t number = id % kVolumeIds;
    if (!volume || number < kTopFolder)
        return {};

    uint64_t block = volume->objectTree;
    std::vector<uint8_t> bytes = ReadBlock(block);
    for (int level = 0; level < kMostLevels && cByteView(bytes).StartsWith("BRCH"); ++level) {
        block = UINT64_MAX;
        for (const sNssChild &child : NssChildrenOf(bytes, Is64Bit()).value_or(std::vector<sNssChild>())) {
            if (child.key <= number)
                block = child.block;
            if (child.key >= number)
                break;
        }
        bytes = ReadBlock(block);
    }

    sFoundRecord found;
    ForEachNssRecord(bytes, [&](cNssRecord record) {
        if (record.GetKey() == number) {
            found.bytes.assign(record.GetBytes().begin(), record.GetBytes().end());
            found.position =
                static_cast<int64_t>(block * kNssBlockSize) + (record.GetBytes().Data() - bytes.data());
        }
        return record.GetKey() < number;
    });
    return found;
}

int64_t cVNSS::GetObjectRecordOffset(const cFSObject &object) { return SearchObjectTree(object.id).position; }

std::optional<cFSObject> cVNSS::GetObjectById(uint64_t id)
{
    if (id == GetRootId())
        return MakeFsObject(*this, eFsObject::Folder, id, id);
    const sFoundRecord found = SearchObjectTree(id);
    const cNssRecord record(found.bytes);
    if (!record.IsObject())
        return std::nullopt;

    const uint64_t number = id % kVolumeIds;
    const uint64_t parentId = id - number + record.GetParent().value_or(kTopFolder) % kVolumeIds;
    cFSObject object = MakeFsObject(*this, record.IsFolder() ? eFsObject::Folder : eFsObject::File, id,
                                    parentId, record.GetName());
    object.size = record.GetSize();
    const cByteView times = record.GetTimes();
    object.modified = TimeFromUnix(times.U32(0));
    object.created = TimeFromUnix(times.U32(4));
    object.accessed = TimeFromUnix(times.U32(8));
    if (number == kTopFolder) {
        object.parentId = GetRootId();
        object.name = FindVolume(id)->name;
    }
    return object;
}

std::unique_ptr<cObjectHandle> cVNSS::OpenObject(const cFSObject &object)
{
    const sFoundRecord found = SearchObjectTree(object.id);
    const cNssRecord record(found.bytes);
    if (!record.IsObject())
        return nullptr;

    cExtentMap runs(eGaps::Lost);
    const cByteView area = record.GetDataArea();
    if (record.HasWideExtents()) {
        AppendExtents(runs, area.Sub(28), 8);
    } else if (area.Has(16, 8) && AppendExtents(runs, area.Sub(16), 4) && runs.GetEnd() < record.GetSize() &&
               area.U32(4) != 0) {
        const std::vector<uint8_t> bytes = ReadBlock(area.U32(4));
        const cByteView further = bytes;
        const uint64_t count = further.U16(6);
        if (!further.StartsWith("PAMR") || further.U64(32) != record.GetKey() || count < 2 || count > 506)
            return nullptr;
        AppendExtents(runs, further.Sub(52, 8 * (count - 1)), 4);
    }
    return std::make_unique<cDirectlyMappedObjectHandle>(Volume(), std::move(runs), record.GetSize());
}

// --- Folders

eListing cVNSS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    const sNSSVolume *volume = FindVolume(folder.id);
    if (!folder.IsFolder() || (!volume && !IsRoot(folder)))
        return eListing::NotFolder;
    const std::optional<cFSObject> parent = GetObjectById(folder.parentId);
    if (!DeliverDots(folder, parent, callback))
        return eListing::Stopped;
    if (!parent || !parent->IsFolder())
        return eListing::Damaged;
    return volume ? ListDirectory(*volume, folder.id, callback) : ListVolumes(callback);
}

eListing cVNSS::ListVolumes(const cFolderCallback &callback)
{
    for (uint64_t id = kVolumeIds + kTopFolder; const sNSSVolume *volume = FindVolume(id); id += kVolumeIds) {
        if (!callback(MakeFsObject(*this, eFsObject::Folder, id, GetRootId(), volume->name)))
            return eListing::Stopped;
    }
    return eListing::Complete;
}

// Gives the folder's entries in the leaves of a directory tree to the callback.
eListing cVNSS::ForEachName(uint64_t root, uint64_t folderNumber,
                            const std::function<bool(cByteView)> &callback) const
{
    std::unordered_set<uint64_t> visited;
    for (std::optional<uint64_t> next = root; next;) {
        const std::vector<uint8_t> bytes = ReadBlock(*next);
        const cDirectoryBlock block(bytes, Is64Bit());
        if (!block.IsSound() || !visited.insert(*next).second)
            return eListing::Damaged;
        if (!block.IsLeaf() && block.GetCount() > 0) {
            next = block.FindChild(folderNumber);
            if (!next)
                return eListing::Damaged;
            continue;
        }
        for (uint64_t i = 0; i < block.GetCount(); ++i) {
            const cByteView entry = block.GetEntry(i);
            if (!entry.Has(0, 28))
                return eListing::Damaged;
            if (entry.U64(8) > folderNumber)
                return eListing::Complete;
            if (entry.U64(8) == folderNumber && !callback(entry))
                return eListing::Stopped;
        }
        next = block.GetNextLeaf();
    }
    return eListing::Complete;
}

// An object has an entry for each of its names, and is listed once.
eListing cVNSS::ListDirectory(const sNSSVolume &volume, uint64_t folderId, const cFolderCallback &callback)
{
    const uint64_t folderNumber = folderId % kVolumeIds;
    std::unordered_set<uint64_t> listed;
    return ForEachName(volume.directoryTree, folderNumber, [&](cByteView entry) {
        const uint64_t number = entry.U64(16);
        if (!listed.insert(number).second)
            return true;
        const uint64_t id = folderId - folderNumber + (number < kVolumeIds ? number : 0);
        cFSObject object = GetObjectById(id).value_or(MakeFsObject(*this, eFsObject::Bad, id, 0));
        object.parentId = folderId;
        if (object.name.empty())
            object.name = NssNameAt(entry.Sub(26)).WideText();
        return callback(object);
    });
}

} // namespace tessaro
