#include "fs/exfat/dir_sector.h"

#include "base/zeros.h"
#include "fs/exfat/entry_set.h"
#include "fs/fat/cluster_chains.h"

#include <algorithm>

namespace tessaro {
namespace {

bool IsPossibleEntry(const cExFatEntry &entry, bool isLast, uint64_t mostBytes)
{
    constexpr uint8_t kMostSecondaries = 18;
    constexpr uint8_t kLongestLabel = 15;
    constexpr uint8_t kKnownFlags = 3;
    switch (entry.GetCode()) {
    case cExFatEntry::kBitmap:
    case cExFatEntry::kUpCase:
        return entry.IsInUse() && entry.GetTable().firstCluster >= kFirstCluster;
    case cExFatEntry::kLabel:
        return entry.GetBytes().U8(1) <= kLongestLabel;
    case cExFatEntry::kVolumeGuid:
        return entry.GetSecondaryCount() == 0;
    case cExFatEntry::kFile:
        // Some drivers fill the last entry of a sector with one that says nothing.
        return (entry.GetSecondaryCount() >= 2 && entry.GetSecondaryCount() <= kMostSecondaries) ||
               (isLast && IsZeroFilled(entry.GetBytes().Sub(1, 15)));
    case cExFatEntry::kStream: {
        const sExFatData data = entry.GetData();
        return entry.GetSecondaryFlags() <= kKnownFlags && data.size <= mostBytes &&
               (data.size == 0 || data.firstCluster >= kFirstCluster || !entry.IsInUse());
    }
    case cExFatEntry::kName:
    case cExFatEntry::kVendorExtension:
    case cExFatEntry::kVendorAllocation:
        return entry.GetSecondaryFlags() <= kKnownFlags;
    default:
        return false;
    }
}

} // namespace

bool IsExFatDirSector(cByteView sector, uint64_t mostBytes)
{
    // What is deleted may be overwritten in part, so it has no order.
    int remaining = 0; // of the set that is in use
    bool isStreamDue = false;
    bool hasPrimary = false;
    bool isDeletedFile = false; // the entry before; some drivers mark only that one of its set
    for (uint32_t at = 0; at < kBlockSize; at += kExFatEntrySize) {
        const cExFatEntry entry(sector.Sub(at));
        if (entry.GetCode() == cExFatEntry::kEnd)
            return at != 0 && remaining == 0 && IsZeroFilled(sector.Sub(at, kBlockSize - at));
        if (!IsPossibleEntry(entry, at + kExFatEntrySize == kBlockSize, mostBytes))
            return false;
        const bool continuesSet = entry.IsSecondary() && entry.IsInUse();
        if (remaining > 0
                ? !continuesSet || isStreamDue != (entry.GetCode() == cExFatEntry::kStream)
                : continuesSet && hasPrimary && !isDeletedFile && entry.GetCode() == cExFatEntry::kStream)
            return false;
        isStreamDue = entry.GetCode() == cExFatEntry::kFile && entry.IsInUse();
        isDeletedFile = entry.GetCode() == cExFatEntry::kFile && !entry.IsInUse();
        remaining = isStreamDue ? entry.GetSecondaryCount() : std::max(remaining - 1, 0);
        hasPrimary = hasPrimary || !entry.IsSecondary();
    }
    return true;
}

bool BeginsUpCaseTable(cByteView sector)
{
    constexpr uint16_t kUnchanged = 64;
    for (uint16_t character = 0; character < kUnchanged; ++character) {
        if (sector.U16(2u * character) != character)
            return false;
    }
    return true;
}

} // namespace tessaro
