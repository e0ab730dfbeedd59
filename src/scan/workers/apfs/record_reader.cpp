#include "scan/workers/apfs/record_reader.h"

#include "fs/core/reading/apple_streams.h"

#include <algorithm>

namespace tessaro::apfs_scan {

using namespace apfs;

namespace {

constexpr std::string_view kDecmpfsName = "com.apple.decmpfs";

// The first of the ids that an object may move on to which is free, or whose object is accepted. They all lie
// in the same volume.
template <class Accepts>
std::optional<uint64_t> MoveOn(const cVFSRSharedMemoryStorageV4 &store, uint64_t id, const Accepts &accepts)
{
    for (uint64_t moves = 0; moves <= 0xFFFF; ++moves) {
        const uint64_t moved = (id & ~kNumberMask) | ((id + (moves << 32)) & kNumberMask);
        const cVRFSObjPtr *object = store.FindObject(moved);
        if (!object || accepts(*object))
            return moved;
    }
    return std::nullopt;
}

std::optional<uint64_t> FindPlaceOfFolder(const cVFSRSharedMemoryStorageV4 &store, uint64_t id)
{
    return MoveOn(store, id, [](const cVRFSObjPtr &object) { return object.IsFolder(); });
}

// Two versions of a file whose data begins at the same place are taken for one.
int64_t StartOf(const cExtentMap &runs)
{
    const auto first = std::ranges::find(runs.GetExtents(), false, &sExtent::IsSparse);
    return first == runs.GetExtents().end() ? kSparse : first->volumeOffset;
}

} // namespace

cExtentMap RunsOf(const cVRFSObjPtr &file)
{
    const bool hasList = file.GetTransform().id == eVRFSTransform::ApfsEncrypted && !file.GetData().IsEmpty();
    return hasList ? UnpackTweakedRuns(file.GetData()).runs : file.GetRunList();
}

void cRecordReader::ParseLeafNode(const cNode &leaf, cRecordSource &records)
{
    for (uint32_t i = 0; i < leaf.GetCount(); ++i) {
        const std::optional<sRecord> record = leaf.GetRecord(i);
        const uint64_t key = record ? KeyOf(*record) : 0;
        if (TypeOf(key) == eRecord::DirEntry) {
            if (const std::optional<sDirEntry> entry = sDirEntry::From(*record))
                PutDirEntry(NumberOf(key), *entry);
        } else if (TypeOf(key) == eRecord::Inode && NumberOf(key) > kRootFolder) {
            const std::optional<sInode> inode = sInode::From(*record);
            if (inode && inode->IsFolder())
                PutFolder(*inode, records);
            else if (inode && inode->IsLink())
                PutLink(*inode, records);
            else if (inode && inode->IsFile())
                PutFile(*inode, records);
        }
    }
}

void cRecordReader::PutDirEntry(uint64_t folder, const sDirEntry &entry)
{
    if (entry.number > kRootFolder && !(IsOld() && folder == kPrivateFolder))
        store_.AddDirEntry(IdOf(entry.number), IdOf(folder), entry.name,
                           IsOld() ? eDirEntry::Secondary : eDirEntry::Primary);
}

// A live object takes name and folder from its entries, which may be several. For an old one the inode knows
// best which of the entries that were found belongs to this version.
sVRFSEntry cRecordReader::EntryOf(const sInode &inode) const
{
    const sVRFSTimes times(inode.modified, inode.accessed, inode.created);
    return IsOld() ? sVRFSEntry{IdOf(inode.parent), inode.name, times} : sVRFSEntry{.times = times};
}

void cRecordReader::Finish(cVRFSObjPtr *object, const sInode &inode)
{
    if (!object)
        return;
    // Linking marks the files of several names.
    object->flags |= FlagsFromAttributes(AttributesOfUnixMode(inode.mode, 1));
    if (IsOld())
        object->flags |= vrfs_flag::kDeleted;
    // An inode without a name that had to move on has that of the object which kept its id.
    const cVRFSObjPtr *first = store_.FindObject(IdOf(inode.number));
    if (object->GetName().empty())
        store_.AddDirEntry(object->GetId(), IdOf(inode.parent),
                           inode.name.empty() && first ? first->GetName() : inode.name, eDirEntry::Secondary);
}

void cRecordReader::PutFolder(const sInode &inode, cRecordSource &records)
{
    const std::optional<uint64_t> id = FindPlaceOfFolder(store_, IdOf(inode.number));
    const cVRFSObjPtr *known = id ? store_.FindObject(*id) : nullptr;
    if (!id || (known && (known->flags & vrfs_flag::kIncomplete) == 0))
        return;
    Finish(store_.PutFolder(*id, EntryOf(inode)), inode);
    PutAttributes(*id, records.ReadAttributes(inode.number), records);
}

void cRecordReader::PutLink(const sInode &inode, cRecordSource &records)
{
    const uint64_t id = IdOf(inode.number);
    if (store_.FindObject(id))
        return;
    const std::vector<sAttribute> attributes = records.ReadAttributes(inode.number);
    const std::string_view target = FindLinkTarget(attributes);
    if (target.empty())
        return;
    Finish(store_.PutSymbolicLink(id, EntryOf(inode), target, eFsTarget::Unknown), inode);
    PutAttributes(id, attributes, records);
}

void cRecordReader::PutFile(const sInode &inode, cRecordSource &records)
{
    const sDataStream stream = inode.size == 0
                                   ? sDataStream()
                                   : records.ReadDataStream(inode.dataStream, inode.size, settings_.layout);
    const std::optional<uint64_t> id =
        IsOld() ? FindPlaceOfOldFile(IdOf(inode.number), stream.runs) : IdOf(inode.number);
    if (!id || store_.FindObject(*id))
        return;

    PutAttributes(*id, records.ReadAttributes(inode.number), records);
    std::optional<uint64_t> trueSize;
    if (inode.isCompressed) {
        cFSObject file;
        file.id = *id;
        trueSize = ReadCompressedSize(result_.OpenStream(file, kDecmpfsStream).get());
    }
    cVRFSObjPtr *file = trueSize || inode.HasOnlyCompressedData()
                            ? store_.PutUndecodableFile(*id, EntryOf(inode), trueSize.value_or(0))
                            : PutData(*id, EntryOf(inode), stream, inode.size);
    Finish(file, inode);
    if (file && IsOld() && !inode.wasCloned)
        oldUnclonedFiles_.push_back({*id, inode.changed});
}

// Nothing when the version adds nothing to what is known. A file is cut down before it is deleted, so its
// last version gives way to an older one that has more of the same data.
std::optional<uint64_t> cRecordReader::FindPlaceOfOldFile(uint64_t id, const cExtentMap &runs)
{
    const int64_t start = StartOf(runs);
    const auto isReplaceable = [this](const cVRFSObjPtr &file) {
        return (file.flags & vrfs_flag::kDeleted) != 0 && !store_.FindExtAttr(file.GetId(), kDecmpfsName);
    };
    const std::optional<uint64_t> place = MoveOn(store_, id, [&](const cVRFSObjPtr &object) {
        if (!object.IsFile() || start == kSparse)
            return object.IsFile();
        const int64_t knownStart = StartOf(RunsOf(object));
        return start == knownStart || (knownStart == kSparse && isReplaceable(object));
    });
    const cVRFSObjPtr *known = place ? store_.FindObject(*place) : nullptr;
    if (!known)
        return place;
    if (!isReplaceable(*known) || runs.CountStored() <= RunsOf(*known).CountStored())
        return std::nullopt;
    store_.EraseObject(*place);
    return place;
}

void cRecordReader::PutAttributes(uint64_t id, const std::vector<sAttribute> &attributes,
                                  cRecordSource &records)
{
    for (const sAttribute &attribute : attributes) {
        if (attribute.isInternal || store_.FindExtAttr(id, attribute.name))
            continue;
        if (!attribute.dataStream) {
            store_.PutExtAttrData(id, attribute.name, attribute.data);
            continue;
        }
        // Data streams and inodes draw their numbers from one counter.
        const std::optional<uint64_t> holder =
            MoveOn(store_, IdOf(*attribute.dataStream), [](const cVRFSObjPtr &) { return false; });
        if (holder && *holder != id &&
            PutData(*holder, {},
                    records.ReadDataStream(*attribute.dataStream, attribute.size, settings_.layout),
                    attribute.size))
            store_.PutExtAttrObject(id, attribute.name, *holder);
    }
}

cVRFSObjPtr *cRecordReader::PutData(uint64_t id, const sVRFSEntry &entry, const sDataStream &stream,
                                    uint64_t size)
{
    if (settings_.used)
        settings_.used->MarkUsed(stream.runs.GetExtents());
    if (size == 0)
        return store_.PutDataFile(id, entry, {});
    if (stream.runs.GetExtents().empty() || settings_.hasUnreadableData ||
        (stream.IsEncrypted() && !settings_.keyIndex))
        return store_.PutUndecodableFile(id, entry, size);

    sVRFSTransform transform;
    if (stream.IsEncrypted()) {
        transform = {eVRFSTransform::ApfsEncrypted, *settings_.keyIndex};
        if (const auto list = PackTweakedRuns(stream, settings_.layout.start))
            return store_.PutDataFile(id, entry, *list, transform, size);
    }
    cVRFSObjPtr *file = store_.PutFile(id, entry, stream.runs, transform);
    if (file && file->GetSize() != size)
        store_.SetSize(*file, size);
    return file;
}

void RepairParents(cVFSRSharedMemoryStorageV4 &store)
{
    for (const cVRFSObjPtr *object : store.GetObjects()) {
        const cVRFSObjPtr *parent = store.FindObject(object->parent);
        if (parent && !parent->IsFolder())
            store.FindObject(object->GetId())->parent =
                FindPlaceOfFolder(store, object->parent).value_or(kNoObject);
    }
}

} // namespace tessaro::apfs_scan
