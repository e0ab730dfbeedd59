#include "io/raid/span_io.h"

#include "base/text/format.h"

#include <algorithm>

namespace tessaro {

bool cRaidJIO::IsRaidArray() const
{
    return std::ranges::any_of(GetMembers().GetMembers(),
                               [](const auto &member) { return member.second.io->IsRaidArray(); });
}

_guardchar<char16_t> cRaidJIO::Describe() const
{
    return FormatWideText(u"JBOD (%d drives)", GetMemberCount());
}

std::optional<int64_t> cRaidJIO::Measure()
{
    std::vector<int64_t> starts = {0};
    for (const auto &[index, member] : GetMembers().GetMembers()) {
        if (member.blockCount < 0) // a placeholder without a length would misplace all behind it
            return std::nullopt;
        starts.push_back(starts.back() + member.blockCount);
    }
    starts_ = std::move(starts);
    return starts_.back();
}

cRaidIO::sPlace cRaidJIO::Locate(int64_t block) const
{
    const auto start = std::ranges::upper_bound(starts_, block) - 1;
    return {static_cast<int32_t>(start - starts_.begin()), block - start[0], start[1] - block};
}

cRaidIO::sArrayOffset cRaidJIO::FindInArray(int32_t member, uint64_t offset) const
{
    const auto start = static_cast<uint64_t>(starts_[static_cast<size_t>(member)]);
    return {sArrayOffset::Data, start * kBlockSize + offset};
}

uint32_t cRaidJIO::WriteRange(int64_t first, const uint8_t *data, uint32_t count)
{
    uint32_t done = 0;
    while (done < count) {
        const sPlace place = Locate(first + done);
        const uint32_t wanted = place.Limit(count - done);
        const auto &member = GetMember(place.member);
        const uint32_t written =
            member.io->WriteBlocks(member.firstBlock + place.block, data + size_t{done} * kBlockSize, wanted);
        done += written;
        if (written < wanted)
            break;
    }
    return done;
}

} // namespace tessaro
