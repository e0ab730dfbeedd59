/*
 * Checks how cDrives and cOpenDrive see block devices, mostly those of a made-up machine: a
 * cMachine holds folders for /sys and /dev and a mount table, which the tests change to plug,
 * unplug, exchange and mount disks. Numbers and letters once given out have to stay with their
 * drive or volume, and a drive that comes back is known again by what was read from it. Later
 * tests ask which drives a folder's files lie on, what was written to a part of a drive, and
 * whether a mounted one may be written. The last compares the list with lsblk on the real machine.
 */
#include "platform/drives.h"

#include "platform/drives/open_drive.h"
#include "support/machine.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <thread>

#include <sched.h>
#include <sys/mount.h>
#include <sys/xattr.h>
#include <unistd.h>

using namespace tessaro;
using namespace tessaro::platform;

namespace fs = std::filesystem;

namespace {

std::string Read(const cDrive &drive, uint64_t offset, size_t length)
{
    std::string text(length, '?');
    const sTransfer read =
        drive.ReadAt({reinterpret_cast<uint8_t *>(text.data()), length}, offset, cDrive::eCache::Use);
    return read.error ? read.error.message() : text.substr(0, read.bytes);
}

const std::string kSata = "pci0000:00/0000:00:1f.2/ata1/host0/target0:0:0/0:0:0:0/block/sda";
const std::string kUsb = "pci0000:00/0000:00:14.0/usb2/2-1/2-1:1.0/host6/target6:0:0/6:0:0:0/block/";

// The four bytes before the serial number are the header of the SCSI page it comes from; their
// length is given to std::string because the zeros among them would end it early. An empty serial
// leaves the header alone, which stands for a stick that has none to tell.
std::map<std::string, std::string> UsbDisk(const std::string &serial, const std::string &sequence,
                                           const std::string &removable = "0")
{
    return {{"diskseq", sequence},
            {"removable", removable},
            {"device/vendor", "Acme    \n"},
            {"device/model", "Stick           \n"},
            {"device/vpd_pg80", std::string("\0\x80\0\x08", 4) + serial}};
}

} // namespace

