// The blocks and records of the trees of NSS. A block has 4096 bytes; pools of 64 bits have wider block
// numbers, and so other offsets (in brackets).
//
//   any block    0  "BRCH", "LEAF" ("BtqZ") or "DirH"      6  u16  entries
//   branch      32  entries: u64 key, u32 (u64) child
//   leaf        32  u32  next leaf     40 (44)  records; from the block's end backwards a u16 offset for each
//
// A record has a header, an extra header, a data area, a block of names, fields with its times, and what its
// type calls for:
//
//   header       0  u16  length     2  "ND"     4  u32  type     8  u64  key     16  u8  layout, 1 to 3
//               18  u16  size of the data area    24  u64  size of the object
//               its last u16: size of the extra header
//   names       14  u8   1 has names    16  u32  0x100: 20 more bytes before them    32  u64  parent
//               44  u16  characters, and those; then the byte 1 if a second name follows, 4 bytes on.
//               In layout 3 parent and names stand 8 bytes later.

#pragma once

#include "base/byte_view.h"
#include "base/text/text.h"

#include <functional>
#include <optional>
#include <vector>

namespace tessaro {

constexpr uint32_t kNssBlockSize = 4096;

enum class eNssRecord : uint32_t {
    Object = 3,
    ObjectTree = 44,
    DirectoryTree = 45,
    Volume = 51,
    ObjectTree64 = 105, // in the pool's own leaves: the tree of its volumes
    DirectoryTree64 = 106,
    Volume64 = 112,
};

class cNssRecord {
public:
    explicit cNssRecord(cByteView bytes) : bytes_(bytes) {}

    cByteView GetBytes() const { return bytes_; }
    eNssRecord GetType() const { return static_cast<eNssRecord>(bytes_.U32(4)); }
    uint64_t GetKey() const { return bytes_.U64(8); }
    // Empty in a record of an unknown layout.
    cByteView GetTypeData() const;

    // The rest is for records of objects.
    bool IsObject() const;
    bool IsFolder() const { return GetDataArea().Size() <= (HasWideExtents() ? 12 : 8); }
    uint64_t GetSize() const { return bytes_.U64(24); }
    bool HasWideExtents() const { return GetLayout() == 3; }
    cByteView GetDataArea() const;
    // Nothing, and empty, in a record without names.
    std::optional<uint64_t> GetParent() const;
    _guardchar<char16_t> GetName() const;
    // Three u32: modified, changed, accessed. Empty in layout 1.
    cByteView GetTimes() const { return GetLayout() == 1 ? cByteView() : BehindNames().Sub(48, 12); }

private:
    uint8_t GetLayout() const { return bytes_.U8(16); }
    bool HasKnownLayout() const { return GetLayout() >= 1 && GetLayout() <= 3; }
    uint64_t GetDataAreaOffset() const;
    cByteView GetNameBlock() const { return bytes_.Sub(GetDataAreaOffset() + bytes_.U16(18)); }
    bool HasNames() const { return (GetNameBlock().U8(14) & 1) != 0; }
    // Where a field of the block of names stands in this layout.
    uint64_t Shifted(uint64_t field) const { return field + (GetLayout() == 3 ? 8 : 0); }
    uint64_t GetNamePadding() const { return (GetNameBlock().U32(16) & 0x100) != 0 ? 20 : 0; }
    cByteView BehindNames() const;

    cByteView bytes_;
};

// The characters of a name that begins with their number, in the low 15 bits of a u16.
inline cByteView NssNameAt(cByteView counted)
{
    return counted.Sub(2, 2 * uint64_t{counted.U16(0) & 0x7FFFu});
}

// Gives each record of a leaf that has the signature to the callback, until that answers false. False for
// that, for a block that is no leaf, and at a record that leaves its block.
bool ForEachNssRecord(cByteView leaf, const std::function<bool(cNssRecord)> &callback);

struct sNssChild {
    uint64_t key;
    uint64_t block;
};
// Nothing when they do not fit into the branch.
std::optional<std::vector<sNssChild>> NssChildrenOf(cByteView branch, bool is64Bit);

} // namespace tessaro
