#include "io/images/image_tables.h"

#include <algorithm>
#include <map>

namespace tessaro {
namespace {

constexpr uint32_t kCachedSectors = 8192;

} // namespace

std::recursive_mutex &GetNamedLock(std::u16string_view path)
{
    static std::mutex guard;
    static std::map<_guardchar<char16_t>, std::recursive_mutex> locks;
    const std::lock_guard held(guard);
    return locks[_guardchar<char16_t>(path)];
}

bool AreApart(std::vector<sFileRange> ranges)
{
    std::ranges::sort(ranges, {}, &sFileRange::offset);
    const auto overlap = [](sFileRange a, sFileRange b) { return a.length > b.offset - a.offset; };
    return std::ranges::adjacent_find(ranges, overlap) == ranges.end();
}

uint64_t EndOf(std::span<const sFileRange> ranges)
{
    uint64_t end = 0;
    for (const sFileRange &range : ranges)
        end = std::max(end, range.offset + range.length);
    return end;
}

std::shared_ptr<cImageTables> cImageTables::Attach(std::u16string_view path, std::string_view identity)
{
    if (path.empty())
        return std::make_shared<cImageTables>(path);

    static std::mutex guard;
    static std::map<std::pair<_guardchar<char16_t>, std::string>, std::weak_ptr<cImageTables>> registry;
    const std::lock_guard held(guard);
    std::erase_if(registry, [](const auto &entry) { return entry.second.expired(); });
    std::weak_ptr<cImageTables> &entry = registry[{_guardchar<char16_t>(path), std::string(identity)}];
    std::shared_ptr<cImageTables> tables = entry.lock();
    if (!tables)
        entry = tables = std::make_shared<cImageTables>(path);
    return tables;
}

cImageTables::cImageTables(std::u16string_view path)
    : lock_(GetNamedLock(path)), sectors_(kBlockSize, kCachedSectors)
{
}

cByteView cImageTables::Read(cBaseIO &file, uint64_t offset)
{
    const uint64_t sector = offset / kBlockSize;
    const cByteView bytes = sectors_.Acquire(sector, [&](std::span<uint8_t> buffer) {
        return file.ReadBytesExact(buffer.data(), sector * kBlockSize, kBlockSize);
    });
    return bytes.Sub(offset % kBlockSize);
}

std::optional<cImageTables::sBitRun> cImageTables::ReadBits(cBaseIO &file, uint64_t bitmapOffset,
                                                            uint64_t first, uint64_t most, eBitOrder order)
{
    const cByteView bytes = Read(file, bitmapOffset + first / 8);
    if (bytes.IsEmpty())
        return {};
    const auto bitAt = [&](uint64_t index) {
        const uint64_t bit = first % 8 + index;
        return (bytes.U8(bit / 8) >> (order == eBitOrder::LowestFirst ? bit % 8 : 7 - bit % 8) & 1) != 0;
    };
    most = std::min(most, 8 * bytes.Size() - first % 8);
    sBitRun run{bitAt(0), 1};
    while (run.count < most && bitAt(run.count) == run.value)
        ++run.count;
    return run;
}

// Forgets the sectors instead of changing them, so the cache never holds what the file failed to take.
bool cImageTables::Write(cBaseIO &file, uint64_t offset, cByteView bytes)
{
    for (uint64_t sector = offset / kBlockSize; sector * kBlockSize < offset + bytes.Size(); ++sector)
        sectors_.Drop(sector);
    return file.WriteBytes(bytes.Data(), offset, static_cast<uint32_t>(bytes.Size()));
}

} // namespace tessaro
