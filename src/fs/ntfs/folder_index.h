// The index of a folder, "$I30": the names in it, each with a copy of the file's $FILE_NAME. It is a tree,
// but its blocks can be read one after the other.
//
// The value of $INDEX_ROOT:                        A block of $INDEX_ALLOCATION:
//   8   u32  size of a block                         0   4    "INDX"; then see sector_ends.h
//   16  u32  where its entries begin, counted        24  u32  where its entries begin, counted from here
//            from here; at 20 where they end
//
// An entry:
//   0   u64  reference to the file's record          12  u8   flags: 2 ends the entries and has no name
//   8   u16  length of the entry, at 10 of the copy  16       the copy of $FILE_NAME

#pragma once

#include "fs/ntfs/file_records.h"
#include "fs/ntfs/mft_record.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <span>

namespace tessaro {

class cNtfsIndexEntry {
public:
    // The entry at the start of the bytes, which go on to the end of the block.
    explicit cNtfsIndexEntry(cByteView bytes) : bytes_(bytes) {}

    // False at the last entry, where they are damaged, and in an index of something else than names.
    bool IsThere() const
    {
        return bytes_.U16(8) >= kNameAt + bytes_.U16(10) && !IsEnd() && GetFileName().IsWhole();
    }

    bool IsEnd() const { return (bytes_.U8(12) & 2) != 0; }

    uint64_t GetReference() const { return bytes_.U64(0); }
    uint64_t GetRecord() const { return RecordNumberOf(GetReference()); }
    cNtfsFileName GetFileName() const { return cNtfsFileName(bytes_.Sub(kNameAt, bytes_.U16(10))); }

    cByteView GetRest() const { return bytes_.Sub(bytes_.U16(8)); }

private:
    static constexpr size_t kNameAt = 16;

    cByteView bytes_;
};

using cNtfsIndexEntries = cItemChain<cNtfsIndexEntry>;

constexpr std::u16string_view kFolderIndexName = u"$I30";

// The entries of the index root; nothing when they do not lie inside its value.
std::optional<cNtfsIndexEntries> GetIndexRootEntries(cByteView value);
// The entries of a block, after its fix-ups are applied in place; nothing when it is no index block.
std::optional<cNtfsIndexEntries> OpenIndexBlock(std::span<uint8_t> block);

// Shows the entries of the root and of every block that is in use, until the visitor answers false. Goes on
// behind damaged blocks, and answers where on the volume the first one is, or -1; nothing when there was
// none.
std::optional<int64_t> VisitFolderIndex(cNtfsFileRecords &folder,
                                        const std::function<bool(const cNtfsIndexEntries &)> &visit);

} // namespace tessaro
