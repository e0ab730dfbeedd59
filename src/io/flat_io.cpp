#include "io/flat_io.h"

#include "base/interval.h"
#include "base/job.h"
#include "base/text/utf8.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

namespace tessaro {
namespace {

int64_t SizeOf(const platform::cFile &file)
{
    platform::sFileInfo info;
    return file.Info(info) ? 0 : static_cast<int64_t>(info.size);
}

// ddrescue notes beside "disk.img" in "disk.map" what it could read of the disk; all else are zeros in the
// image. Behind a line on its own state come a place, a size and a state, '+' for what was read.
std::map<uint64_t, uint64_t> ReadRescueMap(const std::filesystem::path &image)
{
    std::map<uint64_t, uint64_t> unread;
    for (const std::filesystem::path &path : {std::filesystem::path(image).replace_extension(".map"),
                                              std::filesystem::path(image.string() + ".map")}) {
        std::ifstream lines(path);
        std::string line;
        if (!std::getline(lines, line) || !line.starts_with("# Mapfile. Created by GNU ddrescue"))
            continue;
        while (std::getline(lines, line)) {
            unsigned long long first = 0, size = 0;
            char state = 0;
            if (std::sscanf(line.c_str(), "0x%llx 0x%llx %c", &first, &size, &state) == 3 && state != '+')
                unread.emplace(first, first + size);
        }
        break;
    }
    return unread;
}

} // namespace

bool cFlatIO::Open(const cBaseIoResource &file, bool readOnly)
{
    Close();
    const auto *named = ResourceAs<cNamedFileResource>(file);
    if (!named)
        return false;

    const auto access = readOnly ? platform::cFile::eAccess::Read : platform::cFile::eAccess::ReadWrite;
    std::error_code error;
    auto source = std::make_shared<sSource>();
    source->file = platform::cFile::Open(WideToHostText(named->name), access, error);
    platform::sFileInfo info;
    if (error || source->file.Info(info) || info.kind == platform::eKind::Folder)
        return false;

    resource_ = *named;
    source->modified = info.modified;
    if (readOnly)
        source->unread = ReadRescueMap(WideToHostText(named->name));
    source_ = std::move(source);
    byteSize_ = static_cast<int64_t>(info.size);
    isReadOnly_ = readOnly;
    SetPath(named->name);
    SetName(named->name.substr(named->name.rfind(u'/') + 1));
    return true;
}

bool cFlatIO::CreateNew(const cNamedFileResource &file, int64_t blockCount)
{
    Close();
    std::error_code error;
    auto source = std::make_shared<sSource>();
    source->file = platform::cFile::Create(WideToHostText(file.name), error);
    if (error)
        return false;

    resource_ = file;
    source_ = std::move(source);
    isReadOnly_ = false;
    SetPath(file.name);
    SetName(file.name);
    if (Resize(blockCount))
        return true;
    Close();
    return false;
}

void cFlatIO::Close()
{
    source_.reset();
    byteSize_ = 0;
    isReadOnly_ = true;
}

std::unique_ptr<cBaseIO> cFlatIO::Clone() const
{
    return source_ ? std::make_unique<cFlatIO>(*this) : nullptr;
}

bool cFlatIO::IsSameSource(const cBaseIO &other) const
{
    const auto *flat = dynamic_cast<const cFlatIO *>(&other);
    return flat && flat->resource_.Equals(resource_);
}

bool cFlatIO::SetReadOnly(bool readOnly)
{
    if (readOnly == isReadOnly_)
        return true;
    cFlatIO reopened;
    if (!reopened.Open(resource_, readOnly))
        return false;
    source_ = std::move(reopened.source_);
    byteSize_ = reopened.byteSize_;
    isReadOnly_ = readOnly;
    return true;
}

bool cFlatIO::Resize(int64_t blockCount)
{
    if (isReadOnly_ || blockCount < 0)
        return false;
    const std::error_code error = source_->file.Resize(static_cast<uint64_t>(blockCount) * kBlockSize);
    if (error)
        DispatchGlobalEvent(sResizeFailed(*this, blockCount, error.value()));
    return !error;
}

int64_t cFlatIO::GetByteSize() const { return isReadOnly_ ? byteSize_ : SizeOf(source_->file); }

uint32_t cFlatIO::ReadBytes(uint8_t *buffer, uint64_t offset, uint32_t length)
{
    cJob::IsCurrentStopRequested(); // throws a job out that was asked and did not stop
    const platform::sTransfer read = ReadFile(buffer, offset, length);
    return read.error || IsGone() ? cBaseIO::ReadBytes(buffer, offset, length)
                                  : static_cast<uint32_t>(read.bytes);
}

bool cFlatIO::WriteBytes(const uint8_t *data, uint64_t offset, uint32_t length)
{
    const auto size = static_cast<uint64_t>(GetByteSize());
    if (isReadOnly_ || offset >= size)
        return false;
    return source_->file.WriteAt({data, std::min<uint64_t>(length, size - offset)}, offset).bytes == length;
}

uint32_t cFlatIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/)
{
    return reader_.Read(
        *this, source_.get(), first, buffer, count,
        [this](int64_t at, uint8_t *target, uint32_t blocks, bool) {
            const auto offset = static_cast<uint64_t>(at) * kBlockSize;
            const platform::sTransfer read = ReadFile(target, offset, size_t{blocks} * kBlockSize);
            return cCarefulReader::sAnswer{.blocks = static_cast<uint32_t>(read.bytes / kBlockSize),
                                           .error = read.error.value(),
                                           .isGone = source_->isGone};
        });
}

uint32_t cFlatIO::WriteRange(int64_t first, const uint8_t *data, uint32_t count)
{
    const platform::sTransfer written =
        source_->file.WriteAt({data, size_t{count} * kBlockSize}, static_cast<uint64_t>(first) * kBlockSize);
    return static_cast<uint32_t>(written.bytes / kBlockSize);
}

// The disk or the server that has the file may be back.
bool cFlatIO::ComeBack()
{
    if (!isReadOnly_ || !IsTimeAgain(lastLook_, std::chrono::seconds(1)))
        return false;
    cFlatIO fresh;
    if (!fresh.Open(resource_, true) || fresh.byteSize_ != byteSize_ ||
        fresh.source_->modified != source_->modified || source_->file.ContinueWith(fresh.source_->file))
        return false;
    source_->isGone = false;
    return true;
}

platform::sTransfer cFlatIO::ReadFile(uint8_t *buffer, uint64_t offset, size_t length)
{
    if (!source_ || (source_->isGone && !ComeBack()))
        return {};
    const auto next = std::ranges::find_if(source_->unread, [&](const auto &range) { return range.second > offset; });
    if (next != source_->unread.end() && next->first < offset + length) {
        if (next->first <= offset)
            return {0, std::make_error_code(std::errc::io_error)};
        length = next->first - offset;
        const platform::sTransfer before = source_->file.ReadAt({buffer, length}, offset);
        return {before.bytes, before.error ? before.error : std::make_error_code(std::errc::io_error)};
    }
    const platform::sTransfer read = source_->file.ReadAt({buffer, length}, offset);
    if (read.error && platform::IsGone(read.error))
        source_->isGone = true;
    return read;
}

} // namespace tessaro
