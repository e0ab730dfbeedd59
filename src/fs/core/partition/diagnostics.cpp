/*
 * Judges the state of a partition's file system and stores the verdict on its record. A mounted
 * file system is judged by listing its root and comparing its size with the partition's; without
 * one, the volume's signs are consulted. GetFsDiagnosticsInfo runs this once and then answers from
 * the record, so later changes to the partition do not alter a stored verdict.
 */
#include "fs/core/partition/diagnostics.h"

#include "fs/core/vfs.h"
#include "storage/signs/volume_signs.h"

namespace tessaro {
namespace {

bool IsMyCloud(cVFS &fileSystem, uint64_t serviceFolder)
{
    std::optional<cFSObject> index = fileSystem.FindObjectByPath(u"data/db/index.db", serviceFolder);
    if (!index)
        index = fileSystem.FindObjectByPath(u"data/dbBackup/index.db", serviceFolder);
    return index && index->kind == eFsObject::File;
}

eFsState LookAtRoot(cVFS &fileSystem, sPartRecord &record)
{
    const std::optional<cFSObject> root = fileSystem.GetObjectById(fileSystem.GetRootId());
    if (!root || !root->IsFolder())
        return eFsState::NoRoot;

    bool hasEntries = false;
    // Starts true for APFS alone, and a single entry without the locked flag clears it for good.
    bool isLocked = fileSystem.GetTypeCode() == eFsType::Apfs;
    std::optional<cFSObject> service;
    const eListing ended = fileSystem.EnumerateFolder(*root, [&](const cFSObject &object) {
        if (object.IsDotEntry() || (!object.IsFolder() && object.kind != eFsObject::File))
            return true;
        hasEntries = true;
        isLocked &= (object.attributes & fs_attribute::kLockedVolume) != 0;
        // "restsdk" wins in whatever order the entries come: it replaces a "restsdk-data" found
        // earlier, which in turn never replaces it.
        if (object.IsFolder() && (object.name == u"restsdk" || (!service && object.name == u"restsdk-data")))
            service = object;
        return true;
    });
    if (service && IsMyCloud(fileSystem, service->id))
        record.SetExtension(std::make_unique<cMyCloudIndicator>());

    // An incomplete listing is judged first, since having seen no entries proves an empty root
    // only when the listing reached its end.
    if (ended != eListing::Complete)
        return hasEntries ? eFsState::DamagedRoot : eFsState::NoRoot;
    // Must come before the lock test: in an APFS root without entries nothing has cleared
    // isLocked.
    if (!hasEntries)
        return eFsState::EmptyRoot;
    if (isLocked)
        return eFsState::Locked;
    return fileSystem.UsedBackupMetadata() ? eFsState::UsedBackup : eFsState::Intact;
}

// Some file systems count units at their end that hold nothing.
bool IsTruncated(const cVFS &fileSystem, const sPartRecord &record)
{
    constexpr uint64_t kSpareUnits = 3;
    const uint64_t units = fileSystem.GetBlockCount();
    // The first test keeps the unsigned subtraction from wrapping. With 1000 units of 4096 bytes
    // and 512-byte blocks, 997 * 8 = 7976 blocks must fit, so a partition of 7975 counts as
    // truncated.
    return units > kSpareUnits &&
           (units - kSpareUnits) * (fileSystem.GetBlockSize() / kBlockSize) > record.GetBlockCount();
}

cFsDiagnosticsInfo Diagnose(sPartRecord &record)
{
    cFsDiagnosticsInfo info;
    if (cVFS *fileSystem = record.Find<cVFS>()) {
        // Rebuilt descriptors are guesses, so the root is not even listed.
        info.state =
            fileSystem->HasRebuiltDescriptors() ? eFsState::Unreadable : LookAtRoot(*fileSystem, record);
        info.isTruncated = IsTruncated(*fileSystem, record);
        return info;
    }

    info.state = eFsState::NotFound;
    // Without a source to read, the answer stays NotFound.
    if (!record.GetIO())
        return info;
    if (const auto claim = RecogniseVolume(*record.GetIO(), record.GetFirstBlock())) {
        info.state = eFsState::Unreadable;
        info.signType = claim->type;
        // An APFS container may go on on a second disk.
        info.isTruncated = claim->type != eFsType::Apfs && record.GetBlockCount() < claim->sectorCount;
    }
    return info;
}

} // namespace

const cFsDiagnosticsInfo &GetFsDiagnosticsInfo(sPartRecord &record)
{
    if (!record.Find<cFsDiagnosticsInfo>())
        record.SetExtension(std::make_unique<cFsDiagnosticsInfo>(Diagnose(record)));
    return *record.Find<cFsDiagnosticsInfo>();
}

void AttachLeafDiagnostics(const cPartTree &tree)
{
    tree.ForEachItem([](cPartTreeItem &item) {
        if (item.GetChildren().empty())
            GetFsDiagnosticsInfo(item.record);
    });
}

} // namespace tessaro
