// The tree of a disk as lines that a test can compare, and the same disk with its metadata damaged.

#pragma once

#include "../raid/member_disk.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "support/damage_rounds.h"

#include <gtest/gtest.h>

#include <random>

namespace tessaro {

using cLines = std::vector<std::string>;

// Where cMemberDisk::At has to count from for what stands inside the partition of WithPartition.
constexpr uint64_t kPartition = 1000;

inline cMemberDisk WithPartition(uint64_t blocks = 4000)
{
    cMemberDisk disk(kPartition + blocks);
    disk.U8(450, 0x63).U32(454, kPartition).U32(458, blocks).U16(510, 0xAA55).At(kPartition);
    return disk;
}

struct sParsedDisk {
    explicit sParsedDisk(cBaseIO &disk) : isWhole(cPartTreeBuilder(tree).BuildPartitionTree(disk))
    {
        tree.ForEachItem([this](const cPartTreeItem &item) {
            if (item.GetChildren().empty())
                leaves.push_back(&item.record);
        });
    }

    template <class Extension> const Extension *Find(size_t leaf = 0) const
    {
        return leaves.at(leaf)->Find<Extension>();
    }

    // "first+count type", and for each array that the leaf belongs to " level:index/count".
    cLines Describe() const
    {
        cLines lines;
        for (const sPartRecord *leaf : leaves) {
            lines.push_back(
                FormatText("%llu+%llu %d", leaf->GetFirstBlock(), leaf->GetBlockCount(), leaf->GetType()));
            for (const auto *info = leaf->Find<cPartSoftRAIDInfo>(); info;
                 info = dynamic_cast<const cPartSoftRAIDInfo *>(info->arrayExtension.get()))
                lines.back() +=
                    FormatText(" %d:%u/%u", int(info->level), info->memberIndex, info->memberCount);
        }
        return lines;
    }

    cPartTree tree;
    bool isWhole;
    std::vector<const sPartRecord *> leaves;
};

inline cLines LeavesOf(cBaseIO &disk) { return sParsedDisk(disk).Describe(); }

// Changes a few of the bytes that were written, over and over, and leaves the disk as it was. The sanitizers
// are the judges.
inline void ExpectSurvivesDamage(cMemberDisk &disk)
{
    std::mt19937 random(1);
    for (int round = DamageRounds(40); round > 0; --round) {
        std::vector<std::pair<uint64_t, uint8_t>> before;
        for (size_t changes = 1 + random() % 3; changes > 0; --changes) {
            const uint64_t first = disk.written[random() % disk.written.size()];
            const auto value = static_cast<uint8_t>(random() % 2 == 0 ? random() : random() % 2 * 255);
            const uint64_t end = std::min(first + (random() % 4 == 0 ? 8 : 1), disk.Span().size());
            for (uint64_t at = first; at < end; ++at)
                before.emplace_back(at, std::exchange(disk.Span()[at], value));
        }
        EXPECT_LE(LeavesOf(disk).size(), 1000u);
        for (auto change = before.rbegin(); change != before.rend(); ++change)
            disk.Span()[change->first] = change->second;
    }
}

} // namespace tessaro
