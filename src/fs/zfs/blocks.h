// How ZFS finds its blocks. A pointer is 16 words, in the byte order of the block that it stands in:
//
//   0 to 5   three copies (DVAs) of two words: the vdev in bits 32 to 63 and allocated sectors in 0 to 23;
//            then the gang bit 63, and the sector from the end of the vdev's labels
//   6        sectors less 1: logical in bits 0 to 15, stored in 16 to 31; 32 to 38 codec; 39 embedded;
//            40 to 47 kind of checksum; 48 to 55 type; 56 to 60 level; 61 encrypted; 63 the block is
//            little-endian
//   10, 11   the transaction that wrote it; how many blocks below it are no holes
//   12 to 15 checksum of the stored bytes; of an encrypted block, only 12 and 13
//
// An embedded pointer holds the block itself, in all words but 6 and 10. Its sizes are bytes less 1: logical
// in bits 0 to 24, stored in 25 to 31.
//
// The checksum chooses among the copies of a block, and among the disks of a mirror. When it fits none, the
// first that decodes is taken: a damaged file is better than none.

#pragma once

#include "base/codecs/decompress.h"
#include "base/containers/ordered_view.h"
#include "fs/core/reading/extent_map.h"
#include "fs/core/reading/node_cache.h"
#include "io/raid/raidz_io.h"

#include <array>

namespace tessaro {

// A view that keeps its block alive. Empty when that could not be read.
struct sZfsBlock : cOrderedView {
    cNodeBytes owner = {};

    explicit operator bool() const { return owner != nullptr; }
    sZfsBlock Part(uint64_t at, uint64_t length) const { return {Sub(at, length), owner}; }
};

enum class eZfsSum : uint8_t { Fletcher2 = 6, Fletcher4 = 7, Sha256 = 8 };

enum class eZfsCodec : uint8_t {
    On = 1,
    Off = 2,
    Lzjb = 3,
    Zeros = 4,
    Gzip1 = 5,
    Gzip9 = 13,
    Zle = 14,
    Lz4 = 15,
    Zstd = 16
};

struct sZfsDva {
    uint32_t vdev;
    uint32_t allocated;
    uint64_t sector;
    bool isGang; // a list of pieces lies there, which is not followed
};

struct sZfsBlockPtr {
    static constexpr size_t kSize = 128;
    static constexpr size_t kCopies = 3;

    std::array<uint64_t, 16> words = {};

    sZfsDva GetDva(size_t copy) const;
    bool IsEmbedded() const { return Bits(39, 1); }
    bool IsHole() const { return !IsEmbedded() && words[0] == 0 && words[1] == 0; }
    uint32_t GetLogicalSize() const
    {
        return IsEmbedded() ? Bits(0, 25) + 1 : (Bits(0, 16) + 1) * kBlockSize;
    }
    uint32_t GetStoredSize() const
    {
        return IsEmbedded() ? Bits(25, 7) + 1 : (Bits(16, 16) + 1) * kBlockSize;
    }
    eZfsCodec GetCodec() const { return static_cast<eZfsCodec>(Bits(32, 7)); }
    eZfsSum GetSum() const { return static_cast<eZfsSum>(Bits(40, 8)); }
    uint32_t GetType() const { return Bits(48, 8); }
    uint32_t GetLevel() const { return Bits(56, 5); }
    bool IsEncrypted() const { return Bits(61, 1); }
    bool IsBigEndian() const { return !Bits(63, 1); }
    uint64_t GetBirth() const { return words[10]; }
    uint64_t GetFill() const { return words[11]; }

    // The same without the other copies.
    sZfsBlockPtr OnlyCopy(size_t copy) const;

private:
    uint32_t Bits(int first, int count) const
    {
        return static_cast<uint32_t>(words[6] >> first) & ((1u << count) - 1);
    }
};

sZfsBlockPtr DecodeBlockPointer(cOrderedView bytes);

// A block of a label ends with a magic and its SHA-256, taken with its offset on the vdev in that place.
bool VerifyEmbeddedChecksum(cOrderedView block, uint64_t offset);

// Whether the stored bytes have the pointer's checksum. True also for the kinds that we do not compute.
bool HasRightSum(const sZfsBlockPtr &pointer, cByteView stored);

// Whole when the stream gives exactly the output.
sDecoded DecodeZfsBlock(eZfsCodec codec, cByteView stored, std::span<uint8_t> output);

// The vdevs that are at hand. Serves one thread, as the views that it is given do.
class cZfsPool {
public:
    static constexpr uint32_t kLargestBlock = 1 << 20;
    // Of a mirror, each standing in for the bad sectors of the others.
    static constexpr int32_t kAllDisks = -1;

    struct sVdev {
        std::shared_ptr<cBaseIO> io;           // a disk or cRaid1IO from its first label on, or a cRaidZIO
        uint64_t start = 0;                    // the byte of the mounted item at which it begins
        uint64_t lastTransaction = UINT64_MAX; // it lacks what was written later
        // Which disk of a mirror is believed where no checksum fits. Nothing while all of them were being
        // filled: then a wrong checksum tells of old data.
        std::optional<int32_t> wholeDisk = kAllDisks;
    };
    // Where the stored bytes of a block lie in one piece.
    struct sPlace {
        cBaseIO *device;
        uint64_t offset;
        int64_t volumeOffset;
        bool needsChecksum; // for only that tells which disk has the right bytes
        bool isWhole;       // the device was not still being filled: it is believed without a checksum
    };

    explicit cZfsPool(std::map<uint32_t, sVdev> vdevs) : vdevs_(std::move(vdevs)) {}
    // Null when there are no views to be had.
    std::shared_ptr<cZfsPool> Clone() const;
    bool IsSameAs(const cZfsPool &other) const;

    // Decodes a block. The output has its logical size.
    sDecoded ReadZfsBlock(const sZfsBlockPtr &pointer, std::span<uint8_t> output);
    // The same through a cache, and only what is whole.
    sZfsBlock ReadMetadata(const sZfsBlockPtr &pointer);
    // Of the first copy that has one.
    std::optional<sPlace> Locate(const sZfsBlockPtr &pointer) const;

private:
    const sVdev *FindVdev(const sZfsBlockPtr &pointer, size_t copy) const;

    std::map<uint32_t, sVdev> vdevs_;
    cNodeCache<std::string> metadata_; // by the whole pointer
};

} // namespace tessaro
