/*
 * Reads blocks through a request function that the caller passes in, with large requests while all
 * goes well and sector by sector where one failed. What a call learns stays in the object: the
 * request size, the suspect range, the last failed block and the bad area decide how the next call
 * asks. A failed sector is recorded by RememberFailure, then PassOver gives up blocks through
 * cDiskWait, in growing steps as the losses add up.
 */
#include "io/careful_reader.h"

#include "base/job.h"
#include "io/disk_wait.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace tessaro {
namespace {

// Blocks of a bad area.
constexpr int64_t kAskedSingly = 32;
// Also the widest gap between two failures that still count as one area.
constexpr int64_t kLongestStep = 32768;

} // namespace

uint32_t cCarefulReader::Read(const cBaseIO &device, const void *disk, int64_t first, uint8_t *buffer,
                              uint32_t count, const cRequest &request)
{
    count = cDiskWait::CountBlocksLeft(disk, first, count);
    // Callers step over a bad sector block by block; the rest of it is as bad.
    if (first > failedAt_ && first / sectorBlocks_ == failedAt_ / sectorBlocks_)
        return 0;

    if (first == runEnd_) // behind one bad sector there are often more, whatever was read elsewhere meanwhile
        requestBlocks_ = sectorBlocks_;

    uint32_t done = 0;
    while (done < count) {
        cJob::IsCurrentStopRequested(); // throws a job out that was asked and did not stop

        const int64_t at = first + done;
        const auto intoSector = static_cast<uint32_t>(at % sectorBlocks_);
        const bool isSuspect = suspectFirst_ <= at && at < suspectEnd_;
        // Taking off intoSector lets a request end at a sector's end: with sectors of 8 blocks, a
        // suspect block 13 is asked for with 14 and 15 only.
        const uint32_t most = (isSuspect ? sectorBlocks_ : requestBlocks_) - intoSector;
        const bool withCare = isSuspect || requestBlocks_ < mostBlocks_;
        const uint32_t asked = std::min(count - done, most);
        const sAnswer answer = request(at, buffer + size_t{done} * kBlockSize, asked, withCare);
        done += answer.blocks;
        if (isSuspect)
            suspectFirst_ = first + done;
        if (first <= failedAt_ && failedAt_ < first + done)
            failedAt_ = INT64_MAX; // this time it came
        if (answer.blocks > 0) {
            LeaveBadArea(device);
            lastGood_ = first + done - 1;
        }

        if (answer.blocks == asked) {
            requestBlocks_ = std::min(mostBlocks_, 2 * requestBlocks_);
            continue;
        }
        // A short answer without an error is no bad sector: the rest is asked for again, unless
        // nothing came at all.
        if (answer.error == 0) {
            if (answer.blocks == 0)
                break;
            DispatchGlobalEvent(sPartialRead(device, at, asked, answer.blocks, answer.protocol, 0));
            continue;
        }
        // An error in a request across several sectors does not tell which one is bad, so its rest
        // becomes suspect and the loop asks again by sectors. Within one sector the failure is
        // found.
        const bool isFound = answer.isGone || intoSector + asked <= sectorBlocks_;
        if (isFound)
            RememberFailure(device, first + done, answer);
        // The blocks of a device that is gone may be good, so none are given up.
        if (isFound && !answer.isGone)
            PassOver(device, disk, first + done, request);
        requestBlocks_ = sectorBlocks_;
        suspectFirst_ = first + done;
        suspectEnd_ = isFound ? 0 : at + asked;
        if (isFound)
            break;
    }
    return done;
}

uint32_t cCarefulReader::ReadOnce(int64_t first, uint8_t *buffer, uint32_t count, const cRequest &request)
{
    uint32_t done = 0;
    for (uint32_t asked = 0, got = 0; got == asked && done < count; done += got) {
        asked = std::min(count - done, mostBlocks_);
        // With care, for the system's cache would ask again.
        got = request(first + done, buffer + size_t{done} * kBlockSize, asked, true).blocks;
        if (got < asked) {
            // Nothing is repeated here; a later Read goes through this rest sector by sector.
            suspectFirst_ = first + done + got;
            suspectEnd_ = first + done + asked;
        }
    }
    return done;
}

void cCarefulReader::RememberFailure(const cBaseIO &device, int64_t block, const sAnswer &answer)
{
    const bool isNewRun = block < runFirst_ || block > runEnd_;
    const int64_t sectorEnd = (block / sectorBlocks_ + 1) * sectorBlocks_;
    failedAt_ = block;
    runFirst_ = isNewRun ? block : runFirst_;
    runEnd_ = isNewRun ? sectorEnd : std::max(runEnd_, sectorEnd);
    // With physicalBlocks_ 8 and sectorBlocks_ 1, failures from block 16 to 23 make a run of 8
    // that ends at 24, and from then on 8 blocks are asked for together.
    if (runEnd_ - runFirst_ >= physicalBlocks_ && runEnd_ % physicalBlocks_ == 0) // a whole one was lost
        sectorBlocks_ = std::max(sectorBlocks_, physicalBlocks_);
    if (isNewRun)
        DispatchGlobalEvent(sReadFailed(device, block, answer.protocol, answer.error));
}

bool cCarefulReader::StillReads(const cRequest &request) const
{
    std::vector<uint8_t> block(kBlockSize);
    // Reads the last good block again, to tell a bad area from a disk that fails everywhere. A
    // negative lastGood_ counts as yes.
    return lastGood_ < 0 || request(lastGood_, block.data(), 1, true).blocks == 1;
}

void cCarefulReader::PassOver(const cBaseIO &device, const void *disk, int64_t block, const cRequest &request)
{
    // An array asks a disk only for its own stripes, and for few blocks of those that it can rebuild, so an
    // area may have gaps.
    if (block < areaEnd_ || block - areaEnd_ > kLongestStep)
        LeaveBadArea(device);
    const bool isArea = lostInArea_ >= kAskedSingly && StillReads(request);
    // An eighth of what the area has cost so far: 800 lost blocks give a step of 100. Otherwise
    // the step is 1, which the next line extends to the sector's end.
    const int64_t step = isArea ? std::min(lostInArea_ / 8, kLongestStep) : 1;
    const int64_t sector =
        cDiskWait::HasBeenSlow(disk) ? std::max(sectorBlocks_, physicalBlocks_) : sectorBlocks_;
    const int64_t end =
        std::min(std::max(block + step, (block / sector + 1) * sector), device.GetBlockCount());
    if (!cDiskWait::GiveUpBlocks(disk, block / sector * sector, end))
        return;
    if (lostInArea_ == 0)
        areaFirst_ = block;
    lostInArea_ += end - block;
    areaEnd_ = end;
    // A failure right behind the step then continues the run and is not reported as a new one.
    runEnd_ = std::max(runEnd_, end);
}

void cCarefulReader::LeaveBadArea(const cBaseIO &device)
{
    // The count is reset with the test, so an area is reported once, and one of 32 blocks or fewer
    // not at all.
    if (std::exchange(lostInArea_, 0) > kAskedSingly)
        DispatchGlobalEvent(sPassedOver(device, areaFirst_, areaEnd_ - areaFirst_));
}

} // namespace tessaro
