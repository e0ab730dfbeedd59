// The first directory of a TIFF, which also stands in the EXIF block of a JPEG.
//
//   0  "II" or "MM"   2  u16 42   4  u32 where the directory is: u16 count, then for each entry
//   u16 tag, u16 type, u32 count, and 4 bytes of value or offset

#pragma once

#include "pictures/decoder/input.h"

#include <map>

namespace tessaro {

enum eTiffTag : uint16_t {
    kTagCompression = 259,
    kTagPhotometric = 262,
    kTagMake = 271,
    kTagOrientation = 274,
    kTagSubDirectories = 330,
    kTagLeafData = 34310,
    kTagDngVersion = 50706,
};

// By tag, the value as one number of 16 bits, which means nothing for tags of other types.
inline std::map<uint16_t, uint16_t> ReadFirstTiffDirectory(cPictureInput &input)
{
    const cByteView head = input.Get(0, 8);
    const bool isBig = head.StartsWith("MM");
    const uint64_t at = isBig ? head.U32Be(4) : head.U32(4);
    const auto number = [isBig](cByteView bytes, size_t where) {
        return isBig ? bytes.U16Be(where) : bytes.U16(where);
    };
    const uint64_t count = number(input.Get(at, 2), 0);
    const cByteView entries = input.Get(at + 2, 12 * count);
    std::map<uint16_t, uint16_t> values;
    for (size_t entry = 0; entries.Has(entry, 12); entry += 12)
        values.emplace(number(entries, entry), number(entries, entry + 8));
    return values;
}

} // namespace tessaro
