// What a reparse point makes of a file or a folder: a link, data that is kept elsewhere, or something that
// only other programs understand.
//
//   0  u32  tag                       a link goes on with
//   4  u16  length of the data        12  u16  where the name for people stands, counted from the names
//                                     14  u16  its length in bytes
//                                     16       the names; at 20 in symbolic links

#pragma once

#include "base/byte_view.h"
#include "base/text/text.h"
#include "fs/core/reading/extent_map.h"

#include <cstdint>

namespace tessaro {

class cNtfsReparsePoint {
public:
    // No reparse point of a sound volume is longer.
    static constexpr uint32_t kLongest = 0x10008;

    enum eTag : uint32_t {
        None = 0,
        Deduplicated = 0x80000013, // the data is shared with other files
        Placeholder = 0x80000015,  // the data is in a cloud
        Overlaid = 0x80000017,     // $DATA is a hole; Windows keeps the data packed in a stream or an archive
        MountPoint = 0xA0000003,
        SymbolicLink = 0xA000000C,
        // Files of newer clouds: sixteen tags, which differ in bits 12 to 15. Bit 13 says that the data is
        // here.
        CloudFile = 0x9000001A,
        CloudFileElsewhere = 0x9000401A,
        CloudFileWithData = 0x9000601A,
    };

    // The value of $REPARSE_POINT; empty when there is none.
    explicit cNtfsReparsePoint(cByteView value) : value_(value) {}

    eTag GetTag() const { return static_cast<eTag>(value_.U32(0)); }
    bool IsLink() const { return GetTag() == MountPoint || GetTag() == SymbolicLink; }
    bool IsCloudFile() const { return GetTag() == Placeholder || HasCloudTag(); }
    // Only another program knows what it means.
    bool IsForeign() const
    {
        return GetTag() != None && GetTag() != Deduplicated && GetTag() != Overlaid && !IsLink() &&
               !IsCloudFile();
    }
    // Whether $DATA is what the file holds.
    bool HasDataHere() const { return GetTag() == None || (HasCloudTag() && GetTag() != CloudFileElsewhere); }

    // Takes the holes in $DATA for lost where they stand for what is kept elsewhere. False when that is all
    // of the file. Each cloud has a tag of its own, but all of them leave holes.
    bool LoseDataElsewhere(bool isFetchedWhenRead, bool isCompressed, cExtentMap &data) const;

    // Within the volume when the link begins with a drive letter.
    _guardchar<char16_t> GetLinkTarget() const;
    // How large the data of a deduplicated file is. A reparse point of 124 bytes says so itself.
    uint64_t GetDeduplicatedSize(uint64_t sizeOfFile) const
    {
        return value_.U16(4) == 124 ? value_.U64(16) : sizeOfFile;
    }

private:
    bool HasCloudTag() const { return (GetTag() & 0xFFFF0FFF) == CloudFile; }

    cByteView value_;
};

} // namespace tessaro
