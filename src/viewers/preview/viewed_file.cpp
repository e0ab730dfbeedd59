#include "viewers/preview/viewed_file.h"

#include "base/guards/aside.h"
#include "fs/core/obj_handle_io_target.h"

#include <algorithm>
#include <mutex>

namespace tessaro {
namespace {

// Makes each read of another handle on a thread aside.
class cAsideHandle : public cObjectHandle {
public:
    explicit cAsideHandle(std::unique_ptr<cObjectHandle> handle) : size_(handle->GetSize())
    {
        shared_->handle = std::move(handle);
    }

    uint64_t GetSize() const override { return size_; }
    std::unique_ptr<cObjectHandle> Clone() const override { return nullptr; }

    size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer) override
    {
        const auto read = [shared = shared_, offset, length = buffer.size()] {
            const std::lock_guard lock(shared->mutex);
            const cEndAtBadSectors shortly; // the job marks them one by one, and hears a stop between two
            std::vector<uint8_t> bytes(length);
            bytes.resize(shared->handle->ReadAt(offset, bytes));
            return bytes;
        };
        const std::vector<uint8_t> bytes = CallAside(read).value_or(std::vector<uint8_t>());
        std::ranges::copy(bytes, buffer.begin());
        return bytes.size();
    }

private:
    struct sShared {
        std::mutex mutex; // a read that was left behind may still be going on
        std::unique_ptr<cObjectHandle> handle;
    };

    const uint64_t size_;
    const std::shared_ptr<sShared> shared_ = std::make_shared<sShared>();
};

} // namespace

std::unique_ptr<cObjectHandle> cViewedFile::Open()
{
    return CallAside([self = shared_from_this()] { return self->fileSystem_->OpenObject(self->object_); })
        .value_or(nullptr);
}

std::shared_ptr<cFileIOTarget> MakeStoppableStream(std::unique_ptr<cObjectHandle> handle)
{
    return cObjHandleIOTarget::Marking(std::make_unique<cAsideHandle>(std::move(handle)));
}

} // namespace tessaro