TEST(Drives, AreWhatTheSystemKnowsOfThem)
{
    cMachine machine;
    // Names are padded with blanks, and some end in a line break, as the kernel gives them; none
    // of that may be left in the list.
    machine.Plug(kSata, "8:0",
                 {{"diskseq", "1"},
                  {"queue/logical_block_size", "512\n"},
                  {"queue/physical_block_size", "4096\n"},
                  {"device/vendor", "ATA     \n"},
                  {"device/model", "ACME DISK 4000  \n"},
                  {"device/rev", "0A82\n"},
                  {"device/vpd_pg80", std::string("\0\x80\0\x14", 4) + "        WD-12345678 "}});
    machine.Plug("pci0000:00/0000:01:00.0/nvme/nvme0/nvme0n1", "259:0",
                 {{"diskseq", "2"},
                  {"queue/logical_block_size", "4096\n"},
                  {"device/model", "ACME SSD                \n"},
                  {"device/firmware_rev", "2B2Q\n"},
                  {"device/serial", "S4EV     \n"}});
    machine.Plug("pci0000:00/0000:00:02.0/virtio1/block/vda", "254:0",
                 {{"device/vendor", "0x1af4\n"}, {"serial", "1426631170123780"}});
    machine.Plug("pci0000:00/mmc_host/mmc0/mmc0:0001/block/mmcblk0", "179:0",
                 {{"device/type", "SD\n"}, {"device/name", "SC64G\n"}, {"device/serial", "0x12ab34cd\n"}});
    machine.Plug(kUsb + "sdb", "8:16", UsbDisk("ABCD1234", "5", "1\n"));
    // These two files are hexadecimal: 152d is 5421 and 0578 is 1400 in the list below. They lie
    // several folders above the disk itself.
    WriteContent(machine.Root() + "/sys/devices/pci0000:00/0000:00:14.0/usb2/2-1/idVendor", "152d\n");
    WriteContent(machine.Root() + "/sys/devices/pci0000:00/0000:00:14.0/usb2/2-1/idProduct", "0578\n");
    // None of these is a disk with a medium.
    machine.Plug(kUsb + "sdc", "8:32", {}, 0);
    for (const char *name : {"loop0", "zram0", "dm-0", "md127", "sr0"})
        machine.Plug(std::string("virtual/block/") + name, std::string("7:") + name, {});
    // Encrypted volumes that were unlocked, the second of which holds a volume group.
    for (const char *name : {"dm-1", "dm-2"})
        machine.Plug(std::string("virtual/block/") + name, std::string("253:") + name,
                     {{"dm/uuid", "CRYPT-LUKS2-0123\n"}, {"dm/name", "secret\n"}});
    // A holder does not take dm-2 off the list; dm-0 on top of it, with no dm/uuid, stays off.
    machine.Link("sys/devices/virtual/block/dm-2/holders/dm-0", "sys/devices/virtual/block/dm-0");

    cDrives drives(machine.Root());
    std::vector<std::string> found;
    for (const auto &[number, drive] : drives.List())
        found.push_back(
            std::to_string(number) + " " + fs::path(drive.path).filename().native() + " bus " +
            std::to_string(static_cast<int>(drive.bus)) + " [" + drive.vendor + "][" + drive.model + "][" +
            drive.revision + "][" + drive.serial + "] " + std::to_string(drive.sectorSize) + "/" +
            std::to_string(drive.physicalSectorSize) + (drive.isRemovable ? " removable" : "") +
            (drive.usbVendor != 0
                 ? " usb " + std::to_string(drive.usbVendor) + ":" + std::to_string(drive.usbProduct)
                 : ""));
    // Shorter names come first, then the alphabet, so vda stands before dm-1. Where no sector size
    // is given it is 512, and the physical size follows the logical one, as the 4096 of nvme0n1
    // shows. The card counts as removable without a file that says so.
    EXPECT_EQ(found, (std::vector<std::string>{
                         "0 sda bus 2 [ATA][ACME DISK 4000][0A82][WD-12345678] 512/4096",
                         "1 sdb bus 5 [Acme][Stick][][ABCD1234] 512/512 removable usb 5421:1400",
                         "2 vda bus 10 [][][][1426631170123780] 512/512",
                         "3 dm-1 bus 0 [][secret][][] 512/512",
                         "4 dm-2 bus 0 [][secret][][] 512/512",
                         "5 mmcblk0 bus 8 [][SC64G][][0x12ab34cd] 512/512 removable",
                         "6 nvme0n1 bus 11 [][ACME SSD][2B2Q][S4EV] 4096/4096",
                     }));
}

TEST(Drives, KeepTheirNumbersWhateverIsPluggedInAndOut)
{
    cMachine machine;
    machine.Plug(kSata, "8:0", {{"diskseq", "1"}});
    machine.Plug(kUsb + "sdb", "8:16", UsbDisk("ABCD1234", "2"));
    cDrives drives(machine.Root());
    std::error_code error;
    const std::shared_ptr<cDrive> held = drives.Open(1, error);
    ASSERT_TRUE(held) << error.message();
    EXPECT_EQ(Read(*held, 0, 3), "sdb");

    machine.Unplug(kUsb + "sdb");
    EXPECT_FALSE(drives.Open(1, error));
    // In the same dock, which gives its own number for each disk.
    machine.Plug(kUsb + "sdb", "8:16", UsbDisk("ABCD1234", "3"));
    machine.Write("dev/sdb", "another disk");
    // The serial number is equal but the content is not, so the disk gets number 2, the highest in
    // the map, and number 1 stays without a disk.
    EXPECT_EQ(drives.List().rbegin()->first, 2) << "another disk at the same place has a number of its own";
    EXPECT_FALSE(drives.Open(1, error));

    machine.Plug(kUsb + "sdc", "8:32", UsbDisk("ABCD1234", "4"));
    // These are the bytes read from number 1 above, so this disk is taken for it, under a new name
    // and diskseq.
    machine.Write("dev/sdc", "sdb");
    EXPECT_EQ(drives.Open(1, error), held) << error.message();
    machine.Write("dev/sdc", "read on");
    EXPECT_EQ(Read(*held, 0, 7), "read on") << "who held it before can go on";
    EXPECT_EQ(drives.List().size(), 3U);
}

