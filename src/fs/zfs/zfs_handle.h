// The objects of ZFS: files, folders, volumes, and the tables of dnodes themselves. A dnode has
//
//   0 type, 1 log2 of the size of an indirect block, 2 levels, 3 pointers, 4 type of the bonus, 8 sectors of
//   a data block u16, 10 length of the bonus u16, 12 further slots of 512 bytes, 16 last block u64, 64 the
//   pointers, then the bonus
//
// A volume may have hundreds of millions of blocks, so nothing is mapped beforehand: each block is looked up
// from the dnode, through the pool's cache of indirect blocks.

#pragma once

#include "fs/core/reading/decoding_handle.h"
#include "fs/zfs/blocks.h"

namespace tessaro {

enum class eZfsType : uint8_t {
    SpaceMap = 8,
    Dnodes = 10,
    ObjectSet = 11,
    DslDirectory = 12,
    DslChildMap = 13,
    DslDataset = 16,
    Znode = 17,
    File = 19,
    Directory = 20,
    MasterNode = 21,
    Volume = 23,
    VolumeProperties = 24,
    SystemAttributes = 44,
    WithExtensions = 196, // a DSL directory or dataset that has a ZAP of further fields
};

// Never changes, and may be shared among threads.
class cZfsDnode {
public:
    static constexpr size_t kSlotSize = 512;

    // What stands for a block of the object, and for those up to `end`.
    struct sFound {
        enum eKind { Data, Hole, Lost };

        eKind kind;
        uint64_t end;
        sZfsBlockPtr pointer = {};
    };

    // Nothing for a free one, and when its numbers make no sense.
    static std::optional<cZfsDnode> From(const sZfsBlock &bytes);

    eZfsType GetType() const { return eZfsType{bytes_.U8(0)}; }
    eZfsType GetBonusType() const { return eZfsType{bytes_.U8(4)}; }
    cOrderedView GetBonus() const { return bytes_.Sub(PointerAt(bytes_.U8(3)), bytes_.U16(10)); }
    uint32_t GetBlockSize() const { return bytes_.U16(8) * kBlockSize; }
    uint64_t GetLastBlock() const { return bytes_.U64(16); }

    // With `skipsFull` an indirect block without a hole below it is not entered, and stands for all its data.
    sFound FindBlock(cZfsPool &pool, uint64_t block, bool skipsFull = false) const;
    // A block of metadata; empty for a hole too.
    sZfsBlock ReadBlock(cZfsPool &pool, uint64_t block) const;
    // For a table of dnodes.
    std::optional<cZfsDnode> ReadDnode(cZfsPool &pool, uint64_t object) const;

    friend bool operator==(const cZfsDnode &a, const cZfsDnode &b)
    {
        return a.bytes_.bytes == b.bytes_.bytes;
    }

private:
    explicit cZfsDnode(sZfsBlock bytes) : bytes_(std::move(bytes)) {}
    static size_t PointerAt(uint64_t index) { return 64 + index * sZfsBlockPtr::kSize; }

    sZfsBlock bytes_;
};

class cZFSHandle : public cDecodingHandle {
public:
    cZFSHandle(std::shared_ptr<cZfsPool> pool, cZfsDnode dnode, uint64_t size);

    int64_t MapToDevice(uint64_t offset) const override;
    // These two look at no more than a million pointers.
    std::span<const sExtent> GetExtents() const override;
    sHole FindHole(uint64_t offset) const override;
    bool IsSameAs(const cObjectHandle &other) const override;
    std::unique_ptr<cObjectHandle> Clone() const override;

protected:
    sRead ReadPiece(uint64_t offset, std::span<uint8_t> buffer) override;

private:
    cZfsDnode::sFound FindAt(uint64_t offset) const;
    uint64_t EndOf(const cZfsDnode::sFound &found) const;
    std::optional<cZfsPool::sPlace> LocatePlain(const cZfsDnode::sFound &found) const;

    std::shared_ptr<cZfsPool> pool_;
    cZfsDnode dnode_;
    mutable std::vector<sExtent> runs_; // made when they are asked for
};

// A file that a scan has found: a run for each block, which is compressed when it ends before the next one or
// the file. The parameter has the size of a block in its low 32 bits and the codec in the others, or is 0.
std::unique_ptr<cObjectHandle> RestoreZfsHandle(std::shared_ptr<cBaseIO> volume, const cExtentMap &runs,
                                                uint64_t size, uint64_t parameter);

} // namespace tessaro
