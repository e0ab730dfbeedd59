/*
 * Builds a made-up /sys one block device at a time, from the bottom up, and asks IsDisksOwn about
 * each new one. Disks, partitions, arrays and mappings that rest on them must be accepted;
 * whatever leads down to a loop device must not, unless a decrypting layer lies in between. Later
 * cases rest on devices plugged by earlier ones, so their order matters.
 */
#include "platform/disks/given_out.h"

#include "support/machine.h"

#include <gtest/gtest.h>

#include <vector>

#include <sys/sysmacros.h>

namespace tessaro::platform {
namespace {

TEST(DisksGivenOut, AreThoseThatReachNoFileThatCouldBeExchanged)
{
    cMachine machine;
    unsigned number = 0;
    const auto isGivenOut = [&](const std::string &place, const std::vector<std::string> &madeOf = {},
                                const std::map<std::string, std::string> &files = {}) {
        // The counter gives each device a minor number of its own, so the question below is about
        // the one just plugged.
        machine.Plug(place, "8:" + std::to_string(++number), files);
        for (const std::string &part : madeOf)
            machine.Link("sys/devices/" + place + "/slaves/" + part, "sys/class/block/" + part);
        return IsDisksOwn(makedev(8, number), machine.Root());
    };
    const std::map<std::string, std::string> partition{{"partition", "1\n"}}, lvm{{"dm/uuid", "LVM-01\n"}},
        luks{{"dm/uuid", "CRYPT-LUKS2-01-home\n"}}, verity{{"dm/uuid", "CRYPT-VERITY-01-root\n"}};
    const std::string made = "virtual/block/", disk = "pci0000:00/0000:00:1f.2/ata1/host0/block/sda";

    EXPECT_TRUE(isGivenOut(disk));
    EXPECT_TRUE(isGivenOut(disk + "/sda1", {}, partition));
    EXPECT_TRUE(isGivenOut("virtual/nvme-subsystem/nvme-subsys0/nvme0n1"));
    EXPECT_TRUE(isGivenOut(made + "md0", {"sda1", "nvme0n1"}));
    EXPECT_TRUE(isGivenOut(made + "md0/md0p1", {}, partition));
    EXPECT_TRUE(isGivenOut(made + "dm-0", {"md0"}, luks));
    EXPECT_TRUE(isGivenOut(made + "dm-1", {"dm-0", "sda1"}, lvm));

    EXPECT_FALSE(isGivenOut(made + "loop0"));
    EXPECT_FALSE(isGivenOut(made + "loop0/loop0p1", {}, partition));
    EXPECT_FALSE(isGivenOut(made + "dm-2", {"sda1", "loop0p1"}, lvm));
    // The refusal has to pass up through dm-2, which itself rests on loop0p1.
    EXPECT_FALSE(isGivenOut(made + "dm-3", {"dm-2"}, lvm));
    EXPECT_FALSE(isGivenOut(made + "dm-4", {"loop0"}, verity));
    EXPECT_TRUE(isGivenOut(made + "dm-5", {"loop0"}, luks)) << "what is decrypted reaches nothing below";
    EXPECT_TRUE(isGivenOut(made + "dm-6", {"dm-5"}, lvm));

    for (const char *name : {"zram0", "nbd0", "ublkb0"})
        EXPECT_FALSE(isGivenOut(made + name)) << name;
    // Only 17 devices were plugged, so 8:99 is unknown, and the answer has to be no.
    EXPECT_FALSE(IsDisksOwn(makedev(8, 99), machine.Root()));
}

} // namespace
} // namespace tessaro::platform