TEST(Drives, AreKnownAgainByWhatWasReadAndNotByTheirMake)
{
    const auto plugStick = [](cMachine &machine, const char *sequence, const char *content) {
        machine.Plug(kUsb + "sdb", "8:16", UsbDisk("", sequence, "1\n"));
        // Both sticks begin with the same 4096 zeros, so only the part that was read can tell them
        // apart.
        machine.Write("dev/sdb", std::string(4096, '\0') + content);
    };
    cMachine machine;
    plugStick(machine, "2", "holiday");
    cDrives drives(machine.Root());
    std::error_code error;
    const std::shared_ptr<cDrive> held = drives.Open(0, error);
    ASSERT_TRUE(held) << error.message();
    EXPECT_EQ(Read(*held, 4096, 7), "holiday");

    machine.Unplug(kUsb + "sdb");
    plugStick(machine, "3", "invoice");
    EXPECT_FALSE(drives.Open(0, error)) << "another stick of the same make";
    machine.Unplug(kUsb + "sdb");
    // It has grown since, but the bytes read before are unchanged, and these decide.
    plugStick(machine, "4", "holiday, continued");
    EXPECT_EQ(drives.Open(0, error), held) << error.message();
    EXPECT_EQ(Read(*held, 4096, 18), "holiday, continued");
}

// No read fails then: the reader stays where it is.
TEST(Drives, AreGoneWhenTheirCardWasExchanged)
{
    cMachine machine;
    machine.Plug(kUsb + "sdb", "8:16", UsbDisk("", "2", "1\n"));
    machine.Write("dev/sdb", "holiday");
    cDrives drives(machine.Root());
    std::error_code error;
    const std::shared_ptr<cDrive> held = drives.Open(0, error);
    ASSERT_TRUE(held) << error.message();
    EXPECT_EQ(Read(*held, 0, 7), "holiday");

    // Path, device number and make stay the same; after this pause the next read has to notice the
    // new diskseq, before it passes the content of another card on as the old one's.
    std::this_thread::sleep_for(std::chrono::milliseconds(600));
    machine.Plug(kUsb + "sdb", "8:16", UsbDisk("", "3", "1\n"));
    machine.Write("dev/sdb", "invoice");
    EXPECT_EQ(Read(*held, 0, 7), "No such device");
    EXPECT_FALSE(held->ComeBack());

    machine.Plug(kUsb + "sdb", "8:16", UsbDisk("", "4", "1\n"));
    machine.Write("dev/sdb", "holiday");
    EXPECT_TRUE(held->ComeBack());
    EXPECT_EQ(Read(*held, 0, 7), "holiday");
}

TEST(Drives, AreNotTakenForTheirCopies)
{
    cMachine machine;
    const auto plug = [&](const std::string &name, const char *sequence) {
        machine.Plug(kUsb + name, "8:" + name, UsbDisk("", sequence));
        machine.Write("dev/" + name, "the same content");
        return cBlockDevice::ByName(machine.Root(), name);
    };
    // Both are there before the drive is opened, which is what rules sdc out later in spite of
    // equal content: a disk that was present beside the drive cannot be the drive come back.
    const cBlockDevice original = plug("sdb", "2"), copy = plug("sdc", "3");
    std::error_code error;
    const std::shared_ptr<cOpenDrive> drive =
        cOpenDrive::Open(machine.Root(), machine.Root() + "/dev/sdb", original, error);
    ASSERT_TRUE(drive) << error.message();
    EXPECT_EQ(Read(*drive, 0, 8), "the same");

    machine.Unplug(kUsb + "sdb");
    EXPECT_FALSE(drive->GoOnWith(copy)) << "it was there all the time";
    // sdd has the same content too, but appeared only after the drive was gone.
    EXPECT_TRUE(drive->GoOnWith(plug("sdd", "4")));
}

TEST(Drives, AreGoneWhenTheyCannotBeReadAndAreNotThere)
{
    // Reading this attribute of the loopback interface fails with EINVAL though opening it works,
    // so it serves here as a disk that cannot be read.
    constexpr const char *kAlwaysFails = "/sys/class/net/lo/duplex";
    if (!fs::exists(kAlwaysFails))
        GTEST_SKIP() << "no /sys here";
    cMachine machine;
    machine.Plug(kSata, "8:0", {{"diskseq", "1"}});
    machine.Link("dev/sda", kAlwaysFails);
    cDrives drives(machine.Root());
    std::error_code error;
    const std::shared_ptr<cDrive> drive = drives.Open(0, error);
    ASSERT_TRUE(drive) << error.message();
    EXPECT_EQ(Read(*drive, 0, 3), "Invalid argument");
    EXPECT_FALSE(drive->IsGone()) << "a bad sector is no unplugged disk";
    machine.Unplug(kSata);
    Read(*drive, 0, 3);
    EXPECT_TRUE(drive->IsGone());
}

