// An entry set of an exFAT folder: the 32-byte entries that make up one file, folder or label.
//
//   type (u8)   bit 7 in use; bit 6 belongs to the entry before; bit 5 may be passed over when it is unknown
//
//   85 file                             C0 what it holds                  C1 name, up to 17 of them
//   1   u8   number of C0 and C1        1   u8   bit 1: one piece, no     2   15 characters
//   2   u16  sum of the set                      chain in the FAT
//   4   u16  attributes                 3   u8   length of the name       83 label of the volume
//   8   u32  created: time, date        8   u64  bytes that were written  1   u8   number of characters
//   12  u32  modified                   20  u32  first cluster            2   characters
//   16  u32  accessed                   24  u64  size
//   20  u8   hundredths of created, then of modified
//   22  u8   zones of created, modified, accessed: bit 7 is valid, then quarters of an hour from UTC
//
// The root also has 81, the map of the used clusters, and 82, the table of capital letters: both with the
// first cluster at 20 and the size u64 at 24. Deleting clears bit 7 in all entries of a set.

#pragma once

#include "base/byte_view.h"
#include "base/date_time.h"
#include "base/text/text.h"

#include <algorithm>
#include <cstdint>
#include <vector>

namespace tessaro {

constexpr uint32_t kExFatEntrySize = 32;
constexpr uint64_t kMostExFatFolderBytes = uint64_t{1} << 28;

// Where the data of a file or folder lies.
struct sExFatData {
    uint32_t firstCluster = 0;
    bool isOnePiece = false; // and so has no chain
    uint64_t size = 0;
    uint64_t written = 0; // the rest was reserved, and reads as zeros
};

// One of the 32-byte entries.
class cExFatEntry {
public:
    // The type without the bit "in use".
    enum eCode : uint8_t {
        kEnd = 0x00,
        kBitmap = 0x01,
        kUpCase = 0x02,
        kLabel = 0x03,
        kFile = 0x05,
        kVolumeGuid = 0x20,
        kStream = 0x40,
        kName = 0x41,
        kVendorExtension = 0x60,
        kVendorAllocation = 0x61,
    };
    static constexpr uint8_t kInUse = 0x80;

    explicit cExFatEntry(cByteView bytes) : bytes_(bytes.Sub(0, kExFatEntrySize)) {}

    cByteView GetBytes() const { return bytes_; }
    eCode GetCode() const { return static_cast<eCode>(bytes_.U8(0) & ~kInUse); }
    bool IsInUse() const { return (bytes_.U8(0) & kInUse) != 0; }
    bool IsSecondary() const { return (bytes_.U8(0) & 0x40) != 0; }

    // Of a file.
    uint8_t GetSecondaryCount() const { return bytes_.U8(1); }
    uint32_t GetSetLength() const { return (GetSecondaryCount() + 1u) * kExFatEntrySize; }
    uint16_t GetAttributes() const { return bytes_.U16(4); }
    bool IsFolder() const { return (GetAttributes() & 0x10) != 0; }
    uint32_t GetCreated() const { return GetTime(8, bytes_.U8(20), bytes_.U8(22)); }
    uint32_t GetModified() const { return GetTime(12, bytes_.U8(21), bytes_.U8(23)); }
    uint32_t GetAccessed() const { return GetTime(16, 0, bytes_.U8(24)); }

    // Of the entries that belong to a file.
    uint8_t GetSecondaryFlags() const { return bytes_.U8(1); }
    uint8_t GetNameLength() const { return bytes_.U8(3); }
    sExFatData GetData() const
    {
        const uint64_t written = bytes_.U64(8);
        return {bytes_.U32(20), (GetSecondaryFlags() & 2) != 0, std::max(written, bytes_.U64(24)), written};
    }
    cByteView GetNameBytes() const { return bytes_.Sub(2); }

    // Of the map and of the table of capitals.
    sExFatData GetTable() const { return {bytes_.U32(20), false, bytes_.U64(24), bytes_.U64(24)}; }

private:
    uint32_t GetTime(size_t at, uint8_t hundredths, uint8_t zone) const;

    cByteView bytes_;
};

struct sExFatEntrySet {
    enum class eKind {
        End,     // no entry follows
        Damaged, // no set begins here
        Cut,     // the set goes on behind the bytes that were given
        Other,   // deleted, or of no interest
        Folder,
        File,
        VolumeName,
    };

    eKind kind = eKind::Damaged;
    uint32_t length = kExFatEntrySize; // of the whole set, also of a cut one
    _guardchar<char16_t> name{};
    bool isNameCut = false; // a part of it is lost
    sExFatData data{};
    uint32_t modified = kNoTime;
    uint32_t created = kNoTime;
    uint32_t accessed = kNoTime;
    uint32_t attributes = 0;
};

sExFatEntrySet ParseExFatDirEntry(cByteView bytes);

// The entries of a file as they were before it was deleted, or as they are. Nothing when they are not all
// there, or some are in use and others not.
std::vector<uint8_t> RestoreExFatSet(cByteView bytes);

// Whether a sector of nothing but zeros begins with these bytes, which lie so far behind the start of the
// folder. It reads like the end of the folder, and may also be a sector that was lost.
bool IsEmptyFolderSector(cByteView bytes, uint64_t offset);

// Whether the set is beyond doubt: for places where there may be anything.
bool HasRightSum(cByteView set);

} // namespace tessaro
