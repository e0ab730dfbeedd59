/*
 * Copies a range of a data source into a file, 64 KB at a time, in a job that shows its progress.
 * Start hands the source and the order to Run through members; Run moves them out, calls
 * CopyRange, closes the target and leaves the outcome in result_.
 */
#include "viewers/hex/jobs/data_saver.h"

namespace tessaro {

eSaved CopyRange(cRawGridDataProvider &source, int64_t start, int64_t length, cFileIOTarget &target,
                 cProgressNotifyTarget &progress)
{
    constexpr int64_t kChunkSize = 65536;
    if (!target.IsOpen() || !target.Seek(0))
        return eSaved::NoTarget;
    length = std::min(length, source.GetSize() - start);
    std::vector<uint8_t> chunk;
    for (int64_t done = 0; done < length;) {
        chunk.resize(size_t(std::min(kChunkSize, length - done)));
        if (!source.ReadStrictly(start + done, chunk))
            return cJob::IsCurrentStopRequested() ? eSaved::Stopped : eSaved::ReadFailed;
        if (!target.WriteExact(chunk))
            return eSaved::WriteFailed;
        done += std::ssize(chunk);
        // A stop that comes with the last chunk is ignored, for by then the whole range is
        // written.
        if (!progress.ReportPercent(100.0 * double(done) / double(length)) && done < length)
            return eSaved::Stopped;
    }
    return eSaved::Done;
}

bool cBoundDataSaver::Start(std::u16string_view title, std::unique_ptr<cRawGridDataProvider> source,
                            sSaveOrder order)
{
    Stop();
    result_ = eSaved::WriteFailed; // stays so when the job does not start, or is thrown out
    source_ = std::move(source);
    order_ = std::move(order);
    return source_ && order_.target && cBasicProgressChild::Start(title);
}

int cBoundDataSaver::Run()
{
    const std::unique_ptr<cRawGridDataProvider> source = std::move(source_);
    const sSaveOrder order = std::move(order_);
    const eSaved copied = CopyRange(*source, order.start, order.length, *order.target, *this);
    // Close stands first so that it runs after a failed copy too. If it fails after a full copy,
    // result_ keeps the WriteFailed from Start.
    if (order.target->Close() || copied != eSaved::Done)
        result_ = copied;
    return int(result_.load());
}

} // namespace tessaro
