// Reads on threads aside, so that a job hears the request to stop even when the disk hangs.

#pragma once

#include "fs/core/obj_handle_io_target.h"

namespace tessaro {

class cAsideReader {
public:
    // Has to own all that it reads through: a read may be left behind. It is called once at a time.
    explicit cAsideReader(cReadAt readAt) : shared_(std::make_shared<sShared>(std::move(readAt))) {}

    // As the other one does it, with bad sectors ending the read. Nothing comes when the job is asked to
    // stop.
    size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer) const;

private:
    struct sShared {
        explicit sShared(cReadAt read) : readAt(std::move(read)) {}

        std::mutex mutex; // a read that was left behind may still be going on
        const cReadAt readAt;
        std::vector<uint8_t> bytes; // the caller's buffer may be gone before they come
    };

    std::shared_ptr<sShared> shared_;
};

} // namespace tessaro
