// For tests that walk through the first two steps, and a disk to do it with.

#pragma once

#include "app/steps/disk/sel_disk_grid.h"
#include "app/steps/partition/parts_bar_child.h"
#include "gui/controls/labels/check_box_child.h"
#include "support/app/wizard_fixture.h"

#include <cstring>
#include <thread>

namespace tessaro {

// As long as a test likes: zeros follow its content. All clones are one disk.
class cLongDisk : public cBaseIO {
public:
    static constexpr int64_t kTerabyte = int64_t{1} << 31;

    struct sState {
        std::atomic<bool> isGone = false;
        std::atomic<int> millisecondsPerRead = 0;
        std::atomic<int> slowReads = 0;    // that have begun
        std::atomic<int64_t> furthest = 0; // block of the last read of a megabyte or more
    };

    cLongDisk(int64_t blocks, std::unique_ptr<cBaseIO> content = nullptr, int64_t reported = 0)
        : blocks_(blocks), reported_(reported ? reported : blocks), content_(std::move(content))
    {
        SetPath(u"/images/long.img");
    }

    std::shared_ptr<sState> state = std::make_shared<sState>();

    std::unique_ptr<cBaseIO> Clone() const override
    {
        auto clone = std::make_unique<cLongDisk>(blocks_, content_ ? content_->Clone() : nullptr, reported_);
        clone->state = state;
        return clone;
    }
    bool IsSameSource(const cBaseIO &other) const override
    {
        const auto *disk = dynamic_cast<const cLongDisk *>(&other);
        return disk && disk->state == state;
    }
    bool IsGone() const override { return state->isGone; }
    int64_t GetBlockCount() const override { return blocks_; }
    int64_t GetReportedBlockCount() const override { return reported_; }
    eIOKind GetIOKind() const override { return eIOKind::DiskImage; }

private:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/) override
    {
        if (const int milliseconds = state->millisecondsPerRead) {
            ++state->slowReads;
            std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
        }
        if (state->isGone)
            return 0;
        if (count >= 2048)
            state->furthest = first;
        std::memset(buffer, 0, size_t{count} * kBlockSize);
        if (content_)
            content_->ReadBlocksAt(first, buffer, count);
        return count;
    }

    const int64_t blocks_;
    const int64_t reported_;
    const std::unique_ptr<cBaseIO> content_;
};

class FirstSteps : public Wizard {
protected:
    // These wait until the list is shown.
    void ClickDisk(int index)
    {
        cSelDiskGrid &grid = Find<cSelDiskGrid>();
        const sRect cell = Call([&] { return grid.GetCellRect(index).value(); });
        Click(grid, sPoint{cell.left + 40, cell.top + 40});
        WaitFor([&] { return grid.GetCursor() == index; });
    }
    void ChooseDisk(int index, bool skipsScan = false)
    {
        ClickDisk(index);
        if (skipsScan)
            Click(Find<cCheckBoxChild>());
        Click(Find<cNVWBtButton>());
    }

    sPoint MiddleOfSegment(int index)
    {
        cPartsBarChild &bar = Find<cPartsBarChild>();
        return Call([&] {
            const cPartsBarChild::sSegment &segment = bar.GetSegments().at(size_t(index));
            return sPoint{segment.x + segment.width / 2 - bar.GetScrollX(), 10};
        });
    }
    void ClickSegment(int index) { Click(Find<cPartsBarChild>(), MiddleOfSegment(index)); }

    // The way back, in the header of the step that is shown.
    void ClickBack()
    {
        Click(*Call([&] { return GetForm().GetStep(GetForm().GetCurrentStep()).GetBackButton(); }));
    }
};

} // namespace tessaro
