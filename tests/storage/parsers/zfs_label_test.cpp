/*
 * Builds ZFS labels byte by byte and checks what ReadZfsComponent makes of them, besides one pool
 * that is read from disk images. The helpers nest: Xdr pads a text, Pair wraps a named value, List
 * joins pairs, and ReadLabelOf puts the result on an empty disk in memory. Its callers choose only
 * the vdev_tree and the byte order, so the guid of the disk itself is 2 throughout.
 */
#include "storage/parsers/marks/zfs_label.h"

#include "parsed_disk.h"
#include "support/array_images.h"

using namespace std::string_literals;

namespace tessaro {
namespace {

std::string Be32(size_t value)
{
    return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
}
std::string Xdr(const std::string &text)
{
    // The unsigned negation gives the padding to a multiple of 4: the 5 bytes of "raidz" get 3
    // zeros, the 4 of "disk" none.
    return Be32(text.size()) + text + std::string(-text.size() % 4, 0);
}

std::string Pair(const std::string &name, size_t type, const std::string &value, size_t count = 1)
{
    const std::string body = Be32(0) + Xdr(name) + Be32(type) + Be32(count) + value;
    // The length counts its own 4 bytes: the body of Number("guid", 1) has 4 + 8 + 4 + 4 + 8 = 28,
    // so 32 is written.
    return Be32(4 + body.size()) + body;
}
std::string Number(const std::string &name, size_t value) { return Pair(name, 8, Be32(0) + Be32(value)); }
std::string Type(const std::string &type) { return Pair("type", 9, Xdr(type)); }
std::string List(const std::string &pairs) { return Be32(0) + Be32(1) + pairs + std::string(8, 0); }

std::optional<cZFSComponentInfo> ReadLabelOf(const std::string &vdev, char order = 1)
{
    const std::string area =
        std::string{1, order, 0, 0} + List(Number("version", 5000) + Number("pool_guid", 1) +
                                           Number("guid", 2) + Pair("vdev_tree", 19, List(vdev)));
    cMemoryIO disk(std::vector<uint8_t>(1 << 19));
    std::ranges::copy(area, disk.Bytes().begin() + 16384);
    return ReadZfsComponent(disk);
}

TEST(ZfsLabel, PlacesEachMemberOfAPool)
{
    std::vector<std::string> places;
    std::vector<cDiskWithSerial> disks = OpenMembers("zfs-raidz", 8);
    // The zeros reach beyond byte 16384, where the list of the first label begins.
    std::ranges::fill(disks[2].Span().first(20000), 0); // the second label will do
    for (cDiskWithSerial &disk : disks) {
        const sParsedDisk parsed(disk);
        const auto *info = parsed.Find<cZFSComponentInfo>();
        ASSERT_TRUE(info);
        EXPECT_EQ(info->poolName, "tank");
        EXPECT_EQ(info->sectorSize, 4096u);
        places.push_back(FormatText("%u: type %d, parity %u, %u/%u", info->vdevId, int(info->vdevType),
                                    info->parity, info->memberIndex, info->children));
    }
    EXPECT_EQ(places,
              (cLines{"0: type 0, parity 1, 0/1", "1: type 2, parity 1, 0/3", "1: type 2, parity 1, 1/3",
                      "1: type 2, parity 1, 2/3", "2: type 2, parity 2, 0/4", "2: type 2, parity 2, 1/4",
                      "2: type 2, parity 2, 2/4", "2: type 2, parity 2, 3/4"}));
}

TEST(ZfsLabel, TellsWhetherADiskOfAMirrorMayLackSomething)
{
    const auto isWhole = [](const std::string &disks, size_t count) {
        return ReadLabelOf(Number("ashift", 9) + Type("mirror") + Pair("children", 20, disks, count))
            ->isWhole;
    };
    // Guid 2 is the disk that is being read, so only what its own entry says decides whether it is
    // whole.
    const std::string other = List(Number("guid", 1)), lacking = List(Number("guid", 2) + Number("DTL", 40));
    EXPECT_TRUE(isWhole(other + List(Number("guid", 2)), 2));
    EXPECT_FALSE(isWhole(other + lacking, 2));
    EXPECT_FALSE(isWhole(other + List(Number("guid", 2) + Number("resilver_txg", 7)), 2));
    // Here the entry with guid 2 lies one level deeper, in a child of the mirror that has two
    // children itself.
    EXPECT_FALSE(isWhole(List(Pair("children", 20, other + List(Number("guid", 2)), 2)), 1)) << "replaces it";
}

TEST(ZfsLabel, TakesOnlyWhatMakesSense)
{
    const std::string disk = Number("ashift", 9) + Type("disk");
    const std::string raidZ =
        Number("ashift", 24) + Type("raidz") + Pair("children", 20, List("") + List(""), 2);
    EXPECT_TRUE(ReadLabelOf(disk, 0));
    EXPECT_EQ(ReadLabelOf(Number("ashift", 12) + Type("mirror"))->vdevType, eZfsVdev::Mirror);
    for (const std::string &vdev :
         {disk, raidZ, disk + Pair("empty", 19, List("")), disk + Pair("flag", 1, "")})
        EXPECT_TRUE(ReadLabelOf(vdev)) << vdev;

    std::string deep;
    for (int i = 0; i < 20; ++i)
        deep = Pair("deeper", 19, List(deep));
    // Ashift 8 and 25 lie just outside the accepted 9 to 24, and "type" may not come twice. The
    // last five are an unknown value type, a text shorter than its length, 20 nested lists, a list
    // without its end and a count far above the one list that follows.
    for (const std::string &vdev :
         {Number("ashift", 8) + Type("disk"), Number("ashift", 25) + Type("disk"),
          Number("ashift", 9) + Type("disks"), Number("ashift", 9) + Type("raidz"),
          raidZ + Number("nparity", 0), raidZ + Number("nparity", 4), disk + Type("disk"),
          disk + Pair("new", 79, ""), disk + Pair("text", 9, Be32(1)), disk + deep,
          disk + Pair("endless", 19, Be32(0) + Be32(1)), disk + Pair("many", 20, List(""), 0xFFFFFFFF)})
        EXPECT_FALSE(ReadLabelOf(vdev)) << vdev;
}

} // namespace
} // namespace tessaro
