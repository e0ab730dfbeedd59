// VMFS3, VMFS5 and VMFS6, the file systems of VMware's datastores. Of a datastore over several disks, what
// lies on the first one is read. Links and maps of raw devices are listed as damaged.
//
// An object's id is the address of its descriptor.

#pragma once

#include "fs/core/vfs.h"
#include "fs/vmfs/volume.h"

namespace tessaro {

class cVVMFS : public cVFS {
public:
    cVVMFS() = default;
    cVVMFS(const cVVMFS &other);

    // The former is also that of VMFS5.
    static bool ProbeVmfs3(cBaseIO &volume, const sPartRecord &record);
    static bool ProbeVmfs6(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return IsVmfs6() ? eFsType::Vmfs6 : eFsType::Vmfs; }
    std::vector<uint8_t> GetIdentity() const override;
    uint32_t GetCreationTime() override { return created_; }
    bool IsCaseSensitive() const override { return false; }
    uint32_t GetBlockSize() const override { return static_cast<uint32_t>(layout_.blockSize); }
    uint64_t GetBlockCount() const override { return layout_.blockCount; }
    uint64_t GetDataStartSector() const override { return layout_.start / kBlockSize; }

    bool CanReportFreeSpace() const override { return !IsVmfs6(); }
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                        const sFreeSpaceOptions &options) override;

    uint64_t GetRootId() const override { return 4; }
    // A file is named after its id, and has the root as its parent.
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override;

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;

private:
    bool IsVmfs6() const { return layout_.format->isVmfs6; }

    bool MountVolume() override;
    bool BindDescriptorFile();
    std::optional<sVmfsResourceFile> OpenResourceFile(uint64_t address);
    std::optional<cFSObject> MakeObject(uint64_t address);
    std::unique_ptr<cObjectHandle> Open(uint64_t address, std::shared_ptr<cBaseIO> source,
                                        eBadSectors badSectors = eBadSectors::AsSet);
    eListing ListDotEntries(const cFSObject &folder, cObjectHandle &data, const cFolderCallback &callback);

    sVmfsVolume layout_;
    uint32_t created_ = kNoTime;
};

} // namespace tessaro
