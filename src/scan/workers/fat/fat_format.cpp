#include "scan/workers/fat/fat_format.h"

#include "base/text/code_pages.h"
#include "fs/fat/dir_sector.h"
#include "fs/fat/folder_entries.h"
#include "scan/store/virtual_rfs.h"

namespace tessaro::fat_scan {
namespace {

// A later file may have taken the first entries of a deleted name, which hold its end. What is left fills its
// pieces, and the short name still has the extension.
cVRFSName NameOf(const cFatDirEntry &entry, _guardchar<char16_t> longName)
{
    constexpr size_t kInPiece = 13;
    constexpr size_t kLongestExtension = 8;
    if (longName.empty())
        return cVRFSName(entry.GetShortNameBytes(), true);
    if (entry.IsDeleted() && longName.size() % kInPiece == 0 &&
        longName.find(u'.', longName.size() - kLongestExtension) == longName.npos) {
        const std::string shortName = entry.GetShortNameBytes();
        if (const size_t dot = shortName.find('.'); dot != shortName.npos)
            longName += MultiByteToWideText(shortName.substr(dot), kUtf8CodePage);
    }
    return longName;
}

} // namespace

bool CheckDirSector(cByteView sector) { return IsFatDirSector(sector) || IsFatNameSector(sector); }

uint16_t FlagsOf(const cFatDirEntry &entry)
{
    return FlagsFromAttributes(AttributesFromDos(entry.GetAttributes())) |
           (entry.IsDeleted() ? vrfs_flag::kDeleted : uint16_t{0});
}

sFolderContent cFatFormat::Read(cByteView folder, eStart start, const sVolumeGeometry &geometry) const
{
    using eFolder = cFatFolderEntries::eFolder;
    const bool isFat32 = !geometry.HasRootArea();
    sFolderContent content;
    cFatFolderEntries entries(folder, start == eStart::Entries ? eFolder::Root : eFolder::Other);
    uint16_t behindEnd = 0;
    do {
        while (const std::optional<cFatDirEntry> entry = entries.Next()) {
            if (entry->IsLabel() && !entry->IsDeleted() && content.label.empty() && behindEnd == 0)
                content.label = entry->GetLabel(codePage);
            if (entry->IsLabel() || entry->IsDot() || entry->IsDotDot() || entry->IsWiped())
                continue;
            content.entries.push_back({{.size = entry->IsFolder() ? 0 : entry->GetSize(),
                                        .cluster = entry->GetFirstCluster(isFat32),
                                        .modified = entry->GetModified(),
                                        .accessed = entry->GetAccessed(),
                                        .created = entry->GetCreated(),
                                        .flags = static_cast<uint16_t>(FlagsOf(*entry) | behindEnd),
                                        .isFolder = entry->IsFolder()},
                                       NameOf(*entry, entries.GetLongName())});
        }
        behindEnd = vrfs_flag::kDeleted;
    } while (entries.GoBehindEnd());
    return content;
}

cFolderFormat::eFit cFatFormat::Continues(cByteView folder, cByteView sector) const
{
    const cFatDirEntry last(folder.Sub(folder.Size() - kFatEntrySize));
    const cFatDirEntry next(sector);
    if (!last.IsNamePiece())
        return next.IsNamePiece() && !next.IsDeleted() && !next.IsFirstPiece() ? eFit::No : eFit::Possible;
    if (last.IsDeleted() != next.IsDeleted())
        return last.IsDeleted() ? eFit::Possible : eFit::No;
    if (next.IsNamePiece()) {
        const bool isInOrder = last.IsDeleted() || last.GetPieceNumber() == next.GetPieceNumber() + 1;
        return isInOrder && last.GetPieceSum() == next.GetPieceSum() ? eFit::Sure : eFit::No;
    }
    if (!last.IsDeleted()) {
        const bool isItsFile =
            last.GetPieceNumber() == 1 && last.GetPieceSum() == next.GetNameSum(next.GetBytes().U8(0));
        return isItsFile ? eFit::Sure : eFit::No;
    }
    // The first letter of the short name is lost. It was that of the long one, if that is a plain one.
    const char16_t letter = last.GetNameCharacters()[0];
    const bool isLower = letter >= u'a' && letter <= u'z';
    if (!isLower && (letter < u'A' || letter > u'Z') && (letter < u'0' || letter > u'9'))
        return eFit::Possible;
    return last.GetPieceSum() ==
                   next.GetNameSum(static_cast<uint8_t>(isLower ? letter - u'a' + u'A' : letter))
               ? eFit::Sure
               : eFit::No;
}

std::optional<sFolderHead> cFatFormat::GetHead(cByteView sector) const
{
    if (!BeginsFatFolder(sector))
        return std::nullopt;
    const uint32_t parent = cFatDirEntry(sector.Sub(kFatEntrySize)).GetFirstCluster(true);
    return sFolderHead{cFatDirEntry(sector).GetFirstCluster(true), parent < kFirstCluster ? 0 : parent};
}

} // namespace tessaro::fat_scan
