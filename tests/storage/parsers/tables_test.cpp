/*
 * Writes partition tables by hand and compares the leaves of the parsed tree, as "first+count
 * type" lines, with what should be listed. The tests cover MBR, GPT, Apple, BSD, SNAP, Solaris and
 * Unix division tables, and how these give way to each other, to volumes and to disc images. The
 * lines come in the order of the tree, which need not be that of the disk. Many tests change one
 * disk and parse it again, so writes accumulate. Where blocks have to be unreadable, a cFailingIO
 * wraps a clone of the disk.
 */
#include "parsed_disk.h"

#include "base/checksums.h"
#include "storage/parsers/tables/mbr.h"
#include "support/failing_io.h"

namespace tessaro {
namespace {

TEST(Mbr, NotesHowFarALogicalPartitionLiesBehindItsRecord)
{
    cMemberDisk disk = WithPartition();
    // The first writes go to block 1000, where WithPartition left the disk, and form the inner
    // record. The type in block 0 then becomes 5, an extended partition, so the logical one starts
    // at 1000 + 63 = 1063.
    disk.U8(450, 0x83).U32(454, 63).U32(458, 500).U16(510, 0xAA55).At(0).U8(450, 5);
    const sParsedDisk parsed(disk);
    ASSERT_EQ(parsed.Describe(), cLines{"1063+500 131"});
    EXPECT_EQ(parsed.Find<cSBRLegacyOffset>()->sectors, 63u);
    EXPECT_EQ(parsed.leaves[0]->GetTypeName(), u"Linux native (unclassified)");
}

TEST(Mbr, IsReadBehindTheCodeOfAnOlderBootSector)
{
    cMemberDisk disk;
    disk.Text(82, "FAT32   ").U8(450, 7).U32(454, 2048).U32(458, 4000).U16(510, 0xAA55);
    // Nothing stands at 2048 to back the table, so the file system name in sector 0 decides and
    // the whole disk is one FAT32 volume. A volume at 2048 reverses that.
    EXPECT_EQ(LeavesOf(disk), cLines{"0+8192 11"});
    disk.At(2048).Text(3, "EXFAT   ").U8(108, 9).U64(72, 4000);
    EXPECT_EQ(LeavesOf(disk), cLines{"2048+4000 7"});
}

TEST(Mbr, ListsAllPartitionsOfARecordOfItsChain)
{
    cMemberDisk disk = WithPartition();
    disk.U8(450, 0x83).U32(454, 63).U32(458, 500).U16(510, 0xAA55);
    disk.U8(466, 6).U32(470, 1000).U32(474, 500);
    // 1000 + 3000 + 1001 = 5001, one block past the end at 5000.
    disk.U8(482, 7).U32(486, 3000).U32(490, 1001); // leaves the extended partition
    disk.U8(498, 5).U32(502, 2000).U32(506, 500);
    // This is the content of the partition at 2000. Its bytes would pass for a record, but only an
    // entry of type 5 may lead to the next one, here at 1000 + 2000.
    disk.At(kPartition + 1000).U8(450, 'c').U32(454, 7).U32(458, 77).U16(510, 0xAA55); // a boot sector
    disk.At(kPartition + 2000).U8(450, 7).U32(454, 63).U32(458, 100).U16(510, 0xAA55).At(0).U8(450, 5);
    EXPECT_EQ(LeavesOf(disk), (cLines{"1063+500 131", "2000+500 6", "3063+100 7"}));
    // 1000 + 2063 = 3063, the partition that the next record lists as 3000 + 63. It must appear
    // once, not twice.
    disk.At(kPartition).U32(486, 2063).U32(490, 100); // that of the next record
    EXPECT_EQ(LeavesOf(disk), (cLines{"1063+500 131", "2000+500 6", "3063+100 7"}));
}

TEST(Mbr, ListsNoMadeUpChainThatFillsTheDisk)
{
    constexpr uint64_t kRecords = 3000;
    cMemberDisk disk = WithPartition(2 * kRecords);
    for (uint64_t i = 0; i < kRecords; ++i) {
        // Record i stands at 1000 + 2i, with its one-block partition right behind it and a link to
        // 2i + 2 from the start of the extended partition. Every single record is plausible, so
        // only a limit on the count stops the list, at 1024 of 3000, and the tree is then not
        // whole.
        disk.At(kPartition + 2 * i).U8(450, 7).U32(454, 1).U32(458, 1).U16(510, 0xAA55);
        disk.U8(466, 5).U32(470, 2 * i + 2).U32(474, 2);
    }
    const sParsedDisk parsed(disk.At(0).U8(450, 5));
    EXPECT_FALSE(parsed.isWhole);
    EXPECT_EQ(parsed.leaves.size(), 1024u);
}

TEST(Mbr, CountsInTheSectorsThatLeadToItsVolumes)
{
    const auto withVolumeAt = [](uint64_t first) {
        cMemberDisk disk;
        disk.U8(450, 7).U32(454, 256).U32(458, 500).U16(510, 0xAA55);
        return disk.At(first).U16(11, 512).U16(19, 400).Text(54, "FAT16");
    };
    cMemberDisk disk = withVolumeAt(2048);
    // A volume at 2048 = 256 x 8 shows that the table counts in sectors of eight blocks, so 500
    // becomes 4000.
    EXPECT_EQ(LeavesOf(disk), cLines{"2048+4000 7"});
    // 2048 + 900 x 8 = 9248 exceeds the 8192 blocks, so the numbers are taken as they stand.
    EXPECT_EQ(LeavesOf(disk.At(0).U32(458, 900)), cLines{"256+900 7"}) << "it would leave the disk";

    cFailingIO withLargeSectors(withVolumeAt(256).Clone());
    // The device reports large sectors, yet the volume lies at block 256 itself, and the place of
    // the volume outweighs the report.
    withLargeSectors.Fails().blocksPerSector = 8;
    EXPECT_EQ(LeavesOf(withLargeSectors), cLines{"256+500 7"});
}

TEST(Mbr, BesideAGptTellsOnlyWhatIsNotInIt)
{
    cMemberDisk disk;
    disk.U8(450, 7).U32(454, 3000).U32(458, 500).U8(466, 0xEE).U32(470, 1).U32(474, 8191);
    disk.U8(482, 7).U32(486, 2000).U32(490, 500).U16(510, 0xAA55);
    disk.U8(498, 0xEE).U32(502, 3500).U32(506, 4692);
    disk.At(1).Text(0, "EFI PART").U64(24, 1).U64(72, 2).U32(80, 1).U32(84, 128);
    disk.At(2).Text(0, "any type").U64(32, 3000).U64(40, 3499);
    // The first MBR entry repeats the GPT partition (3000 to 3499, last block included) and is
    // listed once. The 0xEE entries are not listed at all, and 2000+500 is known to the MBR alone.
    EXPECT_EQ(LeavesOf(disk), (cLines{"3000+500 32767", "2000+500 7"}));
}

TEST(Mbr, IsNoneInTheBootSectorOfARecorder)
{
    cMemberDisk disk = WithPartition();
    // The entry for block 1000 is still in the sector, but the name at 82 keeps it from being
    // read.
    EXPECT_EQ(LeavesOf(disk.At(0).Text(82, "NxFS    ")), cLines{"0+5000 32764"});
}

TEST(Gpt, ShowsTheSpaceOfARecorderBeforeItsFirstPartition)
{
    constexpr uint64_t kFirst = 0x200001;
    cMemberDisk disk(kFirst + 1000);
    disk.At(1).Text(0, "EFI PART").U64(24, 1).U64(72, 2).U32(80, 2).U32(84, 128);
    // Byte 10 of the type is zero and would end the literal, so the text is written in two pieces
    // around it.
    disk.At(2)
        .Text(0, "\xB5\x7C\x6E\x51\xCF\x6E\xD6\x11\x8F\xF8")
        .Text(11, "\x02\x2D\x09\x71\x2B")
        .U64(32, kFirst)
        .U64(40, kFirst + 99);
    disk.At(2, 128).Text(0, "beyond the end").U64(32, 2 * kFirst).U64(40, 2 * kFirst);
    EXPECT_EQ(LeavesOf(disk), cLines{"2097153+100 24449"});
    // No swap signature was written, so the mark follows from the type of the partition.
    EXPECT_TRUE(sParsedDisk(disk).Find<cSWAPIndicator>());
    EXPECT_EQ(LeavesOf(disk.At(0).Text(256, "Rsfs")), (cLines{"2097153+100 24449", "0+2097153 0"}));
}

TEST(Gpt, IsReadBehindAnEmptyMbr)
{
    cMemberDisk disk;
    disk.Text(82, "FAT32   ").U16(510, 0xAA55); // what the disk held before
    disk.At(1).Text(0, "EFI PART").U64(24, 1).U64(72, 2).U32(80, 1).U32(84, 128);
    disk.At(2).Text(0, "any type").U64(32, 6000).U64(40, 6999);
    EXPECT_EQ(LeavesOf(disk), cLines{"6000+1000 32767"});
    disk.At(0).U8(450, 0xEE).U32(454, 1).U32(458, 8191);
    EXPECT_EQ(LeavesOf(disk), cLines{"6000+1000 32767"});
}

TEST(Disc, ForOthersThanItsTablesIsListedToo)
{
    cMemberDisk disc;
    disc.At(1).Text(0, "EFI PART").U64(24, 1).U64(72, 2).U32(80, 1).U32(84, 128);
    disc.At(2).Text(0, "any type").U64(32, 64).U64(40, 127);
    disc.At(64).Text(1, "CD001").U32(80, 1500).U16(128, 2048);
    // The descriptor at block 64 counts 1500 blocks of 2048 bytes, which are 6000 here. The disc
    // then takes the place of the GPT partition.
    EXPECT_EQ(LeavesOf(disc), cLines{"0+6000 24832"});
    // 128 = 64 + 64 is where a disc image that began with the partition would have its descriptor.
    EXPECT_EQ(LeavesOf(disc.At(128).Text(1, "CD001")), cLines{"64+64 32767"}) << "it is listed itself";

    disc = cMemberDisk();
    disc.At(64).Text(1, "CD001").U32(80, 1500).U16(128, 2048);
    // The disc descriptor above is little-endian; the Apple map below needs the other order.
    disc.isBigEndian = true;
    disc.At(0).Text(0, "ER").U16(2, 512).At(1).Text(0, "PM").U32(4, 2).Text(48, "Apple_partition_map");
    disc.At(2).Text(0, "PM").U32(8, 64).U32(12, 500).Text(48, "Apple_HFS");
    EXPECT_EQ(LeavesOf(disc), (cLines{"64+500 292", "0+6000 24832"}));
    // Two blocks into the partition stands the header of a real volume. With it the disc is no
    // longer listed beside the partition.
    disc.At(66).Text(0, "H+").U32(40, 4096).U32(44, 50);
    EXPECT_EQ(LeavesOf(disc), cLines{"64+500 292"}) << "it was one before";
}

// The last sectors of a disk with a GPT, whose sector 0 is the given one.
cMemberDisk &PutGptBackup(cMemberDisk &disk, uint64_t base = 0)
{
    // `base` changes the numbers that are written, not where they go: with 1000, the header in
    // block 8191 calls itself 7191, as it would count inside a partition that starts at 1000. The
    // disk must have 8192 blocks, and is left standing at the entries in 8159.
    disk.At(8191).Text(0, "EFI PART").U64(24, 8191 - base).U64(72, 8159 - base).U32(80, 1).U32(84, 128);
    return disk.At(8159).Text(0, "any type").U64(32, 6000 - base).U64(40, 6999 - base);
}

TEST(Gpt, OfWhichOnlyTheBackupIsLeftHidesNothing)
{
    cMemberDisk disk;
    EXPECT_EQ(LeavesOf(PutGptBackup(disk)), cLines{"6000+1000 32767"});
    disk.At(0).Text(3, "EXFAT   ").U8(108, 9).U64(72, 7000);
    EXPECT_EQ(LeavesOf(disk), (cLines{"0+8192 0", "6000+1000 32767"}));

    cMemberDisk ofLvm;
    PutGptBackup(ofLvm).At(1).Text(0, "LABELONE").U64(8, 1).U32(20, 32).Text(24, "LVM2 001");
    // The LVM area covers 2048 to 8047 and so includes the partition of the backup, which is not
    // listed.
    ofLvm.U64(72, 2048 * kBlockSize).U64(80, 6000 * kBlockSize);
    EXPECT_EQ(LeavesOf(ofLvm), cLines{"2048+6000 24480"});
    EXPECT_EQ(LeavesOf(ofLvm.At(0).U16(510, 0xAA55)), cLines{"2048+6000 24480"}) << "nor does an empty MBR";
}

TEST(Gpt, OfWhichOnlyTheBackupIsLeftBelongsToTheItemInWhichItCounts)
{
    cMemberDisk disk = WithPartition(8192 - kPartition);
    EXPECT_EQ(LeavesOf(PutGptBackup(disk)), cLines{"1000+7192 99"}) << "it was that of the disk";
    // Now the header names its place as counted from block 1000, so it belongs to the partition
    // and is read as its table.
    EXPECT_EQ(LeavesOf(PutGptBackup(disk, kPartition)), cLines{"6000+1000 32767"});
    disk.At(kPartition).Text(3, "EXFAT   ").U8(108, 9).U64(72, 7000);
    EXPECT_EQ(LeavesOf(disk), cLines{"1000+7192 99"});
}

TEST(Gpt, PrefersTheBackupOfTheSameDiskToDamagedEntries)
{
    cMemberDisk disk;
    // The two tables name different partitions, 6000 and 5000, so the result shows which one was
    // read.
    for (const auto &[header, entries, first] : {std::tuple(1u, 2u, 6000u), {8191u, 8159u, 5000u}}) {
        disk.At(entries).Text(0, "any type").U64(32, first).U64(40, first + 99);
        const uint32_t sum = ComputeCrc32(disk.Span().subspan(entries * kBlockSize, 128));
        disk.At(header).Text(0, "EFI PART").U64(24, header).Text(56, "a disk").U64(72, entries);
        disk.U32(80, 1).U32(84, 128).U32(88, sum);
    }
    EXPECT_EQ(LeavesOf(disk), cLines{"6000+100 32767"});
    // Byte 100 lies within the 128 that the checksum covers, so the entries of the first table no
    // longer match it.
    EXPECT_EQ(LeavesOf(disk.At(2).U8(100, 'x')), cLines{"5000+100 32767"});
    EXPECT_EQ(LeavesOf(disk.At(1).U8(56, 'A')), cLines{"6000+100 32767"})
        << "the backup is that of an older table";
}

TEST(Gpt, HasNoPartitionThatEndsInItsFirstSector)
{
    cMemberDisk disk;
    disk.At(1).Text(0, "EFI PART").U64(24, 1).U64(72, 2).U32(80, 2).U32(84, 128);
    // The text makes entry 1 look used, but its first and last block are both 0.
    disk.At(2).Text(0, "any type").U64(32, 6000).U64(40, 6999).Text(128, "end of a label");
    EXPECT_EQ(LeavesOf(disk), cLines{"6000+1000 32767"});
}

TEST(Gpt, ThatHasLostEntriesShowsTheVolumesInItsGaps)
{
    cMemberDisk disk;
    disk.At(1).Text(0, "EFI PART").U64(24, 1).U64(72, 2).U32(80, 5).U32(84, 128).U32(88, 1);
    // Four entries fit in a block, so this is entry 4, and the unreadable block 2 takes entries 0
    // to 3 with it. The two volumes at 2048 and 4148 are then found in the space before 7000.
    disk.At(3).Text(0, "any type").U64(32, 7000).U64(40, 7099);
    for (const uint64_t first : {2048, 2048 + 2100})
        disk.At(first).Text(3, "EXFAT   ").U8(108, 9).U64(72, 2100);
    cFailingIO worn(disk.Clone());
    worn.Fails().badBlocks = {2};
    EXPECT_EQ(LeavesOf(worn), (cLines{"7000+100 32767", "2048+2100 32767", "4148+2100 32767"}));
}

void PutBtrfs(cMemberDisk &disk, uint64_t first, uint64_t count)
{
    // The superblock lies 128 blocks, or 65536 bytes, into the volume and records that place
    // itself. Of the three helpers only this one records a size; the others take the count so that
    // one loop can call them all.
    disk.At(first + 128).Text(64, "_BHRfS_M").U64(48, 65536).U64(209, count * kBlockSize);
}
void PutZfs(cMemberDisk &disk, uint64_t first, uint64_t)
{
    disk.At(first + 32).U8(0, 1).U8(1, 1).U8(11, 1).Text(24, "version");
}
void PutVmfs(cMemberDisk &disk, uint64_t first, uint64_t) { disk.At(first + 2048).U32(0, 0xC001D00D); }

TEST(LostPartitions, OfVolumesThatNoScanFindsAreListed)
{
    constexpr uint64_t kFirst = 8192, kBlocks = 65536, kDisk = kFirst + kBlocks;
    for (const auto put : {PutBtrfs, PutZfs, PutVmfs}) {
        cMemberDisk withoutTable(kDisk);
        put(withoutTable, 2048, kDisk - 2048);
        EXPECT_EQ(LeavesOf(withoutTable), cLines{"2048+71680 0"});

        // Two partitions were deleted. A scan finds the first.
        cMemberDisk disk(kDisk);
        disk.U8(450, 0x83).U32(454, 63).U32(458, 1985).U16(510, 0xAA55);
        disk.At(2048).Text(3, "EXFAT   ").U8(108, 9).U64(72, kFirst - 2048);
        put(disk, kFirst, kBlocks);
        EXPECT_EQ(LeavesOf(disk), (cLines{"63+1985 131", "8192+65536 32767"}));
        // Block 48192 is inside the range of the lost volume, whose leaf remains beside the two of
        // the table.
        disk.At(0).U8(466, 0x83).U32(470, kFirst + 40000).U32(474, 1000);
        EXPECT_EQ(LeavesOf(disk).size(), 3u);
    }
}

TEST(SnapLabel, ListsItsSlicesButThatOfTheWholeDisk)
{
    cMemberDisk disk;
    disk.U32(0, 0x82564557).U32(244, 0x82564557);
    for (const uint64_t slice : {0, 2, 3})
        disk.At(0, 288 + 16 * slice).U32(0, 500).U32(4, 100 + 1000 * slice).U8(12, 7);
    // Slice 2 has numbers as good as the others (2100+500) and is left out for its place in the
    // label alone.
    EXPECT_EQ(LeavesOf(disk), (cLines{"100+500 263", "3100+500 263"}));
    ExpectSurvivesDamage(disk);
}

TEST(AppleMap, CountsInItsOwnBlocksAndNamesItsPartitions)
{
    cMemberDisk disk;
    disk.isBigEndian = true;
    disk.Text(0, "ER").U16(2, 2048);
    // The map counts in blocks of 2048 bytes, four of the disk's, so its block 1 is here and
    // partition 64+100 becomes 256+400.
    disk.At(4).Text(0, "PM").U32(4, 5).Text(48, "Apple_partition_map");
    disk.At(8).Text(0, "PM").U32(4, 5).U32(8, 64).U32(12, 100).Text(16, "Photos").Text(48, "Apple_HFS");
    disk.At(12).Text(0, "TS").U32(8, 200).U32(12, 10).Text(48, "apple_hfsx");
    disk.At(20).Text(0, "PM").U32(8, 300).U32(12, 10); // behind one that is no entry
    const sParsedDisk parsed(disk);
    EXPECT_EQ(parsed.Describe(), (cLines{"256+400 292", "800+40 297"}));
    EXPECT_EQ(parsed.leaves[0]->GetTypeName(), u"Photos (Apple HFS)");
    EXPECT_EQ(parsed.leaves[1]->GetTypeName(), u"Apple HFSX");
    ExpectSurvivesDamage(disk);

    // An unreadable entry costs only itself and the ones behind it are still read, whereas a
    // readable block that holds no entry ends the map.
    for (const auto &[bad, partitions] : std::map<int64_t, cLines>{
             {4, {"256+400 292", "800+40 297"}}, {8, {"800+40 297"}}, {12, {"256+400 292"}}}) {
        cFailingIO worn(disk.Clone());
        worn.Fails().badBlocks = {bad};
        EXPECT_EQ(LeavesOf(worn), partitions) << bad;
    }

    disk.At(256 + 2).Text(0, "H+").U32(40, 4096).U32(44, 50);
    cFailingIO worn(disk.Clone());
    worn.Fails().badBlocks = {8};
    // The volume header gives 50 blocks of 4096 bytes, which is again 400. The find comes after
    // the table's own partitions and without the type from the lost entry.
    EXPECT_EQ(LeavesOf(worn), (cLines{"800+40 297", "256+400 32767"})) << "the volume shows where it begins";

    disk.At(256 + 392).Text(0, "AppleRAIDHeader");
    EXPECT_TRUE(sParsedDisk(disk).tree.GetItems()[0]->GetChildren()[0]->record.Find<cPartParser>());
    for (const uint32_t entries : {0u, 4000u, 0xFFFFFFFFu})
        EXPECT_FALSE(sParsedDisk(disk.At(4).U32(4, entries)).isWhole) << entries;
}

cMemberDisk &PutBsdLabel(cMemberDisk &disk, uint64_t firstSlice)
{
    // Writes relative to where the caller has put the disk and leaves it there, so that calls can
    // be chained. Slices take 16 bytes from 148 on: size, start at +4, type at +12.
    disk.U32(0, 0x82564557).U32(132, 0x82564557).U32(144, 8192);
    disk.U32(148, 500).U32(152, firstSlice).U8(160, 7);
    return disk.U32(180, 5000).U8(192, 7); // the whole disk
}

TEST(BsdLabel, CountsFromTheStartOfTheDisk)
{
    cMemberDisk nested = WithPartition();
    EXPECT_EQ(LeavesOf(PutBsdLabel(nested.At(kPartition + 1), 1016)), cLines{"1016+500 263"});
    ExpectSurvivesDamage(nested);
    cMemberDisk whole;
    // Found at byte 64 of the disk, the label has its slice moved by 16 blocks, from 100 to 116.
    EXPECT_EQ(LeavesOf(PutBsdLabel(whole.At(0, 64), 100)), cLines{"116+500 263"});
}

TEST(BsdLabel, OfFreeBsdCountsFromItsPartition)
{
    cMemberDisk disk = WithPartition();
    disk.At(0).U8(450, 165);
    // Type 165 makes the start relative: 1000 + 16. Once slice 2 itself says that it starts at
    // 1000, the numbers count from the disk again.
    EXPECT_EQ(LeavesOf(PutBsdLabel(disk.At(kPartition + 1), 16)), cLines{"1016+500 263"});
    disk.U32(184, kPartition); // of the slice for all of the partition
    EXPECT_EQ(LeavesOf(PutBsdLabel(disk, 1016)), cLines{"1016+500 263"});
}

TEST(BsdLabel, MayHaveSixteenSlices)
{
    cMemberDisk disk = WithPartition();
    // Offset 308 = 148 + 16 x 10 is slice 10, which is listed only when the count at 138 reaches
    // it.
    PutBsdLabel(disk.At(kPartition + 1), 1016).U32(308, 300).U32(312, 2000).U8(320, 7);
    EXPECT_EQ(LeavesOf(disk), cLines{"1016+500 263"});
    EXPECT_EQ(LeavesOf(disk.U16(138, 16)), (cLines{"1016+500 263", "2000+300 263"}));
    EXPECT_EQ(LeavesOf(disk.U32(312, 100)), cLines{"1016+500 263"}) << "another partition of the disk";
}

TEST(BsdLabel, AtByte64IsNotMovedOffItsVolumeOrItsDisk)
{
    cMemberDisk disk;
    EXPECT_EQ(LeavesOf(PutBsdLabel(disk.At(0, 64), 2048)), cLines{"2048+500 263"});
    // 7692 + 500 ends exactly at 8192, so moving the slice by 16 would take it off the disk.
    EXPECT_EQ(LeavesOf(PutBsdLabel(disk.At(0, 64), 7692)), cLines{"7692+500 263"});
    // The volume begins where the label says, which settles that the slice must not be moved.
    disk.At(100).Text(0, "XFSB");
    EXPECT_EQ(LeavesOf(PutBsdLabel(disk.At(0, 64), 100)), cLines{"100+500 263"});
}

TEST(BsdLabel, ThatIsLeftOverDoesNotHideItsPartition)
{
    cMemberDisk disk = WithPartition();
    // The slice would lie at block 0, outside the partition at 1000. With no slice left, the
    // partition is listed as it was.
    EXPECT_EQ(LeavesOf(PutBsdLabel(disk.At(kPartition + 1), 0)), cLines{"1000+4000 99"});
}

TEST(SolarisLabel, OfX86TellsItsSlicesByPlaceAndContents)
{
    cMemberDisk disk = WithPartition();
    disk.At(kPartition + 1).U16(28, 512).U16(30, 6).U16(508, 0xDABE);
    for (const uint64_t slice : {0, 1, 2, 3, 5})
        disk.U32(76 + 12 * slice, 100 * slice).U32(80 + 12 * slice, 50);
    // Slice 3 begins at 300, and this magic number 16 blocks behind it gives type 263. Slices 0
    // and 1 get theirs by place, slice 2 is left out, and slice 5 has nothing to tell it by.
    disk.At(kPartition + 316).U32(1372, 0x11954);
    EXPECT_EQ(LeavesOf(disk), (cLines{"1000+50 24848", "1100+50 257", "1300+50 263", "1500+50 32767"}));
    ExpectSurvivesDamage(disk);
}

TEST(SolarisLabel, OfSparcPassesOverItsEmptySlices)
{
    cMemberDisk disk;
    disk.isBigEndian = true;
    // 4 x 32 = 128 blocks make a cylinder, the unit in which slices start: slice 3 begins at 384.
    disk.U16(140, 4).U16(432, 10).U16(436, 4).U16(438, 32).U16(508, 0xDABE);
    for (const uint64_t slice : {0, 1, 2, 3})
        disk.U32(444 + 8 * slice, slice).U32(448 + 8 * slice, 100);
    EXPECT_TRUE(sParsedDisk(disk).isWhole);
    EXPECT_EQ(LeavesOf(disk), (cLines{"0+100 0", "128+100 0", "384+100 0"}));
    ExpectSurvivesDamage(disk);
    EXPECT_EQ(LeavesOf(disk.U32(456, 0)), (cLines{"0+100 0", "384+100 0"}));
}

TEST(UnixDivisions, BeginAtATrackAndDoNotOverlap)
{
    cMemberDisk disk = WithPartition();
    disk.At(kPartition + 42).U16(0, 0x1234).U32(50, 1000).U32(54, 930).U32(62, 2000);
    // Sizes and starts count in pairs of sectors, so 100 and 200 give 200 and 400 blocks. The
    // third division, with start 0 and size 1, is neither listed nor taken for an overlap.
    disk.U32(6, 100).U32(10, 100).U32(14, 200).U32(22, 1);
    EXPECT_EQ(LeavesOf(disk), (cLines{"1189+200 0", "1389+400 0"})); // 139 blocks make three tracks
    ExpectSurvivesDamage(disk);
    EXPECT_EQ(LeavesOf(disk.U32(54, 950)), (cLines{"1063+200 0", "1263+400 0"})); // 99 make one
    // A start of 99 cuts into the first division, which covers 0 to 99, and the whole table is
    // refused.
    EXPECT_EQ(LeavesOf(disk.U32(10, 99)), cLines{"1000+4000 99"});
    EXPECT_EQ(LeavesOf(disk.U32(10, 100).U32(26, 7)), cLines{"1000+4000 99"}); // a start without a size
}

} // namespace
} // namespace tessaro
