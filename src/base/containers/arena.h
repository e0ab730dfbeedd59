// Memory for the millions of small records of a scan.
//
// The first write to a page is a page fault, and in a virtual machine that can cost more than filling the
// page with records. So whatever is large enough stands in large pages, of which one fault brings 2 MiB.

#pragma once

#include "base/byte_view.h"

#include <cstddef>
#include <memory_resource>
#include <span>
#include <vector>

namespace tessaro {

// The heap, with large pages for the blocks that fill one. For tables whose every part will be used.
std::pmr::memory_resource *LargePageHeap();

// Hands out pieces side by side, and frees none before all. A small arena takes little. For one thread.
class cArena final : public std::pmr::memory_resource {
public:
    cArena() = default;
    cArena(const cArena &) = delete;
    cArena &operator=(const cArena &) = delete;
    ~cArena() override { Release(); }

    // A copy that stays until Release.
    cByteView Keep(cByteView bytes);

    void Release();

private:
    void *do_allocate(size_t size, size_t alignment) override;
    void do_deallocate(void *, size_t, size_t) override {}
    bool do_is_equal(const memory_resource &other) const noexcept override { return this == &other; }

    std::vector<std::span<std::byte>> blocks_;
    void *free_ = nullptr; // the rest of the last block
    size_t freeSize_ = 0;
};

} // namespace tessaro
