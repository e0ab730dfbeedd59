/*
 * Serves block reads and writes from memory: a shared vector or, for a sparse disk, mapped pages
 * that read as zero until written. Span hides which of them it is, so ReadRange and WriteRange
 * work on both.
 */
#include "support/memory_io.h"

#include <cstring>
#include <stdexcept>
#include <sys/mman.h>

namespace tessaro {

std::unique_ptr<cMemoryIO> cMemoryIO::MakeSparse(uint64_t size)
{
    void *pages =
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (pages == MAP_FAILED)
        throw std::bad_alloc();
    // With huge pages, a small write could take up far more memory than it needs.
    madvise(pages, size, MADV_NOHUGEPAGE);
    auto disk = std::make_unique<cMemoryIO>(std::vector<uint8_t>());
    // The deleter keeps the size for munmap, which runs when the last clone is gone.
    disk->sparse_.reset(static_cast<uint8_t *>(pages), [size](uint8_t *first) { munmap(first, size); });
    disk->sparseSize_ = size;
    return disk;
}

std::vector<uint8_t> &cMemoryIO::Bytes()
{
    if (sparse_)
        throw std::logic_error("a sparse disk has only its Span");
    return *bytes_;
}

bool cMemoryIO::IsSameSource(const cBaseIO &other) const
{
    const auto *memory = dynamic_cast<const cMemoryIO *>(&other);
    // Works for sparse disks too, as each is made with an empty vector of its own that its clones
    // share.
    return memory && memory->bytes_ == bytes_;
}

bool cMemoryIO::SetReadOnly(bool readOnly)
{
    isReadOnly_ = readOnly;
    return true;
}

uint32_t cMemoryIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/)
{
    std::memcpy(buffer, Span().data() + first * kBlockSize, size_t{count} * kBlockSize);
    return count;
}

uint32_t cMemoryIO::WriteRange(int64_t first, const uint8_t *data, uint32_t count)
{
    std::memcpy(Span().data() + first * kBlockSize, data, size_t{count} * kBlockSize);
    return count;
}

} // namespace tessaro
