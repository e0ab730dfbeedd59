// The address space of a Btrfs volume. Trees and files know logical addresses only; chunks lay ranges of them
// onto the devices, each with a RAID profile of its own.
//
//   chunk item   0 length u64, 16 stripe length u64, 24 type u64, 44 stripe count u16, 48 the stripes
//   stripe       0 device id u64, 8 offset on it u64, 16 device UUID

#pragma once

#include "base/byte_view.h"
#include "fs/core/reading/extent_map.h"
#include "io/raid/raid_io.h"
#include <array>
#include <atomic>

#include <map>
#include <memory>
#include <string>

namespace tessaro {

struct sBtrfsDevice {
    uint64_t id = 0;
    std::string uuid;
    uint64_t jbodBase = 0; // the byte of the mounted item at which it begins
};

struct sBtrfsChunk {
    struct sStripe {
        std::optional<size_t> device; // nothing when it is missing
        uint64_t offset = 0;
    };

    uint64_t length = 0;
    eRaidLevel level = eRaidLevel::None; // only RAID5 and 6 need an array; the others are read directly
    uint32_t stripeBlocks = 0;
    size_t copies = 1; // that stand side by side in the stripes
    std::vector<sStripe> stripes;
};

// What no chunk covers cannot be read. Devices and chunks are added before the first clone is made.
class cBtrfsLogicalIO : public cBaseIO {
public:
    cBtrfsLogicalIO() = default;

    // The view begins with the device's first byte. False when its id is taken.
    bool AddDevice(sBtrfsDevice device, std::shared_ptr<cBaseIO> view);
    // Answers the size of the item; nothing when it is damaged, when its address is taken, and when more of
    // its devices are missing than its profile can spare.
    std::optional<size_t> AddChunk(uint64_t address, cByteView item);
    // The same devices without any chunk.
    std::unique_ptr<cBtrfsLogicalIO> CopyDevices() const;

    // Metadata is stored twice or more as a rule. What cannot be read ends the bytes of a copy.
    size_t CountCopies(uint64_t address) const;
    std::vector<uint8_t> ReadCopy(uint64_t address, size_t copy, size_t length);
    // A disk that was away for a while holds old data, and is read last from now on.
    void Doubt(uint64_t address, size_t copy);
    // The copies, beginning with that on the disk that was doubted least.
    std::vector<size_t> OrderCopies(uint64_t address) const;

    // The byte of the mounted item where an address lies; kSparse in chunks that are striped.
    int64_t MapToVolume(uint64_t address) const;
    // The same for all copies.
    std::vector<int64_t> MapCopiesToVolume(uint64_t address) const;

    std::unique_ptr<cBaseIO> Clone() const override;
    bool IsSameSource(const cBaseIO &other) const override;
    bool IsGone() const override;
    int64_t GetBlockCount() const override;
    eIOKind GetIOKind() const override { return eIOKind::MappedStorage; }

protected:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;

private:
    using cChunks = std::map<uint64_t, sBtrfsChunk>;
    // What all clones share.
    struct cDiskInfoInfo {
        std::vector<sBtrfsDevice> devices;
        cChunks chunks;
        std::array<std::atomic<uint32_t>, 64>
            doubts{}; // of the devices; those behind the last are not counted
    };

    struct sPlace {
        std::optional<size_t> device;
        uint64_t offset;
        uint64_t length; // up to where the next stripe begins
    };
    static sPlace FindCopy(const cChunks::value_type &chunk, uint64_t address, size_t copy);

    std::optional<sBtrfsChunk> ParseChunk(cByteView item) const;
    const cChunks::value_type *FindChunk(uint64_t address) const;
    std::unique_ptr<cBaseIO> OpenChunk(const sBtrfsChunk &chunk) const;
    cBaseIO *GetArray(const cChunks::value_type &chunk);

    std::shared_ptr<cDiskInfoInfo> disks_ = std::make_shared<cDiskInfoInfo>();
    std::vector<std::shared_ptr<cBaseIO>> views_; // of the devices
    // A large volume has ten thousands of chunks, and an array has buffers: only those in use are open.
    std::map<uint64_t, std::unique_ptr<cBaseIO>> arrays_;
};

} // namespace tessaro
