// How long each stage of the work took and how much it read, as one line of JSON on standard error:
//
//   {"open": {"seconds": 0.012, "bytes": 81920}, "list": {...}}

#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace tessaro::engine {

class cStages {
public:
    // Ends the stage before. A name that comes again goes on where it was.
    void Begin(const char *name);
    void Print();

private:
    struct sStage {
        std::string name;
        uint64_t microseconds = 0;
        uint64_t bytes = 0;
    };

    void End();

    std::vector<sStage> stages_;
    size_t current_ = SIZE_MAX;
    uint64_t startedAt_ = 0;
    uint64_t bytesBefore_ = 0;
};

} // namespace tessaro::engine
