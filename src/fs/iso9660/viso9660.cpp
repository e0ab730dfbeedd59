// Volume descriptors of 2048 bytes follow each other from byte 32768 on. Numbers stand in both byte orders;
// the little-endian one comes first.
//
//     0  u8   type: 1 primary, 2 supplementary, 255 the end      1  "CD001"     40  32  label
//    80  u32  blocks      88  escape sequences     128  u16  block size        156  the record of the root
//
// A folder is a row of records, the first two for itself (name 00) and its parent (name 01):
//
//     0  u8   length; 0 pads the block       1  u8  blocks of attributes in front of the data
//     2  u32  first block                   10  u32  bytes
//    18  7    years since 1900, month, day, hour, minute, second, zone in quarters of an hour
//    25  u8   2 folder, 0x80 the file goes on in the next record             26  2  interleaving
//    32  u8   length of the name            33  the name; behind it, at an even place, Rock Ridge's fields

#include "fs/iso9660/viso9660.h"

#include "base/text/code_pages.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/names.h"
#include "fs/core/reading/reader_tools.h"

#include <array>

namespace tessaro {
namespace {

using namespace std::string_view_literals;

constexpr uint32_t kSectorSize = 2048;
constexpr uint8_t kIsFolder = 0x02;
constexpr uint8_t kGoesOn = 0x80;

using cDescriptor = std::array<uint8_t, kSectorSize>;

struct sDescriptors {
    std::optional<cDescriptor> primary;
    std::optional<cDescriptor> joliet;
};

bool HasJolietEscape(cByteView descriptor)
{
    const std::string_view escape = descriptor.Sub(88, 3).Text();
    return escape == "%/@" || escape == "%/C" || escape == "%/E";
}

sDescriptors ReadDescriptors(cBaseIO &volume)
{
    sDescriptors found;
    for (uint64_t sector = 16; sector < 64; ++sector) {
        cDescriptor bytes{};
        if (ReadBytesTolerant(volume, sector * kSectorSize, bytes, eBadSectors::Zeros) < bytes.size())
            break;
        const uint8_t type = bytes[0];
        const cByteView standard = cByteView(bytes).Sub(1);
        if (type == 1 && (standard.StartsWith("CD001") || standard.StartsWith("CDROM")))
            found.primary = bytes;
        if (!standard.StartsWith("CD001") || type == 255)
            break;
        if (type == 2 && HasJolietEscape(bytes))
            found.joliet = bytes;
    }
    return found;
}

uint32_t ExtentOf(cByteView record) { return record.U32(2) + record.U8(1); }
cByteView IdentifierOf(cByteView record) { return record.Sub(33, record.U8(32)); }

uint32_t TimeOf(cByteView record)
{
    const uint32_t local = DateTimeToUnixTime({static_cast<uint16_t>(1900 + record.U8(18)), record.U8(19),
                                               record.U8(20), record.U8(21), record.U8(22), record.U8(23)});
    return local == 0 ? kNoTime : TimeFromUnix(int64_t{local} - 15 * 60 * static_cast<int8_t>(record.U8(24)));
}

// A field of Rock Ridge: two letters, its length u8, and its data. Empty when the record has no such field.
cByteView FindField(cByteView record, std::string_view letters)
{
    for (cByteView rest = record.Sub(33 + (record.U8(32) | 1)); rest.U8(2) >= 4;
         rest = rest.Sub(rest.U8(2))) {
        if (rest.StartsWith(letters))
            return rest.Sub(0, rest.U8(2));
    }
    return {};
}

bool BeginsAsZisofs(cObjectHandle &file)
{
    std::array<uint8_t, 8> start{};
    return file.ReadAt(0, start) == start.size() &&
           cByteView(start).StartsWith("\x37\xE4\x53\x96\xC9\xDB\xD6\x07");
}

} // namespace

bool cVISO9660::Probe(cBaseIO &volume, const sPartRecord &)
{
    return ReadDescriptors(volume).primary.has_value();
}

bool cVISO9660::MountVolume()
{
    const sDescriptors found = ReadDescriptors(*Metadata());
    if (!found.primary)
        return false;
    isJoliet_ = found.joliet.has_value();
    const cByteView descriptor = isJoliet_ ? *found.joliet : *found.primary;
    blockSize_ = descriptor.U16(128);
    blockCount_ = descriptor.U32(80);
    rootExtent_ = ExtentOf(descriptor.Sub(156));
    if (blockSize_ != 512 && blockSize_ != 1024 && blockSize_ != 2048)
        return false;

    const std::string_view label = UpToZero(cByteView(*found.primary).Sub(40, 32).Text());
    LabelPartition(GetRecord(), MultiByteToWideText(TrimEnd(TrimStart(label)), kUtf8CodePage));
    return true;
}

std::vector<uint8_t> cVISO9660::GetIdentity() const { return IdentityByPlace(*this); }

// All records but the folder's own.
eListing cVISO9660::ForEachRecord(uint32_t folderExtent, const std::function<bool(cByteView)> &callback) const
{
    const uint64_t start = uint64_t{folderExtent} * blockSize_;
    uint64_t size = 1;           // until its own record tells
    bool metEmptySector = false; // harmless at the folder's end; before further records it was wiped
    eListing ended = eListing::Complete;
    for (uint64_t at = 0; at < size;) {
        std::array<uint8_t, 255> buffer{};
        const bool isRead = ReadMetadata(start + at, std::span(buffer).first(1)) &&
                            ReadMetadata(start + at, std::span(buffer).first(buffer[0]));
        if (!isRead && at > 0) { // the next block begins with a record again
            if (start + at >= static_cast<uint64_t>(Metadata()->GetByteSize()))
                return eListing::Damaged;
            ended = eListing::Damaged;
            at += blockSize_ - at % blockSize_;
            continue;
        }
        if (buffer[0] == 0 && at > 0) {
            metEmptySector |= at % kSectorSize == 0;
            at += blockSize_ - at % blockSize_;
            continue;
        }
        const cByteView record = cByteView(buffer).Sub(0, buffer[0]);
        if (!isRead || !record.Has(33, record.U8(32)))
            return eListing::Damaged;
        if (metEmptySector)
            ended = eListing::Damaged;

        if (at == 0) {
            if (IdentifierOf(record).Text() != "\0"sv)
                return eListing::Damaged;
            size = record.U32(10);
        } else if (!callback(record)) {
            return eListing::Stopped;
        }
        at += record.Size();
    }
    return ended;
}

cFSObject cVISO9660::MakeObject(cByteView record, uint64_t folderId, uint32_t recordNumber)
{
    const cByteView identifier = IdentifierOf(record);
    const bool isParent = identifier.Text() == "\1";
    const bool isFolder = isParent || (record.U8(25) & kIsFolder) != 0;
    const bool isEmpty = !isFolder && record.U32(10) == 0;
    const uint32_t place = isEmpty ? UINT32_MAX - recordNumber : ExtentOf(record);
    cFSObject object =
        MakeFsObject(*this, isFolder ? eFsObject::Folder : eFsObject::File, folderId << 32 | place, folderId);
    object.size = record.U32(10);
    if (isParent)
        return Renamed(object, u"..");

    object.name =
        isJoliet_ ? DecodeUtf16BeName(identifier) : MultiByteToWideText(identifier.Text(), codePage_);
    if (object.name.ends_with(u";1"))
        object.name.resize(object.name.size() - 2);
    object.modified = TimeOf(record);
    if (const cByteView packing = FindField(record, "ZF"); !packing.IsEmpty()) {
        object.attributes |= fs_attribute::kCompressed;
        object.size = packing.U32(8);
    }
    return object;
}

// Joins the records of a file that lies in several extents.
eListing cVISO9660::ForEachEntry(uint64_t folderId, const cEntryCallback &callback)
{
    std::optional<cFSObject> entry;
    sData data;
    const auto deliver = [&] {
        const bool goesOn = callback(*entry, data);
        entry.reset();
        data = {};
        return goesOn;
    };
    const auto deliverUnfinished = [&] {
        data.isPlain = false;
        return deliver();
    };

    uint32_t number = 0;
    const eListing ended = ForEachRecord(static_cast<uint32_t>(folderId), [&](cByteView record) {
        cFSObject piece = MakeObject(record, folderId, ++number);
        if (entry && entry->name != piece.name && !deliverUnfinished())
            return false;
        data.runs.AppendRun(int64_t{ExtentOf(record)} * blockSize_, record.U32(10));
        data.isPlain &= record.U16(26) == 0 && (piece.attributes & fs_attribute::kCompressed) == 0;
        data.mayBePacked |= isJoliet_ || !FindField(record, "CE").IsEmpty();
        if (entry)
            entry->size += piece.size;
        else
            entry = std::move(piece);
        return ((record.U8(25) & kGoesOn) != 0 && !entry->IsFolder()) || deliver();
    });
    if (!entry)
        return ended;
    return deliverUnfinished() ? eListing::Damaged : eListing::Stopped;
}

eListing cVISO9660::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    if (!folder.IsFolder())
        return eListing::NotFolder;
    return ForEachEntry(folder.id, [&callback](cFSObject &entry, sData &) { return callback(entry); });
}

