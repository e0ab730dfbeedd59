// The log is a ring of entries, each of whole pages of 4 KiB: descriptors, from 64 on, then a page for each
// "desc". The newest entry tells where the oldest one stands that may not have arrived in the file.
//
//   entry       0  "loge"                         16  u64  number, which grows
//               8  u32  length                    24  u32  descriptors
//              12  u32  where the oldest stands   32  identity of the log
//   descriptor  0  "desc"  4  the last 4 bytes of the page    8  its first 8      16  u64  place in the file
//               0  "zero"                                     8  u64  length      16  u64  place in the file
//   page        0  "data"  8  the other bytes of the page

#include "io/images/vhdx_log.h"

#include "base/checksums.h"
#include "base/rounding.h"
#include "io/images/record_builder.h"
#include "io/views/subrange_io.h"

#include <algorithm>
#include <map>
#include <utility>

namespace tessaro {
namespace {

constexpr uint64_t kPage = 4096;

// By their place in the file. An empty one is all zeros.
using cPages = std::map<uint64_t, std::vector<uint8_t>>;

struct sEntry {
    uint64_t place;
    cByteView bytes;
};

// By their numbers. None reaches into the next one, so no byte is summed up twice.
std::map<uint64_t, sEntry> FindEntries(cByteView twice, cByteView id)
{
    std::map<uint64_t, sEntry> entries;
    uint64_t next = twice.Size();
    for (uint64_t at = twice.Size(); at > 0;) {
        at -= kPage;
        if (!twice.Sub(at).StartsWith("loge"))
            continue;
        const uint64_t room = std::exchange(next, at) - at, length = twice.Sub(at).U32(8);
        const cByteView entry = twice.Sub(at, length);
        if (at < twice.Size() / 2 && length >= kPage && length <= room && entry.Sub(32, 16) == id &&
            entry.U32(4) == VhdxChecksumOf(entry))
            entries[entry.U64(16)] = {at, entry};
    }
    return entries;
}

// Clears no more than so many pages.
void PlayEntry(cByteView entry, cPages &pages, uint64_t &mostCleared)
{
    const uint64_t count = entry.U32(24);
    cByteView data = entry.Sub(RoundUp(64 + 32 * count, kPage));
    for (uint64_t i = 0; i < count && entry.Has(64 + 32 * i, 32); ++i) {
        const cByteView change = entry.Sub(64 + 32 * i, 32);
        const uint64_t place = change.U64(16);
        if (change.StartsWith("zero")) {
            for (uint64_t done = 0; done < change.U64(8) && mostCleared > 0; done += kPage, --mostCleared)
                pages[place + done].clear();
        } else if (data.StartsWith("data") && data.Has(0, kPage)) {
            const cRecordBuilder page = cRecordBuilder(kPage)
                                            .Put(0, change.Sub(8, 8))
                                            .Put(8, data.Sub(8, kPage - 12))
                                            .Put(kPage - 4, change.Sub(4, 4));
            pages[place].assign(page.View().begin(), page.View().end());
            data = data.Sub(kPage);
        }
    }
}

class cPlayedIO : public cSubrangeIO {
public:
    cPlayedIO(std::unique_ptr<cBaseIO> file, std::shared_ptr<const cPages> pages)
        : cSubrangeIO(std::move(file)), pages_(std::move(pages))
    {
        cBaseIO::SetPath(GetNestedIO()->GetPath());
    }
    std::unique_ptr<cBaseIO> Clone() const override
    {
        std::unique_ptr<cBaseIO> file = GetNestedIO()->Clone();
        return file ? std::make_unique<cPlayedIO>(std::move(file), pages_) : nullptr;
    }

private:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override
    {
        const uint32_t came = cSubrangeIO::ReadRange(first, buffer, count, readMap);
        const uint64_t start = static_cast<uint64_t>(first) * kBlockSize;
        const uint64_t end = start + uint64_t{came} * kBlockSize;
        for (auto page = pages_->lower_bound(start / kPage * kPage); page != pages_->end(); ++page) {
            const auto &[place, bytes] = *page;
            if (place >= end)
                break;
            const uint64_t from = std::max(start, place), to = std::min(end, place + kPage);
            if (bytes.empty())
                std::fill_n(buffer + (from - start), to - from, uint8_t{0});
            else
                std::copy_n(&bytes[from - place], to - from, buffer + (from - start));
        }
        return came;
    }

    const std::shared_ptr<const cPages> pages_;
};

} // namespace

uint32_t VhdxChecksumOf(cByteView record)
{
    return ComputeCrc32C(cRecordBuilder(record.Size()).Put(0, record).U32(4, 0).View());
}

std::unique_ptr<cBaseIO> PlayVhdxLog(std::unique_ptr<cBaseIO> file, cByteView log, cByteView logId)
{
    std::vector<uint8_t> twice(log.begin(), log.end()); // an entry may go on at the beginning
    twice.insert(twice.end(), log.begin(), log.end());
    const std::map<uint64_t, sEntry> entries = FindEntries(twice, logId);
    if (entries.empty())
        return file;
    const sEntry &newest = std::prev(entries.end())->second;
    const auto distance = [&](uint64_t place) { // behind the oldest
        return (place + log.Size() - newest.bytes.U32(12) % log.Size()) % log.Size();
    };
    uint64_t mostCleared = 1 << 18; // a gigabyte of tables
    auto pages = std::make_shared<cPages>();
    for (const auto &[number, entry] : entries) {
        if (distance(entry.place) <= distance(newest.place))
            PlayEntry(entry.bytes, *pages, mostCleared);
    }
    return std::make_unique<cPlayedIO>(std::move(file), std::move(pages));
}

} // namespace tessaro
