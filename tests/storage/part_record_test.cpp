/*
 * Checks the rules that a partition record and the tree of such records keep: one extension of
 * each kind, a range that stays on the device, and items that hang under a single root for the
 * disk. All of it runs on small disks in memory, 1000 blocks long.
 */
#include "storage/part_tree.h"

#include "support/memory_io.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

struct cMark : cPartExtension {
    eExtension GetKind() const override { return eExtension::Parser; }
};

TEST(PartRecord, HasOneExtensionOfAKind)
{
    cMemoryIO disk(std::vector<uint8_t>(1000 * 512));
    sPartRecord record(disk, 0, 1000);
    record.SetExtension(std::make_unique<cPartNameData>(u"first"));
    record.SetExtension(std::make_unique<cMark>());
    record.SetExtension(std::make_unique<cPartNameData>(u"second"));
    // A null pointer removes nothing: the name set before it is still found.
    record.SetExtension(nullptr);
    EXPECT_EQ(record.Find<cPartNameData>()->name, u"second");

    sPartRecord copy(disk, 0, 1000);
    record.CloneExtensionsTo(copy);
    EXPECT_EQ(copy.Find<cPartNameData>()->name, u"second");
    // The name was cloned, but cMark, which overrides nothing except GetKind, does not come along.
    EXPECT_FALSE(copy.FindExtension(eExtension::Parser));

    record.RemoveExtension(eExtension::Name);
    EXPECT_FALSE(record.Find<cPartNameData>());
    EXPECT_TRUE(record.FindExtension(eExtension::Parser));
}

TEST(PartRecord, StaysOnItsDevice)
{
    cMemoryIO disk(std::vector<uint8_t>(1000 * 512));
    sPartRecord record(disk, 100, 200);
    // Block 1000 is the first behind the disk. Such a start is refused as a whole, so the old
    // range remains.
    for (const uint64_t outside : {uint64_t{1000}, UINT64_MAX}) {
        record.SetRange(outside, 5);
        EXPECT_EQ(record.GetFirstBlock(), 100u);
    }
    record.SetRange(990, 0);
    EXPECT_EQ(record.GetBlockCount(), 200u);
    // The count is cut to 1000 - 990 = 10, and 990 + UINT64_MAX must not wrap round on the way.
    record.SetRange(990, UINT64_MAX);
    EXPECT_EQ(record.GetFirstBlock(), 990u);
    EXPECT_EQ(record.GetBlockCount(), 10u);
}

TEST(PartTree, HangsPartitionsUnderTheStorage)
{
    cMemoryIO disk(std::vector<uint8_t>(1000 * 512));
    cPartTree tree;
    // A null parent stands for the root, and there is none yet.
    EXPECT_FALSE(AddPartTreeChild(tree, nullptr, 10, 20));
    ASSERT_TRUE(CreatePartTreeRoot(tree, disk));
    cPartTreeItem *partition = AddPartTreeChild(tree, nullptr, 10, 20);
    ASSERT_TRUE(partition);
    EXPECT_EQ(partition->GetParent(), tree.GetItems().front().get());
    EXPECT_EQ(partition->record.GetIO(), &disk);
    EXPECT_FALSE(AddPartTreeChild(tree, partition, 10, 0));
    DeletePartTreeItem(tree, *partition);
    EXPECT_TRUE(tree.GetItems().front()->GetChildren().empty());

    cMemoryIO empty({});
    EXPECT_FALSE(CreatePartTreeRoot(tree, empty));
    // The failed attempt also drops the root that was there before.
    EXPECT_TRUE(tree.GetItems().empty());
}

} // namespace
} // namespace tessaro