std::optional<cFSObject> cVISO9660::GetObjectById(uint64_t id)
{
    if (id == GetRootId())
        return MakeFsObject(*this, eFsObject::Folder, id, id);

    const uint64_t folderExtent = id >> 32;
    std::optional<uint64_t> folderId;
    std::optional<cFSObject> found;
    ForEachEntry(folderExtent, [&](cFSObject &entry, sData &) {
        if (entry.IsDotEntry())
            folderId = entry.id << 32 | folderExtent;
        if (entry.id == id)
            found = std::move(entry);
        return !found;
    });
    if (!found || !folderId)
        return std::nullopt;
    found->parentId = *folderId;
    return found;
}

const cVISO9660::sData *cVISO9660::FindData(const cFSObject &object)
{
    const auto folderExtent = static_cast<uint32_t>(object.id >> 32);
    if (lastFolder_ != folderExtent) {
        lastFolder_.reset();
        dataInLastFolder_.clear();
        ForEachEntry(folderExtent, [this](cFSObject &entry, sData &data) {
            dataInLastFolder_.try_emplace({entry.id, entry.size}, std::move(data));
            return true;
        });
        lastFolder_ = folderExtent;
    }
    const auto found = dataInLastFolder_.find({object.id, object.size});
    return found != dataInLastFolder_.end() ? &found->second : nullptr;
}

std::unique_ptr<cObjectHandle> cVISO9660::OpenObject(const cFSObject &object)
{
    const sData *data = object.size > 0 ? FindData(object) : nullptr;
    if (!data || !data->isPlain)
        return nullptr;
    auto handle = std::make_unique<cDirectlyMappedObjectHandle>(Volume(), data->runs, object.size);
    return data->mayBePacked && BeginsAsZisofs(*handle) ? nullptr : std::move(handle);
}

} // namespace tessaro
