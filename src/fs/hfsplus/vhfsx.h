// HFS+ and HFSX, also inside the wrapper of a classic HFS volume. The journal is not replayed.
//
// A hard link is listed under its own name with the id of what it leads to; one that leads nowhere is Bad.
// The resource fork, the Finder's information and the attributes are streams. A file that macOS compressed
// has its true size and does not open.

#pragma once

#include "fs/hfsplus/vhfs_family.h"

#include <array>

namespace tessaro {

class cVHFSx : public cVHFSFamily {
public:
    cVHFSx() = default;
    cVHFSx(const cVHFSx &other);

    // Whether a volume begins here, and whether one ends here that may have lost its first header.
    static bool Probe(cBaseIO &volume, const sPartRecord &record);
    static bool ProbeBackup(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }
    bool UsedBackupMetadata() const override { return usedBackup_; }

    eFsType GetTypeCode() const override { return eFsType::HfsPlus; }
    std::vector<uint8_t> GetIdentity() const override;
    bool HasUnicodeNames() const override { return true; }
    // What the wrapper keeps for itself.
    uint64_t GetDataStartSector() const override
    {
        return static_cast<uint64_t>(blocks_.origin) / kBlockSize;
    }
    bool CanReportFreeSpace() const override { return true; }
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                        const sFreeSpaceOptions &options) override;

    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override;

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;
    bool HasStreams() const override { return true; }
    std::vector<sFsStream> GetStreams(const cFSObject &object) override;
    std::unique_ptr<cObjectHandle> OpenStream(const cFSObject &object, std::u16string_view name) override;

    cHfsVolumeHeader GetHeader() const { return cHfsVolumeHeader(header_); }
    cBTree &GetAttributesTree() { return attributes_; }

private:
    using cSector = std::array<uint8_t, kBlockSize>;

    // One of the two hidden folders.
    struct sLinkFolder {
        uint32_t id = 0; // 0 when the volume has none
        // By link number, from the first link on that is followed.
        std::optional<std::unordered_map<uint32_t, sRecordPlace>> targets = {};
    };

    bool MountVolume() override;
    bool HasChangesInLog() override;
    bool OpenTrees(uint64_t firstSector);
    void ReadRoot();
    std::optional<sCatalogRecord> ReadCatalogRecord(const sBTreeRecord &record) const override;
    std::optional<sExtentsRecord> ReadExtentsRecord(const sBTreeRecord &record) const override;

    cFSObject MakeObject(const sCatalogRecord &record, uint64_t parentId);
    cFSObject MakeListedObject(const sCatalogRecord &record, uint64_t parentId);
    std::optional<sFoundRecord> FindLinkTarget(const sCatalogRecord &link);
    // The record of an object, or of what it leads to.
    std::optional<sFoundRecord> FindThroughLink(uint64_t id);

    void WalkAttributes(uint32_t file, const std::function<bool(const sAttributeRecord &)> &onAttribute);
    std::unique_ptr<cObjectHandle> OpenAttribute(uint32_t file, std::u16string_view name);
    std::optional<uint64_t> FindCompressedSize(const sCatalogRecord &file);

    cSector header_{};
    bool usedBackup_ = false;
    cBTree attributes_;
    sLinkFolder fileLinks_;
    sLinkFolder folderLinks_;
};

} // namespace tessaro
