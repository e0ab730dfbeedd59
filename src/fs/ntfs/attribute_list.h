// The value of $ATTRIBUTE_LIST: where the attributes of a file stand that has too many for one record.
//
//   0   u32  type of the attribute
//   4   u16  length of the entry
//   6   u8   length of the name; at 7 where it stands
//   8   u64  first cluster of the fragment, counted in the value
//   16  u64  reference to the record that holds it

#pragma once

#include "fs/ntfs/mft_record.h"

#include <cstdint>

namespace tessaro {

class cNtfsListEntry {
public:
    // The entry at the start of the bytes, which go on to the end of the list.
    explicit cNtfsListEntry(cByteView bytes) : bytes_(bytes) {}

    // False at the end of the list.
    bool IsThere() const { return bytes_.U16(4) >= kShortest && GetType() != eNtfsAttribute::End; }

    eNtfsAttribute GetType() const { return static_cast<eNtfsAttribute>(bytes_.U32(0)); }
    _guardchar<char16_t> GetName() const { return bytes_.Sub(bytes_.U8(7), 2 * bytes_.U8(6)).WideText(); }
    uint64_t GetFirstVcn() const { return bytes_.U64(8); }
    uint64_t GetRecord() const { return RecordNumberOf(bytes_.U64(16)); }

    cByteView GetRest() const { return bytes_.Sub(bytes_.U16(4)); }

private:
    static constexpr uint16_t kShortest = 24;

    cByteView bytes_;
};

using cNtfsAttributeList = cItemChain<cNtfsListEntry>;

// No list of a sound volume is longer.
constexpr uint32_t kLongestNtfsAttributeList = 1 << 20;

} // namespace tessaro
