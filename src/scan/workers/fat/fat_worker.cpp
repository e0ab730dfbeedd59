#include "scan/workers/fat/fat_worker.h"

#include "fs/fat/dir_sector.h"
#include "fs/fat/vfat.h"

#include <algorithm>

namespace tessaro {

using namespace fat_scan;

namespace {

enum eMetadataNumber : uint32_t { kFat1, kFat2, kBoot, kFolders };

} // namespace

cVRFSUniScanWorkerFAT::cVRFSUniScanWorkerFAT() : cFamilyWorker(eFsType::Fat) {}

bool cVRFSUniScanWorkerFAT::Attach(sPartRecord &source, const sScanSettings &settings)
{
    findsFat12_ = settings.findsFat12;
    format_.codePage = settings.dosCodePage;
    return cFamilyWorker::Attach(source, settings);
}

std::optional<sVolumeGeometry> cVRFSUniScanWorkerFAT::GetMountedGeometry(const cVFS &mounted) const
{
    const auto *volume = dynamic_cast<const cVFAT *>(&mounted);
    if (!volume)
        return std::nullopt;
    return sVolumeGeometry::From(volume->Clusters(), static_cast<uint32_t>(volume->GetRootId()), 0);
}

void cVRFSUniScanWorkerFAT::ScanSectors(const cScanChunk &chunk)
{
    const cByteView bytes = chunk.From(0);
    for (uint32_t i = 0; i < chunk.GetCount(); ++i) {
        const cByteView sector = bytes.Sub(uint64_t{i} * kBlockSize, kBlockSize);
        const uint64_t position = chunk.GetFirstSector() + i;
        if (const auto boot =
                MayBeFatBootSector(sector) ? ReadFatBootSector(sector, GetDisk(), position) : std::nullopt) {
            RegisterVolume(sector, position,
                           sVolumeGeometry::From(boot->clusters, boot->rootCluster, position));
        } else if (MayBeFatDirSector(sector) && CheckDirSector(sector)) {
            sectors_.Add(position, sector);
        } else {
            fat16Runs_.TrackFATSectors(sector, position);
            fat32Runs_.TrackFATSectors(sector, position);
        }
    }
}

uint64_t cVRFSUniScanWorkerFAT::GetBackupDistance(cByteView bootSector) const
{
    const std::optional<sFatLayout> layout = ReadFatBootSector(bootSector);
    return layout ? layout->backupStart / kBlockSize : 0;
}

// The root counts least: any folder may lie in its place.
int cVRFSUniScanWorkerFAT::WeighBootSector(const sVolumeGeometry &geometry, const cEvidence &evidence)
{
    const bool hasFat = BeginsLikeFat(ReadSector(geometry.fat1), geometry.entryBits) ||
                        BeginsLikeFat(ReadSector(geometry.fat2), geometry.entryBits);
    const bool hasFolder = std::ranges::any_of(
        sectors_.GetRange(geometry.dataStart, geometry.GetSectorCount()), [&](const sDirSectorRec &record) {
            return format_.GetHead(record.GetBytes()) &&
                   evidence.HasFolderAt(geometry, geometry.ClusterAt(record.sector));
        });
    const uint64_t root =
        geometry.HasRootArea() ? geometry.GetFatsEnd() : geometry.SectorOf(geometry.rootCluster);
    return 2 * hasFat + 2 * hasFolder + evidence.HasEntriesIn(root, 1);
}

// Images of floppies lie about on many disks, and people seldom want them.
bool cVRFSUniScanWorkerFAT::IsWanted(const sVolumeRec &volume) const
{
    constexpr uint64_t kLargestFloppy = 0x2D0000;
    const auto mounted = volumes_.find(0);
    const bool isOnFat12 = mounted != volumes_.end() && mounted->second.origin == eOrigin::Mounted &&
                           mounted->second.geometry.entryBits == 12;
    return findsFat12_ || isOnFat12 || volume.geometry.entryBits != 12 ||
           volume.geometry.GetSectorCount() * kBlockSize > kLargestFloppy;
}

cFamilyWorker::cMetadataFiles cVRFSUniScanWorkerFAT::GetMetadataFiles(uint64_t key,
                                                                      const cVolumeBuilder &built) const
{
    const sVolumeGeometry &geometry = built.GetVolume().geometry;
    if (!geometry.HasFat())
        return {};
    cMetadataFiles files{{kFat1, u"$FAT1", RunOfSectors(geometry.fat1, geometry.fatSize)}};
    if (geometry.fat2 != kNoSector)
        files.push_back({kFat2, u"$FAT2", RunOfSectors(geometry.fat2, geometry.fatSize)});
    if (built.GetVolume().origin <= eOrigin::BootSector && key < geometry.fat1)
        files.push_back({kBoot, u"$Boot", RunOfSectors(key, geometry.fat1 - key)});
    files.push_back({kFolders, u"$Folders", built.GetFolderRuns()});
    return files;
}

} // namespace tessaro