TEST(Drives, CanBeImageFiles)
{
    const cTemporaryFolder folder;
    WriteContent(folder / "disk.img", std::string(4096, 'x'));
    std::error_code error;
    cDrives drives(folder.Path());
    const std::shared_ptr<cDrive> image = OpenDrive(folder / "disk.img", error);
    ASSERT_TRUE(image);
    const int number = drives.Add(image);
    EXPECT_EQ(drives.List().at(number).model, "disk.img");
    EXPECT_EQ(drives.List().at(number).size, 4096U);
    EXPECT_EQ(drives.Open(number, error), image);

    // The drive that OpenDrive gives is for reading; writing takes a second one from
    // OpenForWriting, and the first then sees what was written.
    EXPECT_TRUE(image->WriteAt({reinterpret_cast<const uint8_t *>("no"), 2}, 0).error);
    eVolumes volumes;
    const std::shared_ptr<cDrive> writer = image->OpenForWriting(true, volumes);
    ASSERT_TRUE(writer);
    EXPECT_EQ(volumes, eVolumes::None);
    EXPECT_EQ(writer->WriteAt({reinterpret_cast<const uint8_t *>("yes"), 3}, 0).bytes, 3U);
    EXPECT_EQ(Read(*image, 0, 4), "yesx");
    // Three bytes from byte 1 are no whole sectors, so reading past the cache is impossible and
    // has to fall back on it. odd[2] is byte 3 of the file, behind "yes".
    uint8_t odd[3];
    EXPECT_EQ(image->ReadAt(odd, 1, cDrive::eCache::Bypass).bytes, 3U) << "what only the cache can give";
    EXPECT_EQ(odd[2], 'x');

    EXPECT_FALSE(OpenDrive(folder.Path(), error));
    EXPECT_FALSE(OpenDrive(folder / "missing", error));
}

TEST(Drives, GiveALetterToEachMountedVolume)
{
    cMachine machine;
    machine.Plug(kSata, "8:0", {{"diskseq", "1"}});
    machine.Plug(kSata + "/sda1", "8:1", {{"partition", "1"}, {"start", "2048"}});
    machine.Plug(kSata + "/sda2", "8:2", {{"partition", "2"}, {"start", "4096"}});
    machine.Plug("virtual/block/dm-0", "253:0", {{"diskseq", "7"}});
    machine.Plug("virtual/block/loop0", "7:0", {});
    machine.Link("dev/mapper/home", "dev/dm-0");
    // Lines as in /proc/self/mountinfo: number, parent, device, folder within the file system,
    // mount point, options, and after the dash the type, the source and further options.
    const std::string first = "20 21 8:1 / /boot rw - ext4 /dev/sda1 rw\n";
    // The root gets C though /boot comes first, and its device is known by 8:2, for no disk is
    // called /dev/root. proc and the loop device get no letter, nor does the second mount of sda1.
    // btrfs has 0:35, which no disk has, so its source leads to dm-0 by way of the link. \040 is a
    // blank.
    machine.Mount(first + "21 1 8:2 / / rw - ext4 /dev/root rw\n"
                          "22 21 0:20 / /proc rw - proc proc rw\n"
                          "23 21 7:0 / /snap rw - squashfs /dev/loop0 ro\n"
                          "24 21 0:35 /@home /home/my\\040files rw - btrfs /dev/mapper/home rw\n"
                          "25 21 8:1 /x /srv/again rw - ext4 /dev/sda1 rw\n");

    const auto described = [](const std::map<char, sVolume> &volumes) {
        std::string text;
        for (const auto &[letter, volume] : volumes)
            text +=
                letter + (" " + fs::path(volume.device).filename().native()) + " " + volume.mountPath + "; ";
        return text;
    };
    cDrives drives(machine.Root());
    EXPECT_EQ(described(drives.Volumes()), "C sda2 /; D sda1 /boot; E dm-0 /home/my files; ");

    machine.Plug(kUsb + "sdb", "8:16", UsbDisk("ABCD1234", "9"));
    // D and E stay reserved for sda1 and dm-0 while these are not mounted, so the new volume gets
    // F.
    machine.Mount("21 1 8:2 / / rw - ext4 /dev/root rw\n30 21 8:16 / /media/usb rw - vfat /dev/sdb rw\n");
    EXPECT_EQ(described(drives.Volumes()), "C sda2 /; F sdb /media/usb; ")
        << "no letter leads to another volume than before";
    machine.Mount(first);
    EXPECT_EQ(described(drives.Volumes()), "D sda1 /boot; ");
}

