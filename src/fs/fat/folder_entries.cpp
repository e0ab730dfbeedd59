#include "fs/fat/folder_entries.h"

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
        SkipDamage(FindEntries(0) == 0 ? 0 : FindBehindDamage(0));
}

std::optional<cFatDirEntry> cFatFolderEntries::Next()
{
    while (at_ < data_.Size() && !hasEnded_) {
        const cFatDirEntry entry(data_.Sub(at_));
        if (entry.IsEnd() || entry.IsFilled()) {
            // A sector that was lost may read like this too, and then entries follow it.
            const size_t more = at_ % kBlockSize == 0 ? FindBehindDamage(at_) : data_.Size();
            hasEnded_ = more == data_.Size();
            if (!hasEnded_)
                SkipDamage(more);
        } else if (!entry.HasValidAttributes()) {
            SkipDamage(FindBehindDamage(at_));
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
    at_ = FindBehindDamage(at_);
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

// The same behind an entry that makes no sense. What follows it in its own sector may be sound.
size_t cFatFolderEntries::FindBehindDamage(size_t at) const
{
    const size_t start = at / kBlockSize * kBlockSize;
    std::array<uint8_t, kBlockSize> sector{};
    std::ranges::copy(data_.Sub(start, kBlockSize), sector.begin());
    for (size_t i = 0; i < kBlockSize; i += kFatEntrySize) {
        if (start + i > at && IsFatDirSector(sector))
            return start + i;
        std::fill_n(sector.begin() + static_cast<ptrdiff_t>(i), kFatEntrySize, uint8_t{0});
        sector[i] = 0xE5; // which leaves no trace of the entry
    }
    return FindEntries(start + kBlockSize);
}

void cFatFolderEntries::SkipDamage(size_t sector)
{
    if (!damage_)
        damage_ = at_;
    pieces_.Clear();
    at_ = sector;
}

} // namespace tessaro
