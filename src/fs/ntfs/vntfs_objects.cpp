// What the records of a volume tell of its files and folders.

#include "fs/core/reading/reader_tools.h"
#include "fs/core/reading/windows_attributes.h"
#include "fs/ntfs/folder_index.h"
#include "fs/ntfs/reparse_point.h"
#include "fs/ntfs/vntfs.h"

namespace tessaro {
namespace {

// What the name and the base record say.
cFSObject DescribeFile(const cNtfsFileRecords &file, const cNtfsFileName &name)
{
    const sNtfsTimes times = file.GetBase().GetTimes(name);
    cFSObject object;
    object.kind = name.IsFolder() ? eFsObject::Folder : eFsObject::File;
    object.id = file.GetNumber();
    object.parentId = name.GetParent();
    object.size = name.GetSize();
    object.name = name.GetName();
    object.modified = times.modified;
    object.created = times.created;
    object.accessed = times.accessed;
    object.attributes = AttributesFromWindows(file.GetBase().GetStandardInformation().U32(32));
    return object;
}

void MakeLink(cNtfsFileRecords &file, const cNtfsReparsePoint &reparse, cFSObject &object)
{
    const bool isFolder = reparse.GetTag() == cNtfsReparsePoint::MountPoint ||
                          file.Find(eNtfsAttribute::IndexRoot, kFolderIndexName);
    object.kind = eFsObject::Link;
    object.target = isFolder ? eFsTarget::Folder : eFsTarget::File;
    object.linkTarget = reparse.GetLinkTarget();
}

std::optional<uint64_t> SizeOf(cNtfsFileRecords &file, eNtfsAttribute type, std::u16string_view name = {})
{
    const std::optional<cNtfsAttribute> attribute = file.Find(type, name);
    return attribute ? std::optional(attribute->GetSize()) : std::nullopt;
}

// Empty when the file has none; nothing when it cannot be read.
std::optional<std::vector<uint8_t>> ReadReparsePoint(cNtfsFileRecords &file)
{
    if (!file.Find(eNtfsAttribute::ReparsePoint))
        return std::vector<uint8_t>();
    cNTFSObj value(file.GetMft().GetVolume());
    if (!value.OpenAttribute(file, eNtfsAttribute::ReparsePoint) || value.GetSize() == 0)
        return std::nullopt;
    return value.ReadAll(cNtfsReparsePoint::kLongest);
}

} // namespace

// --- Objects

std::optional<cFSObject> cVNTFS::GetObjectById(uint64_t id)
{
    const cNtfsMftRecord *record = mft_->GetRecord(id);
    std::optional<cFSObject> object = record ? CreateObjectFromRecord(id, *record) : std::nullopt;
    if (!object && id == GetRootId()) // what lies in it is known even without its record
        object = MakeFsObject(*this, eFsObject::Folder, id, id, u".");
    return object;
}

int64_t cVNTFS::GetObjectRecordOffset(const cFSObject &object) { return mft_->MapRecord(object.id); }

std::optional<cFSObject> cVNTFS::CreateObjectFromRecord(uint64_t number, const cNtfsMftRecord &record)
{
    cNtfsFileRecords file(*mft_, number, record);
    const std::optional<cNtfsFileName> name = file.FindFileName();
    return name ? CreateObject(file, *name) : std::nullopt;
}

// A file whose reparse point we do not decode (WOF compression above all) has its true size and does not
// open.
std::optional<cFSObject> cVNTFS::CreateObject(cNtfsFileRecords &file, const cNtfsFileName &name)
{
    cFSObject object = DescribeFile(file, name);
    object.fileSystem = this;
    const uint64_t allocatedSize = name.GetAllocatedSize();
    // `name` may dangle from here on: it can point into an extension record, which the next lookup replaces.

    const std::optional<std::vector<uint8_t>> value = ReadReparsePoint(file);
    if (!value) {
        object.kind = eFsObject::Bad;
        return object;
    }
    const cNtfsReparsePoint reparse(*value);
    const bool isShared = reparse.GetTag() == cNtfsReparsePoint::Deduplicated;
    if (reparse.IsLink()) {
        MakeLink(file, reparse, object);
        object.size = value->size();
    } else if (object.IsFolder()) {
        object.size = SizeOf(file, eNtfsAttribute::IndexRoot, kFolderIndexName).value_or(0) +
                      SizeOf(file, eNtfsAttribute::IndexAllocation, kFolderIndexName).value_or(0);
    } else {
        const std::optional<uint64_t> size = SizeOf(file, eNtfsAttribute::Data);
        object.size =
            isShared ? reparse.GetDeduplicatedSize(size.value_or(allocatedSize)) : size.value_or(object.size);
        if (!size && file.IsLost(eNtfsAttribute::Data)) // or it would pass for empty
            object.kind = eFsObject::Bad;
        if (file.GetBase().CountLinks() > 1)
            object.attributes |= fs_attribute::kHardLinked;
    }
    // Sockets, pipes and the aliases of programs are no more than their reparse point.
    if (reparse.IsForeign() && object.kind == eFsObject::File && object.size == 0)
        return std::nullopt;
    if (reparse.IsCloudFile())
        object.attributes |= fs_attribute::kPlaceholder;
    if (reparse.GetTag() == cNtfsReparsePoint::CloudFileWithData)
        object.attributes |= fs_attribute::kPlaceholderWithData;
    return object;
}

// --- Data

std::unique_ptr<cObjectHandle> cVNTFS::OpenObject(const cFSObject &object)
{
    // The record of a damaged entry may be another file's by now.
    const cNtfsMftRecord *record = object.kind == eFsObject::Bad ? nullptr : mft_->GetRecord(object.id);
    return record ? OpenObjectStream(object.id, *record, object.IsFolder()) : nullptr;
}

std::unique_ptr<cObjectHandle> cVNTFS::OpenObjectStream(uint64_t number, const cNtfsMftRecord &record,
                                                        bool isFolder)
{
    cNtfsFileRecords file(*mft_, number, record);
    if (isFolder) {
        auto index = OpenAttribute(file, eNtfsAttribute::IndexAllocation, kFolderIndexName);
        return index ? std::move(index) : OpenAttribute(file, eNtfsAttribute::IndexRoot, kFolderIndexName);
    }

    const std::optional<std::vector<uint8_t>> reparse = ReadReparsePoint(file);
    if (reparse && cNtfsReparsePoint(*reparse).GetTag() == cNtfsReparsePoint::Deduplicated) {
        const std::optional<sDedupDescriptor> descriptor = ParseNtfsDedupReparsePoint(*reparse);
        return descriptor ? OpenDedupData(*descriptor) : nullptr;
    }
    if (!reparse || !cNtfsReparsePoint(*reparse).HasDataHere())
        return nullptr;
    auto data = std::make_unique<cNTFSObj>(Volume());
    if (file.Find(eNtfsAttribute::LoggedStream, u"$EFS"))
        return data->OpenEncrypted(file) ? std::move(data) : nullptr;
    // Where some of its runs are lost, the file reads up to there.
    const bool isOpen = data->OpenAttribute(file, eNtfsAttribute::Data) || !data->GetExtents().empty();
    const bool isHere = data->LoseDataElsewhere(cNtfsReparsePoint(*reparse), record.IsFetchedWhenRead());
    return isOpen && isHere ? std::move(data) : nullptr;
}

std::unique_ptr<cObjectHandle> cVNTFS::OpenDedupData(const sDedupDescriptor &file) const
{
    return GetDedupStore() ? GetDedupStore()->OpenDedupObject(*this, Volume(), file) : nullptr;
}

// --- Streams

std::vector<sFsStream> cVNTFS::GetStreams(const cFSObject &object)
{
    const cNtfsMftRecord *record = mft_->GetRecord(object.id);
    if (!record)
        return {};
    std::vector<sFsStream> streams;
    for (const cNtfsAttribute &attribute : record->GetAttributes()) {
        if (attribute.GetType() == eNtfsAttribute::Data && attribute.GetFirstVcn() == 0 &&
            !attribute.GetName().empty())
            streams.push_back({attribute.GetName(), attribute.GetSize()});
    }
    cNtfsFileRecords file(*mft_, object.id, *record);
    for (const cNtfsListEntry &entry : file.GetList()) {
        if (entry.GetType() != eNtfsAttribute::Data || entry.GetFirstVcn() != 0 || entry.GetName().empty() ||
            entry.GetRecord() == object.id)
            continue;
        if (const auto attribute = file.Find(eNtfsAttribute::Data, entry.GetName()))
            streams.push_back({entry.GetName(), attribute->GetSize()});
    }
    return streams;
}

std::unique_ptr<cObjectHandle> cVNTFS::OpenStream(const cFSObject &object, std::u16string_view name)
{
    const cNtfsMftRecord *record = name.empty() ? nullptr : mft_->GetRecord(object.id);
    if (!record)
        return nullptr;
    cNtfsFileRecords file(*mft_, object.id, *record);
    return OpenAttribute(file, eNtfsAttribute::Data, name);
}

std::unique_ptr<cNTFSObj> cVNTFS::OpenAttribute(cNtfsFileRecords &file, eNtfsAttribute type,
                                                std::u16string_view name)
{
    auto data = std::make_unique<cNTFSObj>(Volume());
    return data->OpenAttribute(file, type, name) ? std::move(data) : nullptr;
}

} // namespace tessaro