TEST(Drives, KnowWhereTheFilesOfAFolderLie)
{
    cMachine machine;
    machine.Plug(kSata, "8:0", {{"diskseq", "1"}}, 100000);
    machine.Plug(kSata + "/sda1", "8:1", {{"partition", "1"}, {"start", "2048"}});
    machine.Plug(kSata + "/sda2", "8:2", {{"partition", "2"}, {"start", "4096"}});
    machine.Plug(kUsb + "sdb", "8:16", {{"diskseq", "2"}}, 100000);
    machine.Plug(kUsb + "sdb/sdb3", "8:19", {{"partition", "3"}, {"start", "8192"}}, 4096);
    // An encrypted volume on an array of both.
    machine.Plug("virtual/block/md0", "9:0", {{"diskseq", "3"}});
    machine.Plug("virtual/block/dm-0", "253:0", {{"diskseq", "4"}, {"dm/uuid", "CRYPT-LUKS2-0123"}});
    machine.Link("sys/devices/virtual/block/dm-0/slaves/md0", "sys/devices/virtual/block/md0");
    machine.Link("sys/devices/virtual/block/md0/slaves/sda1", "sys/class/block/sda1");
    machine.Link("sys/devices/virtual/block/md0/slaves/sdb3", "sys/class/block/sdb3");
    // A device that shows part of another as one of its own.
    machine.Plug("virtual/block/loop1", "7:1", {{"loop/backing_file", "/dev/sdb3\n"}});
    machine.Link("sys/devices/virtual/block/loop1/subsystem", "sys/class/block");
    // An image file that lies on it, and a file system that spans two disks and names one.
    machine.Plug("virtual/block/loop0", "7:0", {{"loop/backing_file", "/home/images/old disk.img\n"}});
    machine.Link("sys/fs/btrfs/0123-4567/devices/sda2", "sys/class/block/sda2");
    machine.Link("sys/fs/btrfs/0123-4567/devices/sdb", "sys/class/block/sdb");
    // Mount 28 has 27 as its parent, so /srv/b is on top of the mount that hides /srv/a and stays
    // within reach.
    machine.Mount("21 1 8:1 / / rw - ext4 /dev/sda1 rw\n"
                  "22 21 253:0 / /home rw - ext4 /dev/mapper/home rw\n"
                  "23 21 7:0 / /mnt/image rw - vfat /dev/loop0 rw\n"
                  "24 21 0:41 / /data rw - btrfs /dev/sdb rw\n"
                  "25 21 0:42 / /net rw - nfs4 server:/share rw\n"
                  // The first is out of reach, for its folder was covered later.
                  "26 21 0:42 / /srv/a rw - nfs4 server:/share rw\n"
                  "27 21 8:1 /x /srv rw - ext4 /dev/sda1 rw\n"
                  "28 27 0:42 / /srv/b rw - nfs4 server:/share rw\n");

    // Drive number, first byte and length. sda1 starts at sector 2048, so at byte 1048576.
    // kUnlocked is dm-0, a drive of its own with the number 2, which comes beside the ranges of
    // the disks below it.
    constexpr sDriveRange kSda1{0, 2048 * 512, 2048 * 512}, kSda2{0, 4096 * 512, 2048 * 512},
        kSdb3{1, 8192 * 512, 4096 * 512}, kSdb{1, 0, 100000 * 512}, kUnlocked{2, 0, 2048 * 512};
    // /homeless must not be taken for something in /home, and a path that does not exist belongs
    // to the mount above it. /home goes down through dm-0 and md0 to sda1 and sdb3; its letters
    // include C since sda1 also holds the root. /mnt/image follows the image to /home, and /data/x
    // takes both disks of the btrfs although its mount names only sdb.
    struct {
        const char *path;
        std::string letters;
        std::vector<sDriveRange> ranges;
    } const cases[] = {
        {"/etc", "C", {kSda1}},
        {"/homeless", "C", {kSda1}},
        {"/home", "CD", {kSda1, kSdb3, kUnlocked}},
        {"/home/me/not yet made", "CD", {kSda1, kSdb3, kUnlocked}},
        {"/mnt/image", "CD", {kSda1, kSdb3, kUnlocked}},
        {"/data/x", "E", {kSda2, kSdb}},
        {"/net/x", "", {}},
        {"/srv/a", "C", {kSda1}},
        {"/srv/b", "", {}},
    };
    cDrives drives(machine.Root());
    for (const auto &[path, letters, ranges] : cases) {
        sPlaceOnDrives place = drives.PlaceOf(path);
        std::ranges::sort(place.ranges, {}, &sDriveRange::drive);
        EXPECT_EQ(place.letters, letters) << path;
        EXPECT_EQ(place.ranges, ranges) << path;
        EXPECT_FALSE(place.isUnknown) << path;
    }

    EXPECT_EQ(drives.PartsOf("/dev/sda1"), std::vector{kSda1});
    EXPECT_EQ(drives.PartsOf("/dev/loop1"), std::vector{kSdb3});
    EXPECT_EQ(drives.PartsOf("/etc/image.img"), std::vector<sDriveRange>());
    EXPECT_EQ(drives.PartsOf("/dev/loop0"), std::vector<sDriveRange>()) << "there is room beside an image";
}

