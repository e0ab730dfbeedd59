// How a device is read that may be dying: every sector that it can still give arrives, and hardly anything is
// asked twice, for a read that fails can take many seconds.
//
// A disk refuses a whole request when one sector in it is bad. That request is repeated sector by sector, up
// to the bad one. Behind it requests begin with one sector and double as long as they succeed. So a bad
// sector costs two failing reads, in a bad area one; and the log hears once of each run of bad sectors.
//
// Most disks keep eight sectors of 512 bytes in one physical sector, and lose all of them together. Once that
// was seen to be so, the physical sector is the one that is read and given up as a whole. Who is in a hurry
// (cDiskWait) does not wait to see it on a disk that takes seconds for each of the eight.
//
// An operation that passes over bad areas (cDiskWait) asks singly for the first sectors of one, for most have
// few. From then on an eighth of what was lost so far is given up with each sector that fails, so no more
// than that is lost of the sound sectors behind the area. The log hears of it when the area has ended. A disk
// that was just unplugged fails as fast as it is asked, and would be passed over to its end; so an area
// counts as one only while the disk still reads a sector that came before.

#pragma once

#include "io/events.h"

#include <cstdint>
#include <functional>

namespace tessaro {

class cCarefulReader {
public:
    // What the device made of one request.
    struct sAnswer {
        uint32_t blocks = 0; // that came before the failure
        int error = 0;       // 0 with no blocks: the device ends here
        eIOProtocol protocol = eIOProtocol::System;
        bool isGone = false;
    };
    // With care means: exactly these blocks, past any cache, for the device failed a moment ago.
    using cRequest = std::function<sAnswer(int64_t first, uint8_t *buffer, uint32_t count, bool withCare)>;

    static constexpr uint32_t kMostBlocks = 128;

    // Requests end where a sector ends, and have at most `mostBlocks`, which is a multiple of a sector's.
    explicit cCarefulReader(uint32_t blocksPerSector = 1, uint32_t mostBlocks = kMostBlocks,
                            uint32_t blocksPerPhysicalSector = 1)
        : sectorBlocks_(blocksPerSector), physicalBlocks_(blocksPerPhysicalSector), mostBlocks_(mostBlocks),
          requestBlocks_(mostBlocks)
    {
    }

    // How many blocks came before the first that cannot be read. The device is the one that the log names,
    // the disk what all its clones have in common.
    uint32_t Read(const cBaseIO &device, const void *disk, int64_t first, uint8_t *buffer, uint32_t count,
                  const cRequest &request);
    // For blocks that nobody needs yet: ends at the first request that fails, and asks for nothing again.
    uint32_t ReadOnce(int64_t first, uint8_t *buffer, uint32_t count, const cRequest &request);
    // A sector behind it came, or the device is no longer needed.
    void LeaveBadArea(const cBaseIO &device);

private:
    void RememberFailure(const cBaseIO &device, int64_t block, const sAnswer &answer);
    void PassOver(const cBaseIO &device, const void *disk, int64_t block, const cRequest &request);
    bool StillReads(const cRequest &request) const;

    uint32_t sectorBlocks_;
    uint32_t physicalBlocks_;
    uint32_t mostBlocks_;
    uint32_t requestBlocks_;

    // The run of bad blocks that was met last, and the block at which the last read failed.
    int64_t runFirst_ = -1;
    int64_t runEnd_ = -1;
    int64_t failedAt_ = INT64_MAX;
    // The bad area that is being passed over, and how many blocks were lost since one came.
    int64_t areaFirst_ = 0;
    int64_t areaEnd_ = 0;
    int64_t lostInArea_ = 0;
    int64_t lastGood_ = -1; // the block that came last
    // Somewhere among these blocks, which were asked for at once, is a bad sector.
    int64_t suspectFirst_ = 0;
    int64_t suspectEnd_ = 0;
};

} // namespace tessaro
