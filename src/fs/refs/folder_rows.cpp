#include "fs/refs/folder_rows.h"

#include "fs/core/fs_time.h"
#include "fs/core/reading/windows_attributes.h"

namespace tessaro {
namespace {

using eKind = sReFsEntry::eKind;

sReFsEntry ReadRecord(eReFs version, eKind kind, cByteView value)
{
    constexpr uint32_t kShortest = 168;
    const bool isFirst = version == eReFs::Version1;
    const uint32_t length = value.U32(0) & 0x7FFFFFFF;
    if (length < kShortest || value.Size() < kShortest)
        return {eKind::Damaged};
    return {.kind = kind,
            .attributeNode = value.Sub(length),
            .folder = isFirst ? value.U64(80) : 0,
            .size = value.U64(isFirst ? 104 : 88),
            .created = value.U64(40),
            .modified = value.U64(48),
            .accessed = value.U64(64),
            .attributes = value.U32(72)};
}

sReFsEntry ReadShortEntry(eReFs version, cByteView value)
{
    constexpr uint32_t kIsFolder = 0x10000000;
    sReFsEntry entry{.kind = eKind::Folder,
                     .folder = value.U64(version == eReFs::Version1 ? 0 : 8),
                     .created = value.U64(16),
                     .modified = value.U64(24),
                     .accessed = value.U64(40),
                     .attributes = version == eReFs::Version1 ? 0 : value.U32(64)};
    if (value.Size() < 48 || entry.folder > kReFsLastFolder)
        return {eKind::Damaged};
    if (version == eReFs::Version3 && value.U64(0) != 0 && (entry.attributes & kIsFolder) == 0) {
        entry.kind = eKind::MovedName;
        entry.number = value.U64(0);
        entry.size = value.U64(56);
    }
    return entry;
}

} // namespace

sReFsEntry ReadReFsEntry(eReFs version, const cReFsRow &row)
{
    if (!row.IsValid())
        return {eKind::Damaged};
    if (row.Bytes().U16(4) != 16 || row.GetValueOffset() < (version == eReFs::Version1 ? 24 : 16))
        return {};
    const uint16_t type = row.Bytes().U16(16);
    const uint16_t subtype = row.Bytes().U16(18);
    sReFsEntry entry;
    if (type == 0x10) {
        entry = ReadRecord(version, eKind::OwnRecord, row.Value());
    } else if (type == 0x30 && (subtype == 1 || subtype == 2)) {
        entry = subtype == 1 ? ReadRecord(version, eKind::File, row.Value())
                             : ReadShortEntry(version, row.Value());
        entry.name = row.Key().Sub(4);
    } else if (type == 0x40 && version == eReFs::Version3) {
        // Rows of this type without a record are no damage; they name nothing.
        entry = ReadRecord(version, eKind::MovedRecord, row.Value());
        entry.number = row.Key().U64(8);
        if (entry.kind == eKind::Damaged)
            return {};
    }
    return entry;
}

_guardchar<char16_t> sReFsEntry::GetName() const
{
    const std::u16string text = name.WideText();
    return _guardchar<char16_t>(std::u16string_view(text).substr(0, text.find(u'\0')));
}

cFSObject sReFsEntry::Describe() const
{
    const bool isFolder = kind == eKind::Folder || kind == eKind::OwnRecord;
    cFSObject object;
    object.kind = isFolder ? eFsObject::Folder : eFsObject::File;
    object.size = isFolder ? 0 : size;
    object.name = GetName();
    object.modified = TimeFromWindows(modified);
    object.created = TimeFromWindows(created);
    object.accessed = TimeFromWindows(accessed);
    object.attributes = AttributesFromWindows(attributes);
    return object;
}

} // namespace tessaro
