/*
 * Serves small requests by moving a pointer through blocks taken from one shared heap. free_ and
 * freeSize_ describe what is left of the newest block; when a request does not fit there, a new
 * block replaces it and the old rest stays unused. Release returns all blocks together, which ends
 * the life of each piece handed out before.
 */
#include "base/containers/arena.h"

#include "platform/memory.h"

#include <algorithm>
#include <bit>
#include <memory>

namespace tessaro {
namespace {

using platform::kLargePageSize;

// An arena's blocks double. After a quarter of a large page they go on with a whole one.
constexpr size_t kFirstBlock = 1024;
constexpr size_t kLastSmallBlock = kLargePageSize / 4;
constexpr size_t kLargestBlock = 16 * kLargePageSize;

// Twice a quarter page is half a page, which the clamp lifts to a whole one; then come 2, 4, 8 and
// 16 pages, and it stays at 16. The rounding matters after a block that was sized for one big
// request.
size_t BlockSizeAfter(size_t last)
{
    return 2 * last <= kLastSmallBlock ? 2 * last
                                       : std::clamp(std::bit_ceil(2 * last), kLargePageSize, kLargestBlock);
}

class cLargePageHeap final : public std::pmr::memory_resource {
    // Allocation and deallocation must both ask here, as the resource below has to get back the
    // alignment it was given.
    static size_t AlignmentOf(size_t size, size_t least)
    {
        return size < kLargePageSize ? least : kLargePageSize;
    }

    void *do_allocate(size_t size, size_t alignment) override
    {
        void *block = std::pmr::new_delete_resource()->allocate(size, AlignmentOf(size, alignment));
        if (size >= kLargePageSize)
            platform::AskForLargePages(block, size);
        return block;
    }
    void do_deallocate(void *block, size_t size, size_t alignment) override
    {
        std::pmr::new_delete_resource()->deallocate(block, size, AlignmentOf(size, alignment));
    }
    bool do_is_equal(const memory_resource &other) const noexcept override { return this == &other; }
};

// Never destroyed: a thread that was left behind may still free its blocks while the program ends.
union uLargePageHeap {
    constexpr uLargePageHeap() : heap() {}
    ~uLargePageHeap() {}
    cLargePageHeap heap;
};
constinit uLargePageHeap g_largePage;

} // namespace

std::pmr::memory_resource *LargePageHeap() { return &g_largePage.heap; }

cByteView cArena::Keep(cByteView bytes)
{
    if (bytes.IsEmpty())
        return {};
    auto *kept = static_cast<uint8_t *>(allocate(bytes.Size(), 1));
    std::ranges::copy(bytes, kept);
    return {kept, bytes.Size()};
}

void cArena::Release()
{
    // The heap derives the alignment from the size, so blocks_ keeps the exact size of each block.
    for (const std::span<std::byte> block : blocks_)
        LargePageHeap()->deallocate(block.data(), block.size());
    blocks_.clear();
    free_ = nullptr;
    freeSize_ = 0;
}

void *cArena::do_allocate(size_t size, size_t alignment)
{
    // When the piece does not fit, std::align leaves both fields as they are.
    if (!free_ || !std::align(alignment, size, free_, freeSize_)) {
        // Adding the alignment leaves room for padding, so the second std::align succeeds: a first
        // request of 3000 bytes aligned to 16 gets a block of 3016.
        const size_t blockSize =
            std::max(size + alignment, blocks_.empty() ? kFirstBlock : BlockSizeAfter(blocks_.back().size()));
        free_ = LargePageHeap()->allocate(blockSize);
        freeSize_ = blockSize;
        blocks_.emplace_back(static_cast<std::byte *>(free_), blockSize);
        std::align(alignment, size, free_, freeSize_);
    }
    std::byte *piece = static_cast<std::byte *>(free_);
    free_ = piece + size;
    freeSize_ -= size;
    return piece;
}

} // namespace tessaro
