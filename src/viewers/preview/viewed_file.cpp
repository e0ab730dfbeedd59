#include "viewers/preview/viewed_file.h"

#include "base/guards/aside.h"
#include "fs/core/reading/aside_reader.h"

namespace tessaro {
namespace {

// Makes each read of another handle on a thread aside. The job marks bad sectors one by one, and hears a stop
// between two.
class cAsideHandle : public cObjectHandle {
public:
    explicit cAsideHandle(const std::shared_ptr<cObjectHandle> &handle)
        : size_(handle->GetSize()), reader_(std::bind_front(&cObjectHandle::ReadAt, handle))
    {
    }

    uint64_t GetSize() const override { return size_; }
    std::unique_ptr<cObjectHandle> Clone() const override { return nullptr; }
    size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer) override
    {
        return reader_.ReadAt(offset, buffer);
    }

private:
    const uint64_t size_;
    cAsideReader reader_;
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
