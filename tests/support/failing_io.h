// A disk that fails as told. It behaves like a real one below a driver: a request that meets a bad sector
// gives nothing or too little, and the disk object makes of that what its contract promises.
//
//   cFailingIO disk(1000);                 // block 7 holds the number 7, and so on
//   disk.Fails().badBlocks = {7, 100, 101};
//
// All clones are one disk: they share how it fails and what was asked of it.

#pragma once

#include "base/byte_view.h"
#include "io/base_io.h"
#include "io/careful_reader.h"

#include <atomic>
#include <chrono>
#include <memory>
#include <set>
#include <vector>

namespace tessaro {

// A block that holds its number, and the number that it holds; -1 when it is not whole.
void FillNumberedBlock(uint8_t *block, int64_t number);
int64_t NumberOfBlock(cByteView block);
// The numbers of the blocks that come when a range is read.
std::vector<int64_t> NumbersRead(cBaseIO &io, int64_t first, uint32_t count);

class cFailingIO : public cBaseIO {
public:
    static constexpr int64_t kNever = INT64_MAX;

    // Set before the disk is read, but for isGone.
    struct sFailures {
        std::set<int64_t> badBlocks; // each spoils its whole sector
        uint32_t blocksPerSector = 1;
        bool givesWhatLiesBefore = false;      // of a request with a bad sector
        std::chrono::microseconds delay{};     // of every failing request
        std::chrono::microseconds readDelay{}; // of every other one
        int64_t isGoneFrom = kNever;           // the request that reaches this block unplugs the disk
        std::atomic<bool> isGone = false;
        int64_t isDeadFrom =
            kNever; // from that request on all fail, and the system does not say that it is gone
    };

    // What was asked of the hardware.
    struct sRequests {
        std::atomic<int> all = 0;
        std::atomic<int> failed = 0;
        std::vector<std::atomic<uint32_t>> ofBlock; // how often each block was asked for

        explicit sRequests(int64_t blockCount) : ofBlock(static_cast<size_t>(blockCount)) {}
    };

    explicit cFailingIO(int64_t blockCount);
    // Has the content of another device, the image of a file system as a rule.
    explicit cFailingIO(std::unique_ptr<cBaseIO> content);
    ~cFailingIO() override;

    sFailures &Fails() { return hardware_->fails; }
    const sRequests &Requests() const { return hardware_->requests; }
    bool IsBad(int64_t block) const;

    std::unique_ptr<cBaseIO> Clone() const override;
    bool IsSameSource(const cBaseIO &other) const override;
    bool IsGone() const override { return hardware_->fails.isGone; }
    int64_t GetBlockCount() const override { return blockCount_; }
    sGeometry GetGeometry() const override;
    eIOKind GetIOKind() const override { return eIOKind::Unknown; }

protected:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;

private:
    struct sHardware {
        explicit sHardware(int64_t blockCount) : requests(blockCount) {}
        sFailures fails;
        sRequests requests;
    };

    cFailingIO(const cFailingIO &other);
    cCarefulReader::sAnswer Request(int64_t first, uint8_t *buffer, uint32_t count);

    std::shared_ptr<sHardware> hardware_;
    std::unique_ptr<cBaseIO> content_; // null when the blocks hold their numbers
    int64_t blockCount_;
    std::unique_ptr<cCarefulReader> reader_; // made when the disk is first read
};

} // namespace tessaro
