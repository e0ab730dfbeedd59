#include "scan/workers/exfat/exfat_format.h"

#include "fs/exfat/entry_set.h"
#include "io/base_io.h"
#include "scan/store/virtual_rfs.h"

namespace tessaro::exfat_scan {

using namespace fat_scan;
using eKind = sExFatEntrySet::eKind;

uint16_t FlagsOf(uint32_t attributes)
{
    return FlagsFromAttributes(attributes & (fs_attribute::kHidden | fs_attribute::kSystem));
}

uint64_t cExFatFormat::GetMostFolderBytes() const { return kMostExFatFolderBytes; }

sFolderContent cExFatFormat::Read(cByteView folder, eStart, const sVolumeGeometry &) const
{
    sFolderContent content;
    bool isBehindEnd = false;
    for (size_t at = 0; at < folder.Size(); at += kExFatEntrySize) {
        if (IsEmptyFolderSector(folder.Sub(at), at)) {
            at += kBlockSize - kExFatEntrySize;
            continue;
        }
        const cExFatEntry entry(folder.Sub(at));
        isBehindEnd = isBehindEnd || entry.GetBytes().U8(0) == 0;
        if (entry.GetCode() == cExFatEntry::kLabel && !isBehindEnd && content.label.empty())
            content.label = ParseExFatDirEntry(entry.GetBytes()).name;
        if (entry.GetCode() != cExFatEntry::kFile)
            continue;
        const sExFatEntrySet set = ParseExFatDirEntry(RestoreExFatSet(folder.Sub(at)));
        if (set.kind != eKind::File && set.kind != eKind::Folder)
            continue;
        const uint16_t deleted = isBehindEnd || !entry.IsInUse() ? vrfs_flag::kDeleted : 0;
        content.entries.push_back({{.size = set.data.size,
                                    .unwritten = set.data.size - set.data.written,
                                    .cluster = set.data.firstCluster,
                                    .modified = set.modified,
                                    .accessed = set.accessed,
                                    .created = set.created,
                                    .flags = static_cast<uint16_t>(FlagsOf(set.attributes) | deleted),
                                    .isFolder = set.kind == eKind::Folder,
                                    .isOnePiece = set.data.isOnePiece},
                                   set.name});
    }
    return content;
}

cFolderFormat::eFit cExFatFormat::Continues(cByteView folder, cByteView sector) const
{
    size_t last = folder.Size() - kExFatEntrySize;
    while (last != 0 && cExFatEntry(folder.Sub(last)).IsSecondary())
        last -= kExFatEntrySize;
    const cExFatEntry file(folder.Sub(last));
    const cExFatEntry next(sector);
    if (file.GetCode() != cExFatEntry::kFile || folder.Has(last, file.GetSetLength()))
        return next.IsSecondary() && next.IsInUse() ? eFit::No : eFit::Possible;

    std::vector<uint8_t> joined(folder.begin() + last, folder.end());
    joined.insert(joined.end(), sector.begin(), sector.end());
    if (!cByteView(joined).Has(0, file.GetSetLength()))
        return sector.Size() == kBlockSize && next.IsSecondary() ? eFit::Possible : eFit::No;
    // Some drivers make the sum anew when they delete.
    const std::vector<uint8_t> set = RestoreExFatSet(joined);
    if (!set.empty() && (HasRightSum(set) || HasRightSum(cByteView(joined).Sub(0, set.size()))))
        return eFit::Sure;
    return file.IsInUse() || next.IsSecondary() ? eFit::No : eFit::Possible;
}

} // namespace tessaro::exfat_scan
