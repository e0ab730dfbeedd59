#include "io/images/sparse_io.h"

#include <algorithm>
#include <random>

namespace tessaro {
namespace {

constexpr uint32_t kSectorsAtOnce = 2048;

} // namespace

cSparseIO::cSparseIO(const cSparseIO &other)
    : cNestedIO(other.IsOpen() ? other.GetFile().Clone() : nullptr),
      parentImage_(other.HasParent() ? other.parentImage_->Clone() : nullptr), tables_(other.tables_),
      layout_(other.layout_)
{
    isReadOnly_ = other.isReadOnly_;
    SetName(other.GetName());
    SetPath(other.GetPath());
}

bool cSparseIO::Open(const cBaseIoResource &resource, bool readOnly)
{
    Close();
    std::unique_ptr<cBaseIO> file = CloneNestedDevice(resource);
    const std::optional<sLayout> layout = file ? ReadLayout(*file, readOnly) : std::nullopt;
    if (!layout || layout->sectorCount == 0 || layout->sectorCount > kMostSectors)
        return false;

    layout_ = *layout;
    tables_ = cImageTables::Attach(file->GetPath(), layout_.identity);
    SetName(file->GetName());
    SetPath(file->GetPath());
    parent_ = std::move(file);
    if (!SetReadOnly(readOnly))
        Close();
    return IsOpen();
}

int64_t cSparseIO::CreateNew(const cBaseIoResource &resource, int64_t sectorCount, bool keepOpen)
{
    const std::unique_ptr<cBaseIO> file = CloneNestedDevice(resource);
    const auto wanted = static_cast<uint64_t>(sectorCount);
    if (!file || file->IsReadOnly() || wanted == 0 || wanted > kMostSectors || !file->Resize(0))
        return 0;
    const uint64_t size = WriteEmptyImage(*file, wanted);
    return size != 0 && (!keepOpen || Open(resource, false)) ? static_cast<int64_t>(size) : 0;
}

void cSparseIO::Close()
{
    cNestedIO::Close();
    tables_.reset();
    layout_ = {};
    isReadOnly_ = true;
    SeekBlock(0);
}

bool cSparseIO::SetReadOnly(bool readOnly)
{
    if (readOnly != isReadOnly_ && IsOpen() && layout_.canBeWritten && GetFile().SetReadOnly(readOnly))
        isReadOnly_ = readOnly;
    return readOnly == isReadOnly_;
}

bool cSparseIO::AttachCloneOfParent(const cBaseIO &parent)
{
    std::unique_ptr<cBaseIO> clone = parent.Clone();
    if (!clone)
        return false;
    AttachParent(std::move(clone));
    return true;
}

bool cSparseIO::IsSameSource(const cBaseIO &other) const
{
    const auto *image = dynamic_cast<const cSparseIO *>(&other);
    return image && IsOpen() && image->GetIOKind() == GetIOKind() &&
           image->layout_.identity == layout_.identity &&
           AreSameSource(GetNestedIO(), image->GetNestedIO()) &&
           AreSameSource(parentImage_.get(), image->parentImage_.get());
}

std::optional<cBaseIO::sMapping> cSparseIO::MapToUnderlying(uint64_t offset)
{
    if (!IsOpen())
        return {};
    const uint64_t sector = offset / kBlockSize;
    const std::optional<sRun> run = sector < layout_.sectorCount ? FindRun(sector, 1) : std::nullopt;
    if (run && run->place == ePlace::Stored)
        return sMapping{run->fileSector * kBlockSize + offset % kBlockSize, &GetFile()};
    if (run && run->place == ePlace::Compressed)
        return sMapping{run->fileSector * kBlockSize, &GetFile()};
    if (run && run->place == ePlace::Absent && HasParent())
        return sMapping{offset, parentImage_.get()};
    return sMapping();
}

std::vector<cBaseIO::sPart> cSparseIO::GetPartsOf(int64_t first, int64_t count) const
{
    std::vector<sPart> parts;
    if (IsOpen())
        parts.push_back({&GetFile(), 0, GetFile().GetBlockCount()});
    if (HasParent())
        parts.push_back({parentImage_.get(), first, count});
    return parts;
}

// --- Reading and writing

std::optional<cSparseIO::sRun> cSparseIO::FindRun(uint64_t sector, uint64_t most)
{
    const auto held = tables_->Lock();
    std::optional<sRun> run = Locate(sector, most);
    if (run)
        run->count = std::min(run->count, most);
    return run;
}

uint32_t cSparseIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap)
{
    uint32_t done = 0;
    while (done < count) {
        const uint64_t sector = static_cast<uint64_t>(first) + done;
        const std::optional<sRun> run = FindRun(sector, std::min(count - done, kSectorsAtOnce));
        if (!run)
            break;
        std::optional<cSubBitMap> fillers;
        if (readMap)
            fillers.emplace(*readMap, done, run->count);
        if (fillers && !run->isData)
            fillers->Fill(false);
        const uint32_t got =
            ReadRun(sector, *run, buffer + size_t{done} * kBlockSize, fillers ? &*fillers : nullptr);
        done += got;
        if (got < run->count)
            break;
    }
    return done;
}

