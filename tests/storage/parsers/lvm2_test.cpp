/*
 * Checks how LVM2 metadata is parsed and how logical volumes are found and joined, down to lost
 * labels, torn texts and copied disks. The text parser is tested by itself through Show. Volumes
 * written by Linux come from five disk images, which ReadVolumes assembles and compares with a
 * known pattern. Other cases build one physical volume with WithVolumes, whose text is put
 * together by Volume, Linear and Mirror, and look at the leaves as start+length type, followed by
 * level:place/members. ReadPieces tells which disks a joined volume was taken from.
 */
#include "storage/parsers/volumes/lvm2.h"

#include "parsed_disk.h"
#include "storage/parsers/volumes/lvm2_text.h"
#include "storage/raid/assembly.h"
#include "support/failing_io.h"

namespace tessaro {
namespace {

// Declared ahead because sections and values print each other.
std::string Show(const cLVM2TextConfig::cVal &value);

std::string Show(const cLVM2TextConfig::cSubVal &section)
{
    std::string text;
    for (const auto &[name, value] : section.values)
        text += name + "=" + Show(*value) + ";";
    return text;
}

std::string Show(const cLVM2TextConfig::cVal &value)
{
    if (const auto *number = value.As<cLVM2TextConfig::cIntVal>())
        return std::to_string(*number);
    if (const auto *text = value.As<cLVM2TextConfig::cStrVal>())
        return "'" + *text + "'";
    if (const auto *section = value.As<cLVM2TextConfig::cSubVal>())
        return "{" + Show(*section) + "}";
    // What is left must be a list, as the pointer is used without a check.
    std::string list = "[";
    for (const auto &element : *value.As<cLVM2TextConfig::cArrVal>())
        list += Show(element) + ",";
    return list + "]";
}

std::string Repeated(const std::string &text, int times)
{
    std::string all;
    while (times-- > 0)
        all += text;
    return all;
}

TEST(Lvm2Text, IsReadIntoATree)
{
    // An entry that may have been cut off is dropped and what came before it is kept: in "a = 1 x
    // = 5" the 5 touches the end and might be longer. With a space behind it a number counts, and
    // one too large is held at the highest 64-bit value. Entries come out in the order of their
    // names.
    const std::pair<std::string, std::string> kCases[] = {
        {"b = \"x\" a=1 c { d = [1, \"e\", [2]] }", "a=1;b='x';c={d=[1,'e',[2,],];};"},
        {"# first\na = 1 # more\n", "a=1;"},
        {"a = [1, # one\n] b = []", "a=[1,];b=[];"},
        {R"(a = "say \"x\" \\" b = "{#")", R"(a='say "x" \';b='{#';)"},
        {"read_ahead = -1\n", "read_ahead=-1;"},
        {"a = 1 x = 5", "a=1;"},
        {"a = 1 } b = 2", "a=1;"},
        {"s { t = 1 ", "s={t=1;};"},
        {"= 5 ", "=5;"},
        {"a = 99999999999999999999 ", "a=9223372036854775807;"},
    };
    cLVM2TextConfig config;
    for (const auto &[text, tree] : kCases) {
        EXPECT_TRUE(config.Parse(text)) << text;
        EXPECT_EQ(Show(config.GetTop()), tree);
    }
    // Here no entry can be relied on, or a name occurs twice. The last two texts nest 100000
    // levels deep and must be refused before the recursion exhausts the stack.
    for (const std::string &text :
         cLines{"", "a", "a =", "a = 1 a = 2 ", "a { } a = 1 ", "a = - 1 ", "a = 12abc", "a = \"open",
                "a = [1 2]", "a = [,1]", "a = [1, ", Repeated("a{", 100000), "a=" + Repeated("[", 100000)})
        EXPECT_FALSE(config.Parse(text)) << text.substr(0, 20);
}

class cNoDetector : public cFileSystemDetector {
    bool DetectAndAttach(sPartRecord &) override { return false; }
};

// The volumes of make_lvm2.sh that come out whole and right. One that reads wrong is a failure.
template <class Disk>
std::set<std::string> ReadVolumes(const std::vector<std::unique_ptr<Disk>> &all,
                                  std::initializer_list<size_t> disks)
{
    cNoDetector detector;
    cQRNLStorageManager storages(detector);
    for (const size_t disk : disks)
        storages.AddStorage(all[disk]->Clone());
    AssembleVirtualRaids(storages, {.allowIncomplete = true});

    constexpr uint32_t kBlocks = 768;
    std::string expected;
    // Each block holds 508 zeros, its number in three digits and a line end, 512 bytes in total,
    // so a block from the wrong place is noticed.
    for (uint32_t block = 0; block < kBlocks; ++block)
        expected += std::string(508, '0') + FormatText("%03d\n", block);
    std::set<std::string> names;
    for (const sStorage &storage : storages.GetStorages()) {
        // A joined storage whose root carries RAID information is itself a piece of something
        // larger and does not hold the pattern by itself.
        const sPartRecord &root = storage.tree.GetItems().front()->record;
        if (storage.io->GetIOKind() != eIOKind::VirtualRaid || root.Find<cPartSoftRAIDInfo>())
            continue;
        std::vector<uint8_t> bytes(expected.size());
        const std::string name = WideToHostText(storage.io->GetName());
        EXPECT_EQ(storage.io->ReadBlocksAt(0, bytes.data(), kBlocks), kBlocks) << name;
        EXPECT_TRUE(cByteView(bytes) == expected) << name;
        names.insert(name.substr(std::string("group-").size()));
    }
    return names;
}

TEST(Lvm2, JoinsEveryKindOfVolumeThatLinuxWrote)
{
    std::vector<std::unique_ptr<cMemoryIO>> all;
    for (int i = 0; i < 5; ++i)
        all.push_back(OpenImage("lvm2-" + std::to_string(i)));
    const std::set<std::string> raid6 = {"raid6_zr", "raid6_nr", "raid6_nc"};
    std::set<std::string> names = {"raid1",    "raid10",   "raid4",    "raid5_ls",
                                   "raid5_la", "raid5_rs", "raid5_ra", "raid5_n"};
    names.insert(raid6.begin(), raid6.end());
    // One disk is missing, which all of these levels bear. The next two sets lack two disks, which
    // is left to RAID6. Volumes without redundancy are expected only once the five disks are
    // there.
    EXPECT_TRUE(std::ranges::includes(ReadVolumes(all, {4, 3, 2, 0}), names));
    EXPECT_TRUE(std::ranges::includes(ReadVolumes(all, {4, 0, 2}), raid6));
    EXPECT_TRUE(std::ranges::includes(ReadVolumes(all, {0, 1, 4}), raid6));
    names.insert({"linear", "striped", "raid0"});
    EXPECT_EQ(ReadVolumes(all, {3, 4, 1, 0, 2}), names);

    for (const auto &disk : all) { // in the newest text
        // The header in block 8 gives the offset of the current text at byte 40. The block wiped
        // here is the third of that text, on each disk, so no disk has an undamaged newest text to
        // lend.
        const cByteView header = cByteView(disk->Span()).Sub(4096);
        std::ranges::fill(disk->Span().subspan(4096 + header.U64(40) + 1024, kBlockSize), uint8_t{0});
    }
    EXPECT_EQ(ReadVolumes(all, {3, 4, 1, 0, 2}), names) << "the text before has them all";

    for (const size_t withoutText : {3, 1})
        std::ranges::fill(all[withoutText]->Span().subspan(4096, kBlockSize), uint8_t{0});
    EXPECT_EQ(ReadVolumes(all, {3, 4, 1, 0, 2}), names) << "the others have it";
}

TEST(Lvm2, ListsNoVolumeThatMayHaveMovedSinceTheTextBefore)
{
    std::vector<std::unique_ptr<cMemoryIO>> all;
    for (int i = 0; i < 5; ++i) {
        const std::span<uint8_t> area = all.emplace_back(OpenImage("lvm2-" + std::to_string(i)))->Span();
        // Block "lost" is the gap, and "behind" is where the current text goes on after it.
        const size_t lost = 4096 + cByteView(area).U64(4096 + 40) + 1024, behind = lost + kBlockSize;
        std::ranges::fill(area.subspan(lost, kBlockSize), uint8_t{0});
        const std::string_view text = cByteView(area).Text();
        // These 64 bytes are what an older text would have to contain for the gap to be matched
        // with it. The loop spoils every other occurrence on the disk, so nothing shows that the
        // old content still holds.
        const std::string after(text.substr(behind, 64));
        for (size_t at = text.find(after); at != std::string_view::npos; at = text.find(after, at + 1))
            if (at != behind)
                area[at] = '#';
    }
    EXPECT_EQ(ReadVolumes(all, {3, 4, 1, 0, 2}), std::set<std::string>());
}

// The physical volume "here" of a group with these volumes. Its extents have 100 blocks, from block 200 on.
cMemberDisk WithVolumes(const std::string &volumes, int version = 9)
{
    // The version becomes seqno, by which a newer text of the group is told from an older one.
    const std::string text = FormatText("vg { seqno = %d ", version) +
                             "extent_size = 100 physical_volumes { here { pe_start = 200 "
                             "id = \"aaaaaa-bbbb-cccc-dddd-eeee-ffff-gggggg\" } } logical_volumes {" +
                             volumes + "} }";
    cMemberDisk disk;
    // The label names its own block, 1, and puts the header at byte 32. That begins with the id
    // from the text, without the dashes, followed by the size of the device and the start of the
    // data, 192.
    disk.At(1).Text(0, "LABELONE").U64(8, 1).U32(20, 32).Text(24, "LVM2 001aaaaaabbbbccccddddeeeeffffgggggg");
    disk.U64(64, 8000 * kBlockSize).U64(72, 192 * kBlockSize);
    // The header of the metadata states its own position, 4096, which is block 8. The text follows
    // one block later, and its length includes a closing zero.
    disk.At(8).Text(4, " LVM2 ").U64(24, 4096).U64(32, 1 << 16).U64(40, 512).U64(48, text.size() + 1);
    disk.Text(512, text);
    return disk;
}

std::string Volume(const std::string &name, const std::string &segment)
{
    return name + " { id = \"id of " + name + "\" segment1 { " + segment + " } } ";
}

std::string Linear(const std::string &name, int extent)
{
    // Extent 3 gives 200 + 3 * 100 = block 500, and two extents make 200 blocks: "500+200".
    return Volume(name, FormatText("type = \"striped\" extent_count = 2 stripes = [\"here\", %d]", extent));
}

std::string Mirror(const std::string &name, const std::string &first, const std::string &second)
{
    return Volume(name, FormatText("type = \"mirror\" mirror_count = 2 mirrors = [\"%s\", 0, \"%s\", 0]",
                                   first, second));
}

TEST(Lvm2, NamesAPlainVolumeAndLooksIntoIt)
{
    cMemberDisk disk = WithVolumes(Linear("lv", 3) + Volume("pool", "type = \"thin-pool\""));
    const sParsedDisk parsed(disk);
    ASSERT_EQ(parsed.Describe(), cLines{"500+200 24480"});
    EXPECT_EQ(parsed.Find<cLVMPartName>()->name, u"vg-lv");
    EXPECT_EQ(parsed.Find<cLVMLVID>()->id, "id of lv");
    const sPartRecord &root = parsed.tree.GetItems()[0]->record;
    // This start comes from the label's header. The extents count from pe_start in the text, which
    // is 200.
    EXPECT_EQ(root.Find<cLVMPVID>()->dataStart, 192u);
    EXPECT_TRUE(root.Find<cLVMDriveIndication>());

    disk.At(500).U8(450, 7).U32(454, 10).U32(458, 50).U16(510, 0xAA55);
    EXPECT_EQ(LeavesOf(disk), cLines{"510+50 7"});
    // The header now claims to stand at 8192 while it is found at 4096. Without its text the data
    // area remains as one leaf.
    EXPECT_EQ(LeavesOf(disk.At(8).U64(24, 8192)), cLines{"192+8000 24480"}); // not this volume's metadata
    // A label in block 1 that says it is in block 0 means that the volume begins one block later:
    // 1 + 192 = 193.
    EXPECT_EQ(LeavesOf(disk.At(1).U64(8, 0)), cLines{"193+8000 24480"});
    // The header would start at byte 460 and its first area, 40 bytes further on, would end at
    // 516, past the block of 512.
    EXPECT_FALSE(sParsedDisk(disk.U32(20, 460)).isWhole);
}

// Each gap is looked for in all of the text before.
TEST(Lvm2, MendsNoTextThatLacksMoreThanADiskLoses)
{
    for (const size_t gaps : {10, 100}) {
        std::string whole = "vg {\nid = \"vg\"\nseqno = 5\nextent_size = 100\nphysical_volumes { here {\n"
                            "id = \"aaaaaa-bbbb-cccc-dddd-eeee-ffff-gggggg\"\npe_start = 200\n} }\n"
                            "logical_volumes {" +
                            Linear("lv", 3) + "}\n}\n# ";
        std::string torn = whole;
        for (size_t i = 0; i < gaps; ++i) {
            // Each line carries its own number, so a gap can be matched with one place only. The
            // lines belong to a comment and do not alter the tree.
            const std::string line = FormatText("%0120llu", 1000 + i);
            whole += line + '-';
            torn += line + '\0';
        }
        whole += "\ncreation_time = 1\n";
        torn += "\ncreation_time = 1\n";
        // Puts the undamaged text at the next block boundary. No header points to it, so it has to
        // be found by searching.
        const uint64_t behind = 512 + (torn.size() / kBlockSize + 1) * kBlockSize;
        cMemberDisk disk = WithVolumes("");
        disk.At(8).U64(48, torn.size() + 1).Text(512, torn).Text(behind, whole);
        EXPECT_EQ(sParsedDisk(disk).Find<cLVMLVID>() != nullptr, gaps == 10);
    }
}

TEST(Lvm2, IsKnownWithoutALabelThatCannotBeRead)
{
    const cMemberDisk disk = WithVolumes(Linear("lv", 3));
    cFailingIO worn(disk.Clone());
    worn.Fails().badBlocks = {1};
    EXPECT_EQ(LeavesOf(worn), cLines{"500+200 24480"});

    cMemberDisk partitioned = WithPartition(8192);
    partitioned.At(0).U8(450, 0x8E);
    std::ranges::copy(disk.Span(), partitioned.Span().begin() + kPartition * kBlockSize);
    cFailingIO wornMore(partitioned.Clone());
    // Makes the start of the partition unreadable, label included, but stops short of the metadata
    // in its block 8.
    for (int64_t bad = 0; bad < 8; ++bad)
        wornMore.Fails().badBlocks.insert(int64_t{kPartition} + bad);
    EXPECT_EQ(LeavesOf(wornMore), cLines{"1500+200 24480"});

    // The label of a volume that was given up reads as zeros; its metadata is left.
    cMemberDisk former = WithVolumes(Linear("lv", 3));
    // A block that reads as zeros differs from one that cannot be read: the first says that there
    // is no volume any more.
    std::ranges::fill(former.Span().subspan(kBlockSize, kBlockSize), uint8_t{0});
    EXPECT_FALSE(sParsedDisk(former).isWhole);
}

TEST(Lvm2, IsKnownWithoutALabelByTheOtherDisksOfItsGroup)
{
    std::vector<std::unique_ptr<cFailingIO>> all;
    for (int i = 0; i < 5; ++i)
        all.push_back(std::make_unique<cFailingIO>(OpenImage("lvm2-" + std::to_string(i))));
    const std::set<std::string> names = ReadVolumes(all, {0, 1, 2, 3, 4});
    EXPECT_TRUE(names.contains("linear") && names.contains("striped"));

    auto earlier = OpenImage("lvm2-2"); // a second image of that disk, from before a change
    // Byte 72 of the label block holds the start of the data in bytes. Changing one bit there
    // makes the content differ while the metadata stays the same.
    earlier->Span()[cByteView(earlier->Span()).U64(kBlockSize + 32 + 40)] ^= 1;
    all.push_back(std::make_unique<cFailingIO>(std::move(earlier)));
    for (const size_t worn : {2, 5})
        all[worn]->Fails().badBlocks = {1};
    EXPECT_EQ(ReadVolumes(all, {0, 1, 2, 3, 4}), names);
    all[2]->Fails().badBlocks = {};
    // Disk 4 is missing and an image of disk 2 without a readable label is offered. It must not
    // fill the empty place, so the result is the same as without it.
    EXPECT_EQ(ReadVolumes(all, {0, 1, 2, 3, 5}), ReadVolumes(all, {0, 1, 2, 3})) << "it is not disk 4";

    // Wipes the header of the metadata but leaves the labels. Disk 2 is the opposite case, with a
    // text and no label, so each side has to supply what the other lacks.
    for (const size_t withoutText : {0, 1, 3, 4}) {
        auto disk = OpenImage("lvm2-" + std::to_string(withoutText));
        std::ranges::fill(disk->Span().subspan(4096, kBlockSize), uint8_t{0});
        all[withoutText] = std::make_unique<cFailingIO>(std::move(disk));
    }
    all[2]->Fails().badBlocks = {1};
    EXPECT_EQ(ReadVolumes(all, {0, 1, 2, 3, 4}), names) << "it alone has the text";
}

TEST(Lvm2, IsFoundOnADiskThatKeepsTheMetadataOfAFormerArray)
{
    cMemberDisk disk = WithVolumes(Linear("lv", 3));
    // Moves the start of the array's data to block 0, so that array and physical volume claim the
    // same blocks.
    disk.Md("former", 0, 2, 0, 8000, 8168).U64(128, 0).U64(144, 8176);
    EXPECT_EQ(LeavesOf(disk), (cLines{"0+8000 0 2:0/2"}))
        << "the volume is larger than the disk: it is the array's";
    // With the size of the whole disk in its header the volume counts as the disk's own. The
    // former array is still listed, but behind it.
    disk.At(1).U64(64, disk.GetBlockCount() * kBlockSize);
    EXPECT_EQ(LeavesOf(disk), (cLines{"500+200 24480", "0+8000 0 2:0/2"}));

    cMemberDisk partitioned = WithPartition(8192);
    cMemberDisk volume = WithVolumes(Linear("lv", 3));
    volume.At(1).U64(64, 8192 * kBlockSize);
    std::ranges::copy(volume.Span().first(4096 * kBlockSize),
                      partitioned.Span().begin() + kPartition * kBlockSize);
    // An md superblock of the 0.90 format stands 128 blocks before the end of a partition of 8192
    // blocks, at 8064. Its size of 4000 KiB holds 62 whole chunks of 64 KiB, which are the 7936
    // blocks expected below.
    partitioned.At(kPartition + 8064)
        .U32(0, 0xA92B4EFC)
        .U32(28, 5)
        .U32(32, 4000)
        .U32(36, 3)
        .U32(40, 3)
        .U32(260, 65536);
    partitioned.U32(3984, 6);
    EXPECT_EQ(LeavesOf(partitioned), (cLines{"1500+200 24480", "1000+7936 0 6:0/3"}));
}

TEST(Lvm2, IsFoundInAPartitionAndMarksItsDisk)
{
    cMemberDisk disk = WithPartition(8192);
    std::ranges::copy(WithVolumes(Linear("lv", 3)).Span(), disk.Span().begin() + kPartition * kBlockSize);
    EXPECT_EQ(LeavesOf(disk), cLines{"1500+200 24480"});
    // The mark is on the root of the disk, although the physical volume is inside a partition.
    EXPECT_TRUE(sParsedDisk(disk).tree.GetItems()[0]->record.Find<cLVMDriveIndication>());
}

TEST(Lvm2, GivesAVolumeOfSeveralSegmentsItsIdentityWhenItIsJoined)
{
    cNoDetector detector;
    cQRNLStorageManager storages(detector);
    storages.AddStorage(
        WithVolumes("lv { id = \"id of lv\" segment_count = 2 "
                    "segment1 { type = \"striped\" extent_count = 1 stripes = [\"here\", 5] } "
                    "segment2 { type = \"striped\" extent_count = 2 stripes = [\"here\", 1] } }")
            .Clone());
    ASSERT_EQ(AssembleVirtualRaids(storages).created, 1);
    const sStorage &joined = storages.GetStorages().back();
    EXPECT_EQ(joined.io->GetName(), u"vg-lv");
    // One extent and two extents of 100 blocks each.
    EXPECT_EQ(joined.io->GetBlockCount(), 300);
    EXPECT_EQ(joined.tree.GetItems().front()->record.Find<cLVMLVID>()->id, "id of lv");
}

// A volume in two pieces, the second of which lies before the first. Each piece begins with the text.
cMemberDisk WithVolumeInPieces(std::string_view text)
{
    cMemberDisk disk =
        WithVolumes("lv { id = \"id of lv\" segment_count = 2 "
                    "segment1 { type = \"striped\" extent_count = 1 stripes = [\"here\", 5] } "
                    "segment2 { type = \"striped\" extent_count = 1 stripes = [\"here\", 1] } }");
    // Extent 5 begins at block 700 and extent 1 at block 300, so reading both pieces in the order
    // of the disk would swap them.
    return disk.At(700).Text(0, text).At(300).Text(0, text);
}

// The texts of both pieces, for each volume in the list that was joined of two.
std::multiset<std::string> ReadPieces(cQRNLStorageManager &storages)
{
    std::multiset<std::string> found;
    // Two pieces of 100 blocks are the least that a joined volume has here. The second text is
    // read where the second piece begins, after 100 blocks.
    for (const sStorage &storage : storages.GetStorages())
        if (storage.io->GetIOKind() == eIOKind::VirtualRaid && storage.io->GetBlockCount() >= 200) {
            std::string both(6, 0);
            storage.io->ReadBytes(reinterpret_cast<uint8_t *>(both.data()), 0, 3);
            storage.io->ReadBytes(reinterpret_cast<uint8_t *>(both.data()) + 3, 100 * kBlockSize, 3);
            found.insert(both);
        }
    return found;
}

TEST(Lvm2, JoinsNoPieceOfADiskWithOneOfItsCopy)
{
    cNoDetector detector;
    cQRNLStorageManager storages(detector);
    for (const std::string_view text : {"old", "new"})
        storages.AddStorage(WithVolumeInPieces(text).Clone());
    EXPECT_EQ(AssembleVirtualRaids(storages).created, 2);
    EXPECT_EQ(ReadPieces(storages), (std::multiset<std::string>{"newnew", "oldold"}));
}

TEST(Lvm2, JoinsTheDisksOfAGroupApartFromThoseOfItsCopyThatWasChanged)
{
    // The second piece was enlarged on the copy.
    const auto makeDisk = [](int version, int place, int extents, std::string_view text) {
        // Place 0 holds the first segment and place 1 the second. The other disk is called "there"
        // and has no entry among the physical volumes of this text.
        cMemberDisk disk = WithVolumes(
            FormatText("lv { id = \"id of lv\" segment_count = 2 "
                       "segment1 { type = \"striped\" extent_count = 1 stripes = [\"%s\", 1] } "
                       "segment2 { type = \"striped\" extent_count = %d stripes = [\"%s\", 1] } }",
                       place == 0 ? "here" : "there", extents, place == 1 ? "here" : "there"),
            version);
        return disk.At(300).Text(0, text);
    };
    cNoDetector detector;
    cQRNLStorageManager storages(detector);
    // Old and new alternate, so that the first partner to turn up for a disk is one from the wrong
    // state. A wrong join would read "oldnew" or "newold".
    storages.AddStorage(makeDisk(9, 0, 1, "old").Clone());
    storages.AddStorage(makeDisk(10, 1, 2, "new").Clone());
    storages.AddStorage(makeDisk(9, 1, 1, "old").Clone());
    storages.AddStorage(makeDisk(10, 0, 2, "new").Clone());
    EXPECT_EQ(AssembleVirtualRaids(storages).created, 2);
    EXPECT_EQ(ReadPieces(storages), (std::multiset<std::string>{"newnew", "oldold"}));
}

TEST(Lvm2, IsJoinedInTheNewestHalfOfAMirrorUntilTheMirrorIsThere)
{
    const auto half = [](uint32_t role, uint64_t events, std::string_view text) {
        cMemberDisk disk(8192 + 16);
        std::ranges::copy(WithVolumeInPieces(text).Span(), disk.Span().begin() + 16 * kBlockSize);
        // Sets the event count, by which md tells the newer half, and extends the table of roles
        // to two devices, the second with role 1.
        return disk.Md("nas", 1, 2, role, 8192).U64(200, events).U32(220, 2).U16(258, 1);
    };
    cNoDetector detector;
    cQRNLStorageManager storages(detector);
    const std::tuple<uint32_t, uint64_t, std::string_view> halves[] = {
        {1, 5, "old"}, {0, 9, "new"}, {1, 9, "new"}};
    // The same manager is assembled again after each disk. The volume joined from the older half
    // has to give way to that of the newer one, and one volume is expected at each step.
    for (const auto &[role, events, text] : halves) {
        storages.AddStorage(half(role, events, text).Clone());
        AssembleVirtualRaids(storages);
        EXPECT_EQ(ReadPieces(storages), std::multiset<std::string>{std::string(text) + std::string(text)});
    }
}

TEST(Lvm2, TakesNoTableOfAnArrayForThatOfItsFirstMember)
{
    const std::string members = " device_count = 3 stripe_size = 8 raids = [0, \"a\", 0, \"b\", 0, \"c\"]";
    // RAID4 puts the first volume of the list in the last place, 2 of 3. A reshape or a layout
    // that is not handled gives level 0: a piece, but of no known arrangement.
    const std::pair<std::string, std::string> kCases[] = {
        {"type = \"raid5\"", "200+200 24480 6:0/3"},
        {"type = \"raid4\"", "200+200 24480 5:2/3"},
        {"type = \"raid5\" reshape_count = 1", "200+200 24480 0:0/3"},
        {"type = \"raid6_ls_6\"", "200+200 24480 0:0/3"},
    };
    for (const auto &[type, leaf] : kCases) {
        cMemberDisk disk = WithVolumes(Linear("a", 0) + Volume("z", type + members));
        // If this table were believed, the leaf would be "210+50 7" instead of the volume itself.
        disk.At(200).U8(450, 7).U32(454, 10).U32(458, 50).U16(510, 0xAA55);
        EXPECT_EQ(LeavesOf(disk), cLines{leaf});
    }
}

TEST(Lvm2, TakesTheHiddenVolumeOfAPoolACacheOrACheckedMemberForNoFileSystem)
{
    for (const std::string &above :
         {Volume("z", "type = \"thin-pool\" pool = \"a\""),
          Volume("z", "type = \"cache+CACHE_USES_CACHEVOL\" origin = \"a\""),
          Volume("z", "type = \"writecache\" origin = \"a\""),
          Volume("m", "type = \"integrity\" origin = \"a\"") +
              Volume("z",
                     "type = \"raid5\" device_count = 2 stripe_size = 8 raids = [0, \"m\", 0, \"n\"]")}) {
        // Volume "a" could pass for a plain linear volume, as nothing in its own entry says
        // otherwise. The reference to it from another volume reveals it, in the last case through
        // "m".
        cMemberDisk disk = WithVolumes(Linear("a", 0) + above);
        const sParsedDisk parsed(disk);
        const auto *member = parsed.Find<cPartSoftRAIDInfo>();
        EXPECT_TRUE(member && member->level == eSoftRaidLevel::None && member->IsOnlyAPiece()) << above;
    }
}

TEST(Lvm2, ComesToAnEndWithVolumesInsideThemselves)
{
    cMemberDisk disk = WithVolumes(Linear("a", 0) + Mirror("m", "a", "a") + Mirror("self", "self", "m"));
    // Read from the inside out: "a" is half 0 of "m", and "m" is half 1 of "self". Neither the
    // second mention of "a" nor the step from "self" into itself adds a level.
    EXPECT_EQ(LeavesOf(disk), cLines{"200+200 24480 3:0/2 3:1/2"});
    ExpectSurvivesDamage(disk);

    // Builds a chain of 300 mirrors, once with names rising from 500 to a linear volume 800 and
    // once falling to 200, so that the outcome does not hang on the order in which names are
    // visited.
    for (const int step : {1, -1}) {
        std::string chain = Linear(std::to_string(500 + 300 * step), 0);
        for (int i = 0; i < 300; ++i)
            chain += Mirror(std::to_string(500 + i * step), std::to_string(500 + (i + 1) * step), "none");
        cMemberDisk deep = WithVolumes(chain);
        // Each level prints one colon, so no more than 16 levels may be followed.
        EXPECT_LE(std::ranges::count(LeavesOf(deep).at(0), ':'), 16);
    }
}

TEST(Lvm2, MakesNothingOfNumbersThatCannotBe)
{
    // The large numbers are chosen for the multiplication by the extent size: 184467440737095517 *
    // 100 exceeds 64 bits and would wrap round to 84, a believable block. The number of 20 nines
    // is already held at the highest value by the parser. In each case only the data area as a
    // whole is listed.
    for (const char *segment :
         {"stripe_count = 99999999999999999999 extent_count = 1 stripes = [\"here\", 0]",
          "extent_count = -1 stripes = [\"here\", 0]", "extent_count = 1 stripes = [\"here\", -1]",
          "stripe_count = 0 extent_count = 1 stripes = []",
          "extent_count = 184467440737095517 stripes = [\"here\", 0]",
          "extent_count = 1 stripes = [\"here\", 184467440737095517]"}) {
        cMemberDisk disk = WithVolumes(Volume("lv", std::string("type = \"striped\" ") + segment));
        EXPECT_EQ(LeavesOf(disk), cLines{"192+8000 24480"}) << segment;
    }
}

} // namespace
} // namespace tessaro
