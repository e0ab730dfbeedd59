// Windows Server deduplicates a file by cutting it into chunks, which go into the volume's chunk store. All
// that stays of the file is a reparse point that says where its stream map, the list of its chunks, begins.
// The first versions of Windows wrote the descriptor as it is drawn here; later forms are brought into it,
// for that is how scan results keep them.
//
//    0  u32  the tag                         64  u32  key of the first chunk of the stream map
//    4  u32  124                             68  u32  its stream container
//    8  u8   version of the reparse data     72  u32  its place in there
//   16  u64  size of the file               132       for each further chunk of the stream map:
//   32  16   GUID of the chunk store                  u32 container, u32 key, u32 place

#pragma once

#include "base/byte_view.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace tessaro {

constexpr uint32_t kDedupReparseTag = 0x80000013;

struct sChunkLocation {
    uint32_t container = 0;
    uint32_t key = 0;
    uint32_t offset = 0;

    friend bool operator==(const sChunkLocation &, const sChunkLocation &) = default;
};

struct sDedupDescriptor {
    static constexpr size_t kFixedSize = 132;

    uint64_t GetFileSize() const { return cByteView(bytes).U64(16); }
    cByteView GetStoreId() const { return cByteView(bytes).Sub(32, 16); }
    // The chunks of the stream map that it names, at least one. More may follow the last in its container.
    std::vector<sChunkLocation> GetLocations() const;

    std::vector<uint8_t> bytes;
};

// Reparse data begins with its version; the records stand 4 bytes further. Nothing when they are damaged.
std::optional<sDedupDescriptor> ParseDedupReparsePoint(cByteView records, uint8_t version);
// The same from the whole value of a reparse point of NTFS, which may be the descriptor itself.
std::optional<sDedupDescriptor> ParseNtfsDedupReparsePoint(cByteView value);

} // namespace tessaro
