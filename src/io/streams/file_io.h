// A file of this machine as a stream.

#pragma once

#include "base/host_files.h"
#include "io/streams/file_io_target.h"

namespace tessaro {

class cFileIO : public cFileIOTarget {
public:
    using eAccess = platform::cFile::eAccess;

    cFileIO() = default;
    // Takes over a file that is open already.
    cFileIO(platform::cFile file, std::u16string_view path) : file_(std::move(file)), path_(path) {}

    bool Open(std::u16string_view path, eAccess access);
    // Makes the file for reading and writing; one that is there is emptied.
    bool Create(std::u16string_view path);
    // What was last opened or made, also after Close.
    const _guardchar<char16_t> &GetPath() const { return path_; }

    bool IsOpen() const override { return file_.IsOpen(); }
    uint64_t GetSize() const override;
    size_t Read(std::span<uint8_t> buffer) override;
    size_t Write(cByteView data) override;
    // A position beyond the end is fine: reading there gives nothing, writing fills the gap with zeros.
    bool Seek(uint64_t position) override;
    // Also moves to the new end.
    bool SetSize(uint64_t size) override;
    bool Close() override;

    // As SetFileTimes does.
    bool SetTimes(uint32_t modified, uint32_t accessed);
    // The time of the last change, in UTC.
    bool SetFileDateTime(const cDateTime &modified);

    // Keeps these bytes of a file that is open for writing from all others who ask for them, until it is
    // closed.
    bool TryLockRange(uint64_t offset, uint64_t length);
    // The same, but waits while another has them. False also when the job is asked to stop.
    bool LockRange(uint64_t offset, uint64_t length);

private:
    platform::cFile file_;
    uint64_t position_ = 0;
    _guardchar<char16_t> path_;
};

} // namespace tessaro
