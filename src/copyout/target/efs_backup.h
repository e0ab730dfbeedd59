// Files that Windows has encrypted. Without the person's keys nobody can read them, so they are saved in the
// form in which Windows itself backs them up: restored there, for the same person, they can be opened again.

#pragma once

#include "fs/core/fs_object.h"
#include "fs/core/object_handle.h"

#include <memory>
#include <optional>

namespace tessaro {

// What the opened data of such a file consists of.
struct sEfsLayout {
    uint64_t keysLength = 0; // of the metadata that it begins with; 0 when the file is not encrypted
    uint64_t dataOffset = 0; // where the encrypted data begins
};
// Nothing for an encrypted file whose keys are not where they should be.
std::optional<sEfsLayout> GetEfsLayout(const cFSObject &object, const cObjectHandle &data);

// The backup, made while it is read.
class cEFSFileDataFeed : public cObjectHandle {
public:
    // The volume is a view whose first byte is the volume's: behind the end of the file the last encrypted
    // sector goes on.
    cEFSFileDataFeed(std::unique_ptr<cObjectHandle> file, const sEfsLayout &layout,
                     std::shared_ptr<cBaseIO> volume);

    uint64_t GetSize() const override;
    size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer) override;
    std::unique_ptr<cObjectHandle> Clone() const override;

private:
    size_t ReadPart(uint64_t offset, std::span<uint8_t> buffer);
    size_t ReadData(uint64_t offset, std::span<uint8_t> buffer);

    std::unique_ptr<cObjectHandle> file_;
    const sEfsLayout layout_;
    std::shared_ptr<cBaseIO> volume_;
    uint64_t dataSize_;
    uint64_t paddedSize_; // in whole sectors
};

std::unique_ptr<cObjectHandle> MakeEfsBackup(const cFSObject &object, std::unique_ptr<cObjectHandle> data,
                                             const sEfsLayout &layout);

} // namespace tessaro
