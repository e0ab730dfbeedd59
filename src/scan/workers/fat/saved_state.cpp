// What the worker has seen, for a later session. Texts have their length in one byte before them.
//
//   u32  volumes: key, first FAT, second FAT, first cluster (u64); sectors of a FAT, clusters, cluster size
//        (u32); width, origin (u8); runs of the folders; deleted entries; label
//   u8   1 when a mounted volume was taken over; then its objects
//        the clusters that the last FAT16 and FAT32 have named; the places of FAT16s and of FAT32s
//   u32  first clusters: sector u64, u64 volumes there: key u64, cluster size u64
//   u32  runs with a head: sector u64, parent u32, own cluster u32, sectors
//   u32  other runs: sector u64, sectors
//
// Deleted entries: u32 clusters: cluster u32, u32 entries: size u64; nearby cluster, parent, modified,
// created, accessed, flags (u32); u8 1 for a folder; long name; short name. An entry of a sector is one of
//
//   0   nothing
//   1   file: cluster, modified, accessed, created, size (u32), flags u8, short name
//   2   folder: the same without the size
//   3   piece of a name: 13 characters, its number u8 or 0 when it is deleted
//   4   label
//
// That leaves out the sums by which the clusters of a lost folder are joined. So the disk's own sector is
// taken where it still is one of a folder.

#include "base/text/code_pages.h"
#include "base/text/utf8.h"
#include "fs/fat/boot_sector.h"
#include "fs/fat/folder_entries.h"
#include "scan/workers/fat/family/saved_parts.h"
#include "scan/workers/fat/fat_worker.h"

#include <set>

