/*
 * Serves the bytes of a file or a disk, with changes laid over them in memory. Read and
 * GetByteMarked load through LoadInTime, the latter by way of a block cache, and then lay the
 * pending changes on top. ReadStrictly goes to the source directly and accepts no gaps; Write uses
 * it to save the old bytes for undo before it puts the new ones. With a filter set, LoadInTime
 * reads on a second view and gives up after 250 ms. A Clone shares the pending changes, which a
 * mutex guards, and reads through its own aside reader.
 */
#include "viewers/hex/data/data_source.h"

#include "fs/core/obj_handle_io_target.h"
#include "fs/core/vfs.h"

#include <algorithm>
#include <mutex>

namespace tessaro {
namespace {

// Also the limit for the late answers that are kept.
constexpr uint32_t kCachedBlocks = 16;
// A damaged file may claim any size. With this one, sums of two or three positions stay positive.
constexpr uint64_t kMostBytes = INT64_MAX / 4;
// Of the window with its disk. A healthy one has answered long before.
constexpr std::chrono::milliseconds kPatience{250};

} // namespace

// Runs of written bytes. They may touch, and never overlap.
class cRawGridDataProvider::cPendingDataBuf {
public:
    // Whether any of the bytes was changed.
    bool LayOver(int64_t position, std::span<uint8_t> buffer)
    {
        const std::lock_guard lock(mutex_);
        const int64_t end = position + std::ssize(buffer);
        bool isChanged = false;
        for (auto run = FirstReaching(position); run != runs_.end() && run->first < end; ++run) {
            const int64_t from = std::max(position, run->first);
            std::copy_n(run->second.begin() + (from - run->first), std::min(end, EndOf(*run)) - from,
                        buffer.begin() + (from - position));
            // FirstReaching may return a run that ends right at the position. It gives no bytes,
            // and must not count as a change.
            isChanged |= EndOf(*run) > from;
        }
        return isChanged;
    }

    void Put(int64_t position, cByteView bytes)
    {
        const std::lock_guard lock(mutex_);
        // Each round fills one run up to the start of the next, so that none overlap. With runs at
        // 10 to 14 and 20 to 22, writing 12 to 23 first extends the one at 10 up to 19, then
        // overwrites the one at 20 and extends it to 23.
        while (!bytes.IsEmpty()) {
            auto run = FirstReaching(position);
            if (run == runs_.end() || run->first > position)
                run = runs_.try_emplace(position).first;
            const auto next = std::next(run);
            const cByteView piece =
                next == runs_.end() ? bytes : bytes.Sub(0, uint64_t(next->first - position));
            const int64_t offset = position - run->first;
            run->second.resize(std::max(run->second.size(), size_t(offset) + piece.Size()));
            std::ranges::copy(piece, run->second.begin() + offset);
            position += int64_t(piece.Size());
            bytes = bytes.Sub(piece.Size());
        }
    }

    void Clear()
    {
        const std::lock_guard lock(mutex_);
        runs_.clear();
    }

private:
    using cRuns = std::map<int64_t, std::vector<uint8_t>>;

    static int64_t EndOf(const cRuns::value_type &run) { return run.first + std::ssize(run.second); }

    // The run that holds the position or ends right before it; else the next one.
    cRuns::iterator FirstReaching(int64_t position)
    {
        // A run that ends right before the position is returned too, so that Put extends it when
        // bytes are written one after another, instead of starting a new run for each.
        const auto next = runs_.upper_bound(position);
        return next != runs_.begin() && EndOf(*std::prev(next)) >= position ? std::prev(next) : next;
    }

