// The NTFS reader. An object's id is the number of its record in the master file table.

#pragma once

#include "fs/core/vfs.h"
#include "fs/dedup/deduplication.h"
#include "fs/ntfs/boot_sector.h"
#include "fs/ntfs/file_records.h"
#include "fs/ntfs/mft.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

namespace tessaro {

class cVNTFS : public cVFS, public cVFSwithMSDedup {
public:
    cVNTFS() = default;
    cVNTFS(const cVNTFS &other);
    cVNTFS &operator=(const cVNTFS &) = delete;

    // Whether a volume begins here, and whether one was here that has lost its boot sector.
    static bool Probe(cBaseIO &volume, const sPartRecord &record);
    static bool ProbeBackup(cBaseIO &volume, const sPartRecord &record);

    // Mounts a volume whose boot sector is lost, but whose master file table was found.
    struct sHint {
        uint64_t mftSector = 0; // from the volume's first
        uint32_t recordSize = 0;
        uint32_t clusterSize = 0;
    };
    bool MountFromHint(sPartRecord &record, const sHint &hint);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }
    bool UsedBackupMetadata() const override { return usedBackup_; }

    eFsType GetTypeCode() const override { return eFsType::Ntfs; }
    std::vector<uint8_t> GetIdentity() const override;
    uint32_t GetCreationTime() override;
    bool IsCaseSensitive() const override { return false; }
    bool HasUnicodeNames() const override { return true; }
    uint32_t GetBlockSize() const override { return geometry_.clusterSize; }
    uint64_t GetBlockCount() const override { return geometry_.clusterCount; }
    bool CanReportFreeSpace() const override { return true; }
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                        const sFreeSpaceOptions &options) override;

    uint64_t GetRootId() const override { return 5; }
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    // Lists the names in the order of their files' records, so that these are read in one go.
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override;

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;
    bool HasStreams() const override { return true; }
    std::vector<sFsStream> GetStreams(const cFSObject &object) override;
    std::unique_ptr<cObjectHandle> OpenStream(const cFSObject &object, std::u16string_view name) override;

    // For scans, which read the records of a mounted volume themselves: the table of files, and what the
    // methods above make of a record.
    cNtfsMft &GetMft() { return *mft_; }
    std::optional<cFSObject> CreateObjectFromRecord(uint64_t number, const cNtfsMftRecord &record);
    std::unique_ptr<cObjectHandle> OpenObjectStream(uint64_t number, const cNtfsMftRecord &record,
                                                    bool isFolder);
    // Null when the volume was given no chunk store, or the store lacks a part of the file.
    std::unique_ptr<cObjectHandle> OpenDedupData(const sDedupDescriptor &file) const;

private:
    bool MountVolume() override;
    bool HasChangesInLog() override;
    bool OpenMft(const sNtfsGeometry &geometry);
    void ReadLabel();

    // For a root that has lost its record or a part of its index: the records of files that say that they lie
    // in it. They are looked for once, in all of the table.
    const std::vector<uint64_t> &FindRecordsOfRoot();

    std::unique_ptr<cNTFSObj> OpenAttribute(cNtfsFileRecords &file, eNtfsAttribute type,
                                            std::u16string_view name = {});
    std::optional<cFSObject> CreateObject(cNtfsFileRecords &file, const cNtfsFileName &name);
    // The file under one of its names, as the folder lists it. Its attribute list takes some of the room.
    std::optional<cFSObject> CreateListedObject(const cFSObject &folder, uint64_t reference,
                                                const cNtfsFileName &name, uint64_t &roomForLists);

    sNtfsGeometry geometry_;
    bool usedBackup_ = false;
    std::optional<cNtfsMft> mft_;
    std::optional<std::vector<uint64_t>> recordsOfRoot_;
};

} // namespace tessaro
