// Whether a file that a scan found begins as its name promises.
//
// The scan has noted what begins at most sectors. The others, and those where an SSD may have erased a
// deleted file, are read only for the rows in sight, and behind the list's back: on a worn disk each read may
// take seconds.

#pragma once

#include "base/job.h"
#include "fs/core/vfs.h"
#include "rawdetect/header_storage.h"

#include <deque>
#include <set>

namespace tessaro {

class cIRawDetect;

enum class eForecast { Unknown, Fits, Differs, Zeros, None };

struct sForecast {
    eForecast state = eForecast::None;
    std::optional<uint64_t> unreadSector{}; // of the scanned range; cForecastJob can tell the state from it
};
// Reads nothing.
sForecast LookUpForecast(const cFSObject &object);

// Reads through a device of its own, so nobody has to wait for it before the file system goes.
class cForecastJob final : public cJob {
public:
    struct sRequest {
        int row;
        uint64_t sector;
        _guardchar<char16_t> name;
        bool wasDeleted;
    };
    struct sAnswer {
        int row;
        eForecast state;
    };

    // Called on the job's thread after each answer.
    explicit cForecastJob(std::function<void()> onAnswer) : onAnswer_(std::move(onAnswer)) {}
    ~cForecastJob() override { Stop(); }

    // In place of those that still wait. All requests between two resets are for the same file system.
    void Request(const cVFS &fileSystem, std::deque<sRequest> requests);
    std::vector<sAnswer> TakeAnswers();
    // No answer to an earlier request will come.
    void Reset();

private:
    struct sSource {
        std::unique_ptr<cBaseIO> device;
        uint64_t firstBlock;
        std::shared_ptr<cIRawUniStorage> headers;
    };

    int Run() override;
    bool AnswerNext(cIRawDetect &detector);
    static eForecast DetectContent(cIRawDetect &detector, const sSource &source, const sRequest &request);

    const std::function<void()> onAnswer_;
    cSignal woken_;

    std::mutex mutex_; // for what follows
    std::shared_ptr<sSource> source_;
    std::deque<sRequest> requests_;
    std::set<int> begunRows_;
    std::vector<sAnswer> answers_;
};

} // namespace tessaro