TEST(Drives, FollowWhatPassesOnItsFiles)
{
    cMachine machine;
    machine.Plug(kSata, "8:0", {{"diskseq", "1"}}, 100000);
    machine.Plug(kUsb + "sdb", "8:16", {{"diskseq", "2"}}, 100000);
    machine.Plug("virtual/block/nbd0", "43:0", {{"diskseq", "3"}}, 100000);
    machine.Plug("virtual/block/loop0", "7:0", {{"loop/backing_file", "/net/a.img\n"}});
    // The first name has a comma and a blank because mount options are separated by commas, and
    // both characters may come escaped: as \054 and \040 in the table below.
    for (const char *folder : {"usb/my, files", "usb/over/work", "net", "ram/up", "pool", "bound", "self"})
        fs::create_directories(machine.Root() + '/' + folder);
    machine.Write("usb/old.img", "an image");
    machine.Write("net/a.img", "an image");
    machine.Write("etc.misc", "what to mount");
    machine.Write("pool/.mergerfs", "");
    // Branches are separated by colons, with a mode after the equals sign; the comma belongs to
    // the name in the first and to the mode in the second. Setting the attribute fails on file
    // systems without user attributes, and the pool is then expected to be unknown.
    const std::string branches = "/usb/my, files=RW:/ram=NC,4G";
    const bool hasAttributes = setxattr((machine.Root() + "/pool/.mergerfs").c_str(),
                                        "user.mergerfs.branches", branches.data(), branches.size(), 0) == 0;
    // What a file system writes to decides: /over goes to its upper folder on sdb, not to /net,
    // and /live to memory although it reads from /usb. /vault leads through /bound to sdb. /self
    // names itself as its source, so following it has to stop.
    machine.Mount("21 1 8:0 / / rw - ext4 /dev/sda rw\n"
                  "22 21 8:16 / /usb rw - ext4 /dev/sdb rw\n"
                  "23 21 0:40 / /net rw - fuse.sshfs me@server:/share rw\n"
                  "24 21 0:41 / /ram rw - tmpfs tmpfs rw\n"
                  "25 21 43:0 / /nbd rw - ext4 /dev/nbd0 rw\n"
                  "26 21 0:42 / /bound rw - fuse /usb/my,\\040files rw,user_id=0\n"
                  "27 21 0:43 / /vault rw - fuse.gocryptfs /bound rw\n"
                  "28 21 0:44 / /ntfs rw - fuse /usb/old.img rw\n"
                  "29 21 0:45 / /over rw - overlay overlay "
                  "rw,lowerdir=/net,upperdir=/usb/my\\054\\040files,workdir=/usb/over/work\n"
                  "30 21 0:46 / /live rw - overlay overlay rw,lowerdir=/usb,upperdir=/ram/up,workdir=/ram\n"
                  "31 21 0:47 / /pool rw - fuse.mergerfs 1:2 rw\n"
                  "32 21 7:0 / /loop rw - ext4 /dev/loop0 rw\n"
                  "33 21 0:48 / /named rw - fuse.encfs encfs rw\n"
                  "34 21 0:49 / /device rw - fuse.any /dev/fuse rw\n"
                  "35 21 0:50 / /auto rw - autofs /etc.misc rw\n"
                  "36 21 0:51 / /self rw - fuse /self rw\n"
                  "37 21 0:52 / /cow rw - overlay overlay rw,lowerdir=/a,upperdir=/gone/upper,workdir=/gone\n"
                  "38 21 0:53 / /zfs rw - zfs tank rw\n");

    constexpr char kOld[] = "/usb/old.img", kRemote[] = "/net/a.img";
    // No drives and isUnknown false is a firm answer: /net is remote and /live in memory. It is
    // true where no source can be followed: encfs names no path, and /gone/upper does not exist.
    // /nbd has both, its own drive 2 and an unknown rest. For /loop the image file is named
    // although it lies on no drive here.
    struct {
        const char *path;
        std::vector<int> drives;
        bool isUnknown;
        std::string image;
    } const cases[] = {
        {"/usb", {1}, false, ""},    {"/bound/new", {1}, false, ""}, {"/vault", {1}, false, ""},
        {"/ntfs", {1}, false, kOld}, {"/over", {1}, false, ""},      {"/live", {}, false, ""},
        {"/net", {}, false, ""},     {"/loop", {}, false, kRemote},  {"/nbd", {2}, true, ""},
        {"/named", {}, true, ""},    {"/device", {}, true, ""},      {"/auto", {}, true, ""},
        {"/self", {}, true, ""},     {"/cow", {}, true, ""},         {"/zfs", {}, true, ""},
    };
    cDrives drives(machine.Root());
    const auto drivesOf = [](const sPlaceOnDrives &place) {
        std::vector<int> numbers;
        for (const sDriveRange &range : place.ranges)
            numbers.push_back(range.drive);
        return numbers;
    };
    for (const auto &each : cases) {
        const sPlaceOnDrives place = drives.PlaceOf(each.path);
        EXPECT_EQ(drivesOf(place), each.drives) << each.path;
        EXPECT_EQ(place.isUnknown, each.isUnknown) << each.path;
        EXPECT_EQ(place.imageFiles,
                  each.image.empty() ? std::vector<std::string>() : std::vector{machine.Root() + each.image})
            << each.path;
    }
    const sPlaceOnDrives pool = drives.PlaceOf("/pool");
    EXPECT_EQ(drivesOf(pool), hasAttributes ? std::vector{1} : std::vector<int>());
    EXPECT_EQ(pool.isUnknown, !hasAttributes);
}

