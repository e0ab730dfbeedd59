/*
 * Keeps the recognised folder sectors in a deque sorted by sector, with their bytes, cut after the
 * last entry in use, in an arena. Add keeps the order on which the binary searches in FindCeil and
 * GetRange rest. An insertion in the middle of the deque makes pointers and iterators to its
 * records invalid, so none may be held across Add.
 */
#include "scan/workers/fat/family/folder_sectors.h"

#include "fs/fat/dir_entry.h"

#include <algorithm>
#include <utility>

namespace tessaro::fat_scan {

void sDirSectorRec::AppendTo(std::vector<uint8_t> &folder) const
{
    folder.insert(folder.end(), data, data + length);
    folder.resize(folder.size() + kBlockSize - length);
}

bool cFolderSectors::Add(uint64_t sector, cByteView bytes)
{
    // Sectors that arrive in ascending order are appended without a search.
    const bool isLast = sectors_.empty() || sectors_.back().sector < sector;
    if (!isLast && Find(sector))
        return false;
    // If byte 70 is the last that is not zero, 96 bytes are kept, three entries of 32. A sector of
    // zeros keeps one entry.
    const size_t lastByte = bytes.Sub(0, kBlockSize).Text().find_last_not_of('\0');
    const size_t length =
        lastByte == std::string_view::npos ? kFatEntrySize : (lastByte / kFatEntrySize + 1) * kFatEntrySize;
    auto *data = static_cast<uint8_t *>(pages_.allocate(length, 1));
    // If fewer bytes were passed than the rounded length, the rest is zeros.
    std::fill(std::ranges::copy(bytes.Sub(0, length), data).out, data + length, uint8_t{0});
    sectors_.insert(isLast ? sectors_.cend() : FindCeil(sector),
                    {.sector = sector, .data = data, .length = static_cast<uint16_t>(length)});
    return true;
}

void cFolderSectors::Clear()
{
    sectors_.clear();
    pages_.Release();
}

void cFolderSectors::ForgetUses()
{
    for (sDirSectorRec &record : sectors_) {
        record.isUsed = false;
        record.owner = kNoOwner;
    }
}

cFolderSectors::cRange cFolderSectors::GetRange(uint64_t first, uint64_t count)
{
    // What begins before the scanned range has wrapped around.
    const uint64_t end = first + count;
    // With first at 2^64 - 8 and count 20, end is 12, and the range covers sectors 0 to 11.
    const auto from = std::ranges::lower_bound(sectors_, end < first ? 0 : first, {}, &sDirSectorRec::sector);
    return {from, std::ranges::lower_bound(from, sectors_.end(), end, {}, &sDirSectorRec::sector)};
}

cFolderSectors::cList::const_iterator cFolderSectors::FindCeil(uint64_t sector) const
{
    return std::ranges::lower_bound(sectors_, sector, {}, &sDirSectorRec::sector);
}

const sDirSectorRec *cFolderSectors::Find(uint64_t sector) const
{
    const auto found = FindCeil(sector);
    return found != sectors_.end() && found->sector == sector ? &*found : nullptr;
}

sDirSectorRec *cFolderSectors::Find(uint64_t sector)
{
    return const_cast<sDirSectorRec *>(std::as_const(*this).Find(sector));
}

} // namespace tessaro::fat_scan
