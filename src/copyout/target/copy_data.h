// Moves the data of an object into a file of this machine. Holes stay holes where the target can have them.

#pragma once

#include "base/job.h"
#include "copyout/copy_result.h"
#include "fs/core/fs_object.h"
#include "fs/core/object_handle.h"
#include "platform/files.h"

#include <cstdint>
#include <span>
#include <vector>

namespace tessaro {

class cDataCopier {
public:
    // Longer data moves in pieces of this size, with a report after each.
    static constexpr size_t kPiece = 0xC0000;

    // A tolerant one puts a marker in the place of every 512 bytes that cannot be read: "*BadData IsHere*"
    // and zeros. Otherwise they end the copy.
    explicit cDataCopier(bool isTolerant) : isTolerant_(isTolerant), buffer_(kPiece) {}

    // The object is the one whose data it is. A false report ends the copy.
    eCopyResult Copy(const cFSObject &object, cObjectHandle &data, platform::cFile &target,
                     cProgressNotifyTarget &progress);
    // Of the last copy. Holes are not read: they are zeros because the file says so.
    bool HasReadZerosOnly() const { return found_ == eFound::Zeros; }

private:
    struct sRead {
        size_t bytes;
        eCopyResult result;
    };
    eCopyResult CopyRange(const cFSObject &object, cObjectHandle &data, uint64_t offset, uint64_t end,
                          platform::cFile &target, cProgressNotifyTarget &progress);
    sRead ReadPiece(const cFSObject &object, cObjectHandle &data, uint64_t offset, size_t length,
                    cProgressNotifyTarget &progress);

    const bool isTolerant_;
    std::vector<uint8_t> buffer_;
    enum class eFound { Nothing, Zeros, Content } found_ = eFound::Nothing;
};

} // namespace tessaro
