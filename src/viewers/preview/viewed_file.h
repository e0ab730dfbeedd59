// A file that a job is to look at: it has a file system of its own, so the explorer may go on with the other.

#pragma once

#include "fs/core/vfs.h"

namespace tessaro {

class cViewedFile {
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
    // Null when it cannot be opened.
    std::unique_ptr<cObjectHandle> Open() { return fileSystem_->OpenObject(object_); }

private:
    std::unique_ptr<cVFS> fileSystem_;
    cFSObject object_;
};

} // namespace tessaro