TEST(Drives, TellWhatWasWrittenToAPartOfThem)
{
    cMachine machine;
    std::error_code error;
    const auto plug = [&](const char *disk, const char *first, const char *second) {
        const auto written = [](const char *sectors) {
            // The seventh field is the number of sectors written. The others are the same in each
            // call, so nothing but that field can make a count grow.
            return "  110 0 4096 95 20 0 " + std::string(sectors) + " 70 0 12 34\n";
        };
        machine.Plug(kSata, "8:0", {{"stat", written(disk)}});
        machine.Plug(kSata + "/sda1", "8:1", {{"stat", written(first)}, {"partition", "1"}, {"start", "0"}},
                     1000);
        machine.Plug(kSata + "/sda2", "8:2",
                     {{"stat", written(second)}, {"partition", "2"}, {"start", "1000"}}, 500);
    };
    plug("100", "30", "60");
    cDrives drives(machine.Root());
    const std::shared_ptr<cDrive> disk = drives.Open(0, error);
    ASSERT_TRUE(disk) << error.message();
    const auto count = [&](uint64_t first, uint64_t sectors) {
        return CountWrites(*disk, first * 512, sectors * 512);
    };
    const sWriteCount before[] = {count(0, 2048), count(0, 1000), count(1000, 500), count(1500, 548)};
    const auto whatHasGrown = [&] {
        return std::vector{count(0, 2048).HasGrownSince(before[0]), count(0, 1000).HasGrownSince(before[1]),
                           count(1000, 500).HasGrownSince(before[2]),
                           count(1500, 548).HasGrownSince(before[3])};
    };
    EXPECT_EQ(whatHasGrown(), (std::vector{false, false, false, false}));
    plug("108", "38", "60");
    // The disk and sda1 both grew by 8. What remains for the gap behind the partitions is 100 - 30
    // - 60 = 10 before and 108 - 38 - 60 = 10 now, so nothing went there.
    EXPECT_EQ(whatHasGrown(), (std::vector{true, true, false, false}));
    plug("8", "0", "8"); // plugged in anew
    // A count lower than before has started again from zero, so everything in it is new: 8 for the
    // disk and for sda2. sda1 fell from 30 to 0 and has had no writes, and the gap has 8 - 0 - 8 =
    // 0.
    EXPECT_EQ(whatHasGrown(), (std::vector{true, false, true, false}));
}

