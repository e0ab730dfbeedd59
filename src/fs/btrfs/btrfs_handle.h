// The data of a Btrfs file. Its extent items have their offset in the file as the offset of their key:
//
//   8    decoded length u64
//   16   compression; 17 encryption and 18 other encoding u16, which nobody writes
//   20   0 inline, 1 regular, 2 preallocated
//   21   inline: the data. Else: address u64 (0: a hole), stored length u64, and of the decoded bytes those
//        that the file uses: offset u64, length u64. Further such records go on where the last one ends.
//
// What no extent covers is a hole.

#pragma once

#include "base/byte_view.h"
#include "fs/core/reading/decoding_handle.h"

namespace tessaro {

enum class eBtrfsCodec : uint8_t { None = 0, Zlib = 1, Lzo = 2, Zstd = 3, Unknown = 255 };

struct sBtrfsExtent {
    uint64_t fileOffset = 0;
    uint64_t length = 0;
    uint64_t address = 0; // of the stream when it is compressed, else of the file's bytes
    eBtrfsCodec codec = eBtrfsCodec::None;
    uint64_t storedLength = 0;
    uint64_t decodedLength = 0;
    uint64_t skipped = 0;
    std::vector<uint8_t> inlineData = {};

    uint64_t End() const { return fileOffset + length; }
    friend bool operator==(const sBtrfsExtent &, const sBtrfsExtent &) = default;
};

// Adds what an item says to a file's extents, but for holes. False when it is damaged or overlaps them.
bool AddBtrfsExtent(std::vector<sBtrfsExtent> &extents, uint64_t fileOffset, cByteView item,
                    uint32_t nodeSize);

sDecoded DecodeBtrfsExtent(eBtrfsCodec codec, cByteView stored, std::span<uint8_t> output,
                           uint32_t sectorSize);

class cBTRFSHandle : public cDecodingHandle {
public:
    // The addresses are those of the source: a cBtrfsDataIO, or a view of the volume.
    cBTRFSHandle(std::shared_ptr<cBaseIO> source, std::vector<sBtrfsExtent> extents, uint64_t size,
                 uint32_t sectorSize);

    int64_t MapToDevice(uint64_t offset) const override;
    std::span<const sExtent> GetExtents() const override;
    sHole FindHole(uint64_t offset) const override;
    bool IsSameAs(const cObjectHandle &other) const override;
    std::unique_ptr<cObjectHandle> Clone() const override;

protected:
    sRead ReadPiece(uint64_t offset, std::span<uint8_t> buffer) override;

private:
    // The extents from the one that holds the offset, or follows it.
    std::span<const sBtrfsExtent> GetExtentsFrom(uint64_t offset) const;
    int64_t MapToVolume(uint64_t address) const;

    std::shared_ptr<cBaseIO> source_;
    std::vector<sBtrfsExtent> extents_;
    uint32_t sectorSize_;
    mutable std::vector<sExtent> runs_; // made when they are asked for
};

// A file that a scan has found. With a codec, a run and the sparse one behind it are a compressed extent: the
// first is its stream, and both together are as long as its data.
std::unique_ptr<cObjectHandle> RestoreBtrfsHandle(std::shared_ptr<cBaseIO> volume, const cExtentMap &runs,
                                                  uint64_t size, uint32_t codec);

} // namespace tessaro
