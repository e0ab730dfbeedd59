/*
 * Builds the backup stream of an encrypted file from a numbered disk and checks its total size,
 * the fields of its headers and the blocks that stand behind them. The same stream is then read in
 * small pieces and must come out equal.
 */
#include "copyout/target/efs_backup.h"

#include "copyout/copy_fixture.h"

namespace tessaro {
namespace {

// Blocks of the disk hold their numbers: the keys lie in the first 700 bytes, the data from block 10 on.
std::vector<uint8_t> BackupOf(cFailingIO &disk, uint64_t dataSize, size_t readSize)
{
    constexpr uint64_t kKeys = 700;
    cExtentMap extents;
    extents.AppendRun(0, kKeys);
    extents.AppendRun(10 * kBlockSize, dataSize);
    cEFSFileDataFeed backup(
        std::make_unique<cDirectlyMappedObjectHandle>(disk.Clone(), extents, extents.GetEnd()),
        {kKeys, kKeys}, disk.Clone());
    // All reading goes through the clone, which must carry keys, sizes and disk along.
    const std::unique_ptr<cObjectHandle> clone = backup.Clone();
    std::vector<uint8_t> bytes(clone->GetSize());
    for (size_t at = 0; at < bytes.size(); at += readSize)
        EXPECT_EQ(clone->ReadAt(at, std::span(bytes).subspan(at, std::min(readSize, bytes.size() - at))),
                  std::min(readSize, bytes.size() - at));
    return bytes;
}

std::u16string_view WideAt(cByteView bytes, uint64_t at, size_t length, std::u16string &text)
{
    // The view returned points into the caller's text and is good until the next call with the
    // same string.
    return text = bytes.Sub(at, 2 * length).WideText();
}

TEST(EfsBackup, HasTheKeysAndWholeSectorsOfData)
{
    cFailingIO disk(1000);
    const std::vector<uint8_t> bytes = BackupOf(disk, 65536 + 1000, 100'000);
    const cByteView backup(bytes);
    std::u16string text;

    // The data is cut at 65536 bytes, each part with 512 bytes before it. The remaining 1000 bytes
    // are rounded up to two sectors, 1024.
    ASSERT_EQ(backup.Size(), 66 + 700 + 42 + 512 + 65536 + 512 + 1024u);
    EXPECT_EQ(WideAt(backup, 4, 4, text), u"ROBS");
    EXPECT_EQ(backup.U32(50), 700 + 16u);
    EXPECT_EQ(NumberOfBlock(backup.Sub(66, 512)), 0);
    EXPECT_EQ(backup.U32(766), 42u);
    EXPECT_EQ(WideAt(backup, 766 + 28, 7, text), u"::$DATA");

    const cByteView first = backup.Sub(808), second = first.Sub(512 + 65536);
    EXPECT_EQ(first.U32(0), 65536 + 512u);
    EXPECT_EQ(NumberOfBlock(first.Sub(512, 512)), 10);
    EXPECT_EQ(WideAt(second, 4, 4, text), u"GURE");
    EXPECT_EQ(second.U64(16), 65536u);
    EXPECT_EQ(second.U32(28), 1000u);
    EXPECT_EQ(second.U32(44), 1024u);
    // 65536 bytes are 128 blocks, so the rest begins at block 138 and its second sector is block
    // 139.
    EXPECT_EQ(NumberOfBlock(second.Sub(512 + 512, 512)), 10 + 128 + 1) << "the last sector is whole";

    // Reads of 77 bytes begin and end within headers, keys and data, while the first call got all
    // 68392 bytes in one read.
    EXPECT_EQ(BackupOf(disk, 65536 + 1000, 77), bytes);
}

} // namespace
} // namespace tessaro
