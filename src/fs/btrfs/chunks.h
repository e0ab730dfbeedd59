// The address space of a Btrfs volume. Trees and files know logical addresses only; chunks lay ranges of them
// onto the devices, each with a RAID profile of its own.
//
//   chunk item   0 length u64, 16 stripe length u64, 24 type u64, 44 stripe count u16, 48 the stripes
//   stripe       0 device id u64, 8 offset on it u64, 16 device UUID

#pragma once

#include "base/byte_view.h"
#include "fs/core/reading/extent_map.h"
#include "io/raid/raid_io.h"

#include <map>
#include <memory>
#include <set>
#include <span>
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
    eRaidLevel parity = eRaidLevel::None; // Raid5 or Raid6 when there is one
    uint32_t stripeBlocks = 0;            // 0 when the data is not striped
    size_t mirrors = 1;                   // neighbours in the stripes that have the same data
    std::vector<sStripe> stripes;
};

// What no chunk covers cannot be read. Devices and chunks are added before the first clone is made.
//
// Most chunks hold their data more than once. A disk that was away for a while has old data in its copies,
// which looks sound; who knows a checksum asks for one copy after the other. With parity, the first copy is
// what the devices hold, and each further one what the others make of it without one of them. A plain read
// takes the first copy, and where that cannot be read the next.
class cBtrfsLogicalIO : public cBaseIO {
public:
    cBtrfsLogicalIO() = default;

    // The view begins with the device's first byte. False when its id is taken. Of two mirrors the one on the
    // device that was added sooner is the first copy.
    bool AddDevice(sBtrfsDevice device, std::shared_ptr<cBaseIO> view);
    // Answers the size of the item; nothing when it is damaged, when its address is taken, and when more of
    // its devices are missing than its profile can spare.
    std::optional<size_t> AddChunk(uint64_t address, cByteView item);
    // The same devices without any chunk.
    std::unique_ptr<cBtrfsLogicalIO> CopyDevices() const;

    size_t CountCopies(uint64_t address) const;
    // How many bytes of a copy came before the first that cannot be read.
    size_t ReadCopy(uint64_t address, size_t copy, std::span<uint8_t> buffer);
    // The device with the first copy was found to be out of date. From now on its copies come last, for of
    // data without a checksum nothing else tells which one is the newest.
    void PutFirstCopyLast(uint64_t address);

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
    };

    struct sPlace {
        cBaseIO *source = nullptr; // null when the copy cannot be had
        std::optional<size_t> device;
        uint64_t offset = 0;
        uint64_t length = 0; // up to where the stripe or the chunk ends
    };

    std::optional<sBtrfsChunk> ParseChunk(cByteView item) const;
    const cChunks::value_type *FindChunk(uint64_t address) const;
    sPlace FindCopy(uint64_t address, size_t copy);
    std::unique_ptr<cBaseIO> OpenArray(const sBtrfsChunk &chunk, size_t copy) const;
    cBaseIO *GetArray(const cChunks::value_type &chunk, size_t copy);

    std::shared_ptr<cDiskInfoInfo> disks_ = std::make_shared<cDiskInfoInfo>();
    std::vector<std::shared_ptr<cBaseIO>> views_; // of the devices
    std::set<size_t> outOfDate_;                  // of them
    // A large volume has ten thousands of chunks, and an array has buffers: only those in use are open.
    std::map<std::pair<uint64_t, size_t>, std::unique_ptr<cBaseIO>> arrays_; // by chunk and copy
};

} // namespace tessaro
