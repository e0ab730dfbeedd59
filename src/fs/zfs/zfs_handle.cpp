#include "fs/zfs/zfs_handle.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr int kMostLevels = 7;
constexpr int kPointerShift = 7;
constexpr int kMostSteps = 1 << 20;

using sFound = cZfsDnode::sFound;

class cRestoredZfsHandle : public cDecodingHandle {
public:
    cRestoredZfsHandle(std::shared_ptr<cBaseIO> volume, cExtentMap runs, uint64_t size, uint32_t blockSize,
                       eZfsCodec codec)
        : cDecodingHandle(size), volume_(std::move(volume)), runs_(std::move(runs)), blockSize_(blockSize),
          codec_(codec)
    {
    }

    std::span<const sExtent> GetExtents() const override { return runs_.GetExtents(); }
    std::unique_ptr<cObjectHandle> Clone() const override
    {
        auto clone = std::make_unique<cRestoredZfsHandle>(*this);
        clone->volume_ = volume_->Clone();
        return clone->volume_ ? std::move(clone) : nullptr;
    }

protected:
    sRead ReadPiece(uint64_t offset, std::span<uint8_t> buffer) override
    {
        const sExtent *run = runs_.FindFloor(offset);
        if (codec_ == eZfsCodec::Zeros)
            return ReadHole(GetSize() - offset, buffer);
        if (!run)
            return {};
        const uint64_t end = run == &runs_.GetExtents().back() ? GetSize() : run[1].fileOffset;
        if (run->IsSparse())
            return ReadHole(end - offset, buffer);

        // Whole blocks that lie side by side have become one run; only its last block can be a short one.
        const auto place = static_cast<uint64_t>(run->volumeOffset);
        const uint64_t stored = run->End() < end && blockSize_ > 0 ? run->length % blockSize_ : 0;
        const uint64_t first = run->End() - stored;
        if (offset < first)
            return ReadPlain(*volume_, place + (offset - run->fileOffset), first - offset, buffer);
        if (stored == 0 || offset - first >= blockSize_)
            return runs_.GetGaps() == eGaps::Holes ? ReadHole(end - offset, buffer) : sRead();
        const sBlock block{first, std::min<uint64_t>(end - first, blockSize_), blockSize_};
        return ReadDecoded(block, offset, buffer, [&](std::span<uint8_t> output) {
            return DecodeZfsBlock(codec_, ReadStoredBytes(*volume_, place + run->length - stored, stored),
                                  output);
        });
    }

private:
    std::shared_ptr<cBaseIO> volume_;
    cExtentMap runs_;
    uint32_t blockSize_;
    eZfsCodec codec_;
};

} // namespace

// --- Dnodes

std::optional<cZfsDnode> cZfsDnode::From(const sZfsBlock &bytes)
{
    const cZfsDnode dnode(bytes.Part(0, (bytes.U8(12) + 1u) * kSlotSize));
    const int shift = bytes.U8(1);
    const int levels = bytes.U8(2);
    const int pointers = bytes.U8(3);
    if (bytes.bytes.Size() < kSlotSize || bytes.U8(0) == 0 || levels < 1 || levels > kMostLevels ||
        pointers < 1 || pointers > 3 || dnode.GetBlockSize() == 0 ||
        (levels > 1 && (shift < 10 || shift > 17)))
        return std::nullopt;
    return dnode;
}

sFound cZfsDnode::FindBlock(cZfsPool &pool, uint64_t block, bool skipsFull) const
{
    uint32_t level = bytes_.U8(2) - 1u;
    const uint32_t bitsOfLevel = level > 0 ? bytes_.U8(1) - unsigned{kPointerShift} : 0;
    const uint64_t top = block >> level * bitsOfLevel;
    if (top >= bytes_.U8(3))
        return {sFound::Hole, UINT64_MAX};

    for (sZfsBlockPtr pointer = DecodeBlockPointer(bytes_.Sub(PointerAt(top)));; --level) {
        const uint64_t span = uint64_t{1} << level * bitsOfLevel;
        const uint64_t end = (block | (span - 1)) + 1;
        if (pointer.IsHole())
            return {sFound::Hole, end};
        if (pointer.GetLevel() != level ||
            pointer.GetLogicalSize() != (level == 0 ? GetBlockSize() : 1u << bytes_.U8(1)))
            return {sFound::Lost, end};
        if (level == 0 || (skipsFull && pointer.GetFill() == span))
            return {sFound::Data, end, pointer};

        const sZfsBlock indirect = pool.ReadMetadata(pointer);
        if (!indirect)
            return {sFound::Lost, end};
        const uint64_t child = (block & (span - 1)) >> (level - 1) * bitsOfLevel;
        pointer = DecodeBlockPointer(indirect.Sub(child * sZfsBlockPtr::kSize));
    }
}

sZfsBlock cZfsDnode::ReadBlock(cZfsPool &pool, uint64_t block) const
{
    const sFound found = FindBlock(pool, block);
    return found.kind == sFound::Data ? pool.ReadMetadata(found.pointer) : sZfsBlock();
}

std::optional<cZfsDnode> cZfsDnode::ReadDnode(cZfsPool &pool, uint64_t object) const
{
    const uint64_t slots = GetBlockSize() / kSlotSize;
    return From(ReadBlock(pool, object / slots).Part(object % slots * kSlotSize, UINT64_MAX));
}

