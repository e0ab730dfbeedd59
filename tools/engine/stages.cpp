/*
 * Measures time and bytes read for named stages, of which at most one runs at a time. Beginning a
 * stage closes the running one and notes the clock and the byte counter; closing adds the
 * differences to the stage's totals.
 */
#include "stages.h"

#include "base/text/format.h"
#include "platform/machine.h"

#include <algorithm>
#include <cstdio>
#include <fstream>

namespace tessaro::engine {
namespace {

// What this process has read from files and devices until now.
uint64_t BytesRead()
{
    // The first line is a label and the count of bytes that read calls returned. Where it cannot
    // be read, the count stays 0.
    std::ifstream counters("/proc/self/io");
    std::string name;
    uint64_t bytes = 0;
    counters >> name >> bytes;
    return bytes;
}

} // namespace

void cStages::Begin(const char *name)
{
    End();
    const auto found = std::ranges::find(stages_, name, &sStage::name);
    // Taken before push_back, which invalidates the iterator; for a new name it equals the old
    // size, the index of the entry about to be added.
    current_ = static_cast<size_t>(found - stages_.begin());
    if (found == stages_.end())
        stages_.push_back({name});
    startedAt_ = platform::MonotonicMicroseconds();
    bytesBefore_ = BytesRead();
}

void cStages::End()
{
    if (current_ >= stages_.size())
        return;
    stages_[current_].microseconds += platform::MonotonicMicroseconds() - startedAt_;
    stages_[current_].bytes += BytesRead() - bytesBefore_;
    current_ = SIZE_MAX;
}

void cStages::Print()
{
    End();
    std::string line;
    for (const sStage &stage : stages_)
        line += FormatText("%s\"%s\": {\"seconds\": %.3f, \"bytes\": %llu}", line.empty() ? "" : ", ",
                           stage.name, static_cast<double>(stage.microseconds) / 1e6, stage.bytes);
    std::fprintf(stderr, "{%s}\n", line.c_str());
}

} // namespace tessaro::engine
