// A disk that fails as told, and gives recorded answers to commands.
//
// Each of its blocks holds its own number, over and over. After a failure the memory holds garbage, and the
// disk claims to have filled it: so do many real ones.

#pragma once

#include "base/events.h"
#include "io/events.h"
#include "platform/drives.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace tessaro {

struct sFakeState {
    platform::sDriveInfo info;
    std::set<uint64_t> badSectors; // physical ones
    bool isGone = false;
    std::atomic<std::chrono::milliseconds> delay{}; // of each read
    bool isSilent = false;                          // no command is answered in time

    // What it says to commands that begin like this. It refuses all others but reads.
    struct sAnswer {
        std::vector<uint8_t> start;
        std::vector<uint8_t> data;
        std::vector<uint8_t> sense = {};
    };
    std::vector<sAnswer> answers;
    platform::eVolumes volumes = platform::eVolumes::None;
    std::map<platform::eNvmePage, std::vector<uint8_t>> pages;
    bool marksFailedSector = true;
    bool isSpunDown = false;

    // What it was asked.
    std::vector<std::vector<uint8_t>> commands;
    std::atomic<int> reads = 0;
    int failedReads = 0;
    uint64_t lastBlock = 0; // of all that were read
    std::map<uint64_t, uint64_t> written;
};

class cFakeDisk : public platform::cDrive {
public:
    explicit cFakeDisk(uint64_t blocks, uint32_t sectorSize = 512, uint32_t physicalSectorSize = 512);

    const platform::sDriveInfo &Info() const override { return state->info; }
    bool IsGone() const override { return state->isGone; }
    platform::sTransfer ReadAt(std::span<uint8_t> buffer, uint64_t offset, eCache cache) const override;
    platform::sTransfer WriteAt(std::span<const uint8_t> data, uint64_t offset) override;
    platform::sScsiAnswer SendScsi(const platform::sScsiRequest &request) const override;
    std::vector<uint8_t> ReadNvmePage(platform::eNvmePage page) const override;
    std::shared_ptr<cDrive> OpenForWriting(bool unmount, platform::eVolumes &volumes) const override;

    // Shared with the writer that it gives.
    std::shared_ptr<sFakeState> state = std::make_shared<sFakeState>();

private:
    std::optional<uint64_t> FirstBadBlock(uint64_t first, uint64_t count) const;
    platform::sScsiAnswer ReadByCommand(const platform::sScsiRequest &request, uint64_t first,
                                        uint64_t blocks, bool isAta) const;
};

// The number that a block of such a disk holds, or -1 when it holds something else.
int64_t NumberInBlock(const uint8_t *block);

// The log while it lives: what was told of devices.
class cHeardEvents : public cEventSink {
public:
    cHeardEvents() { InstallEventSink(this); }
    ~cHeardEvents() override { InstallEventSink(nullptr); }
    void AddEvent(const sEvent &event) override;

    std::vector<std::string> heard; // "read failed at 100 (0: 5)"
};

} // namespace tessaro
