#include "io/io_resource.h"

#include "io/dummy_io.h"

#include "support/failing_io.h"

#include <gtest/gtest.h>

using namespace tessaro;

TEST(MemberSet, KeepsItsMembersByIndex)
{
    const cFailingIO disk(1000);
    const cFailingIO other(1000);
    cNestedIOResourceChain members;
    EXPECT_EQ(members.GetMemberCount(), 0);
    EXPECT_TRUE(members.AddMember(disk, 100));
    members.GetOrAddSlot(2).io = other.Clone();
    members.AddPlaceholder();

    EXPECT_EQ(members.GetMemberCount(), 4);
    EXPECT_EQ(members.GetMemberStart(0), 100);
    EXPECT_EQ(members.GetMemberLength(0), 900);
    EXPECT_EQ(members.GetMemberIO(1), nullptr);
    EXPECT_EQ(members.GetMemberLength(1), -1);
    EXPECT_EQ(members.GetMemberLength(3), -1);
    EXPECT_EQ(members.CountMissingMembers(), 1);
    EXPECT_TRUE(members.ContainsSource(disk));
    EXPECT_FALSE(members.ContainsSource(cFailingIO(1000)));

    cNestedIOResourceChain copy;
    EXPECT_TRUE(copy.Assign(members));
    EXPECT_TRUE(copy.Equals(members));
    EXPECT_TRUE(copy.SetMember(2, disk));
    EXPECT_FALSE(copy.SetMember(1, disk));
    EXPECT_FALSE(copy.Equals(members));

    copy.GetOrAddSlot(1);
    EXPECT_FALSE(members.Assign(copy)) << "a member without a device";
    EXPECT_EQ(members.GetMemberCount(), 0);
}

TEST(MemberSet, AMissingMemberReadsAsZerosThatAreNoData)
{
    cNestedIOResourceChain members;
    members.AddPlaceholder();
    std::vector<uint8_t> buffer(8 * kBlockSize, 0xEE);
    cBitMap readMap;
    readMap.Create(8, true);
    EXPECT_EQ(members.GetMemberIO(0)->ReadBlocksAt(1 << 30, buffer.data(), 8, &readMap), 8u);
    EXPECT_EQ(buffer, std::vector<uint8_t>(buffer.size()));
    EXPECT_FALSE(readMap.AnySet(0, 8));
}

TEST(Resource, IsEqualToTheSameSourceOnly)
{
    const cFailingIO disk(10);
    EXPECT_TRUE(cNamedFileResource(u"a").Equals(cNamedFileResource(u"a")));
    EXPECT_FALSE(cNamedFileResource(u"a").Equals(cNamedFileResource(u"A")));
    EXPECT_FALSE(cNumberedDeviceResource(0).Equals(cNamedFileResource(u"")));
    EXPECT_TRUE(cNestedIOResource(disk.Clone()).Equals(cNestedIOResource(disk.Clone())));
    EXPECT_FALSE(cNestedIOResource(disk.Clone()).Equals(cNestedIOResource(nullptr)));
}

TEST(Resource, TakesACloneOfTheDeviceOfAnother)
{
    const cNestedIOResource other(cFailingIO(100).Clone());
    cNestedIOResource resource(nullptr);
    EXPECT_TRUE(resource.Assign(other));
    EXPECT_FALSE(resource.Assign(cNestedIOResource(nullptr)));
    EXPECT_FALSE(resource.Assign(cNumberedDeviceResource(1)));
    EXPECT_TRUE(resource.Equals(other));
}
