// A file that a job is to look at: it has a file system of its own, so the explorer may go on with the other.
//
// The job never waits in the disk itself, but for a thread aside. So it hears the request to stop even when
// the disk hangs: the viewer closes at once, and the preview goes on to the next file.

#pragma once

#include "fs/core/vfs.h"

namespace tessaro {

class cFileIOTarget;

class cViewedFile : public std::enable_shared_from_this<cViewedFile> {
public:
    // Reads nothing. Null when the object has no file system, or that has no clone.
    static std::shared_ptr<cViewedFile> Of(const cFSObject &object)
    {
        std::unique_ptr<cVFS> clone = object.fileSystem ? object.fileSystem->Clone() : nullptr;
        return clone ? std::make_shared<cViewedFile>(object, std::move(clone)) : nullptr;
    }

    cViewedFile(cFSObject object, std::unique_ptr<cVFS> fileSystem)
        : fileSystem_(std::move(fileSystem)), object_(std::move(object))
    {
        object_.fileSystem = fileSystem_.get();
    }

    const cFSObject &GetObject() const { return object_; }
    // Null when it cannot be opened, and when the job is asked to stop.
    std::unique_ptr<cObjectHandle> Open();

private:
    std::unique_ptr<cVFS> fileSystem_;
    cFSObject object_;
};

// With its bad sectors marked. A read ends short when the job is asked to stop.
std::shared_ptr<cFileIOTarget> MakeStoppableStream(std::unique_ptr<cObjectHandle> handle);

} // namespace tessaro
