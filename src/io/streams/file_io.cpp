/*
 * Keeps the position of a host file in the object itself: each read or write names its offset to
 * the system and moves position_ on by the bytes that really went through. Errors of the platform
 * layer end here as false, a zero or a short count. Open and Create first let go of the file held
 * before, and change path_ only when the new one is there.
 */
#include "io/streams/file_io.h"

#include "base/job.h"
#include "platform/range_lock.h"

namespace tessaro {

bool cFileIO::Open(std::u16string_view path, eAccess access)
{
    Close();
    std::error_code error;
    file_ = platform::cFile::Open(HostPath(path), access, error);
    if (IsOpen())
        path_ = path;
    return IsOpen();
}

bool cFileIO::Create(std::u16string_view path)
{
    Close();
    std::error_code error;
    file_ = platform::cFile::Create(HostPath(path), error);
    if (IsOpen())
        path_ = path;
    return IsOpen();
}

uint64_t cFileIO::GetSize() const
{
    platform::sFileInfo info;
    return file_.Info(info) ? 0 : info.size;
}

size_t cFileIO::Read(std::span<uint8_t> buffer)
{
    const size_t count = file_.ReadAt(buffer, position_).bytes;
    position_ += count;
    return count;
}

size_t cFileIO::Write(cByteView data)
{
    const size_t count = file_.WriteAt({data.Data(), data.Size()}, position_).bytes;
    position_ += count;
    return count;
}

bool cFileIO::Seek(uint64_t position)
{
    if (!IsOpen() || position > INT64_MAX)
        return false;
    position_ = position;
    return true;
}

// Seek goes first, so a file that is not open and a size above INT64_MAX are refused before
// anything is resized.
bool cFileIO::SetSize(uint64_t size) { return Seek(size) && !file_.Resize(size); }

bool cFileIO::Close()
{
    position_ = 0;
    return !file_.Close();
}

bool cFileIO::SetTimes(uint32_t modified, uint32_t accessed)
{
    const platform::sFileTimes times = FileTimesFromLocal(modified, accessed);
    // One of the two times is enough; when neither is set, the file is not touched.
    return (times.modified || times.accessed) && !file_.SetTimes(times);
}

bool cFileIO::SetFileDateTime(const cDateTime &modified)
{
    const uint32_t time = DateTimeToUnixTime(modified);
    return time != 0 && time != kNoTime && !file_.SetTimes({.modified = time, .accessed = {}});
}

bool cFileIO::TryLockRange(uint64_t offset, uint64_t length)
{
    return IsOpen() && !platform::TryLockRange(file_, offset, length);
}

// Asks again and again, for no stop could end a wait inside the system.
bool cFileIO::LockRange(uint64_t offset, uint64_t length)
{
    while (IsOpen() && !cJob::IsCurrentStopRequested()) {
        const std::error_code error = platform::TryLockRange(file_, offset, length);
        // Only this answer leads to another try; success and all other errors end the wait at
        // once.
        if (error != std::errc::resource_unavailable_try_again)
            return !error;
        cSignal().WaitFor(std::chrono::milliseconds(10));
    }
    return false;
}

} // namespace tessaro
