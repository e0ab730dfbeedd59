// What the workers for FAT and exFAT have in common: all that happens once the volumes are known.
//
//   volume.h, dir_entries.h    what is known of a volume, and of a file
//   folder_sectors.h           what the scan keeps; folder_format.h: how a worker reads that
//   volume_builder.h           the tree of a volume, and the import of a mounted one
//   lone_folders.h             the volume of a folder that no other folder tells of
//   sharing_out.h              to which volume a lost folder belongs
//   deferred_objects.h         where deleted files lie
//     upper_halves.h           of first clusters, which Windows has cleared
//     former_names.h           which of its names a file had last
//     writer_habits.h          which signs mean something on this volume
//   evidence.h                 the signs by which all of these decide
//   fat_wrapper.h              chains; object_writer.h: ids, and the store

#pragma once

#include "scan/core/scan_worker.h"
#include "scan/store/scan_state.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/fat/family/volume_builder.h"

#include <array>
#include <memory>

namespace tessaro::fat_scan {

class cFamilyWorker : public cVRFSUniScanWorker {
public:
    bool Attach(sPartRecord &source, const sScanSettings &settings) override;
    std::optional<sFreeSpaceHolder> MapIntactVolume(cVFS &mounted, cProgressNotifyTarget &progress) override;
    bool IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const override;
    void BuildResults(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress,
                      eImported imported) override;
    std::vector<sScanResultEntry> CollectResults() override;

protected:
    // Metadata that is shown as a file in the root. Its number is a part of its id.
    struct sMetadataFile {
        uint32_t number;
        std::u16string_view name;
        cExtentMap runs;
    };
    using cMetadataFiles = std::vector<sMetadataFile>;

    explicit cFamilyWorker(eFsType type) : type_(type) {}

    virtual const cFolderFormat &GetFormat() const = 0;
    // Nothing for a file system of another kind.
    virtual std::optional<sVolumeGeometry> GetMountedGeometry(const cVFS &mounted) const = 0;
    // How many sectors behind this boot sector its copy lies, or 0.
    virtual uint64_t GetBackupDistance(cByteView bootSector) const = 0;
    // How much lies where a boot sector says: its FAT, its root, other folders. 0 when nothing does.
    virtual int WeighBootSector(const sVolumeGeometry &geometry, const cEvidence &evidence) = 0;
    // Adds the volumes to which the folders point that no live tree has used.
    virtual void InferVolumes(sBuildContext &context, const cOnVolume &onVolume,
                              cProgressNotifyTarget &progress) = 0;
    // Adds a volume of which only the place of its clusters is known, unless another one has them there.
    virtual void AddInferredVolume(sShape shape, sBuildContext &context, const cOnVolume &onVolume) = 0;
    virtual bool IsWanted(const sVolumeRec & /*volume*/) const { return true; }
    virtual cMetadataFiles GetMetadataFiles(uint64_t key, const cVolumeBuilder &built) const = 0;

    // For a boot sector that the scan meets, unless it is the copy of one before it.
    void RegisterVolume(cByteView bootSector, uint64_t position, const sVolumeGeometry &geometry);

    cBaseIO &GetDisk() const { return *disk_; }
    // Zeros where it cannot be read.
    std::array<uint8_t, kBlockSize> ReadSector(uint64_t sector) const;
    // Empty when they begin outside the range.
    cExtentMap RunOfSectors(uint64_t first, uint64_t count) const;
    uint64_t GetSourceSectors() const { return source_->GetBlockCount(); }

    // A saved state begins with these: u32 volumes, each its key u64 and what the worker writes of it; then
    // u8 1 and the store of the imported tree, or u8 0. Loading forgets all that was seen before.
    using cSaveVolume = void (*)(const sVolumeRec &volume, cScanStateWriter &out);
    using cLoadVolume = std::function<bool(uint64_t key, sVolumeRec &volume)>;
    bool SaveVolumes(cScanStateWriter &out, cSaveVolume write) const;
    bool LoadVolumes(cScanStateReader &in, const cLoadVolume &read);

    cFolderSectors sectors_;
    cVolumes volumes_;
    int codePage_ = 0; // of short names

private:
    struct sBuild {
        uint64_t key;
        std::unique_ptr<cVirtualRFS> result;
        std::unique_ptr<cVolumeBuilder> builder;
    };

    std::unique_ptr<cVirtualRFS> MakeResult(const sVolumeRec &volume) const;
    sBuildContext MakeContext(const cFileByTypeInfoProvider *fileTypes);
    void CheckBootSectors(const cEvidence &evidence);
    bool BeginVolume(cVolumes::iterator volume, std::vector<sBuild> &builds, sBuildContext &context,
                     cProgressNotifyTarget &progress, eImported imported);
    uint64_t CountSectors(const cVolumeBuilder &builder) const;
    void HandOver(sBuild &build);
    bool LoadImported(cScanStateReader &in);

    const eFsType type_;
    sPartRecord *source_ = nullptr;
    std::shared_ptr<cBaseIO> disk_; // from the first sector of the range on
    std::unique_ptr<cVirtualRFS> imported_;
    std::vector<sScanResultEntry> results_;
};

} // namespace tessaro::fat_scan
