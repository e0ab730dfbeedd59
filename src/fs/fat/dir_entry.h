// An entry of a FAT folder, 32 bytes. A file with a long name has several: pieces of the name from its end to
// its beginning, then the entry with everything else.
//
//   offset     file, folder or label             piece of a long name
//   0     8    name; begins with 0 behind the    u8 number of the piece; E5 when deleted
//              last entry, with E5 when deleted
//              (5 stands for a real E5)
//   1    10                                      characters 1 to 5
//   8     3    extension
//   11   u8    attributes                        0F
//   12   u8    shown in lower case: bit 3 the name,
//              bit 4 the extension
//   13   u8    hundredths of the creation time   sum of the short name
//   14   u16   creation time, then its date      characters 6 to 11
//   18   u16   date of the last access
//   20   u16   first cluster, upper half (FAT32)
//   22   u16   modification time, then its date
//   26   u16   first cluster, lower half
//   28   u32   size                              characters 12 and 13

#pragma once

#include "base/byte_view.h"
#include "base/text/text.h"
#include "fs/fat/dos_time.h"

#include <cstdint>
#include <optional>

namespace tessaro {

constexpr uint32_t kFatEntrySize = 32;
constexpr uint64_t kMostFatFolderBytes = uint64_t{1} << 21;

class cFatDirEntry {
public:
    explicit cFatDirEntry(cByteView bytes) : bytes_(bytes.Sub(0, kFatEntrySize)) {}

    cByteView GetBytes() const { return bytes_; }

    bool IsEnd() const { return bytes_.U8(0) == 0; }
    bool IsDeleted() const { return bytes_.U8(0) == 0xE5; }
    // Some formatters fill with E5 what was never used.
    bool IsFilled() const { return IsDeleted() && GetAttributes() == 0xE5; }
    // Deleted, and nothing is left of it.
    bool IsWiped() const;
    // No attribute has the two upper bits.
    bool HasValidAttributes() const { return GetAttributes() < 0x40; }
    bool IsNamePiece() const { return GetAttributes() == 0x0F; }
    // A piece of a long name with another attribute byte. It has no cluster and yet a size, which are its
    // last characters; and unlike a short name it holds the zeros of UTF-16, or the FF behind a name's end.
    bool IsDamagedNamePiece() const
    {
        return bytes_.U16(26) == 0 && GetSize() != 0 &&
               (GetPaddedName().substr(0, 8).find('\0') != std::string_view::npos || GetSize() == UINT32_MAX);
    }
    bool IsLabel() const { return (GetAttributes() & 0x08) != 0 && !IsNamePiece(); }
    bool IsFolder() const { return (GetAttributes() & 0x10) != 0; }
    // The first two entries of every folder but the root: itself and the one above it.
    bool IsDot() const { return GetPaddedName() == ".          "; }
    bool IsDotDot() const { return GetPaddedName() == "..         "; }

    uint8_t GetAttributes() const { return bytes_.U8(11); }
    uint32_t GetFirstCluster(bool isFat32) const
    {
        return (isFat32 ? uint32_t{bytes_.U16(20)} << 16 : 0) | bytes_.U16(26);
    }
    uint32_t GetSize() const { return bytes_.U32(28); }

    uint32_t GetModified() const { return TimeFromDos({.date = bytes_.U16(24), .time = bytes_.U16(22)}); }
    uint32_t GetCreated() const
    {
        return TimeFromDos({.date = bytes_.U16(16), .time = bytes_.U16(14), .hundredths = bytes_.U8(13)});
    }
    uint32_t GetAccessed() const { return TimeFromDosDay(bytes_.U16(18)); }

    // Of a piece of a long name: 13, of which zeros end the name.
    _guardchar<char16_t> GetNameCharacters() const
    {
        return bytes_.Sub(1, 10).WideText() + bytes_.Sub(14, 12).WideText() + bytes_.Sub(28, 4).WideText();
    }
    uint8_t GetPieceNumber() const { return bytes_.U8(0) & 0x3F; }
    // The piece that stands first, with the end of the name.
    bool IsFirstPiece() const { return (bytes_.U8(0) & 0x40) != 0; }
    // Nothing for a piece that was made anew without its sum. On a disk the byte before it is 0.
    static constexpr uint8_t kSumIsLost = 0xFF;
    std::optional<uint8_t> GetPieceSum() const
    {
        return bytes_.U8(12) == kSumIsLost ? std::nullopt : std::optional(bytes_.U8(13));
    }
    // The sum that the pieces of this file's name have, when its short name begins with this byte.
    uint8_t GetNameSum(uint8_t first) const;

    // In the code page of the volume. A deleted name has lost its first character: '~' stands for it.
    std::string GetShortNameBytes() const;
    _guardchar<char16_t> GetShortName(int codePage) const;
    // All eleven characters of it; a label has no extension.
    _guardchar<char16_t> GetLabel(int codePage) const;

private:
    std::string_view GetPaddedName() const { return bytes_.Sub(0, 11).Text(); }
    std::string GetNameBytes() const;

    cByteView bytes_;
};

// The long name that the entries before a file spell.
class cFatLongName {
public:
    void Add(const cFatDirEntry &piece);
    // The name of this entry, or nothing when it has a short name alone. The next one starts anew.
    _guardchar<char16_t> TakeFor(const cFatDirEntry &entry);
    void Clear() { characters_.clear(); }

private:
    _guardchar<char16_t> characters_;
    bool isDeleted_ = false;
    std::optional<uint8_t> sum_; // of the short name that the pieces belong to
};

// As fs_attribute names them; exFAT has the same bits.
uint32_t AttributesFromDos(uint16_t attributes);

} // namespace tessaro
