// Reads what a scan wants of its range, 4 MiB at a time, one window ahead of the workers.

#pragma once

#include "io/async_io.h"
#include "scan/core/scan_plan.h"
#include "scan/core/scan_worker.h"

#include <algorithm>
#include <memory>
#include <vector>

namespace tessaro {

class sPartRecord;

// Sectors that were read in one go, without those between them that nobody wants.
struct sScanWindow {
    std::shared_ptr<const void> memory; // what the chunks point into
    std::vector<cScanChunk> chunks;     // in ascending order, at least one
};

class cScanReader {
public:
    cScanReader(const sPartRecord &source, cScanPlan plan);
    cScanReader(const cScanReader &) = delete;
    cScanReader &operator=(const cScanReader &) = delete;
    // Reads no more, even if somebody still holds a window. Nobody waits for a read that hangs.
    ~cScanReader() { LeaveWindow(); }

    // The window is good until the next call. Null at the end of the range, when the disk is gone, and when
    // the job that asks was told to stop.
    std::shared_ptr<const sScanWindow> ReadWindow();
    // Reads on in other memory: the window that was delivered last stays good for as long as somebody holds
    // it.
    void LeaveWindow();

    // The end of what was delivered, from the first sector of the range; the range's own end after all of it.
    uint64_t GetPosition() const { return position_; }
    double GetPercent() const;
    // How many of the sectors up to there are known: the unreadable ones are not, nor what an image has lost
    // that became shorter meanwhile.
    uint64_t CountKnown() const { return position_ - std::min(position_, unreadable_); }

private:
    std::shared_ptr<const sScanWindow> MakeWindow(const cAsyncIO::sChunk &chunk);

    const sPartRecord &source_;
    const cScanPlan plan_;
    std::shared_ptr<cAsyncIO> reader_; // null when the next stretch needs a new one
    sSectorRun stretch_;               // what it reads
    uint64_t position_ = 0;
    uint64_t unreadable_ = 0;
};

} // namespace tessaro
