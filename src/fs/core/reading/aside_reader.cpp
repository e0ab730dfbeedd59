#include "fs/core/reading/aside_reader.h"

#include <algorithm>
#include <thread>

namespace tessaro {

// The caller's until it signals, then the thread's until that answers.
struct cAsideReader::sShared {
    explicit sShared(cReadAt read) : readAt(std::move(read)) {}

    void Serve()
    {
        const cEndAtBadSectors shortly;
        while (asked.Wait() && !isOver) {
            try {
                bytes.resize(std::max(bytes.size(), length));
                count = readAt(offset, std::span(bytes).first(length));
            } catch (const std::exception &) { // a damaged file, or out of memory
                count = 0;
            }
            answered.Signal();
        }
    }

    const cReadAt readAt;
    uint64_t offset = 0;
    size_t length = 0;
    std::vector<uint8_t> bytes; // the caller's buffer may be gone before they come
    size_t count = 0;
    std::atomic<bool> isOver = false;
    cSignal asked;
    cSignal answered;
};

cAsideReader::cAsideReader(cReadAt readAt) : shared_(std::make_shared<sShared>(std::move(readAt)))
{
    std::thread([shared = shared_] { shared->Serve(); }).detach();
}

cAsideReader::~cAsideReader()
{
    shared_->isOver = true;
    shared_->asked.Signal();
}

size_t cAsideReader::ReadAt(uint64_t offset, std::span<uint8_t> buffer)
{
    if (isReading_ && !shared_->answered.Wait())
        return 0;
    shared_->offset = offset;
    shared_->length = buffer.size();
    isReading_ = true;
    shared_->asked.Signal();
    if (!shared_->answered.Wait())
        return 0;
    isReading_ = false;
    std::copy_n(shared_->bytes.begin(), shared_->count, buffer.begin());
    return shared_->count;
}

} // namespace tessaro
