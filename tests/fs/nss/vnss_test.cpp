/*
 * Reads NSS pools of two generations, compares them with stored listings and then damages the
 * trees inside them. Changes to the leaves that list the volumes need a new Mount and must make it
 * fail. Damage to the trees within a volume is met by the pool that is already mounted, and must
 * end a read, a listing or a lookup.
 */
#include "fs/nss/vnss.h"

#include "support/fs/image_volume.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

constexpr uint64_t kBlock = 4096;
constexpr uint32_t kTime = 1'600'000'000;

uint64_t FirstLeafOf(const cImageVolume &pool) { return pool.Bytes().U64(kBlock + 188) * kBlock; }

// The lists also have the files whose extents end too early, and a name without a record.
TEST(Nss, ReadsPoolsOfBothGenerationsAndOneWithoutVolumes)
{
    for (const char *name : {"nss32", "nss64", "nss-one-volume"}) {
        cImageVolume pool(name);
        EXPECT_TRUE(HoldsExactly(*pool->Clone(), ListOfImage(name))) << name;
        EXPECT_EQ(pool.GetLabel(), u"POOL1");
        EXPECT_EQ(pool->GetCreationTime(), kTime);
        EXPECT_EQ(pool->GetSectorCount(), pool.record.GetBlockCount());
        EXPECT_EQ(cByteView(pool->GetIdentity()).Text(), "\x18pool identifier!");
    }
}

TEST(Nss, FindsObjectsByTheirIds)
{
    cImageVolume pool("nss64");
    const auto byId = [&](std::u16string_view path) {
        return pool->GetObjectById(pool.Find(path).id).value();
    };
    const cFSObject file = byId(u"data/V2/deep/continued.db");
    // The lookup ignores case, but the path is given in the case that is stored.
    EXPECT_EQ(pool->GetObjectPath(file), u"/DATA/v2/deep/continued.db");
    EXPECT_EQ(std::pair(file.created, file.accessed), std::pair(kTime + 1, kTime + 2));
    EXPECT_EQ(byId(u"DATA/v3/nameless").parentId, pool.Find(u"DATA").id);
    // An id is the number of the volume in the upper 16 bits and that of the object below. 127 is
    // the root folder of a volume.
    EXPECT_EQ(byId(u"SYS").id, (uint64_t{2} << 48) + 127);
    EXPECT_FALSE(pool->GetObjectById((uint64_t{1} << 48) + 5)) << "one of the volume's own";
    EXPECT_FALSE(pool->GetObjectById((uint64_t{3} << 48) + 127));
}

TEST(Nss, DoesNotMountOverDamagedLeaves)
{
    cImageVolume looping("nss32");
    // The link of the leaf to its successor leads back to the leaf, which must not keep the mount
    // going round.
    looping.Put(FirstLeafOf(looping) + 32, FirstLeafOf(looping) / kBlock, 4);
    EXPECT_FALSE(looping.Mount());

    cImageVolume withTreeOfVolumes("nss32");
    withTreeOfVolumes.Put(FirstLeafOf(withTreeOfVolumes) + 40 + 4, 105, 4);
    EXPECT_FALSE(withTreeOfVolumes.Mount());

    cImageVolume mixed("nss64");
    mixed.Put(FirstLeafOf(mixed), "LEAF");
    EXPECT_FALSE(mixed.Mount());

    cImageVolume holdingItself("nss64");
    const uint64_t branch = FirstLeafOf(holdingItself) - kBlock;
    // The block before the first leaf is the branch above it, and its first child becomes the
    // branch itself.
    holdingItself.Put(branch + 40, branch / kBlock, 8);
    EXPECT_FALSE(holdingItself.Mount());
}

TEST(Nss, EndsAFileAtExtentsThatAreNotItsOwn)
{
    cImageVolume pool("nss32");
    const uint64_t extents = pool.RecordOf(u"DATA/v2/holes.db") + 72 + 8 + 16;
    // Sets the end of the second extent to 1. Only the first extent, 2 blocks or 8192 bytes,
    // remains to be read.
    pool.Put(extents + 8, 1, 4);
    EXPECT_EQ(pool.Read(u"DATA/v2/holes.db")->size(), 2 * kBlock)
        << "the second extent ends before the first";
    pool.Put(pool.Search("PAMR") + 32, 1, 8);
    EXPECT_FALSE(pool.Read(u"DATA/v2/deep/continued.db"));
}

TEST(Nss, LeavesTreesThatRunInCircles)
{
    cImageVolume pool("nss32");
    const uint64_t lastLeaf = pool.Search("DirH");
    pool.Put(lastLeaf + 32, lastLeaf / kBlock, 4);
    EXPECT_EQ(pool.List(u"DATA/v2/deep"), eListing::Damaged);

    const uint64_t branch = pool.Search("BRCH");
    // A branch that is its own child must end the search by id without a result.
    pool.Put(branch + 40, branch / kBlock, 4);
    EXPECT_FALSE(pool->GetObjectById((uint64_t{1} << 48) + 127));
}

} // namespace
} // namespace tessaro