    std::mutex mutex_;
    cRuns runs_;
};

cRawGridDataProvider::cRawGridDataProvider() : pending_(std::make_shared<cPendingDataBuf>()) { DropCache(); }

void cRawGridDataProvider::ReadSizes()
{
    // Both sizes start out equal; Write raises only size_. The reader and the load go as well,
    // since they belong to the view of the source as it was.
    size_ = sourceSize_ = int64_t(std::min(GetSourceSize(), kMostBytes));
    reader_.reset();
    load_.reset();
}

void cRawGridDataProvider::DropCache()
{
    cache_ = cListCache(kCachedBlockSize, kCachedBlocks);
    lateBytes_.clear();
}

void cRawGridDataProvider::Reset()
{
    DropCache();
    ReadSizes();
}

void cRawGridDataProvider::DiscardChanges()
{
    undo_.clear();
    // The cache can stay: it holds the source's bytes without the changes.
    pending_->Clear();
    ReadSizes();
}

std::unique_ptr<cRawGridDataProvider> cRawGridDataProvider::Clone() const
{
    // One view becomes the clone, the other is read aside on its behalf and lives as long as the
    // bound function. The clone gets no filter, so its LoadInTime reads without the time limit.
    std::unique_ptr<cRawGridDataProvider> clone = CloneSource();
    std::shared_ptr<cRawGridDataProvider> readAside = CloneSource();
    if (!clone || !readAside)
        return nullptr;
    // CloneSource knows only the size of the source, not what was written behind its end.
    clone->size_ = size_;
    clone->sourceSize_ = sourceSize_;
    clone->pending_ = pending_;
    clone->aside_.emplace(std::bind_front(&cRawGridDataProvider::ReadSource, std::move(readAside)));
    return clone;
}

// --- Reading

// The rest of the buffer, where the data has grown, becomes zeros.
std::span<uint8_t> cRawGridDataProvider::PartInSource(int64_t position, std::span<uint8_t> buffer) const
{
    // With a source of 10000 bytes, a block at 8192 gets 1808 bytes from it and 2288 zeros. Behind
    // the end the length is 0.
    const auto length = size_t(std::clamp<int64_t>(sourceSize_ - position, 0, std::ssize(buffer)));
    std::ranges::fill(buffer.subspan(length), 0);
    return buffer.first(length);
}

size_t cRawGridDataProvider::ReadPiece(uint64_t position, std::span<uint8_t> buffer)
{
    return aside_ ? aside_->ReadAt(position, buffer) : ReadSource(position, buffer);
}

// False when the job was asked to stop at a bad sector: a thousand more of them may follow.
bool cRawGridDataProvider::ReadWithMarkers(int64_t position, std::span<uint8_t> buffer)
{
    const std::span<uint8_t> wanted = PartInSource(position, buffer);
    return wanted.empty() || ReadMarked(std::bind_front(&cRawGridDataProvider::ReadPiece, this),
                                        uint64_t(position), wanted) == wanted.size();
}

// False when the bytes do not come in time, and as long as those asked for before have not come.
bool cRawGridDataProvider::LoadInTime(int64_t position, std::span<uint8_t> buffer)
{
    // A separate view, because the read aside may still run while this object is used.
    if (filter_ && !reader_)
        reader_ = CloneSource();
    if (!filter_ || !reader_)
        return ReadWithMarkers(position, buffer);
    // Only looks whether the earlier read has finished. Keeping its answer empties load_, so that
    // a new read can start below.
    if (load_ && load_->read.Wait(std::chrono::milliseconds{0}))
        KeepLateBytes();
    // Only the same position matches, and only if enough bytes came. An answer without bytes is
    // therefore never used, and the read is started again.
    if (const auto late = lateBytes_.find(position);
        late != lateBytes_.end() && late->second.size() >= buffer.size()) {
        std::copy_n(late->second.begin(), buffer.size(), buffer.begin());
        return true;
    }
    if (!load_) {
        // Holds the reader and its own buffer, not this object or the caller's buffer, as the read
        // may go on after the caller has left.
        const auto read = [reader = reader_, position, length = buffer.size()] {
            std::vector<uint8_t> bytes(length);
            reader->ReadWithMarkers(position, bytes);
            return bytes;
        };
        load_.emplace(position, cAsideCall<std::vector<uint8_t>>(read));
        if (load_->read.Wait(kPatience)) {
            const std::vector<uint8_t> bytes = TakeLoaded();
            std::ranges::copy(bytes, buffer.begin());
            return !bytes.empty();
        }
    }
    filter_->OnBytesLate();
    return false;
}

std::vector<uint8_t> cRawGridDataProvider::TakeLoaded()
{
    // Empties load_ at once, so the next request may start a read. No answer becomes an empty
    // vector.
    return std::exchange(load_, std::nullopt)->read.TakeAnswer().value_or(std::vector<uint8_t>());
}

// Who asked for the bytes went on without them, and will ask again. Without this a disk whose every read is
// slow would always answer too late.
void cRawGridDataProvider::KeepLateBytes()
{
    if (lateBytes_.size() == kCachedBlocks)
        lateBytes_.clear();
    // Copied first, as TakeLoaded empties load_.
    const int64_t position = load_->position;
    lateBytes_[position] = TakeLoaded();
}

size_t cRawGridDataProvider::Read(int64_t position, std::span<uint8_t> buffer)
{
    if (position < 0 || position >= size_)
        return 0;
    // With a size of 100, a request for 64 bytes at 90 is cut to 10.
    buffer = buffer.first(std::min(buffer.size(), size_t(size_ - position)));
    if (!LoadInTime(position, buffer))
        return 0;
    pending_->LayOver(position, buffer);
    return buffer.size();
}

bool cRawGridDataProvider::ReadStrictly(int64_t position, std::span<uint8_t> buffer)
{
    // Subtracting from the size, rather than adding to the position, cannot overflow.
    if (position < 0 || std::ssize(buffer) > size_ - position)
        return false;
    const cEndAtBadSectors strictly;
    const std::span<uint8_t> wanted = PartInSource(position, buffer);
    // Calls ReadPiece and not ReadMarked, so a sector that cannot be read makes the count short
    // instead of becoming markers. Zeros behind the end of the source count as read.
    if (!wanted.empty() && ReadPiece(uint64_t(position), wanted) < wanted.size())
        return false;
    pending_->LayOver(position, buffer);
    return true;
}

// Nothing for a byte that did not come in time. A block with bad sectors is kept like any other, or each
// repaint would wait for them again.
std::optional<uint8_t> cRawGridDataProvider::GetCachedByte(int64_t position)
{
    if (position >= sourceSize_)
        return 0;
    // Position 10000 belongs to the block that starts at 8192.
    const int64_t start = position - position % kCachedBlockSize;
    bool isNew = false;
    const cByteView block = cache_.Acquire(uint64_t(start), [&](std::span<uint8_t> buffer) {
        isNew = LoadInTime(start, buffer);
        return isNew;
    });
    // Only for a block loaded just now, and cut at the end of the source, so that the filter does
    // not see the zeros that fill the block up.
    if (isNew && filter_)
        filter_->OnBlockLoaded(start, block.Sub(0, uint64_t(sourceSize_ - start)));
    return block.IsEmpty() ? std::nullopt : std::optional(block.U8(uint64_t(position - start)));
}

cRawGridDataProvider::sByte cRawGridDataProvider::GetByteMarked(int64_t position)
{
    if (position < 0 || position >= size_)
        return {0, true};
    const std::optional<uint8_t> cached = GetCachedByte(position);
    uint8_t value = cached.value_or(0);
    // A changed byte is known even when the disk has not answered, since its value comes from the
    // pending changes.
    const bool isPending = pending_->LayOver(position, {&value, 1});
    return {value, isPending || position >= sourceSize_, cached || isPending};
}

// --- Changing

bool cRawGridDataProvider::Write(int64_t position, cByteView bytes)
{
    if (!IsEditable() || position < 0 || uint64_t(position) + bytes.Size() > kMostBytes)
        return false;
    const int64_t end = position + int64_t(bytes.Size());
    if (end > size_ && !CanGrow())
        return false;
    cUndoItem replaced{position, std::vector<uint8_t>(bytes.Size())};
    // Raised before the read, because ReadStrictly refuses what lies beyond size_. The part behind
    // the old end of the source is saved as zeros. If the read fails, the old size returns.
    const int64_t sizeBefore = std::exchange(size_, std::max(size_, end));
    if (!ReadStrictly(position, replaced.bytes)) {
        size_ = sizeBefore;
        return false;
    }
    // The saved bytes include earlier changes, so putting the items back has to go from the newest
    // to the oldest.
    undo_.push_back(std::move(replaced));
    pending_->Put(position, bytes);
    return true;
}

// --- A file

cRawVFSGridDataProvider::cRawVFSGridDataProvider() = default;
cRawVFSGridDataProvider::~cRawVFSGridDataProvider() = default;

bool cRawVFSGridDataProvider::AttachHandle(std::unique_ptr<cObjectHandle> handle)
{
    handle_ = std::move(handle);
    // Has to follow the change of handle, as it asks the new one for its size. Without a handle
    // the size is 0.
    Reset();
    return handle_ != nullptr;
}

bool cRawVFSGridDataProvider::OpenObject(const cFSObject *object)
{
    return AttachHandle(object && object->fileSystem ? object->fileSystem->OpenObject(*object) : nullptr);
}

bool cRawVFSGridDataProvider::IsDirectlyMapped() const { return handle_ && handle_->IsDirectlyMapped(); }

bool cRawVFSGridDataProvider::IsSameSource(const cRawGridDataProvider &other) const
{
    const auto *file = dynamic_cast<const cRawVFSGridDataProvider *>(&other);
    // Two sources without a handle are not the same.
    return file && file->handle_ && handle_ && handle_->IsSameAs(*file->handle_);
}

std::unique_ptr<cRawGridDataProvider> cRawVFSGridDataProvider::CloneSource() const
{
    auto clone = std::make_unique<cRawVFSGridDataProvider>();
    // A source without a handle gives an empty clone; null means that the handle could not be
    // cloned.
    if (handle_ && !clone->AttachHandle(handle_->Clone()))
        return nullptr;
    return clone;
}

uint64_t cRawVFSGridDataProvider::GetSourceSize() const { return handle_ ? handle_->GetSize() : 0; }

size_t cRawVFSGridDataProvider::ReadSource(uint64_t position, std::span<uint8_t> buffer)
{
    // Needs no check for null: without a handle the source size is 0, and PartInSource then leaves
    // nothing to ask for.
    return handle_->ReadAt(position, buffer);
}

// --- A disk

cRawIOGridDataProvider::cRawIOGridDataProvider(std::unique_ptr<cBaseIO> storage)
    : storage_(std::move(storage))
{
    // Here and not in the base constructor, where the virtual GetSourceSize could not yet reach
    // this class.
    Reset();
}

// Defined where cBaseIO is a complete type, which the unique_ptr needs to delete it.
cRawIOGridDataProvider::~cRawIOGridDataProvider() = default;

std::unique_ptr<cRawGridDataProvider> cRawIOGridDataProvider::CloneSource() const
{
    std::unique_ptr<cBaseIO> view = storage_->Clone();
    return view ? std::make_unique<cRawIOGridDataProvider>(std::move(view)) : nullptr;
}

uint64_t cRawIOGridDataProvider::GetSourceSize() const
{
    // A negative size counts as 0; the cast alone would turn it into a huge one.
    return uint64_t(std::max<int64_t>(storage_->GetByteSize(), 0));
}

size_t cRawIOGridDataProvider::ReadSource(uint64_t position, std::span<uint8_t> buffer)
{
    // Stops short at a bad sector, which is how ReadStrictly learns of it.
    return ReadBytesTolerant(*storage_, position, buffer, eBadSectors::Short);
}

} // namespace tessaro
