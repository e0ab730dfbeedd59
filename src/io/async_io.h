// Reads a long run of blocks ahead of whoever works on them: while one chunk of 4 MiB is examined, a job
// reads the next. A scan reads its disk through this.
//
//   reader.Open(disk);
//   reader.Start(first, count);
//   while (const cAsyncIO::sChunk *chunk = reader.WaitChunk()) ...
//
// Behind each chunk lie the first blocks of what follows, so that what crosses a chunk's end can be seen
// whole.
//
//   buffer 1   [ chunk 1                     | look-ahead ]
//   buffer 2   [ look-ahead | read behind it | look-ahead ]    the look-ahead is copied, never read twice
//
// A block that cannot be read ends the run with what lies before it. A tolerant reader delivers 512 zeros in
// its place, marks them, and goes on. For a device that is gone the run waits when its starter does
// (cDiskWait); else it ends.

#pragma once

#include "io/base_io.h"

#include "base/containers/arena.h"
#include "base/job.h"
#include "io/disk_wait.h"

#include <atomic>
#include <cstdint>
#include <memory>

namespace tessaro {

class cAsyncIO final : private cJob {
public:
    static constexpr uint32_t kChunkBlocks = 8192;
    static constexpr uint32_t kLookAheadBlocks = 256;

    struct sChunk {
        const uint8_t *data = nullptr;
        int64_t first = 0;
        uint32_t count = 0;      // at most kChunkBlocks
        uint32_t lookAhead = 0;  // blocks behind them: kLookAheadBlocks, or all that the run still has
        uint32_t unreadable = 0; // blocks that failed while it was read, those of the look-ahead included
        cBitMap readMap;         // a bit for each of both, clear where there is no data of the source
    };

    ~cAsyncIO() override { Stop(); }

    // Takes a clone of the device.
    bool Open(const cBaseIO &source);
    void SetTolerant(bool isTolerant) { isTolerant_ = isTolerant; }

    // Begins to read a run, cut at the device's end, and gives up the one before. Answers its first block, or
    // -1 when there is nothing to read.
    int64_t Start(int64_t first, int64_t count);
    // The next chunk, which stays until the next call; null at the end of the run, and when the job that asks
    // was told to stop.
    const sChunk *WaitChunk();
    // Ends the run. The chunk that was delivered last stays where it is until the next Start.
    void GiveUpRun();
    // The run ended because the device is no longer there.
    bool IsGone() const { return isGone_; }

private:
    struct sBuffer {
        uint8_t *bytes = nullptr;
        sChunk chunk;
        std::atomic<bool> isFull = false; // then it belongs to the consumer, else to the job
    };

    int Run() override;
    void OnFinished(int result) override;
    uint32_t ReadSectors(sBuffer &buffer, uint32_t at, int64_t block, uint32_t count);

    cArena memory_;
    sBuffer buffers_[2];
    cSignal filled_;
    cSignal emptied_;
    std::atomic<bool> hasEnded_ = true;
    std::atomic<bool> isGone_ = false;
    std::atomic<bool> isTolerant_ = false;

    // The job's while it runs.
    std::unique_ptr<cBaseIO> source_;
    int64_t first_ = 0; // of the next chunk
    int64_t end_ = 0;
    uint32_t requestBlocks_ = 0; // few behind a bad one: an array would read the other disks each time
    cDiskWait::cShare wait_;     // that of the thread which started it

    // The consumer's.
    int next_ = 0; // the buffer of the chunk that it has, or waits for
    bool hasChunk_ = false;
};

} // namespace tessaro
