#include "fs/exfat/entry_set.h"

#include "fs/core/fs_object.h"
#include "fs/fat/dir_entry.h"
#include "fs/fat/dos_time.h"

#include <algorithm>

namespace tessaro {
namespace {

using eKind = sExFatEntrySet::eKind;

constexpr uint8_t kInUse = 0x80;
constexpr uint8_t kSecondary = 0x40;
constexpr uint8_t kOptional = 0x20;

uint32_t TimeFromExFat(uint32_t stamp, uint8_t hundredths, uint8_t zone)
{
    const sDosTime time{static_cast<uint16_t>(stamp >> 16), static_cast<uint16_t>(stamp), hundredths};
    if ((zone & 0x80) == 0)
        return TimeFromDos(time);
    const int quarters = (zone & 0x7F) - ((zone & 0x40) != 0 ? 128 : 0);
    return TimeFromDos(time, quarters * 15 * 60);
}

uint32_t AttributesFromExFat(uint16_t attributes)
{
    using namespace fs_attribute;
    const uint32_t known = AttributesFromDos(attributes);
    return known | kOwnerReads | kOwnerExecutes | ((known & kReadOnly) != 0 ? 0 : kOwnerWrites);
}

// False when the entry cannot stand in a file's set.
bool AddSecondary(sExFatEntrySet &set, cByteView entry, size_t &nameLength)
{
    const uint8_t type = entry.U8(0);
    if ((type & kSecondary) == 0)
        return false;
    if ((type & kOptional) != 0)
        return true;
    switch (type & 0x1F) {
    case 0:
        set.data = {entry.U32(20), (entry.U8(1) & 2) != 0, entry.U64(8)};
        if (entry.U8(3) != 0)
            nameLength = entry.U8(3);
        return true;
    case 1:
        set.name += UpToZero(entry.Sub(2, 30).WideText());
        return true;
    default:
        return false;
    }
}

sExFatEntrySet ParseFile(cByteView bytes)
{
    sExFatEntrySet set;
    set.length = (bytes.U8(1) + 1u) * kExFatEntrySize;
    if (!bytes.Has(0, set.length)) {
        set.kind = eKind::Cut;
        return set;
    }
    const uint16_t attributes = bytes.U16(4);
    set.attributes = AttributesFromExFat(attributes);
    set.created = TimeFromExFat(bytes.U32(8), bytes.U8(20), bytes.U8(22));
    set.modified = TimeFromExFat(bytes.U32(12), bytes.U8(21), bytes.U8(23));
    set.accessed = TimeFromExFat(bytes.U32(16), 0, bytes.U8(24));

    size_t nameLength = 255;
    for (uint32_t at = kExFatEntrySize; at < set.length; at += kExFatEntrySize) {
        if (!AddSecondary(set, bytes.Sub(at, kExFatEntrySize), nameLength))
            return {};
    }
    set.name.resize(std::min(set.name.size(), nameLength));
    if (set.name.empty())
        return {};
    set.kind = (attributes & 0x10) != 0 ? eKind::Folder : eKind::File;
    return set;
}

sExFatEntrySet ParseLabel(cByteView bytes)
{
    constexpr int kMostCharacters = 15;
    const int length = bytes.U8(1);
    if (length > kMostCharacters)
        return {};
    return {.kind = length == 0 ? eKind::Other : eKind::VolumeName,
            .name = bytes.Sub(2, 2 * length).WideText()};
}

} // namespace

sExFatEntrySet ParseExFatDirEntry(cByteView bytes)
{
    const uint8_t type = bytes.U8(0);
    if (!bytes.Has(0, kExFatEntrySize))
        return {};
    if (type == 0)
        return {.kind = eKind::End};
    if ((type & kInUse) == 0)
        return {.kind = eKind::Other};
    if ((type & kSecondary) != 0)
        return {};
    switch (type) {
    case 0x83:
        return ParseLabel(bytes);
    case 0x85:
        return ParseFile(bytes);
    default:
        return {.kind = eKind::Other};
    }
}

bool HasRightSum(cByteView set)
{
    uint16_t sum = 0;
    for (size_t i = 0; i < set.Size(); ++i) {
        if (i != 2 && i != 3) // the sum itself
            sum = static_cast<uint16_t>(((sum & 1) << 15) + (sum >> 1) + set.U8(i));
    }
    return sum == set.U16(2);
}

} // namespace tessaro
