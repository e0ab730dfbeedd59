// A file entry fills a block. Behind its fixed fields (see sEntryFields) come its extended attributes, and
// then its allocation descriptors or the data itself.
//
//   file entry    27  u8   eFileType                    34  u16  low 3 bits: eAllocation      56  u64  size
//   descriptor     0  u32  eExtent << 30 | bytes         4  u32  block      8  u16  partition (long ones)
//   continuation  20  u32  bytes of descriptors         24  the descriptors
//   time           0  u16  low 12 bits: minutes east of UTC      2  u16  year      4  5  month to second
//
// A folder's data is a row of file identifiers, each padded to a multiple of 4:
//
//   18  u8   4 deleted, 8 parent     19  u8   length of the name
//   20  u32  bytes of the file entry 24  u32  its block       28  u16  its partition
//   32  u32  its unique id, or 0     36  u16  bytes between 38 and the name

#include "fs/udf/vudf.h"

#include "base/rounding.h"
#include "base/zeros.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/reader_tools.h"

#include <algorithm>
#include <set>

namespace tessaro {
namespace {

// Where the two kinds of file entry differ.
struct sEntryFields {
    uint32_t accessed;
    uint32_t modified;
    uint32_t created; // 0 for none
    uint32_t uniqueId;
    uint32_t lengths; // u32 of the extended attributes, u32 of the descriptors; the former follow
};
constexpr sEntryFields kPlainEntry = {72, 84, 0, 160, 168};
constexpr sEntryFields kExtendedEntry = {80, 92, 104, 200, 208};

enum class eFileType { Folder = 4, File = 5, Link = 12, RealTimeFile = 249 };
enum class eAllocation { Short = 0, Long = 1, Embedded = 3 };
enum class eExtent { Written, Unwritten, Hole, Continuation };

constexpr size_t kIdentifierHead = 38;
constexpr uint8_t kIsDeleted = 0x04;
constexpr uint8_t kIsParent = 0x08;

uint32_t TimeOf(cByteView stamp)
{
    constexpr int kNoZone = -2047;
    const int zone = static_cast<int16_t>(stamp.U16(0) << 4) >> 4;
    const uint32_t local =
        DateTimeToUnixTime({stamp.U16(2), stamp.U8(4), stamp.U8(5), stamp.U8(6), stamp.U8(7), stamp.U8(8)});
    return local == 0 ? kNoTime : TimeFromUnix(int64_t{local} - (zone == kNoZone ? 0 : 60 * zone));
}

cByteView NameOf(cByteView identifier)
{
    return identifier.Sub(kIdentifierHead + identifier.U16(36), identifier.U8(19));
}

size_t LengthOf(cByteView identifier) { return kIdentifierHead + identifier.U16(36) + identifier.U8(19); }

// Whether there are zeros from the place on, judged by the room of the shortest identifier at the very end.
bool EndsInZeros(cObjectHandle &folder, uint64_t from)
{
    std::vector<uint8_t> end(std::min<uint64_t>(folder.GetSize() - from, kIdentifierHead + 2));
    return folder.ReadAt(folder.GetSize() - end.size(), end) == end.size() && IsZeroFilled(end);
}

// Gives each sound identifier of a folder to the callback.
eListing ForEachIdentifier(cObjectHandle &folder, size_t blockSize,
                           const std::function<bool(cByteView)> &callback)
{
    std::vector<uint8_t> buffer(blockSize);
    for (uint64_t at = 0; at < folder.GetSize();) {
        const auto read = [&](size_t length) {
            return cByteView(buffer.data(),
                             folder.ReadAt(at, std::span(buffer).first(std::min(length, blockSize))));
        };
        const cByteView head = read(kIdentifierHead);
        // Zeros may pad a folder. At its start, or with more behind them, they stand for wiped identifiers.
        if (head.Has(0, 2) && head.U16(0) == 0 && at > 0 && EndsInZeros(folder, at))
            break;
        const size_t length = LengthOf(head);
        const size_t padded = RoundUp(length, 4);
        const cByteView identifier = read(std::max<size_t>(padded, 16 + head.U16(10)));
        if (identifier.Size() < length || SoundUdfTagOf(identifier) != eUdfTag::FileIdentifier)
            return eListing::Damaged;
        if (!callback(identifier))
            return eListing::Stopped;
        at += padded;
    }
    return eListing::Complete;
}

} // namespace

struct cVUDF::sFileEntry {
    uint32_t block;
    sEntryFields fields;
    std::vector<uint8_t> bytes;

