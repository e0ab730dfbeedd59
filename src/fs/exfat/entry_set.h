// An entry set of an exFAT folder: the 32-byte entries that make up one file, folder or label.
//
//   type (u8)   bit 7 in use; bit 6 belongs to the entry before; bit 5 may be passed over when it is unknown
//
//   85 file                             C0 what it holds                  C1 name, up to 17 of them
//   1   u8   number of C0 and C1        1   u8   bit 1: one piece, no     2   15 characters
//   2   u16  sum of the set                      chain in the FAT
//   4   u16  attributes                 3   u8   length of the name       83 label of the volume
//   8   u32  created: time, date        8   u64  size                     1   u8   number of characters
//   12  u32  modified                   20  u32  first cluster            2   characters
//   16  u32  accessed
//   20  u8   hundredths of created, then of modified
//   22  u8   zones of created, modified, accessed: bit 7 is valid, then quarters of an hour from UTC

#pragma once

#include "base/byte_view.h"
#include "base/date_time.h"
#include "base/text/text.h"

#include <cstdint>

namespace tessaro {

constexpr uint32_t kExFatEntrySize = 32;

// Where the data of a file or folder lies.
struct sExFatData {
    uint32_t firstCluster = 0;
    bool isOnePiece = false; // and so has no chain
    uint64_t size = 0;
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
    sExFatData data{};
    uint32_t modified = kNoTime;
    uint32_t created = kNoTime;
    uint32_t accessed = kNoTime;
    uint32_t attributes = 0;
};

sExFatEntrySet ParseExFatDirEntry(cByteView bytes);

// Whether the set is beyond doubt: for places where there may be anything.
bool HasRightSum(cByteView set);

} // namespace tessaro
