// The threads that read the members of one array at the same time, one for each member.

#pragma once

#include "io/raid/raid_io.h"

#include <functional>
#include <map>

namespace tessaro {

class cIONodePool {
public:
    using cRead = std::function<void(sIORequest &request)>;

    cIONodePool();
    ~cIONodePool();

    // The requests of one member run in their order, on its thread, which starts when it is first needed.
    // Returns only when all have ended, also in a job that is asked to stop: they write to the caller's
    // memory.
    void ReadRequests(std::span<sIORequest> requests, const cRead &read);

private:
    class cIONode;

    std::map<int32_t, std::unique_ptr<cIONode>> nodes_;
};

} // namespace tessaro
