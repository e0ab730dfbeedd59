// The layouts of controllers that no tool here can write. Each is spelled out member by member, so that the
// test shares no formula with the reader.

#include "io/raid/adaptec_raid6_io.h"
#include "io/raid/raid3_io.h"
#include "io/raid/raid6_io.h"
#include "support/memory_io.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <sstream>

namespace tessaro {
namespace {

using cBytes = std::vector<uint8_t>;

// A member is a text with a word for each of its units: "3" is unit 3 of the array, "0^1" the XOR of two, and
// "-" a spare that holds noise. The pattern repeats, with the next units of the array.
class cDrawnArray {
public:
    cDrawnArray(const std::vector<std::string> &drawing, size_t unitBytes, size_t dataUnits, size_t repeats)
        : data_(Noise(unitBytes * dataUnits * repeats)), unitBytes_(unitBytes)
    {
        for (const std::string &words : drawing) {
            cBytes member;
            for (size_t repeat = 0; repeat < repeats; ++repeat) {
                std::istringstream stream(words);
                for (std::string word; stream >> word;)
                    std::ranges::copy(MakeUnit(word, repeat * dataUnits), std::back_inserter(member));
            }
            disks_.emplace_back(std::move(member));
        }
    }

    cNestedIOResourceChain Without(size_t one, size_t other = SIZE_MAX) const
    {
        cNestedIOResourceChain members;
        for (size_t i = 0; i < disks_.size(); ++i) {
            if (i == one || i == other)
                members.AddPlaceholder();
            else
                members.AddMember(disks_[i]);
        }
        return members;
    }

    // In pieces that begin and end anywhere.
    bool IsReadBy(cBaseIO &array) const
    {
        cBytes read(static_cast<size_t>(array.GetByteSize()));
        for (size_t at = 0, count = 1; at < read.size() && count > 0; at += count * kBlockSize)
            count = array.ReadBlocks(&read[at], static_cast<uint32_t>(count % 7 + 2));
        return read == data_;
    }

private:
    cBytes Noise(size_t size)
    {
        cBytes bytes(size);
        std::ranges::generate(bytes, [&] { return static_cast<uint8_t>(random_()); });
        return bytes;
    }

    cBytes MakeUnit(const std::string &word, size_t firstUnit)
    {
        if (word == "-")
            return Noise(unitBytes_);
        cBytes unit(unitBytes_);
        std::istringstream terms(word);
        for (std::string term; std::getline(terms, term, '^');) {
            for (size_t i = 0; i < unitBytes_; ++i)
                unit[i] ^= data_[(firstUnit + std::stoul(term)) * unitBytes_ + i];
        }
        return unit;
    }

    std::mt19937 random_{3};
    cBytes data_;
    size_t unitBytes_;
    std::vector<cMemoryIO> disks_;
};

TEST(Raid3, GathersBytesFromAllMembers)
{
    for (const uint32_t unit : {1u, 4u, 256u}) {
        const cDrawnArray drawn({"0", "1", "2", "0^1^2"}, unit, 3, 131 * kBlockSize / unit);
        for (size_t missing = 0; missing <= 4; ++missing) {
            cRaid3IO array;
            ASSERT_TRUE(array.OpenWithLayout(drawn.Without(missing), unit, false, true));
            EXPECT_TRUE(drawn.IsReadBy(array)) << unit << " without " << missing;
        }
    }
}

TEST(Raid5EE, ReadsEveryRotationWithoutAnyOneMember)
{
    const std::pair<eParityLayout, std::vector<std::string>> layouts[] = {
        {eParityLayout::LeftSymmetric, {"0 3 - 6^7", "1 - 4^5 6", "- 2^3 4 7", "0^1 2 5 -"}},
        {eParityLayout::LeftAsymmetric, {"0 2 - 6^7", "1 - 4^5 6", "- 2^3 4 7", "0^1 3 5 -"}},
        {eParityLayout::RightSymmetric, {"- 3 4 6^7", "0^1 - 5 6", "0 2^3 - 7", "1 2 4^5 -"}},
        {eParityLayout::RightAsymmetric, {"- 2 4 6^7", "0^1 - 5 6", "0 2^3 - 7", "1 3 4^5 -"}},
    };
    for (const auto &[kind, drawing] : layouts) {
        const cDrawnArray drawn(drawing, 4 * kBlockSize, 8, 2);
        for (size_t missing = 0; missing <= 4; ++missing) {
            cAdaptecRaid5EEIO array;
            ASSERT_TRUE(array.OpenRaid5EE(drawn.Without(missing), kind, 4));
            EXPECT_TRUE(drawn.IsReadBy(array)) << int(kind) << " without " << missing;
        }
    }
}

TEST(AdaptecRaid6, RebuildsAnyTwoMembers)
{
    const std::pair<size_t, std::vector<std::string>> layouts[] = {
        {4, {"0 2^3", "1 0^3", "2 0^1", "3 1^2"}},
        {5, {"0 1^4", "1 0^2", "2 1^3", "3 2^4", "4 0^3"}},
        {12,
         {"0 1 3^5^6^10", "2 3 0^5^7^8", "4 5 2^7^9^10", "6 7 0^4^9^11", "8 9 1^2^6^11", "10 11 1^3^4^8"}},
        {14,
         {"0 1 2^5^11^12", "2 3 0^4^7^13", "4 5 1^2^6^9", "6 7 3^4^8^11", "8 9 5^6^10^13", "10 11 1^7^8^12",
          "12 13 0^3^9^10"}},
        {24,
         {"0 1 2 3^7^12^17^18^23", "3 4 5 2^6^10^13^16^23", "6 7 8 2^9^12^15^20^22", "9 10 11 1^5^7^16^20^21",
          "12 13 14 0^5^6^11^15^19", "15 16 17 1^4^11^14^18^22", "18 19 20 0^3^8^10^14^21",
          "21 22 23 4^8^9^13^17^19"}},
        {70,
         {"0 1 2 3 4 9^13^32^36^40^45^51^57^63^69", "5 6 7 8 9 14^18^37^41^45^50^56^62^68^4",
          "10 11 12 13 14 19^23^42^46^50^55^61^67^3^9", "15 16 17 18 19 24^28^47^51^55^60^66^2^8^14",
          "20 21 22 23 24 29^33^52^56^60^65^1^7^13^19", "25 26 27 28 29 34^38^57^61^65^0^6^12^18^24",
          "30 31 32 33 34 39^43^62^66^0^5^11^17^23^29", "35 36 37 38 39 44^48^67^1^5^10^16^22^28^34",
          "40 41 42 43 44 49^53^2^6^10^15^21^27^33^39", "45 46 47 48 49 54^58^7^11^15^20^26^32^38^44",
          "50 51 52 53 54 59^63^12^16^20^25^31^37^43^49", "55 56 57 58 59 64^68^17^21^25^30^36^42^48^54",
          "60 61 62 63 64 69^3^22^26^30^35^41^47^53^59", "65 66 67 68 69 4^8^27^31^35^40^46^52^58^64"}},
    };
    for (const auto &[dataUnits, drawing] : layouts) {
        const cDrawnArray drawn(drawing, 2 * kBlockSize, dataUnits, 2);
        for (size_t one = 0; one <= drawing.size(); ++one) {
            for (size_t other = one; other <= drawing.size(); ++other) {
                cRaid6AIO array;
                ASSERT_TRUE(array.OpenWithLayout(drawn.Without(one, other), 2, true));
                EXPECT_TRUE(drawn.IsReadBy(array)) << drawing.size() << " without " << one << ", " << other;
            }
        }
    }
}

} // namespace
} // namespace tessaro
