// Reads on a thread aside, so that a job hears the request to stop even when the disk hangs. The thread is
// kept from one read to the next: on a busy machine a new one would have to wait for its turn each time.

#pragma once

#include "base/job.h"
#include "fs/core/obj_handle_io_target.h"

namespace tessaro {

class cAsideReader {
public:
    // Has to own all that it reads through: the last read may be left behind.
    explicit cAsideReader(cReadAt readAt);
    cAsideReader(const cAsideReader &) = delete;
    cAsideReader &operator=(const cAsideReader &) = delete;
    ~cAsideReader();

    // As the other one does it, with bad sectors ending the read. Nothing comes when the job is asked to
    // stop.
    size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer);

private:
    struct sShared;

    const std::shared_ptr<sShared> shared_;
    bool isReading_ = false; // also after a read was left behind
};

} // namespace tessaro