// The map is for the parent, which knows better what it gives.
uint32_t cSparseIO::ReadRun(uint64_t sector, const sRun &run, uint8_t *buffer, cBitMap *readMap)
{
    const auto count = static_cast<uint32_t>(run.count);
    if (run.place == ePlace::Stored) // as bytes, for another object may have made the file longer
        return GetFile().ReadBytes(buffer, run.fileSector * kBlockSize, count * kBlockSize) / kBlockSize;
    if (run.place == ePlace::Compressed)
        return ReadCompressed(sector, run, buffer);
    if (run.place == ePlace::Absent && IsOverlay())
        return HasParent() ? parentImage_->ReadBlocksAt(static_cast<int64_t>(sector), buffer, count, readMap)
                           : 0;
    std::fill_n(buffer, count * kBlockSize, uint8_t{0});
    return count;
}

uint32_t cSparseIO::WriteRange(int64_t first, const uint8_t *data, uint32_t count)
{
    const auto held = tables_->Lock();
    uint32_t done = 0;
    while (done < count) {
        const uint64_t sector = static_cast<uint64_t>(first) + done;
        const std::optional<sRun> run = Allocate(sector);
        if (!run)
            break;
        const auto piece = static_cast<uint32_t>(std::min<uint64_t>(run->count, count - done));
        const uint32_t written = GetFile().WriteBlocks(static_cast<int64_t>(run->fileSector),
                                                       data + size_t{done} * kBlockSize, piece);
        if (written == 0 || !MarkWritten(sector, written))
            break;
        done += written;
        if (written < piece)
            break;
    }
    return done;
}

// --- For the formats

std::optional<uint64_t> cSparseIO::Append(uint64_t count, uint64_t alignment)
{
    const uint64_t first =
        RoundUp(DivideUp(static_cast<uint64_t>(GetFile().GetByteSize()), kBlockSize), alignment);
    return GetFile().Resize(static_cast<int64_t>(first + count)) ? std::optional(first) : std::nullopt;
}

bool cSparseIO::CopyIntoFile(uint64_t first, uint64_t count, uint64_t fileSector)
{
    count = std::min(count, layout_.sectorCount - first);
    std::vector<uint8_t> buffer(std::min<uint64_t>(count, kSectorsAtOnce) * kBlockSize);
    for (uint64_t done = 0; done < count; done += kSectorsAtOnce) {
        const auto piece = static_cast<uint32_t>(std::min<uint64_t>(count - done, kSectorsAtOnce));
        if (ReadBlocksAt(static_cast<int64_t>(first + done), buffer.data(), piece) != piece ||
            GetFile().WriteBlocks(static_cast<int64_t>(fileSector + done), buffer.data(), piece) != piece)
            return false;
    }
    return true;
}

std::vector<uint8_t> cSparseIO::ReadExactly(cBaseIO &file, uint64_t offset, uint32_t length)
{
    std::vector<uint8_t> bytes(length);
    if (offset > kMostSectors * kBlockSize || !file.ReadBytesExact(bytes.data(), offset, length))
        return {};
    return bytes;
}

std::vector<uint8_t> cSparseIO::ReadWhatComes(cBaseIO &file, uint64_t offset, uint32_t length)
{
    constexpr uint32_t kPiece = 1 << 16, kMostLost = 1024; // a made-up length must not cost much
    std::vector<uint8_t> bytes;
    for (uint32_t at = 0, lost = 0; at < length;) {
        if (at >= bytes.size())
            bytes.resize(std::min(length, at + kPiece));
        at += file.ReadBytes(&bytes[at], offset + at, static_cast<uint32_t>(bytes.size()) - at);
        if (at == bytes.size())
            continue;
        if (++lost > kMostLost)
            return {};
        at += kBlockSize - static_cast<uint32_t>((offset + at) % kBlockSize);
    }
    bytes.resize(length);
    return bytes;
}

bool cSparseIO::WriteExactly(cBaseIO &file, uint64_t offset, cByteView bytes)
{
    return file.WriteBytes(bytes.Data(), offset, static_cast<uint32_t>(bytes.Size()));
}

bool cSparseIO::LiesInFile(const cBaseIO &file, uint64_t firstSector, uint64_t count)
{
    const auto size = static_cast<uint64_t>(file.GetBlockCount());
    return firstSector <= size && count <= size - firstSector;
}

std::array<uint8_t, 16> cSparseIO::MakeRandomId()
{
    std::random_device random;
    std::array<uint8_t, 16> id;
    std::ranges::generate(id, [&] { return static_cast<uint8_t>(random()); });
    return id;
}

} // namespace tessaro
