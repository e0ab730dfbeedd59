// Members for arrays whose blocks hold their own numbers, written without any code of the arrays.

#pragma once

#include "io/raid/raid_io.h"
#include "support/failing_io.h"
#include "support/memory_io.h"

#include <gtest/gtest.h>

#include <numeric>
#include <sstream>

namespace tessaro {

inline uint8_t Times(uint8_t a, uint8_t b, int polynomial = 0x11D)
{
    int product = 0;
    for (int bit = 7; bit >= 0; --bit)
        product = (product << 1) ^ (product & 0x80 ? polynomial : 0) ^ (b >> bit & 1 ? a : 0);
    return static_cast<uint8_t>(product);
}

struct sMembers {
    std::vector<cMemoryIO> contents;
    std::vector<std::unique_ptr<cFailingIO>> disks;

    sMembers(size_t count, size_t blocks)
    {
        for (size_t i = 0; i < count; ++i) {
            contents.emplace_back(std::vector<uint8_t>(blocks * kBlockSize));
            disks.push_back(std::make_unique<cFailingIO>(contents.back().Clone()));
        }
    }

    uint8_t *Block(size_t member, size_t block) { return &contents[member].Bytes()[block * kBlockSize]; }
    void Number(size_t member, size_t first, size_t count, size_t number)
    {
        for (size_t i = 0; i < count; ++i)
            FillNumberedBlock(Block(member, first + i), static_cast<int64_t>(number + i));
    }
    std::set<int64_t> &Bad(size_t member) { return disks[member]->Fails().badBlocks; }

    cNestedIOResourceChain Without(const std::set<size_t> &missing = {}) const
    {
        cNestedIOResourceChain chain;
        for (size_t i = 0; i < disks.size(); ++i) {
            if (missing.contains(i))
                chain.AddPlaceholder();
            else
                chain.AddMember(*disks[i]);
        }
        return chain;
    }
};

// What a data stripe adds to P and to Q, from its member and its number.
using cWeigh = std::function<std::pair<uint8_t, uint8_t>(size_t member, size_t unit)>;

// A word for each row, a letter for each member: the number of a stripe in base 36, P, Q, or - for rubbish.
inline sMembers Draw(const std::string &picture, size_t stripe, const cWeigh &weigh = {},
                     int polynomial = 0x11D)
{
    std::istringstream words(picture);
    const std::vector<std::string> rows(std::istream_iterator<std::string>(words), {});
    sMembers members(rows[0].size(), rows.size() * stripe);
    for (size_t row = 0; row < rows.size(); ++row) {
        const std::string &letters = rows[row];
        const auto add = [&](char parity, const uint8_t *data, uint8_t factor) {
            for (size_t i = 0, at = letters.find(parity); at != letters.npos && i < stripe * kBlockSize; ++i)
                members.Block(at, row * stripe)[i] ^=
                    factor == 1 ? data[i] : Times(data[i], factor, polynomial);
        };
        for (size_t member = 0; member < letters.size(); ++member) {
            if (letters[member] == 'P' || letters[member] == 'Q')
                continue;
            const size_t unit =
                letters[member] == '-' ? 999 : std::stoul(letters.substr(member, 1), nullptr, 36);
            members.Number(member, row * stripe, stripe, unit * stripe);
            if (letters[member] == '-')
                continue;
            const auto [p, q] = weigh ? weigh(member, unit) : std::pair<uint8_t, uint8_t>(1, 0);
            add('P', members.Block(member, row * stripe), p);
            add('Q', members.Block(member, row * stripe), q);
        }
    }
    return members;
}

// The blocks that do not hold their number, read with a map in requests of that size: all must be fillers.
inline std::vector<int64_t> LostBlocks(cBaseIO &array, uint32_t request = 1000)
{
    std::vector<int64_t> lost;
    std::vector<uint8_t> buffer(request * kBlockSize);
    cBitMap map;
    map.Create(request, false);
    for (int64_t first = 0; first < array.GetBlockCount(); first += request) {
        const uint32_t got = array.ReadBlocksAt(first, buffer.data(), request, &map);
        EXPECT_EQ(got, std::min<int64_t>(request, array.GetBlockCount() - first));
        for (uint32_t i = 0; i < got; ++i) {
            const cByteView block(&buffer[i * kBlockSize], kBlockSize);
            if (map.TestBit(i)) {
                EXPECT_EQ(NumberOfBlock(block), first + i);
            } else {
                EXPECT_EQ(block.Sub(480).Text(), "BAD DATA HERE!!!BAD DATA HERE!!!");
                lost.push_back(first + i);
            }
        }
    }
    return lost;
}

inline std::vector<int64_t> Numbers(int64_t first, size_t count)
{
    std::vector<int64_t> numbers(count);
    std::iota(numbers.begin(), numbers.end(), first);
    return numbers;
}

// Reads whole, in small and large requests and through a clone; and every byte maps to a member and back.
inline void ExpectWhole(cRaidIO &array, int64_t blocks)
{
    ASSERT_EQ(array.GetBlockCount(), blocks);
    EXPECT_EQ(LostBlocks(array, 3), Numbers(0, 0));
    const std::unique_ptr<cBaseIO> clone = array.Clone();
    EXPECT_TRUE(clone->IsSameSource(array));
    EXPECT_EQ(NumbersRead(*clone, 1, 10000), Numbers(1, static_cast<size_t>(blocks - 1)));
    for (uint64_t offset = 0; offset < static_cast<uint64_t>(array.GetByteSize()); offset += 777) {
        const cBaseIO::sMapping place = array.MapToUnderlying(offset).value();
        EXPECT_EQ(array.MemberToArrayOffset(place.member, place.offset),
                  (cRaidIO::sArrayOffset{cRaidIO::sArrayOffset::Data, offset}));
    }
}

} // namespace tessaro
