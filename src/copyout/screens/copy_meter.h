// How far a copy has come: a bar for the current file and, when the total is known, one for all of it with
// the times below.
//
//   [=========          ]
//   [===                ]
//   Started: ...   Remaining size: ...   Completion time estimate: ...

#pragma once

#include "base/date_time.h"
#include "gui/core/child_element.h"

namespace tessaro {

class cProgressChild;
class cStaticElement;

// When a copy will end that has done so many parts of 10,000 in that time. An early guess is given to five
// minutes, a later one to the minute. The times are local.
cDateTime EstimateCompletion(uint32_t startTime, uint64_t elapsedMilliseconds, uint64_t parts);

// Uses the texts of the copy panel that it stands in.
class cCopyMeter : public cChildElement {
public:
    cCopyMeter();

    // On the UI thread, before the copy begins.
    void Start(bool showsTotal);
    // What earlier parts of the same copy had to do, before the next one begins.
    void SetBytesBefore(uint64_t bytes) { bytesBefore_ = bytes; }
    int GetWantedHeight(int width) const;

    // On the thread of the copy.
    void SetTotal(uint64_t bytes);
    void ShowProgress(double percentOfFile, uint64_t doneBytes);
    void EndFile(uint64_t doneBytes);

private:
    void OnResized() override;
    void ShowTotal(uint64_t doneBytes);
    void ShowRemaining(uint64_t bytes);

    cProgressChild &fileBar_;
    cProgressChild &totalBar_;
    cStaticElement &started_;
    cStaticElement &remaining_;
    cStaticElement &estimate_;

    bool showsTotal_ = false;
    uint64_t totalBytes_ = 1;
    uint64_t bytesBefore_ = 0;
    uint32_t startTime_ = 0;
    uint64_t startMicroseconds_ = 0;
    uint64_t lastTextMicroseconds_ = 0;
};

} // namespace tessaro
