// All metadata of ReFS stands in tables: B+ trees of nodes, whose rows have a key and a value. A node fills a
// page, or is embedded in the value of a row, as the attributes of a file are. All versions draw them alike:
//
//   A node                                           A row
//    0  u32  length of this head: 32, later 40        0  u32  its length
//    4  u32  end of the used area                     4  u16  where the key begins
//   12  u8   level; 0 for a leaf (version 3)          6  u16  its length
//   13  u8   kind (version 3)                        10  u16  where the value begins
//   16  u32  where the index stands                  12  u32  its length
//   20  u32  number of rows
//
// The index has an u32 for each row, in the order of the keys: its place, counted from the head of the node.
// Version 3 uses only the lower half of it, and has the index of a page at the page's end.

#pragma once

#include "base/byte_view.h"

#include <cstdint>
#include <optional>

namespace tessaro {

enum class eReFs { Version1, Version3 };

class cReFsRow {
public:
    // From the row's first byte to the end of the room that it may take.
    explicit cReFsRow(cByteView room) : room_(room) {}

    bool IsValid() const
    {
        return GetLength() >= 16 && GetLength() <= room_.Size() && GetValueOffset() <= GetLength();
    }
    uint32_t GetLength() const { return room_.U32(0); }
    cByteView Bytes() const { return room_.Sub(0, GetLength()); }
    // For the extents of version 3, which stand in nodes without being rows.
    cByteView Room() const { return room_; }

    cByteView Key() const { return Bytes().Sub(room_.U16(4), room_.U16(6)); }
    // Up to the end of the row, which may be padded.
    cByteView Value() const { return Bytes().Sub(GetValueOffset()); }
    uint16_t GetValueOffset() const { return room_.U16(10); }
    uint32_t GetValueLength() const { return room_.U32(12); }

private:
    cByteView room_;
};

class cReFsNode {
public:
    cReFsNode() = default;

    // These answer nothing when the head or the index is damaged. The bytes have to outlive the node.
    static std::optional<cReFsNode> OfPage(eReFs version, cByteView page);
    static std::optional<cReFsNode> Embedded(eReFs version, cByteView bytes);

    uint32_t GetCount() const { return static_cast<uint32_t>(index_.Size() / 4); }
    uint8_t GetLevel() const { return version_ == eReFs::Version3 ? rows_.U8(12) : uint8_t{0}; }
    // Whether the rows name pages. Version 1 does not tell; there each row does.
    bool IsIndex() const { return GetLevel() > 0; }
    // The same for the node that a data attribute of version 3 embeds.
    bool IsIndexOfExtents() const { return rows_.U8(13) >= 7; }
    // One without any room when its place is wrong.
    cReFsRow GetRow(uint32_t number) const;
    // Where the index says it.
    cByteView GetSlot(uint32_t number) const { return index_.Sub(uint64_t{4} * number, 4); }

private:
    cReFsNode(eReFs version, cByteView rows, cByteView index) : version_(version), rows_(rows), index_(index)
    {
    }

    eReFs version_ = eReFs::Version1;
    cByteView rows_; // from the head on
    cByteView index_;
};

} // namespace tessaro
