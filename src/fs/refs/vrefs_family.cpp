/*
 * Lists folders, finds objects by id and opens files for both versions, on top of the tables and
 * hooks that the derived reader supplies. EnumerateFolder turns the rows of a folder's table into
 * objects whose ids hold a table number (even) or the byte of a row (odd). GetObjectById and
 * OpenObject go the other way: they halve the id and read the record or row anew. The derived
 * reader has to set its tables and blockCount_ while mounting, before these methods are used.
 */
#include "fs/refs/vrefs_family.h"

#include "fs/core/reading/reader_tools.h"

#include <algorithm>

namespace tessaro {
namespace {

using eKind = sReFsEntry::eKind;

} // namespace

std::optional<sReFsBootSector> ReadReFsBootSector(cBaseIO &volume)
{
    std::array<uint8_t, kBlockSize> bytes = {};
    // The result is not looked at: the bytes begin as zeros, so a read that brings nothing fails
    // the test for "ReFS" below.
    volume.ReadBytes(bytes.data(), 0, kBlockSize);
    const cByteView sector(bytes);
    if (!sector.Sub(3).StartsWith("ReFS") || !sector.Sub(16).StartsWith("FSRS"))
        return std::nullopt;
    const uint64_t blocks = sector.U32(32) == 4096 ? 8 : 1;
    // The limit keeps damaged counts from overflowing: 2^48 sectors times 8 are 2^51 blocks, or
    // 2^60 bytes. For sectors of 4096 bytes, 1000 of them give 8000 blocks, and 16 to a cluster
    // give 65536 bytes.
    return sReFsBootSector{std::min(sector.U64(24), uint64_t{1} << 48) * blocks,
                           uint64_t{sector.U32(32)} * sector.U32(36), sector.U8(40)};
}

// --- The volume

std::vector<uint8_t> cVReFSFamily::GetIdentity() const
{
    // The code of the type comes first, so that equal identifiers in different types of volume
    // still give different identities.
    std::vector<uint8_t> identity(1 + identifier_.size(), static_cast<uint8_t>(GetTypeCode()));
    std::ranges::copy(identifier_, identity.begin() + 1);
    return identity;
}

// A disk that was cut short still gives the beginning of a file that goes on behind its end.
sReFsPlace cVReFSFamily::GetPlace() const
{
    const auto diskSize = Metadata() ? static_cast<uint64_t>(Metadata()->GetByteSize()) : 0;
    return {Metadata(), 0, std::max(diskSize, blockCount_ * GetBlockSize())};
}

std::optional<sFreeSpaceHolder> cVReFSFamily::CreateSpace(uint64_t units, uint64_t unitSize,
                                                          bool isUsed) const
{
    sFreeSpaceHolder space;
    space.sectorsPerUnit = unitSize / kBlockSize;
    // A unit is at least one sector, so a count above that of the partition's sectors must be
    // wrong. It is refused before a bitmap of that size is made.
    if (units > GetPartitionSectors() || !space.used.Create(units, isUsed))
        return std::nullopt;
    return space;
}

// --- Objects

std::vector<uint8_t> cVReFSFamily::ReadPlainRow(uint64_t offset, uint32_t longest) const
{
    std::vector<uint8_t> row(4);
    const uint32_t length = ReadMetadata(offset, row) ? cByteView(row).U32(0) : 0;
    // The first four bytes give the length of the whole row, themselves included. Less than 40 or
    // more than the caller allows leaves no bytes, and the result is empty.
    row.resize(length >= 40 && length <= longest ? length : 0);
    if (!ReadWholeMetadata(offset, row))
        row.clear();
    return row;
}

// The walk ends at the first own record, so the callback runs at most once. It does not run at all
// when there is none, and callers see that by the value they set before.
void cVReFSFamily::FindOwnRecord(uint64_t folder, const cOwnRecordCallback &callback)
{
    GetTables().WalkObjectRoot(folder, {}, [&](const cReFsRow &row, const sReFsPage *page) {
        const sReFsEntry entry = ReadReFsEntry(GetTables().GetVersion(), row);
        if (entry.kind == eKind::OwnRecord)
            callback(entry, page->PlaceOf(row));
        return entry.kind != eKind::OwnRecord;
    });
}

cFSObject cVReFSFamily::MakeObject(const sReFsEntry &entry, uint64_t offset, uint64_t parentId)
{
    cFSObject object = entry.Describe();
    object.id = object.IsFolder() ? IdOfReFsFolder(entry.folder) : IdOfReFsFile(offset);
    object.parentId = parentId;
    object.fileSystem = this;
    return object;
}

std::optional<cFSObject> cVReFSFamily::GetFolder(uint64_t id)
{
    std::optional<cFSObject> folder;
    FindOwnRecord(id / 2, [&](const sReFsEntry &record, uint64_t offset) {
        // The root is only the first assumption for the parent; ReadParentLink replaces it for
        // other folders. The name is left to FindName, as ListDots also comes here and should not
        // pay for that search.
        folder = MakeObject(record, offset, GetRootId());
        folder->id = id;
        if (id != GetRootId())
            ReadParentLink(record, *folder);
    });
    return folder;
}

std::optional<cFSObject> cVReFSFamily::GetObjectById(uint64_t id)
{
    if (id % 2 == 0) {
        std::optional<cFSObject> folder = GetFolder(id);
        if (folder && id != GetRootId())
            FindName(*folder);
        return folder;
    }
    const std::vector<uint8_t> row = ReadRowAt(id / 2);
    const sReFsEntry entry = ReadReFsEntry(GetTables().GetVersion(), cReFsRow(row));
    if (!entry.IsFileName())
        return std::nullopt;
    // Only the records of version 1 know their folder.
    const bool knowsFolder = GetTables().GetVersion() == eReFs::Version1;
    cFSObject file = MakeObject(entry, id / 2, knowsFolder ? IdOfReFsFolder(entry.folder) : GetRootId());
    return ReadReparsePoint(entry, file) == eReparse::Known ? std::optional(file) : std::nullopt;
}

int64_t cVReFSFamily::GetObjectRecordOffset(const cFSObject &object)
{
    // A file's id already holds the place, so nothing is read for it. Links and other kinds keep
    // -1, as does a folder without its own record.
    int64_t found = object.kind == eFsObject::File ? static_cast<int64_t>(object.id / 2) : -1;
    if (object.IsFolder())
        FindOwnRecord(object.id / 2,
                      [&](const sReFsEntry &, uint64_t at) { found = static_cast<int64_t>(at); });
    return found;
}

bool cVReFSFamily::ListDots(const cFSObject &folder, const cFolderCallback &callback)
{
    // A parent whose record is lost does not cost this folder its entries.
    cFSObject parent = folder;
    parent.id = folder.parentId;
    return DeliverDots(folder, IsRoot(folder) ? folder : GetFolder(parent.id).value_or(parent), callback);
}

eListing cVReFSFamily::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    if (!folder.IsFolder() || folder.id % 2 != 0)
        return eListing::NotFolder;
    if (!ListDots(folder, callback))
        return eListing::Stopped;

