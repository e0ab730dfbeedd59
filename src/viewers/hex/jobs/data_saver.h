// Copying a range of a data source into a file, into fragments or into an image.

#pragma once

#include "io/streams/file_io_target.h"
#include "viewers/hex/data/data_source.h"
#include "viewers/hex/jobs/basic_progress_child.h"

namespace tessaro {

enum class eSaved { Done = 0, NoTarget = 1, ReadFailed = 3, WriteFailed = 4, Stopped = 5 };

// As much of the range as there is. A bad sector ends it, and what was written stays.
eSaved CopyRange(cRawGridDataProvider &source, int64_t start, int64_t length, cFileIOTarget &target,
                 cProgressNotifyTarget &progress);

struct sSaveOrder {
    std::unique_ptr<cFileIOTarget> target;
    int64_t start = 0;
    int64_t length = 0;
};

// Runs one save at a time, on what it is given to keep, and closes the target.
class cBoundDataSaver : public cBasicProgressChild {
public:
    ~cBoundDataSaver() override { Stop(); }

    bool Start(std::u16string_view title, std::unique_ptr<cRawGridDataProvider> source, sSaveOrder order);
    // After kFinished.
    eSaved GetResult() const { return result_; }

private:
    int Run() override;

    std::unique_ptr<cRawGridDataProvider> source_;
    sSaveOrder order_;
    std::atomic<eSaved> result_ = eSaved::NoTarget;
};

} // namespace tessaro