namespace tessaro {

using namespace fat_scan;

namespace {

enum eKind : uint8_t { kNothing, kFile, kFolder, kPiece, kLabel };

void WriteDeletedEntries(const cDeferredEntries &entries, cScanStateWriter &out)
{
    std::map<uint32_t, std::vector<uint32_t>> byCluster;
    for (uint32_t i = 0; i < entries.GetCount(); ++i)
        byCluster[entries[i].cluster].push_back(i);
    out.Number(byCluster.size(), 4);
    for (const auto &[cluster, numbers] : byCluster) {
        out.Number(cluster, 4);
        out.Number(numbers.size(), 4);
        for (const uint32_t i : numbers) {
            const sDirEntry entry = entries.GetWithName(i);
            out.Number(entry.size, 8);
            for (const uint32_t number : {entry.nearCluster, entry.parent, entry.modified, entry.created,
                                          entry.accessed, uint32_t{entry.flags}})
                out.Number(number, 4);
            out.Number(entry.isFolder, 1);
            out.ShortText(entry.name.IsInCodePage() ? "" : entry.name.Bytes());
            out.ShortText(entry.name.IsInCodePage() ? entry.name.Bytes() : "");
        }
    }
}

bool ReadDeletedEntries(cScanStateReader &in, cDeferredEntries &entries)
{
    std::set<uint32_t> clusters;
    for (uint64_t left = in.Number(4); left > 0 && !in.HasFailed(); --left) {
        sDirEntry entry;
        entry.cluster = static_cast<uint32_t>(in.Number(4));
        if (!clusters.insert(entry.cluster).second)
            return false;
        for (uint64_t inCluster = in.Number(4); inCluster > 0 && !in.HasFailed(); --inCluster) {
            entry.size = std::min(in.Number(8), cExtentMap::kLongest);
            for (uint32_t *number :
                 {&entry.nearCluster, &entry.parent, &entry.modified, &entry.created, &entry.accessed})
                *number = static_cast<uint32_t>(in.Number(4));
            entry.flags = static_cast<uint16_t>(in.Number(4) & kEntryFlags);
            entry.isFolder = in.Number(1) == 1;
            const std::string longName = in.ShortText();
            const std::string shortName = in.ShortText();
            entry.name = cVRFSName(longName.empty() ? shortName : longName, longName.empty());
            entries.Add(entry);
        }
    }
    return !in.HasFailed();
}

void WriteVolume(const sVolumeRec &volume, cScanStateWriter &out)
{
    const sVolumeGeometry &geometry = volume.geometry;
    for (const uint64_t sector : {geometry.fat1, geometry.fat2, geometry.dataStart})
        out.Number(sector, 8);
    for (const uint32_t size : {geometry.fatSize, geometry.clusterCount, geometry.clusterSize})
        out.Number(size, 4);
    out.Number(geometry.entryBits == 28 ? 32 : static_cast<uint64_t>(geometry.entryBits), 1);
    out.Number(static_cast<uint64_t>(volume.origin), 1);
    WriteRuns(volume.folderRuns, out);
    WriteDeletedEntries(volume.deferred, out);
    out.ShortText(WideToUtf8Text(volume.label));
}

bool ReadVolume(cScanStateReader &in, sVolumeRec &volume)
{
    sVolumeGeometry &geometry = volume.geometry;
    for (uint64_t *sector : {&geometry.fat1, &geometry.fat2, &geometry.dataStart})
        *sector = in.Number(8);
    for (uint32_t *size : {&geometry.fatSize, &geometry.clusterCount, &geometry.clusterSize})
        *size = static_cast<uint32_t>(in.Number(4));
    const auto width = static_cast<int>(in.Number(1));
    geometry.entryBits = width == 32 ? 28 : width;
    volume.origin = static_cast<eOrigin>(in.Number(1));
    if ((width != 12 && width != 16 && width != 32) || !ReadRuns(in, volume.folderRuns) ||
        !ReadDeletedEntries(in, volume.deferred))
        return false;
    volume.label = Utf8ToWideText(in.ShortText());
    return true;
}

void WriteDataStarts(const cVolumes &volumes, cScanStateWriter &out)
{
    std::map<uint64_t, std::map<uint32_t, uint64_t>> starts;
    for (const auto &[key, volume] : volumes)
        starts[volume.geometry.dataStart].try_emplace(volume.geometry.clusterSize, key);
    out.Number(starts.size(), 4);
    for (const auto &[sector, keys] : starts) {
        out.Number(sector, 8);
        out.Records(keys, [&out](const auto &volume) {
            out.Number(volume.second, 8);
            out.Number(volume.first, 8);
        });
    }
}

void WriteEntry(const cFatDirEntry &entry, int codePage, cScanStateWriter &out)
{
    if (entry.IsEnd() || entry.IsWiped() || entry.IsDot() || entry.IsDotDot() ||
        (entry.IsLabel() && entry.IsDeleted())) {
        out.Number(kNothing, 1);
    } else if (entry.IsNamePiece()) {
        out.Number(kPiece, 1);
        for (const char16_t character : entry.GetNameCharacters())
            out.Number(character, 2);
        out.Number(entry.IsDeleted() ? 0 : entry.GetPieceNumber(), 1);
    } else if (entry.IsLabel()) {
        out.Number(kLabel, 1);
        out.ShortText(WideToUtf8Text(entry.GetLabel(codePage)));
    } else {
        out.Number(entry.IsFolder() ? kFolder : kFile, 1);
        for (const uint32_t number :
             {entry.GetFirstCluster(true), entry.GetModified(), entry.GetAccessed(), entry.GetCreated()})
            out.Number(number, 4);
        if (!entry.IsFolder())
            out.Number(entry.GetSize(), 4);
        out.Number(FlagsOf(entry), 1);
        out.ShortText(entry.GetShortNameBytes());
    }
}

// The layout is drawn in fs/fat/dir_entry.h.
void MakeEntry(cEntryBytes entry, std::string name, uint8_t attributes, uint64_t cluster)
{
    name.resize(11, ' ');
    entry.Bytes(0, name);
    entry.Number(11, attributes, 1);
    entry.Number(20, cluster >> 16, 2);
    entry.Number(26, cluster, 2);
}

void ReadObject(cScanStateReader &in, bool isFolder, cEntryBytes entry)
{
    const uint64_t cluster = in.Number(4);
    entry.Number(22, DosFromTime(static_cast<uint32_t>(in.Number(4))), 4);
    entry.Number(18, DosFromTime(static_cast<uint32_t>(in.Number(4))) >> 16, 2);
    entry.Number(14, DosFromTime(static_cast<uint32_t>(in.Number(4))), 4);
    entry.Number(28, isFolder ? 0 : in.Number(4), 4);
    const uint64_t flags = in.Number(1);
    const std::string name = in.ShortText();
    const size_t dot = std::min(name.find('.'), name.size());
    std::string padded = name.substr(0, dot);
    padded.resize(8, ' ');
    padded += name.substr(std::min(dot + 1, name.size()));
    if ((flags & vrfs_flag::kDeleted) != 0 || padded[0] == '\xE5')
        padded[0] = (flags & vrfs_flag::kDeleted) != 0 ? '\xE5' : '\5';
    MakeEntry(entry, padded, DosAttributesOf(flags, isFolder), cluster);
}

bool ReadEntry(cScanStateReader &in, int codePage, cEntryBytes entry)
{
    switch (const uint64_t kind = in.Number(1)) {
    case kNothing:
        entry.Number(0, 0xE5, 1);
        return true;
    case kFile:
    case kFolder:
        ReadObject(in, kind == kFolder, entry);
        return true;
    case kPiece:
        entry.Bytes(1, in.Bytes(10));
        entry.Bytes(14, in.Bytes(12));
        entry.Bytes(28, in.Bytes(4));
        entry.Number(0, in.Number(1), 1);
        if (entry.Get().U8(0) == 0)
            entry.Number(0, 0xE5, 1);
        entry.Number(11, 0x0F, 1);
        entry.Number(12, cFatDirEntry::kSumIsLost, 1);
        return true;
    case kLabel:
        MakeEntry(entry, WideToMultiByteText(Utf8ToWideText(in.ShortText()), codePage), 0x08, 0);
        return true;
    default:
        return false;
    }
}

} // namespace

bool cVRFSUniScanWorkerFAT::SaveState(cFileIOTarget &stream) const
{
    cScanStateWriter out(stream);
    if (!SaveVolumes(out, WriteVolume))
        return false;
    fat16Runs_.SaveValues(out);
    fat32Runs_.SaveValues(out);
    fat16Runs_.SaveRuns(out);
    fat32Runs_.SaveRuns(out);
    WriteDataStarts(volumes_, out);

    std::vector<cSectorRun> runs = GetSectorRuns(sectors_, format_);
    const auto headOf = [this](const cSectorRun &run) { return format_.GetHead(run.front().GetBytes()); };
    const auto others =
        std::ranges::stable_partition(runs, [&](const cSectorRun &run) { return headOf(run).has_value(); });
    for (const std::span<cSectorRun> list :
         {std::span(runs.begin(), others.begin()), std::span(others.begin(), others.end())}) {
        out.Number(list.size(), 4);
        for (const cSectorRun &run : list) {
            out.Number(run.front().sector, 8);
            if (const std::optional<sFolderHead> head = headOf(run)) {
                out.Number(head->parent, 4);
                out.Number(head->self, 4);
            }
            WriteSectorRun(run, out,
                           [&](cByteView entry) { WriteEntry(cFatDirEntry(entry), codePage_, out); });
        }
    }
    return out.Finish();
}

bool cVRFSUniScanWorkerFAT::LoadState(cFileIOTarget &stream)
{
    cScanStateReader in(stream);
    const auto readVolume = [&](uint64_t key, sVolumeRec &volume) {
        const bool isRead = ReadVolume(in, volume);
        volume.geometry.rootCluster = FindRootCluster(key, volume.geometry);
        return isRead;
    };
    if (!LoadVolumes(in, readVolume) || !fat16Runs_.LoadValues(in) || !fat32Runs_.LoadValues(in) ||
        !fat16Runs_.LoadRuns(in) || !fat32Runs_.LoadRuns(in) || !SkipDataStarts(in))
        return false;

    for (const bool hasHead : {true, false}) {
        for (uint64_t left = in.Number(4); left > 0; --left) {
            const uint64_t first = in.Number(8);
            sFolderHead head;
            if (hasHead) {
                head.parent = static_cast<uint32_t>(in.Number(4));
                head.self = static_cast<uint32_t>(in.Number(4));
            }
            if (!LoadDirSectorList(in, first, hasHead ? std::optional(head) : std::nullopt))
                return false;
        }
    }
    return !in.HasFailed();
}

// The state does not say where the root of FAT32 lies. Without a boot sector it is taken to be in the first
// cluster, unless another folder begins there.
uint32_t cVRFSUniScanWorkerFAT::FindRootCluster(uint64_t bootSector, const sVolumeGeometry &geometry) const
{
    if (geometry.HasRootArea())
        return 0;
    if (const std::optional<sFatLayout> boot = ReadFatBootSector(ReadSector(bootSector)))
        return boot->rootCluster;
    return BeginsFatFolder(ReadSector(geometry.dataStart)) ? 0 : kFirstCluster;
}

bool cVRFSUniScanWorkerFAT::LoadDirSectorList(cScanStateReader &in, uint64_t first,
                                              std::optional<sFolderHead> head)
{
    return ReadSectorRun(
        in, [&](cEntryBytes entry) { return ReadEntry(in, codePage_, entry); },
        [&](uint32_t index, cSectorBytes &saved) {
            if (head && index == 0) {
                MakeEntry(cEntryBytes(saved), ".", 0x10, head->self);
                MakeEntry(cEntryBytes(std::span(saved).subspan(kFatEntrySize)), "..", 0x10, head->parent);
            }
            const cSectorBytes now = ReadSector(first + index);
            return sectors_.Add(first + index, CheckDirSector(now) ? now : saved);
        });
}

} // namespace tessaro
