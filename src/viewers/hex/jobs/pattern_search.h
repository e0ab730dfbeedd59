// Looking for a pattern in the bytes of a data source.

#pragma once

#include "base/byte_pattern.h"
#include "viewers/hex/data/data_source.h"
#include "viewers/hex/jobs/basic_progress_child.h"

#include <functional>

namespace tessaro {

struct sHexSearchRecord {
    cBytePattern pattern{};
    // With a step only the positions k x step + offset are tried.
    int64_t blockStep = 0;
    int64_t offsetInBlock = 0;
    bool isForward = true;
    _guardchar<char16_t> label{}; // for the hits among the marked positions
    int mostHits = 0;             // 0 ends at the first and marks none; -1 for as many as may be
};

// Tells each hit in [first, end) in the order of the search, overlapping ones too, until `onHit` answers
// true; that is the answer then. Without a step all of a hit lies in the range, with one its start.
bool ScanForPattern(cProgressNotifyTarget &progress, const sHexSearchRecord &search,
                    cRawGridDataProvider &source, int64_t first, int64_t end,
                    const std::function<bool(int64_t)> &onHit);

// Runs one search at a time, on what it is given to keep.
class cFindPatternChild : public cBasicProgressChild {
public:
    static constexpr int kFound = 7; // cFoundPatAction
    static constexpr int kMostHits = 100'000;

    struct cFoundPatAction : cChildAction {
        cFoundPatAction() : cChildAction(kFound) {}

        std::vector<int64_t> hits; // in the order of the search
        bool wasStopped = false;
    };

    ~cFindPatternChild() override { Stop(); }

    bool Start(std::u16string_view title, sHexSearchRecord search,
               std::unique_ptr<cRawGridDataProvider> source, int64_t first, int64_t end);

private:
    int Run() override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    // The window may close during a search, for that leaves nothing half done.
    bool CanCloseSelf() override { return true; }

    sHexSearchRecord search_;
    std::unique_ptr<cRawGridDataProvider> source_;
    int64_t first_ = 0;
    int64_t end_ = 0;
    std::shared_ptr<cFoundPatAction> found_;
};

} // namespace tessaro
