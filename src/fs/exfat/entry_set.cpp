#include "fs/exfat/entry_set.h"

#include "base/zeros.h"
#include "fs/core/fs_object.h"
#include "fs/fat/dir_entry.h"
#include "fs/fat/dos_time.h"
#include "io/base_io.h"

#include <algorithm>
#include <optional>

namespace tessaro {
namespace {

using eKind = sExFatEntrySet::eKind;

constexpr uint8_t kInUse = cExFatEntry::kInUse;
constexpr uint8_t kSecondary = 0x40;
constexpr uint8_t kOptional = 0x20;

uint32_t AttributesFromExFat(uint16_t attributes)
{
    const uint32_t known = AttributesFromDos(attributes);
    const uint32_t writes = (known & fs_attribute::kReadOnly) != 0 ? 0 : fs_attribute::kOwnerWrites;
    return known | fs_attribute::kOwnerReads | fs_attribute::kOwnerExecutes | writes;
}

// The stream extension entry states it; nothing before that entry.
using cNameLength = std::optional<size_t>;

// False when the entry cannot stand in a file's set. A bad sector may read as entries that can.
bool AddSecondary(sExFatEntrySet &set, const cExFatEntry &entry, cNameLength &nameLength)
{
    const uint8_t type = entry.GetBytes().U8(0);
    if ((type & kSecondary) == 0)
        return false;
    if ((type & kOptional) != 0)
        return true;
    switch (type & 0x1F) {
    case 0:
        set.data = entry.GetData();
        nameLength = entry.GetNameLength();
        return true;
    case 1:
        set.name += UpToZero(entry.GetNameBytes().WideText());
        return true;
    default:
        return false;
    }
}

sExFatEntrySet ParseFile(cByteView bytes)
{
    sExFatEntrySet set;
    const cExFatEntry file(bytes);
    set.length = file.GetSetLength();
    if (!bytes.Has(0, set.length)) {
        set.kind = eKind::Cut;
        return set;
    }
    set.attributes = AttributesFromExFat(file.GetAttributes());
    set.created = file.GetCreated();
    set.modified = file.GetModified();
    set.accessed = file.GetAccessed();

    cNameLength nameLength;
    for (uint32_t at = kExFatEntrySize; at < set.length; at += kExFatEntrySize) {
        if (!AddSecondary(set, cExFatEntry(bytes.Sub(at)), nameLength))
            return {};
    }
    if (!nameLength || set.name.empty())
        return {};
    set.isNameCut = set.name.size() < *nameLength;
    if (*nameLength != 0)
        set.name.resize(std::min(set.name.size(), *nameLength));
    set.kind = file.IsFolder() ? eKind::Folder : eKind::File;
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

uint32_t cExFatEntry::GetTime(size_t at, uint8_t hundredths, uint8_t zone) const
{
    const sDosTime time{bytes_.U16(at + 2), bytes_.U16(at), hundredths};
    if ((zone & 0x80) == 0)
        return TimeFromDos(time);
    const int quarters = (zone & 0x7F) - ((zone & 0x40) != 0 ? 128 : 0);
    return TimeFromDos(time, quarters * 15 * 60);
}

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

std::vector<uint8_t> RestoreExFatSet(cByteView bytes)
{
    const cExFatEntry file(bytes);
    if (file.GetCode() != cExFatEntry::kFile || !bytes.Has(0, file.GetSetLength()))
        return {};
    std::vector<uint8_t> set(bytes.begin(), bytes.begin() + file.GetSetLength());
    bool isMixed = false;
    for (size_t at = 0; at < set.size(); at += kExFatEntrySize) {
        isMixed |= cExFatEntry(bytes.Sub(at)).IsInUse() != file.IsInUse();
        set[at] |= kInUse;
    }
    // A deletion that was cut off, or a driver that marks the first entry alone, leaves the sum right.
    return isMixed && !HasRightSum(set) ? std::vector<uint8_t>() : set;
}

bool IsEmptyFolderSector(cByteView bytes, uint64_t offset)
{
    return offset % kBlockSize == 0 && IsZeroFilled(bytes.Sub(0, kBlockSize));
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