TEST(Drives, AreNotWrittenWhileTheyAreMounted)
{
    cMachine machine;
    machine.Plug(kSata, "8:0", {{"diskseq", "1"}});
    machine.Plug(kSata + "/sda1", "8:1", {{"partition", "1"}, {"start", "2048"}});
    cDrives drives(machine.Root());
    std::error_code error;
    const std::shared_ptr<cDrive> drive = drives.Open(0, error);
    ASSERT_TRUE(drive) << error.message();

    eVolumes volumes;
    for (const char *path : {"/", "/home"}) { // neither can be unmounted
        machine.Mount(std::string("21 1 8:1 / ") + path + " rw - ext4 /dev/sda1 rw\n");
        EXPECT_FALSE(drive->OpenForWriting(true, volumes));
        EXPECT_EQ(volumes, eVolumes::InUse);
    }
    machine.Mount("21 1 8:17 / / rw - ext4 /dev/sdb1 rw\n");
    EXPECT_TRUE(drive->OpenForWriting(true, volumes));
    EXPECT_EQ(volumes, eVolumes::None);
}

// Runs where it may mount: in a process with mounts of its own.
TEST(Drives, AreUnmountedFromTheInsideOutToBeWritten)
{
    const auto unmountAndWrite = [] {
        // Without the right to mount there is nothing to test, and 0 lets it pass. The mounts are
        // made private so that none made below spreads to the machine.
        if (unshare(CLONE_NEWNS) != 0 || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
            return 0;
        cMachine machine;
        machine.Plug(kSata, "8:0", {{"diskseq", "1"}});
        machine.Plug(kSata + "/sda1", "8:1", {{"partition", "1"}, {"start", "2048"}});
        machine.Plug(kSata + "/sda2", "8:2", {{"partition", "2"}, {"start", "4096"}});
        machine.Mount(
            "21 1 8:1 / /home rw - ext4 /dev/sda1 rw\n22 21 8:2 / /home/me rw - ext4 /dev/sda2 rw\n");
        // /home/me is made inside the tmpfs on /home, so /home is busy until the inner mount is
        // gone. Taking the outer one first would fail.
        for (const char *path : {"/home", "/home/me"}) {
            fs::create_directory(machine.Root() + path);
            if (mount("none", (machine.Root() + path).c_str(), "tmpfs", 0, nullptr) != 0)
                return 1;
        }
        cDrives drives(machine.Root());
        std::error_code error;
        eVolumes volumes;
        const bool isWritable = drives.Open(0, error)->OpenForWriting(true, volumes) != nullptr;
        // The folder "me" exists only in the tmpfs, so an empty /home proves that the outer mount
        // is gone too. 1 means that the preparation failed, 2 that the result is wrong.
        return isWritable && volumes == eVolumes::Unmounted && fs::is_empty(machine.Root() + "/home") ? 0 : 2;
    };
    EXPECT_EXIT(_exit(unmountAndWrite()), testing::ExitedWithCode(0), "");
}

// The disks of the machine that runs this test, as another program sees them.
TEST(Drives, AgreeWithLsblk)
{
    // The options ask for sizes in bytes, whole devices without their partitions, no heading and
    // single blanks between the columns, which gives lines like those built below.
    const std::unique_ptr<FILE, int (*)(FILE *)> lsblk(popen("lsblk -bdnro PATH,SIZE,LOG-SEC,PHY-SEC", "r"),
                                                       pclose);
    std::string said;
    for (int c; (c = std::fgetc(lsblk.get())) != EOF;)
        said += static_cast<char>(c);
    // One direction only: lsblk may list more devices than cDrives, such as loop devices.
    for (const auto &[number, drive] : MachineDrives().List()) {
        const std::string line = drive.path + ' ' + std::to_string(drive.size) + ' ' +
                                 std::to_string(drive.sectorSize) + ' ' +
                                 std::to_string(drive.physicalSectorSize) + '\n';
        EXPECT_NE(said.find(line), std::string::npos) << line << said;
    }
}
