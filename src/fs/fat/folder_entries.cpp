#include "fs/fat/folder_entries.h"

#include "base/zeros.h"
#include "fs/fat/dir_sector.h"
#include "io/base_io.h"

#include <algorithm>
#include <array>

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
        SkipDamage(FindEntries(0) == 0 ? 0 : FindBehind(0));
}

std::optional<cFatDirEntry> cFatFolderEntries::Next()
{
    while (at_ < data_.Size() && !hasEnded_) {
        const cFatDirEntry entry(data_.Sub(at_));
        if (entry.IsEnd() || entry.IsFilled()) {
            const size_t more = FindBehindFalseEnd(entry);
            hasEnded_ = more == data_.Size();
            if (!hasEnded_)
                SkipDamage(more);
        } else if (!entry.HasValidAttributes()) {
            SkipDamage(FindBehind(at_));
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
    at_ = FindBehind(at_);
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

// The first entry behind this one from which on all of its sector is sound, or the end of the sector.
size_t cFatFolderEntries::FindInSector(size_t at) const
{
    const size_t end = at / kBlockSize * kBlockSize + kBlockSize;
    std::array<uint8_t, kBlockSize> sector{};
    std::ranges::copy(data_.Sub(end - kBlockSize, kBlockSize), sector.begin());
    for (size_t i = 0; i < kBlockSize; i += kFatEntrySize) {
        if (const size_t next = end - kBlockSize + i; next > at && IsFatDirSector(sector))
            return next;
        // A deleted entry of which nothing is left says nothing of its sector.
        std::fill_n(&sector[i], kFatEntrySize, uint8_t{0});
        sector[i] = 0xE5;
    }
    return end;
}

// Where the entries go on behind one that makes no sense, or behind the last one.
size_t cFatFolderEntries::FindBehind(size_t at) const
{
    const size_t next = FindInSector(at);
    return next % kBlockSize != 0 ? next : FindEntries(next);
}

// A lost sector reads like the end of the folder, and so does a file whose first letter is lost; but then
// entries follow. The end of the data when nothing does.
size_t cFatFolderEntries::FindBehindFalseEnd(const cFatDirEntry &end) const
{
    if (at_ % kBlockSize == 0)
        return FindBehind(at_);
    const size_t next = end.IsEnd() && !IsZeroFilled(end.GetBytes()) ? FindInSector(at_) : data_.Size();
    for (size_t at = next; at < data_.Size(); at += kFatEntrySize) {
        const cFatDirEntry entry(data_.Sub(at));
        if (entry.IsEnd() || (at % kBlockSize == 0 && !IsFatDirSector(data_.Sub(at, kBlockSize))))
            break;
        // Some drivers end a folder by this one byte, and leave what was deleted before.
        if (!entry.IsDeleted())
            return next;
    }
    return data_.Size();
}

void cFatFolderEntries::SkipDamage(size_t sector)
{
    if (!damage_)
        damage_ = at_;
    pieces_.Clear();
    at_ = sector;
}

} // namespace tessaro
