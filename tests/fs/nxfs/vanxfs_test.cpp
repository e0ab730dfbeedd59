/*
 * Reads files that are stored around rings and checks which contradictions on the card stop the
 * mount and which stop just one file. The constants give byte places in the image where a test
 * changes one number before it mounts or lists. Times on the card are local, so the first two
 * tests set a time zone before they open the image.
 */
#include "fs/nxfs/vanxfs.h"

#include "support/fs/image_volume.h"
#include "support/fs/listing.h"
#include "support/images.h"
#include "support/time_zone.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

constexpr uint64_t kFolders = 1569 * 512;
constexpr uint64_t kEntries = 1582 * 512;
constexpr uint64_t kNames = 15647 * 512;
constexpr uint64_t kFirstCluster = 128148 * 512 + 2 * 1024; // of Normal/first.avi

TEST(NxFs, ReadsFilesAroundTheirRings)
{
    const cInTimeZone zone("UTC0");
    cImageVolume card("nxfs");
    EXPECT_TRUE(HoldsExactly(*card->Clone(), ListOfImage("nxfs")));
    EXPECT_EQ(card->GetSectorCount(), card.record.GetBlockCount());
    // The id has 1 in its upper 32 bits and 3 in the lower ones. In its folder, wraps.avi is the
    // entry with index 3 when the two dot entries are counted.
    EXPECT_EQ(card->GetObjectPath(card->GetObjectById((uint64_t{1} << 32) + 3).value()),
              u"/Normal/wraps.avi");
    EXPECT_EQ(card.Find(u"").name, u"$");
}

TEST(NxFs, KeepsLocalTimesAndFilesWithoutAName)
{
    const cInTimeZone zone(kKolkata);
    cImageVolume card("nxfs");
    // A zero as the first byte empties the name of first.avi. The file must still be listed, with
    // an empty name.
    card.Put(kNames, 0, 1);
    // Kolkata is 5.5 hours ahead of UTC, which is 19,800 seconds, so the same local time means a
    // moment that much earlier.
    EXPECT_EQ(card.Find(u"normal/wraps.avi").modified, 1'600'000'000u - 19'800);
    std::vector<std::u16string> names;
    card.List(u"Normal", &names);
    EXPECT_EQ(names, (std::vector<std::u16string>{u".", u"..", u"", u"wraps.avi"}));
}

TEST(NxFs, RefusesWhatContradictsItself)
{
    enum eOutcome { Opens, DoesNotOpen, DoesNotMount };
    // The cases for 150000 and 150001 entries stand on both sides of the limit, which is itself
    // allowed. The value 128147 is one less than the sector that kFirstCluster counts from.
    const struct {
        const char *change;
        uint64_t at, value;
        size_t width;
        eOutcome outcome;
    } kCases[] = {
        {"no sectors in a cluster", 13, 0, 1, DoesNotMount},
        {"no room for the tables", 32, 128147, 4, DoesNotMount},
        {"entry 0", kFolders + 4, 0, 4, DoesNotMount},
        {"all entries", kFolders + 15 * 128 + 8, 150000, 4, Opens},
        {"too many entries", kFolders + 15 * 128 + 8, 150001, 4, DoesNotMount},
        {"a ring beyond the partition", kFolders + 18, 64, 4, DoesNotOpen},
        {"a file beyond its ring", kEntries + 8, 10, 4, DoesNotOpen},
        {"overwritten by another file", kFirstCluster + 10, 1, 4, DoesNotOpen},
        {"more data than a cluster holds", kFirstCluster + 6, 1011, 4, DoesNotOpen},
    };
    for (const auto &one : kCases) {
        // A new image for each case keeps the changes from adding up.
        cImageVolume card("nxfs");
        card.Put(one.at, one.value, one.width);
        const eOutcome outcome = !card.Mount()                    ? DoesNotMount
                                 : card.Read(u"Normal/first.avi") ? Opens
                                                                  : DoesNotOpen;
        EXPECT_EQ(outcome, one.outcome) << one.change;
    }
}

} // namespace
} // namespace tessaro
