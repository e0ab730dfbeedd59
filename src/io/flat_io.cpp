#include "io/flat_io.h"

#include "base/interval.h"
#include "base/job.h"
#include "base/rounding.h"
#include "base/text/utf8.h"

#include <algorithm>
#include <utility>

namespace tessaro {
namespace {

int64_t SizeOf(const platform::cFile &file)
{
    platform::sFileInfo info;
    return file.Info(info) ? 0 : static_cast<int64_t>(info.size);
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
    source_ = std::move(source);
    byteSize_ = static_cast<int64_t>(info.size);
    isReadOnly_ = readOnly;
    SetPath(named->name);
    SetName(named->name.substr(named->name.rfind(u'/') + 1));
    if (readOnly)
        ReadMap();
    return true;
}

void cFlatIO::ReadMap()
{
    if (auto unread = ReadRescueMap(WideToHostText(resource_.name), static_cast<uint64_t>(byteSize_)))
        source_->unread = std::move(*unread);
    else
        DispatchGlobalEvent(sRescueMapRefused(*this));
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
    if (FindUnread(offset, length))
        return cBaseIO::ReadBytes(buffer, offset, length);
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
    if (const sUnreadPlace *unread =
            FindUnread(static_cast<uint64_t>(first) * kBlockSize, uint64_t{count} * kBlockSize)) {
        const auto lost = static_cast<int64_t>(unread->first / kBlockSize);
        const auto end = static_cast<int64_t>(DivideUp(unread->end, kBlockSize));
        if (std::exchange(toldEnd_, unread->end) != unread->end)
            DispatchGlobalEvent(sNotRescued(*this, lost, std::min(end, GetBlockCount()) - lost));
        if (lost <= first)
            return 0;
        count = static_cast<uint32_t>(lost - first);
    }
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

const sUnreadPlace *cFlatIO::FindUnread(uint64_t offset, uint64_t length) const
{
    if (!source_)
        return nullptr;
    const auto next = std::ranges::upper_bound(source_->unread, offset, {}, &sUnreadPlace::end);
    const bool isAmongThem = next != source_->unread.end() && next->first < offset + length;
    return isAmongThem ? &*next : nullptr;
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
    const platform::sTransfer read = source_->file.ReadAt({buffer, length}, offset);
    if (read.error && platform::IsGone(read.error))
        source_->isGone = true;
    return read;
}

} // namespace tessaro
