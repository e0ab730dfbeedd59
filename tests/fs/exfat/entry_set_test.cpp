/*
 * Checks ParseExFatDirEntry on directory entries built by hand, without a disk. sEntry is one
 * zeroed entry of 32 bytes with its type, With and Name fill in fields at raw offsets, and Parse
 * joins the entries for the parser. The tests then compare the kind, the length in bytes and the
 * fields of the set that comes back.
 */
#include "fs/exfat/entry_set.h"

#include "fs/core/fs_object.h"
#include "support/time_zone.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <vector>

namespace tessaro {
namespace {

using eKind = sExFatEntrySet::eKind;

struct sEntry {
    explicit sEntry(uint8_t type) { bytes[0] = type; }
    // Gives a changed copy, so calls can be chained and a shared entry stays as it was. The type
    // of the value decides how many bytes are written: With(20, 77) writes the four of an int, so
    // other widths must be spelled out.
    template <class Number> sEntry With(size_t at, Number value) const
    {
        sEntry changed = *this;
        std::memcpy(&changed.bytes[at], &value, sizeof value);
        return changed;
    }
    std::array<uint8_t, 32> bytes{};
};

// An entry has room for 15 characters, 2 + 15 * 2 = 32 bytes; a longer text would run past its
// end.
sEntry Name(std::u16string_view characters)
{
    sEntry entry(0xC1);
    std::memcpy(&entry.bytes[2], characters.data(), characters.size() * 2);
    return entry;
}

sExFatEntrySet Parse(const std::vector<sEntry> &entries)
{
    std::vector<uint8_t> bytes;
    for (const sEntry &entry : entries)
        bytes.insert(bytes.end(), entry.bytes.begin(), entry.bytes.end());
    return ParseExFatDirEntry(bytes);
}

TEST(ExFatEntrySet, DescribesAFile)
{
    // The count of 4 includes the vendor's entry, which is passed over, so the set takes 1 + 4
    // entries. The names hold 30 characters, of which the length of 17 keeps two from the second
    // entry.
    const sExFatEntrySet set = Parse(
        {sEntry(0x85).With<uint8_t>(1, 4).With<uint16_t>(4, 0x21),
         sEntry(0xC0).With<uint8_t>(1, 3).With<uint8_t>(3, 17).With<uint64_t>(8, 5'000'000'000).With(20, 77),
         sEntry(0xE0).With<uint64_t>(8, 1), // of a vendor
         Name(u"fifteen letters"), Name(u"!?, and no more")});
    EXPECT_EQ(set.kind, eKind::File);
    EXPECT_EQ(set.length, 5u * 32);
    EXPECT_EQ(set.name, u"fifteen letters!?");
    EXPECT_EQ(set.data.firstCluster, 77u);
    EXPECT_EQ(set.data.size, 5'000'000'000u);
    EXPECT_TRUE(set.data.isOnePiece);
    using namespace fs_attribute;
    EXPECT_EQ(set.attributes, kReadOnly | kOwnerReads | kOwnerExecutes);
}

TEST(ExFatEntrySet, ReadsTimesInTheirOwnZone)
{
    const cInTimeZone here(kKolkata);
    constexpr uint32_t kStamp = (44 << 25) + (7 << 21) + (1 << 16) + (12 << 11); // 2024-07-01 12:00:00
    constexpr uint32_t kAsUtc = 1719835200;
    // Byte 20 counts hundredths of a second, so 150 adds one whole second. In a zone byte, 0x80
    // marks it as valid and the other seven bits are signed quarters of an hour: 128 - 20 stands
    // for -20, which is five hours behind.
    const sExFatEntrySet set = Parse({sEntry(0x85)
                                          .With<uint8_t>(1, 2)
                                          .With(8, kStamp)
                                          .With(12, kStamp)
                                          .With(16, kStamp)
                                          .With<uint8_t>(20, 150)
                                          .With<uint8_t>(22, 0x80 + 8)            // two hours ahead of UTC
                                          .With<uint8_t>(23, 0x80 + 128 - 4 * 5), // five behind
                                      sEntry(0xC0), Name(u"a")});
    EXPECT_EQ(set.created, kAsUtc + 1 - 2 * 3600);
    EXPECT_EQ(set.modified, kAsUtc + 5 * 3600);
    EXPECT_EQ(set.accessed, kAsUtc - 19800) << "it has none, so it is that of this place";
}

TEST(ExFatEntrySet, TellsWhatStandsThere)
{
    const sEntry file = sEntry(0x85).With<uint8_t>(1, 2);
    // A damaged set is 32 bytes long whatever its count claims, so that reading can go on at the
    // very next entry. A cut one tells the length it would need, here three entries though two are
    // given.
    const struct {
        const char *what;
        eKind kind;
        uint32_t length;
        std::vector<sEntry> entries;
    } cases[] = {
        {"the end", eKind::End, 32, {sEntry(0)}},
        {"a deleted file", eKind::Other, 32, {sEntry(0x05).With<uint8_t>(1, 2)}},
        {"the map of used clusters", eKind::Other, 32, {sEntry(0x81)}},
        {"no label", eKind::Other, 32, {sEntry(0x83)}},
        {"a label", eKind::VolumeName, 32, {sEntry(0x83).With<uint8_t>(1, 15)}},
        {"a label that is too long", eKind::Damaged, 32, {sEntry(0x83).With<uint8_t>(1, 16)}},
        {"a folder", eKind::Folder, 96, {file.With<uint16_t>(4, 0x10), sEntry(0xC0), Name(u"a")}},
        {"a file cut short", eKind::Cut, 96, {file, sEntry(0xC0)}},
        {"a file without a name", eKind::Damaged, 32, {file, sEntry(0xC0), sEntry(0xC0)}},
        {"a file without data", eKind::Damaged, 32, {file, sEntry(0xFE), Name(u"a")}},
        {"a file that another one follows too early", eKind::Damaged, 32, {file, sEntry(0xC0), file}},
        {"an unknown part of a file", eKind::Damaged, 32, {file, sEntry(0xC2), Name(u"a")}},
        {"a part of a file alone", eKind::Damaged, 32, {sEntry(0xC0)}},
        {"nothing at all", eKind::Damaged, 32, {}},
    };
    for (const auto &[what, kind, length, entries] : cases) {
        const sExFatEntrySet set = Parse(entries);
        EXPECT_EQ(set.kind, kind) << what;
        EXPECT_EQ(set.length, length) << what;
    }
}

} // namespace
} // namespace tessaro