    cByteView View() const { return bytes; }
    uint64_t GetSize() const { return View().U64(56); }
    eAllocation GetAllocation() const { return static_cast<eAllocation>(View().U16(34) & 7); }
    uint64_t GetDescriptorsOffset() const
    {
        return uint64_t{fields.lengths} + 8 + View().U32(fields.lengths);
    }
    cByteView GetDescriptors() const
    {
        return View().Sub(GetDescriptorsOffset(), View().U32(fields.lengths + 4));
    }
};

bool cVUDF::Probe(cBaseIO &volume, const sPartRecord &) { return ReadUdfLayout(volume).has_value(); }

bool cVUDF::MountVolume()
{
    const std::optional<sUdfLayout> layout = ReadUdfLayout(*Metadata());
    if (!layout)
        return false;
    layout_ = *layout;
    LabelPartition(GetRecord(), layout_.label);
    return true;
}

std::vector<uint8_t> cVUDF::GetIdentity() const { return IdentityByPlace(*this); }

// Empty when it cannot be read.
std::vector<uint8_t> cVUDF::ReadBlock(uint32_t block) const
{
    std::vector<uint8_t> bytes(layout_.blockSize);
    if (!ReadWholeMetadata(layout_.PositionOf(block), bytes))
        bytes.clear();
    return bytes;
}

std::optional<cVUDF::sFileEntry> cVUDF::ReadFileEntry(uint64_t id) const
{
    const auto block = static_cast<uint32_t>(id);
    std::vector<uint8_t> bytes = ReadBlock(block);
    const eUdfTag tag = SoundUdfTagOf(bytes);
    if (block != id || (tag != eUdfTag::FileEntry && tag != eUdfTag::ExtendedFileEntry))
        return std::nullopt;
    return sFileEntry{block, tag == eUdfTag::FileEntry ? kPlainEntry : kExtendedEntry, std::move(bytes)};
}

// The block that a deleted name leads to may hold the entry of a later file by now.
std::optional<cVUDF::sFileEntry> cVUDF::FollowIdentifier(cByteView identifier) const
{
    std::optional<sFileEntry> entry =
        identifier.U16(28) == 0 ? ReadFileEntry(identifier.U32(24)) : std::nullopt;
    if (!entry || (identifier.U8(18) & kIsDeleted) == 0)
        return entry;
    const uint32_t uniqueId = identifier.U32(32);
    const bool isOwn = uniqueId == 0 || uniqueId == entry->View().U32(entry->fields.uniqueId);
    return identifier.U32(20) != 0 && isOwn ? entry : std::nullopt;
}

// Nothing for devices, pipes and the like.
std::optional<cFSObject> cVUDF::MakeObject(const sFileEntry &entry)
{
    const cByteView bytes = entry.View();
    const auto type = static_cast<eFileType>(bytes.U8(27));
    if (type == eFileType::Link)
        return MakeFsObject(*this, eFsObject::Bad, entry.block, GetRootId());
    const bool isFolder = type == eFileType::Folder;
    if (!isFolder && type != eFileType::File && type != eFileType::RealTimeFile)
        return std::nullopt;
    cFSObject object =
        MakeFsObject(*this, isFolder ? eFsObject::Folder : eFsObject::File, entry.block, GetRootId());
    object.size = entry.GetSize();
    object.modified = TimeOf(bytes.Sub(entry.fields.modified));
    object.accessed = TimeOf(bytes.Sub(entry.fields.accessed));
    if (entry.fields.created != 0)
        object.created = TimeOf(bytes.Sub(entry.fields.created));
    return object;
}

std::optional<cFSObject> cVUDF::GetObjectById(uint64_t id)
{
    const std::optional<sFileEntry> entry = ReadFileEntry(id);
    std::optional<cFSObject> object = entry ? MakeObject(*entry) : std::nullopt;
    if (object && object->IsFolder())
        PlaceFolder(*this, *object);
    return object;
}

int64_t cVUDF::GetObjectRecordOffset(const cFSObject &object)
{
    return static_cast<int64_t>(layout_.PositionOf(static_cast<uint32_t>(object.id)));
}

// The map ends before the first descriptor that cannot be followed. A hole at the end needs no descriptor.
cExtentMap cVUDF::MapData(const sFileEntry &entry) const
{
    cExtentMap runs(eGaps::Lost);
    const eAllocation allocation = entry.GetAllocation();
    cByteView descriptors = entry.GetDescriptors();
    if (allocation == eAllocation::Embedded) {
        const uint64_t position = layout_.PositionOf(entry.block) + entry.GetDescriptorsOffset();
        runs.AppendRun(static_cast<int64_t>(position), descriptors.Size());
    }
    if (allocation != eAllocation::Short && allocation != eAllocation::Long)
        return runs;

    const size_t width = allocation == eAllocation::Short ? 8 : 16;
    std::set<uint32_t> visited;
    std::vector<uint8_t> continuation;
    while (descriptors.Has(0, width) && runs.GetEnd() < entry.GetSize()) {
        const cByteView descriptor = descriptors.Sub(0, width);
        descriptors = descriptors.Sub(width);
        const auto type = static_cast<eExtent>(descriptor.U32(0) >> 30);
        const uint32_t length = descriptor.U32(0) & 0x3FFFFFFF;
        const uint32_t block = descriptor.U32(4);
        if (length == 0 || type == eExtent::Unwritten || type == eExtent::Hole) {
            runs.AppendRun(kSparse, length);
        } else if (descriptor.U16(8) != 0) {
            return runs;
        } else if (type == eExtent::Written) {
            runs.AppendRun(static_cast<int64_t>(layout_.PositionOf(block)), length);
        } else {
            continuation = ReadBlock(block);
            if (!visited.insert(block).second || SoundUdfTagOf(continuation) != eUdfTag::AllocationExtent)
                return runs;
            descriptors = cByteView(continuation).Sub(24, cByteView(continuation).U32(20));
        }
    }
    runs.AppendRun(kSparse, entry.GetSize() - std::min(entry.GetSize(), runs.GetEnd()));
    return runs;
}

std::unique_ptr<cObjectHandle> cVUDF::Open(uint64_t id, std::shared_ptr<cBaseIO> source) const
{
    const std::optional<sFileEntry> entry = ReadFileEntry(id);
    if (!entry)
        return nullptr;
    return std::make_unique<cDirectlyMappedObjectHandle>(std::move(source), MapData(*entry),
                                                         entry->GetSize());
}

std::unique_ptr<cObjectHandle> cVUDF::OpenObject(const cFSObject &object)
{
    return Open(object.id, Volume());
}

eListing cVUDF::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    if (!folder.IsFolder())
        return eListing::NotFolder;
    const std::unique_ptr<cObjectHandle> data = Open(folder.id, Metadata());
    if (!data)
        return eListing::Damaged;

    bool hasLost = false;
    const eListing ended = ForEachIdentifier(*data, layout_.blockSize, [&](cByteView identifier) {
        const uint8_t flags = identifier.U8(18);
        const std::optional<sFileEntry> entry = FollowIdentifier(identifier);
        hasLost |= !entry && (flags & kIsDeleted) == 0;
        std::optional<cFSObject> object = entry ? MakeObject(*entry) : std::nullopt;
        if (!object)
            return true;
        object->name = (flags & kIsParent) != 0 ? u".." : DecodeUdfText(NameOf(identifier));
        object->parentId = folder.id;
        return callback(*object);
    });
    return ended == eListing::Complete && hasLost ? eListing::Damaged : ended;
}

} // namespace tessaro
