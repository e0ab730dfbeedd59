#include "scan/core/scan_reader.h"

#include "platform/in_time.h"
#include "storage/part_record.h"

namespace tessaro {

cScanReader::cScanReader(const sPartRecord &source, cScanPlan plan) : source_(source), plan_(std::move(plan))
{
}

std::shared_ptr<const sScanWindow> cScanReader::ReadWindow()
{
    for (;;) {
        if (reader_) {
            while (const cAsyncIO::sChunk *chunk = reader_->WaitChunk()) {
                if (auto window = MakeWindow(*chunk); !window->chunks.empty())
                    return window;
            }
            if (position_ < stretch_.End())
                return nullptr;
        }
        stretch_ = plan_.NextStretch(position_);
        if (stretch_.count == 0) {
            position_ = plan_.GetSectorCount();
            reader_ = nullptr; // lets the disks tell the log of a bad area at their end
            return nullptr;
        }
        if (!reader_) {
            reader_ = std::make_shared<cAsyncIO>();
            if (!reader_->Open(*source_.GetIO()))
                return nullptr;
            reader_->SetTolerant(true);
        }
        reader_->Start(static_cast<int64_t>(source_.GetFirstBlock() + stretch_.first),
                       static_cast<int64_t>(stretch_.count));
    }
}

void cScanReader::LeaveWindow()
{
    constexpr std::chrono::milliseconds kPatience{500};
    if (!reader_)
        return;
    platform::AskInTime(kPatience, [reader = std::exchange(reader_, nullptr)]() mutable {
        reader->GiveUpRun();
        reader.reset();
        return true;
    });
}

double cScanReader::GetPercent() const
{
    return 100.0 * static_cast<double>(position_) /
           static_cast<double>(std::max<uint64_t>(plan_.GetSectorCount(), 1));
}

std::shared_ptr<const sScanWindow> cScanReader::MakeWindow(const cAsyncIO::sChunk &chunk)
{
    auto window = std::make_shared<sScanWindow>();
    window->memory = reader_;
    const uint64_t first = static_cast<uint64_t>(chunk.first) - source_.GetFirstBlock();
    const uint64_t end = first + chunk.count;
    for (uint64_t at = first;;) {
        const sSectorRun run = plan_.NextRun(at, end + chunk.lookAhead);
        if (run.count == 0 || run.first >= end)
            break;
        const uint64_t skipped = run.first - first;
        const auto count = static_cast<uint32_t>(std::min(run.End(), end) - run.first);
        window->chunks.emplace_back(chunk.data + skipped * kBlockSize, run.first, count,
                                    static_cast<uint32_t>(run.count - count), chunk.readMap, skipped);
        at = run.End();
    }
    position_ = end;
    unreadable_ += chunk.unreadable;
    return window;
}

} // namespace tessaro
