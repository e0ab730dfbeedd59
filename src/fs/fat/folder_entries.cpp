#include "fs/fat/folder_entries.h"

#include "fs/fat/dir_sector.h"
#include "io/base_io.h"

#include <algorithm>

namespace tessaro {

bool BeginsFatFolder(cByteView data)
{
    const cFatDirEntry self(data);
    const cFatDirEntry above(data.Sub(kFatEntrySize));
    return self.IsDot() && self.HasValidAttributes() && above.IsDotDot() && above.HasValidAttributes();
}

cFatFolderEntries::cFatFolderEntries(cByteView data, eFolder folder) : data_(data)
{
    if (folder == eFolder::Other && !BeginsFatFolder(data))
        SkipDamage(FindEntries(0));
}

std::optional<cFatDirEntry> cFatFolderEntries::Next()
{
    while (at_ < data_.Size() && !hasEnded_) {
        const cFatDirEntry entry(data_.Sub(at_));
        const size_t nextSector = at_ / kBlockSize * kBlockSize + kBlockSize;
        if (entry.IsEnd() || entry.IsFilled()) {
            // A sector that was lost may read like this too, and then entries follow it.
            const size_t more = at_ % kBlockSize == 0 ? FindEntries(nextSector) : data_.Size();
            hasEnded_ = more == data_.Size();
            if (!hasEnded_)
                SkipDamage(more);
        } else if (!entry.HasValidAttributes()) {
            SkipDamage(FindEntries(nextSector));
        } else {
            at_ += kFatEntrySize;
            if (!entry.IsNamePiece() && !entry.IsDamagedNamePiece()) {
                // A label stands where it likes, also between a name and its file.
                longName_ = entry.IsLabel() ? u"" : pieces_.TakeFor(entry);
                return entry;
            }
            pieces_.Add(entry);
        }
    }
    return std::nullopt;
}

bool cFatFolderEntries::GoBehindEnd()
{
    at_ = FindEntries(at_ / kBlockSize * kBlockSize + kBlockSize);
    pieces_.Clear();
    hasEnded_ = at_ == data_.Size();
    return !hasEnded_;
}

// The next sector that is one of a folder beyond doubt, or the end of the data.
size_t cFatFolderEntries::FindEntries(size_t sector) const
{
    while (sector < data_.Size() && !IsFatDirSector(data_.Sub(sector, kBlockSize)))
        sector += kBlockSize;
    return std::min(sector, data_.Size());
}

void cFatFolderEntries::SkipDamage(size_t sector)
{
    if (!damage_)
        damage_ = at_;
    pieces_.Clear();
    at_ = sector;
}

} // namespace tessaro