    bool isDamaged = false;
    const auto list = [&](const cReFsRow &row, const sReFsPage *page) {
        const sReFsEntry entry = ReadReFsEntry(GetTables().GetVersion(), row);
        isDamaged = isDamaged || entry.kind == eKind::Damaged;
        if (!entry.IsName())
            return true;
        cFSObject object = MakeObject(entry, page->PlaceOf(row), folder.id);
        const eReparse reparse = ReadReparsePoint(entry, object);
        isDamaged = isDamaged || reparse == eReparse::Lost;
        // Foreign and lost objects are passed over while the walk goes on; only the callback can
        // end it.
        return reparse != eReparse::Known || callback(object);
    };
    // Noting the pages on the way lets ReadRowAt find the rows of these files later, even where a
    // page is scattered.
    const eListing ended = GetTables().WalkObjectRoot(
        folder.id / 2, {.onPage = [this](const sReFsPage &page) { NotePage(page); }}, list);
    // A stop by the caller comes before damage: nothing is reported then, since the rest of the
    // folder was not seen.
    if (ended == eListing::Stopped || (ended == eListing::Complete && !isDamaged))
        return ended;
    ReportDamagedFolder(folder, -1);
    return ended == eListing::NotFolder ? ended : eListing::Damaged;
}

// --- Data

std::unique_ptr<cObjectHandle> cVReFSFamily::OpenObject(const cFSObject &object)
{
    const std::vector<uint8_t> row = object.id % 2 == 0 ? std::vector<uint8_t>() : ReadRowAt(object.id / 2);
    const sReFsEntry entry = ReadReFsEntry(GetTables().GetVersion(), cReFsRow(row));
    return entry.IsFileName() ? OpenData(MapFile(entry)) : nullptr;
}

std::unique_ptr<cObjectHandle> cVReFSFamily::OpenData(sReFsData data)
{
    if (data.form == sReFsData::eForm::Inline)
        return std::make_unique<cStoredObjectHandle>(std::move(data.bytes));
    // Other forms have no handle here; a reader that can open them has to do so before it calls
    // this method.
    if (data.form != sReFsData::eForm::Runs)
        return nullptr;
    return std::make_unique<cDirectlyMappedObjectHandle>(Volume(), std::move(data.runs), data.size);
}

} // namespace tessaro
