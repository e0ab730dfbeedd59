#include "scan/workers/exfat/exfat_worker.h"

#include "fs/exfat/dir_sector.h"
#include "fs/exfat/vexfat.h"

namespace tessaro {

using namespace fat_scan;

namespace {

constexpr uint32_t kFatFile = 0;
constexpr uint32_t kFoldersFile = 2;

} // namespace

cVRFSUniScanWorkerExFAT::cVRFSUniScanWorkerExFAT() : cFamilyWorker(eFsType::ExFat) {}

std::optional<sVolumeGeometry> cVRFSUniScanWorkerExFAT::GetMountedGeometry(const cVFS &mounted) const
{
    const auto *volume = dynamic_cast<const cVExFAT *>(&mounted);
    if (!volume)
        return std::nullopt;
    return sVolumeGeometry::From(volume->Clusters(), volume->GetRootCluster(), 0);
}

bool cVRFSUniScanWorkerExFAT::TestDirSector(cByteView sector) const
{
    // An image may be cut short, and its files be longer than it is.
    constexpr uint64_t kLeastLimit = uint64_t{1} << 40;
    return IsExFatDirSector(sector, std::max(GetSourceSectors() * kBlockSize, kLeastLimit));
}

void cVRFSUniScanWorkerExFAT::ScanSectors(const cScanChunk &chunk)
{
    const cByteView bytes = chunk.From(0);
    for (uint32_t i = 0; i < chunk.GetCount(); ++i) {
        const cByteView sector = bytes.Sub(uint64_t{i} * kBlockSize, kBlockSize);
        const uint64_t position = chunk.GetFirstSector() + i;
        if (sector.U8(0) == 0) {
            if (sector.U8(2) == 1 && BeginsUpCaseTable(sector))
                landmarks_.upCaseTables.insert(position);
        } else if (TestDirSector(sector)) {
            sectors_.Add(position, sector);
        } else if (BeginsExFatFat(sector)) {
            landmarks_.fats.insert(position);
        } else if (const auto boot = HasExFatName(sector) ? ReadExFatBootSector(sector) : std::nullopt) {
            RegisterVolume(sector, position,
                           sVolumeGeometry::From(boot->clusters, boot->rootCluster, position));
        }
    }
}

uint64_t cVRFSUniScanWorkerExFAT::GetBackupDistance(cByteView bootSector) const
{
    const std::optional<sExFatLayout> layout = ReadExFatBootSector(bootSector);
    return layout ? layout->backupStart / kBlockSize : 0;
}

// The first sectors of FAT and root wear out first. Without them, files that are seen where the other folders
// say bear it out.
int cVRFSUniScanWorkerExFAT::WeighBootSector(const sVolumeGeometry &geometry, const cEvidence &evidence)
{
    constexpr int kMostFiles = 64;
    const sDirSectorRec *root = sectors_.Find(geometry.SectorOf(geometry.rootCluster));
    const int weight =
        BeginsExFatFat(ReadSector(geometry.fat1)) + (root && exfat_scan::BeginsRoot(root->GetBytes()));
    if (weight != 0)
        return 2 * weight;
    sFileSigns files;
    for (const sDirSectorRec &record : sectors_.GetRange(geometry.dataStart, geometry.GetSectorCount())) {
        const sFileSigns signs = evidence.LookForFiles(
            geometry, GetFormat().Read(record.GetBytes(), cFolderFormat::eStart::Entries, geometry).entries);
        files.asked += signs.asked;
        files.seen += signs.seen;
        if (files.asked >= kMostFiles)
            break;
    }
    return 2 * files.seen > files.asked;
}

void cVRFSUniScanWorkerExFAT::InferVolumes(sBuildContext &context, const cOnVolume &onVolume,
                                           cProgressNotifyTarget &progress)
{
    exfat_scan::FindVolumes(context, landmarks_, GetSourceSectors(), volumes_, onVolume, progress);
}

void cVRFSUniScanWorkerExFAT::AddInferredVolume(sShape shape, sBuildContext &context,
                                                const cOnVolume &onVolume)
{
    AddNewVolume(volumes_, exfat_scan::MakeGeometry(shape, context, landmarks_, GetSourceSectors()),
                 eOrigin::Subfolders, onVolume);
}

cFamilyWorker::cMetadataFiles cVRFSUniScanWorkerExFAT::GetMetadataFiles(uint64_t,
                                                                        const cVolumeBuilder &built) const
{
    const sVolumeGeometry &geometry = built.GetVolume().geometry;
    cMetadataFiles files;
    if (geometry.HasFat())
        files.push_back({kFatFile, u"$FAT", RunOfSectors(geometry.fat1, geometry.fatSize)});
    files.push_back({kFoldersFile, u"$Folders", built.GetFolderRuns()});
    return files;
}

} // namespace tessaro
