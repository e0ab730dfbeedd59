// The threads on which the workers of a scan examine what was read. All of them see the same bytes at the
// same time; each worker stays on one thread.
//
// A worker that does not come back from its sectors is set aside: the others go on without it. Its thread can
// neither be joined nor torn down, so it keeps what it works on (the worker, the sectors and the memory they
// lie in) until the call returns, be it after the end of the scan.

#pragma once

#include "scan/core/scan_reader.h"
#include "scan/core/scan_worker.h"

#include <chrono>
#include <functional>
#include <memory>
#include <vector>

namespace tessaro {

class cVRFSUniScanWorkerThread;

class cVRFSUniScanWorkerThreadPool {
public:
    struct sMember {
        eFsType type;
        int loadWeight;
        std::shared_ptr<cVRFSUniScanWorker> worker;
    };

    // How long a worker may take for one window, and how long when the person wants the scan to end.
    struct sPatience {
        std::chrono::milliseconds usual = std::chrono::seconds(300);
        std::chrono::milliseconds atTheEnd = cJob::kPatience;
    };

    // As many threads as there are processors to spare, or as told; never more than workers.
    cVRFSUniScanWorkerThreadPool(std::vector<sMember> members, int threadCount, cScanErrorSink *errors,
                                 sPatience patience);
    ~cVRFSUniScanWorkerThreadPool();

    // Shows the sectors to every worker, and returns when all have seen them. Asks every now and then whether
    // the scan is to go on. Answers which workers were set aside; as long as they hang, so does the window.
    std::vector<eFsType> Scan(const std::shared_ptr<const sScanWindow> &window,
                              const std::function<bool()> &goesOn);

private:
    // Gives each worker, heaviest first, to the thread that has the least to do.
    static std::vector<std::vector<sMember>> ShareOut(std::vector<sMember> members, size_t threadCount);

    void ReportStuck(const sMember &member, const sScanWindow &window) const;

    std::vector<std::shared_ptr<cVRFSUniScanWorkerThread>> threads_;
    cScanErrorSink *errors_;
    sPatience patience_;
};

} // namespace tessaro
