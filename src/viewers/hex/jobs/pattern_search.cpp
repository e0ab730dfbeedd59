/*
 * Finds a byte pattern in a data source, forwards or backwards, at each position or at fixed
 * steps. ScanForPattern turns the range into evenly spaced candidates, reads them in chunks and
 * lets ScanChunk report the hits through a callback. cFindPatternChild runs that in a job: Start
 * fills the members that Run reads, Run collects the hits in found_, and HandleAction posts found_
 * once the job has finished.
 */
#include "viewers/hex/jobs/pattern_search.h"

namespace tessaro {
namespace {

constexpr int64_t kChunkSize = 0x100000;
constexpr int64_t kLongestReadStep = 65536; // what lies between candidates further apart is not read

// Positions at equal distances.
struct sCandidates {
    int64_t first = 0;
    int64_t step = 1;
    int64_t count = 0;
};

sCandidates FindCandidates(const sHexSearchRecord &search, int64_t first, int64_t end, int64_t size)
{
    const auto length = int64_t(search.pattern.GetLength());
    if (length == 0 || length > end - first)
        return {};
    if (search.blockStep == 0)
        return {first, 1, std::min(end, size) - length - first + 1};

    const int64_t step = search.blockStep;
    // Leads to the first k x step + offset at or after `first`. With step 512, offset 10 and first
    // 1000 the shortfall is 10 - 488 = -478, so the distance is 34 and the search begins at 1034 =
    // 2 x 512 + 10.
    const int64_t shortfall = search.offsetInBlock - first % step;
    const int64_t distance = shortfall < 0 ? shortfall + step : shortfall;
    const int64_t room = std::min(end - 1, size - length) - first;
    return distance > room ? sCandidates{}
                           : sCandidates{first + distance, step, (room - distance) / step + 1};
}

// The bytes begin at the first candidate and end with the last one's pattern.
bool ScanChunk(const sHexSearchRecord &search, const sCandidates &chunk, cByteView bytes,
               const std::function<bool(int64_t)> &onHit)
{
    const cBytePattern &pattern = search.pattern;
    if (chunk.step > 1) {
        for (int64_t i = 0; i < chunk.count; ++i) {
            const int64_t at = (search.isForward ? i : chunk.count - 1 - i) * chunk.step;
            if (pattern.Matches(bytes.Sub(uint64_t(at))) && onHit(chunk.first + at))
                return true;
        }
        return false;
    }
    int64_t start = chunk.first;
    while (const auto at = search.isForward ? pattern.FindFirst(bytes) : pattern.FindLast(bytes)) {
        if (onHit(start + int64_t(*at)))
            return true;
        // Forwards just the bytes up to and including the hit's first are dropped, so overlapping
        // hits are found. Backwards the view is cut so that the next hit must begin earlier: after
        // a pattern of 2 bytes at 2, 3 bytes stay, and `start` does not move.
        bytes = search.isForward ? bytes.Sub(*at + 1) : bytes.Sub(0, *at + pattern.GetLength() - 1);
        start += search.isForward ? int64_t(*at) + 1 : 0;
    }
    return false;
}

} // namespace

bool ScanForPattern(cProgressNotifyTarget &progress, const sHexSearchRecord &search,
                    cRawGridDataProvider &source, int64_t first, int64_t end,
                    const std::function<bool(int64_t)> &onHit)
{
    const sCandidates all = FindCandidates(search, first, end, source.GetSize());
    const int64_t mostInChunk = all.step > kLongestReadStep ? 1 : kChunkSize / all.step;
    std::vector<uint8_t> buffer;
    for (int64_t done = 0; done < all.count;) {
        const int64_t count = std::min(mostInChunk, all.count - done);
        // Backwards the chunk at the end of the range comes first.
        const int64_t before = search.isForward ? done : all.count - done - count;
        const sCandidates chunk{all.first + before * all.step, all.step, count};
        // A chunk reaches to the end of its last candidate's pattern, so a hit across the border
        // of two chunks is found, and only once, since each candidate belongs to one chunk.
        buffer.resize(size_t((count - 1) * all.step) + search.pattern.GetLength());
        if (ScanChunk(search, chunk, {buffer.data(), source.Read(chunk.first, buffer)}, onHit))
            return true;
        done += count;
        if (!progress.ReportPercent(100.0 * double(done) / double(all.count)))
            break;
    }
    return false;
}

bool cFindPatternChild::Start(std::u16string_view title, sHexSearchRecord search,
                              std::unique_ptr<cRawGridDataProvider> source, int64_t first, int64_t end)
{
    Stop();
    search_ = std::move(search);
    source_ = std::move(source);
    first_ = first;
    end_ = end;
    found_ = std::make_shared<cFoundPatAction>();
    return source_ && cBasicProgressChild::Start(title);
}

int cFindPatternChild::Run()
{
    // With mostHits 0 the first hit already satisfies 1 >= 0 and ends the scan.
    const int most = search_.mostHits < 0 ? kMostHits : std::min(search_.mostHits, kMostHits);
    found_->wasStopped = true; // stays so when the job is thrown out
    ScanForPattern(*this, search_, *source_, first_, end_, [&](int64_t position) {
        found_->hits.push_back(position);
        return std::ssize(found_->hits) >= most;
    });
    found_->wasStopped = IsStopRequested();
    return 0;
}

bool cFindPatternChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin != this || action.kind != kFinished)
        return cBasicProgressChild::HandleAction(origin, action);
    // The job must be over before its source goes and found_ is handed on.
    Stop();
    source_.reset();
    return !found_ || PostAction(std::move(found_));
}

} // namespace tessaro
