// What the worker has seen, for a later session. Texts have their length in one byte before them.
//
//   u32  volumes: key, FAT, first cluster (u64); sectors of the FAT, clusters, cluster size, root (u32);
//        origin u8; runs of the folders; deferred entries; label
//   u8   1 when a mounted volume was taken over; then its objects
//   u64  sectors that begin a FAT, u64 each; the same of the up-case tables
//   u32  first clusters: sector u64, u64 records: cluster size u64, 0 u64 (for the mounted volume alone)
//   u32  runs of folder sectors: sector u64, sectors
//
// Deferred entries: u32 entries: key u32, size u64; cluster, parent, modified, created, accessed, flags
// (u32); u8 1 for a folder; name. The keys only count them, as a cluster may have several. An entry of a
// sector is
//
//   0   nothing
//   1   stream: cluster u32, size u64, flags u8, length of the name u8
//   2   15 characters of a name
//   3   label
//   5   file: accessed, created, modified (u32); number of further entries, flags, 1 for a folder, 0 (u8)
//
// That leaves out the sums, and the tables that a root names. So the disk's own sector is taken where it
// still is one of a folder.

#include "base/text/utf8.h"
#include "fs/exfat/entry_set.h"
#include "fs/fat/dir_entry.h"
#include "scan/workers/exfat/exfat_worker.h"
#include "scan/workers/fat/family/saved_parts.h"