// --- Their data

cZFSHandle::cZFSHandle(std::shared_ptr<cZfsPool> pool, cZfsDnode dnode, uint64_t size)
    : cDecodingHandle(size), pool_(std::move(pool)), dnode_(std::move(dnode))
{
}

sFound cZFSHandle::FindAt(uint64_t offset) const
{
    sFound found = dnode_.FindBlock(*pool_, offset / dnode_.GetBlockSize());
    if (found.kind == sFound::Data && found.pointer.IsEncrypted())
        found.kind = sFound::Lost;
    return found;
}

uint64_t cZFSHandle::EndOf(const sFound &found) const
{
    return found.end > GetSize() / dnode_.GetBlockSize() ? GetSize() : found.end * dnode_.GetBlockSize();
}

std::optional<cZfsPool::sPlace> cZFSHandle::LocatePlain(const sFound &found) const
{
    const bool isPlain = found.kind == sFound::Data && found.pointer.GetCodec() == eZfsCodec::Off;
    return isPlain ? pool_->Locate(found.pointer) : std::nullopt;
}

cDecodingHandle::sRead cZFSHandle::ReadPiece(uint64_t offset, std::span<uint8_t> buffer)
{
    const uint32_t blockSize = dnode_.GetBlockSize();
    const sFound found = FindAt(offset);
    if (found.kind == sFound::Hole)
        return ReadHole(EndOf(found) - offset, buffer);
    if (found.kind == sFound::Lost || blockSize > cZfsPool::kLargestBlock)
        return {};

    const uint64_t into = offset % blockSize;
    const std::optional<cZfsPool::sPlace> place = LocatePlain(found);
    if (!place || place->needsChecksum) {
        const sRead read = ReadDecoded(
            {offset - into, blockSize, blockSize}, offset, buffer,
            [&](std::span<uint8_t> output) { return pool_->ReadZfsBlock(found.pointer, output); });
        // Behind a sector that is bad on all disks, the rest of a plain block comes as it stands.
        if (read.bytes > 0 || !place || !place->isWhole)
            return read;
        return ReadPlain(*place->device, place->offset + into, blockSize - into, buffer);
    }

    // Blocks that lie side by side are one request.
    uint64_t length = blockSize - into;
    for (; length < buffer.size(); length += blockSize) {
        const auto next = LocatePlain(FindAt(offset + length));
        if (!next || next->device != place->device || next->offset != place->offset + into + length)
            break;
    }
    return ReadPlain(*place->device, place->offset + into, length, buffer);
}

int64_t cZFSHandle::MapToDevice(uint64_t offset) const
{
    const auto place = offset < GetSize() ? LocatePlain(FindAt(offset)) : std::nullopt;
    return place ? place->volumeOffset + static_cast<int64_t>(offset % dnode_.GetBlockSize()) : kSparse;
}

std::span<const sExtent> cZFSHandle::GetExtents() const
{
    if (!runs_.empty())
        return runs_;
    uint64_t offset = 0;
    for (int step = 0; step < kMostSteps && offset < GetSize(); ++step) {
        const sFound found = FindAt(offset);
        if (const auto place = pool_->Locate(found.pointer))
            runs_.push_back({offset, place->volumeOffset, found.pointer.GetStoredSize()});
        offset = EndOf(found);
    }
    return runs_;
}

sHole cZFSHandle::FindHole(uint64_t offset) const
{
    std::optional<uint64_t> first;
    for (int step = 0; step < kMostSteps && offset < GetSize(); ++step) {
        const sFound found = dnode_.FindBlock(*pool_, offset / dnode_.GetBlockSize(), true);
        if (found.kind == sFound::Hole)
            first = first.value_or(offset);
        else if (first)
            break;
        offset = EndOf(found);
    }
    return first ? sHole{*first, offset} : sHole{GetSize(), GetSize()};
}

bool cZFSHandle::IsSameAs(const cObjectHandle &other) const
{
    const auto *object = dynamic_cast<const cZFSHandle *>(&other);
    return object && GetSize() == object->GetSize() && dnode_ == object->dnode_ &&
           pool_->IsSameAs(*object->pool_);
}

std::unique_ptr<cObjectHandle> cZFSHandle::Clone() const
{
    std::shared_ptr<cZfsPool> pool = pool_->Clone();
    return pool ? std::make_unique<cZFSHandle>(std::move(pool), dnode_, GetSize()) : nullptr;
}

std::unique_ptr<cObjectHandle> RestoreZfsHandle(std::shared_ptr<cBaseIO> volume, const cExtentMap &runs,
                                                uint64_t size, uint64_t parameter)
{
    const auto blockSize = static_cast<uint32_t>(parameter);
    const auto codec = static_cast<eZfsCodec>(std::min<uint64_t>(parameter >> 32, UINT8_MAX));
    if (!volume || runs.GetExtents().empty() ||
        (parameter != 0 && (blockSize < kBlockSize || blockSize > cZfsPool::kLargestBlock)))
        return nullptr;
    return std::make_unique<cRestoredZfsHandle>(std::move(volume), runs, size, blockSize,
                                                codec == eZfsCodec::Off ? eZfsCodec::Lzjb : codec);
}

} // namespace tessaro