namespace tessaro {

using namespace fat_scan;

namespace {

enum eKind : uint8_t { kNothing = 0, kStream = 1, kName = 2, kLabel = 3, kFile = 5 };
constexpr uint32_t kOnePieceFlag = 0x10000; // beside the flags of a deferred entry

void WriteDeferred(const cDeferredEntries &entries, cScanStateWriter &out)
{
    out.Number(entries.GetCount(), 4);
    for (uint32_t i = 0; i < entries.GetCount(); ++i) {
        const sDirEntry entry = entries.GetWithName(i);
        out.Number(i, 4);
        out.Number(entry.size, 8);
        for (const uint32_t number : {entry.cluster, entry.parent, entry.modified, entry.created,
                                      entry.accessed, entry.flags | (entry.isOnePiece ? kOnePieceFlag : 0)})
            out.Number(number, 4);
        out.Number(entry.isFolder, 1);
        out.ShortText(entry.name.Bytes());
    }
}

bool ReadDeferred(cScanStateReader &in, cDeferredEntries &entries)
{
    std::set<uint64_t> keys;
    for (uint64_t left = in.Number(4); left > 0; --left) {
        if (!keys.insert(in.Number(4)).second)
            return false;
        sDirEntry entry;
        entry.size = std::min(in.Number(8), cExtentMap::kLongest);
        for (uint32_t *number :
             {&entry.cluster, &entry.parent, &entry.modified, &entry.created, &entry.accessed})
            *number = static_cast<uint32_t>(in.Number(4));
        const uint64_t flags = in.Number(4);
        entry.flags = static_cast<uint16_t>(flags & kEntryFlags);
        entry.isOnePiece = (flags & kOnePieceFlag) != 0;
        entry.isFolder = in.Number(1) == 1;
        entry.name = cVRFSName(in.ShortText(), false);
        entries.Add(entry);
    }
    return !in.HasFailed();
}

void WriteVolume(const sVolumeRec &volume, cScanStateWriter &out)
{
    const sVolumeGeometry &geometry = volume.geometry;
    for (const uint64_t sector : {geometry.fat1, geometry.dataStart})
        out.Number(sector, 8);
    for (const uint32_t number :
         {geometry.fatSize, geometry.clusterCount, geometry.clusterSize, geometry.rootCluster})
        out.Number(number, 4);
    out.Number(static_cast<uint64_t>(volume.origin), 1);
    WriteRuns(volume.folderRuns, out);
    WriteDeferred(volume.deferred, out);
    out.ShortText(WideToUtf8Text(volume.label));
}

bool ReadVolume(cScanStateReader &in, sVolumeRec &volume)
{
    sVolumeGeometry &geometry = volume.geometry;
    geometry.entryBits = 32;
    geometry.fat1 = in.Number(8);
    geometry.dataStart = in.Number(8);
    for (uint32_t *number :
         {&geometry.fatSize, &geometry.clusterCount, &geometry.clusterSize, &geometry.rootCluster})
        *number = static_cast<uint32_t>(in.Number(4));
    volume.origin = static_cast<eOrigin>(in.Number(1));
    if (!ReadRuns(in, volume.folderRuns) || !ReadDeferred(in, volume.deferred))
        return false;
    volume.label = Utf8ToWideText(in.ShortText());
    return true;
}

void WriteDataStarts(const cVolumes &volumes, cScanStateWriter &out)
{
    std::map<uint64_t, std::vector<uint32_t>> starts;
    for (const auto &[key, volume] : volumes) {
        std::vector<uint32_t> &sizes = starts[volume.geometry.dataStart];
        if (volume.origin == eOrigin::Mounted)
            sizes.push_back(volume.geometry.clusterSize);
    }
    out.Number(starts.size(), 4);
    for (const auto &[sector, sizes] : starts) {
        out.Number(sector, 8);
        out.Records(sizes, [&out](uint32_t size) {
            out.Number(size, 8);
            out.Number(0, 8);
        });
    }
}

void WriteEntry(const cExFatEntry &entry, cScanStateWriter &out)
{
    switch (entry.GetCode()) {
    case cExFatEntry::kStream:
        out.Number(kStream, 1);
        out.Number(entry.GetData().firstCluster, 4);
        out.Number(entry.GetData().size, 8);
        out.Number(entry.GetSecondaryFlags(), 1);
        return out.Number(entry.GetNameLength(), 1);
    case cExFatEntry::kName:
        out.Number(kName, 1);
        return out.Bytes(entry.GetNameBytes());
    case cExFatEntry::kLabel:
        out.Number(kLabel, 1);
        return out.ShortText(WideToUtf8Text(ParseExFatDirEntry(entry.GetBytes()).name));
    case cExFatEntry::kFile:
        out.Number(kFile, 1);
        for (const uint32_t time : {entry.GetAccessed(), entry.GetCreated(), entry.GetModified()})
            out.Number(time, 4);
        out.Number(entry.GetSecondaryCount(), 1);
        out.Number(exfat_scan::FlagsOf(AttributesFromDos(entry.GetAttributes())) |
                       (entry.IsInUse() ? 0u : vrfs_flag::kDeleted),
                   1);
        return out.Number(entry.IsFolder(), 2);
    default:
        return out.Number(kNothing, 1);
    }
}

// The layout is drawn in fs/exfat/entry_set.h. The entries of a set are in use when the last file was.
bool ReadEntry(cScanStateReader &in, uint8_t &inUse, cEntryBytes entry)
{
    switch (in.Number(1)) {
    case kNothing:
        entry.Number(0, cExFatEntry::kVolumeGuid, 1);
        return true;
    case kStream:
        entry.Number(0, cExFatEntry::kStream | inUse, 1);
        entry.Number(20, in.Number(4), 4);
        entry.Number(8, in.Number(8), 8);
        entry.Number(1, in.Number(1), 1);
        entry.Number(3, in.Number(1), 1);
        return true;
    case kName:
        entry.Number(0, cExFatEntry::kName | inUse, 1);
        entry.Bytes(2, in.Bytes(30));
        return true;
    case kLabel: {
        const _guardchar<char16_t> label = Utf8ToWideText(in.ShortText()).substr(0, 15);
        entry.Number(0, cExFatEntry::kLabel | cExFatEntry::kInUse, 1);
        entry.Number(1, label.size(), 1);
        for (size_t i = 0; i < label.size(); ++i)
            entry.Number(2 + 2 * i, label[i], 2);
        return true;
    }
    case kFile: {
        for (const size_t at : {16u, 8u, 12u})
            entry.Number(at, DosFromTime(static_cast<uint32_t>(in.Number(4))), 4);
        entry.Number(1, in.Number(1), 1);
        const uint64_t flags = in.Number(1);
        entry.Number(4, DosAttributesOf(flags, in.Number(2) != 0), 1);
        inUse = (flags & vrfs_flag::kDeleted) != 0 ? 0 : cExFatEntry::kInUse;
        entry.Number(0, cExFatEntry::kFile | inUse, 1);
        return true;
    }
    default:
        return false;
    }
}

} // namespace

bool cVRFSUniScanWorkerExFAT::SaveState(cFileIOTarget &stream) const
{
    cScanStateWriter out(stream);
    if (!SaveVolumes(out, WriteVolume))
        return false;
    for (const std::set<uint64_t> *sectors : {&landmarks_.fats, &landmarks_.upCaseTables})
        out.Records(*sectors, [&out](uint64_t sector) { out.Number(sector, 8); });
    WriteDataStarts(volumes_, out);

    const std::vector<cSectorRun> runs = GetSectorRuns(sectors_, format_);
    out.Number(runs.size(), 4);
    for (const cSectorRun &run : runs) {
        out.Number(run.front().sector, 8);
        WriteSectorRun(run, out, [&out](cByteView entry) { WriteEntry(cExFatEntry(entry), out); });
    }
    return out.Finish();
}

bool cVRFSUniScanWorkerExFAT::LoadState(cFileIOTarget &stream)
{
    cScanStateReader in(stream);
    landmarks_ = {};
    const auto readVolume = [&in](uint64_t, sVolumeRec &volume) { return ReadVolume(in, volume); };
    const auto readSet = [&in](std::set<uint64_t> &sectors) {
        return in.Records(8, [&sectors](cByteView sector) { return sectors.insert(sector.U64(0)).second; });
    };
    if (!LoadVolumes(in, readVolume) || !readSet(landmarks_.fats) || !readSet(landmarks_.upCaseTables) ||
        !SkipDataStarts(in))
        return false;

    uint8_t inUse = cExFatEntry::kInUse;
    for (uint64_t left = in.Number(4); left > 0; --left) {
        const uint64_t first = in.Number(8);
        const auto take = [&](uint32_t index, cSectorBytes &saved) {
            const cSectorBytes now = ReadSector(first + index);
            return sectors_.Add(first + index, TestDirSector(now) ? now : saved);
        };
        if (!ReadSectorRun(
                in, [&](cEntryBytes entry) { return ReadEntry(in, inUse, entry); }, take))
            return false;
    }
    return !in.HasFailed();
}

} // namespace tessaro
