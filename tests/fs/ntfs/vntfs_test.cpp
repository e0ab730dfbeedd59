/*
 * Mounts NTFS images held in memory and compares what the driver lists and reads with stored
 * listings, or with what it read before the image was harmed. In most of the tests Open loads and
 * mounts an image, the test notes what it needs, changes raw bytes of the metadata, and Mount
 * builds a second volume that must cope with them. Objects found earlier are often used again on
 * the new volume, as they name a file by the number of its record. The fixture is also the event
 * sink, so the places that the driver reports as lost gather in one list while it works.
 */
#include "fs/ntfs/vntfs.h"

#include "fs/core/events.h"
#include "fs/detection/detect_manager.h"
#include "io/views/remap_io.h"
#include "support/failing_io.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <set>

namespace tessaro {
namespace {

// The record is filled in here to span the whole device from block 0. Callers keep it, as some
// tests look in it for the volume's name or mount it once more.
std::unique_ptr<cVFS> MountAt(cBaseIO &io, sPartRecord &record)
{
    record = sPartRecord(io, 0, static_cast<uint64_t>(io.GetBlockCount()));
    return cVFSDetectManager().Detect(record);
}

// Each read starts where the text so far ends, so a short read is simply continued. A read that
// gives nothing ends the loop, be it the end of the file or a failure. Small pieces make reads
// start and end inside sectors.
std::string ReadAll(cObjectHandle &data, size_t pieceSize = 1 << 20)
{
    std::string all;
    std::string piece(pieceSize, '?');
    while (const size_t got = data.ReadAt(all.size(), {reinterpret_cast<uint8_t *>(piece.data()), pieceSize}))
        all.append(piece, 0, got);
    return all;
}

// A volume that a test damages and changes. The image can be written while it is mounted.
class NtfsVolume : public testing::Test, public cEventSink {
protected:
    // The sink is a bare pointer to this fixture, so the destructor has to take it away before the
    // members go.
    NtfsVolume() { InstallEventSink(this); }
    ~NtfsVolume() override { InstallEventSink(nullptr); }

    // Both kinds of loss go into one list, in the order in which they are told. Neither Open nor
    // Mount empties it, so a test that compares it must know what came before or clear it.
    void AddEvent(const sEvent &event) override
    {
        if (const auto *damaged = dynamic_cast<const sFolderDamaged *>(&event))
            damages.push_back(damaged->offset);
        if (const auto *lost = dynamic_cast<const sMetadataLost *>(&event))
            damages.push_back(lost->offset);
    }

    // Replaces the image and with it all changes made so far. Pointers that FindAttribute or
    // SecondSectorOf gave into the former image must not be used after this.
    void Open(const char *name)
    {
        image = OpenImage(name);
        Mount();
    }
    // Keeps the changed bytes but makes a new volume, which has to read the metadata again.
    // References into the old volume, such as its table, end here. A failed ASSERT leaves only
    // this helper and not the test, which is why some callers wrap the call in
    // ASSERT_NO_FATAL_FAILURE.
    void Mount()
    {
        volume = MountAt(*image, record);
        ASSERT_TRUE(volume);
    }

    // A path that is not found makes value() throw, which fails the test at once.
    cFSObject Find(std::u16string_view path) { return volume->FindObjectByPath(path, 0).value(); }
    // How many entries a folder lists, and how that ends.
    std::pair<int, eListing> Count(const cFSObject &folder)
    {
        int entries = 0;
        const eListing ended = volume->EnumerateFolder(folder, [&entries](const cFSObject &object) {
            entries += object.IsDotEntry() ? 0 : 1;
            return true;
        });
        return {entries, ended};
    }
    std::string Read(std::u16string_view path) { return ReadAll(*volume->OpenObject(Find(path))); }

    // The first attribute of a type in the file's record, as it stands in the image.
    uint8_t *FindAttribute(const cFSObject &file, eNtfsAttribute type)
    {
        // These are the raw bytes of the disk, where the last two of each sector hold the record's
        // update number instead of its own data. A test must not write a field there.
        uint8_t *const bytes = image->Bytes().data() + volume->GetObjectRecordOffset(file);
        // The record's header has the offset of the first attribute at byte 20. Each attribute
        // starts with its type and then its length, which leads to the next. The search has no
        // other end than a match, so the type must be present in this very record and not in an
        // extension of it.
        size_t at = cByteView(bytes, 1024).U16(20);
        while (cByteView(bytes, 1024).U32(at) != static_cast<uint32_t>(type))
            at += cByteView(bytes, 1024).U32(at + 4);
        return bytes + at;
    }
    // The header and the first attributes of the record are in the first sector, so wiping this
    // one leaves a record that is still recognised but has lost its tail.
    std::span<uint8_t> SecondSectorOf(const cFSObject &file)
    {
        const auto place = static_cast<size_t>(volume->GetObjectRecordOffset(file));
        return std::span(image->Bytes()).subspan(place + kBlockSize, kBlockSize);
    }
    // The start of $MFTMirr, a copy of the table's first record.
    std::span<uint8_t> FindMirror()
    {
        // Record 1 belongs to the mirror. It is opened through the mounted volume, so this must be
        // called while that volume can still tell where the mirror is.
        cFSObject mirror;
        mirror.id = 1;
        const int64_t place = volume->OpenObject(mirror)->MapToDevice(0);
        return std::span(image->Bytes()).subspan(static_cast<size_t>(place), 1024);
    }
    // The type of the value decides how many bytes are overwritten, so callers spell it out, as in
    // uint64_t{0}. Copying bytes also spares them from caring about alignment.
    template <class Number> static void Put(uint8_t *at, Number value)
    {
        std::memcpy(at, &value, sizeof value);
    }

    // Members are destroyed in reverse order, so the image and the record outlive the volume that
    // was mounted on them.
    std::unique_ptr<cMemoryIO> image;
    sPartRecord record;
    std::unique_ptr<cVFS> volume;
    std::vector<int64_t> damages;
};

class NtfsImage : public testing::TestWithParam<const char *> {};
INSTANTIATE_TEST_SUITE_P(Images, NtfsImage, testing::Values("ntfs", "ntfs-hard", "ntfs-4k"));

TEST_P(NtfsImage, ReadsEverything)
{
    const std::unique_ptr<cMemoryIO> image = OpenImage(GetParam());
    sPartRecord record;
    const std::unique_ptr<cVFS> volume = MountAt(*image, record);
    ASSERT_TRUE(volume);
    EXPECT_EQ(ListFileSystem(*volume), ListOfImage(GetParam()));
    // A clone must give the same listing as the volume it was made from.
    EXPECT_EQ(ListFileSystem(*volume->Clone()), ListOfImage(GetParam()));
}

TEST_F(NtfsVolume, TellsOfItselfAndItsFiles)
{
    Open("ntfs-hard");
    EXPECT_EQ(record.Find<cPartNameData>()->name, u"Test volume");
    EXPECT_EQ(volume->GetSectorCount() + 1,
              record.GetBlockCount()); // the last has the copy of the boot sector
    EXPECT_GT(volume->GetCreationTime(), 1'700'000'000u);
    EXPECT_FALSE(volume->UsedBackupMetadata());

    using namespace fs_attribute;
    EXPECT_EQ(Find(u"/LINKED.txt").attributes & kHardLinked, kHardLinked);
    // This file has a long and a short name in its record, which are two names but no second link.
    EXPECT_EQ(Find(u"/A long name beside a short one.txt").attributes & kHardLinked, 0u);
    EXPECT_EQ(Find(u"/encrypted.bin").attributes & kEncrypted, kEncrypted);
    EXPECT_EQ(Find(u"/packed/unit.bin").attributes & kCompressed, kCompressed);
    EXPECT_EQ(Find(u"/junction").target, eFsTarget::Folder);
    EXPECT_EQ(Find(u"/symlink").target, eFsTarget::File);
    EXPECT_EQ(volume->GetObjectPath(Find(u"/links/another long name of the same file, number 07.txt")),
              u"/links/another long name of the same file, number 07.txt");
}

// Windows 10 formats with up to 2 MiB.
TEST(NtfsBootSector, TellsLargeClusters)
{
    const auto disk = OpenImage("ntfs");
    const std::span<uint8_t> sector = disk->Span().first(kBlockSize);
    // Up to 128 the byte counts sectors; high values are negative powers of two. So 0xF8 is -8,
    // which gives 256 sectors or 131072 bytes, and 0xF4 is -12, which gives 2 MiB. 0xF3 would be 4
    // MiB and is refused, as is 0xF9, whose 64 KiB are already written as 128. A size of 0 here
    // means that no geometry is expected.
    const std::pair<uint8_t, uint64_t> kSizes[] = {{128, 65536}, {0xF8, 131072}, {0xF4, 2 << 20},
                                                   {0xF3, 0},    {0xF9, 0},      {0, 0}};
    for (const auto &[code, size] : kSizes) {
        sector[13] = code;
        const std::optional<sNtfsGeometry> geometry = ReadNtfsBootSector(sector);
        EXPECT_EQ(geometry ? geometry->clusterSize : 0, size) << int{code};
    }
}

TEST_F(NtfsVolume, KnowsWhichClustersAreInUse)
{
    Open("ntfs-hard");
    const std::optional<sFreeSpaceHolder> space = volume->CreateFreeSpaceInfo(nullptr, {});
    ASSERT_TRUE(space);
    const auto data = volume->OpenObject(Find(u"/fragments.bin"));
    // Each stretch of the file that has a place on the disk must lie in one unbroken run of used
    // units of 512 bytes. The run may be longer, since a neighbour can follow directly.
    for (const sExtent &run : data->GetExtents()) {
        if (run.IsSparse())
            continue;
        EXPECT_GE(space->used.CountSetRun(static_cast<uint64_t>(run.volumeOffset) / 512), run.length / 512);
    }
    // Without this, a map that calls everything used would pass the loop above.
    EXPECT_LT(space->used.CountSetRun(0), space->used.GetSize());
    struct : cProgressNotifyTarget {
        bool ReportPercent(double) override { return false; }
    } impatient;
    // The target answers the first report with false, which has to end the work without a result,
    // not with half a map.
    EXPECT_FALSE(volume->CreateFreeSpaceInfo(&impatient, {}));

    // Record 6 is the volume's bitmap. Its bytes 512 to 1023 are one sector with 4096 bits, which
    // stand for units 4096 to 8191.
    const int64_t bitmap = volume->OpenObject(volume->GetObjectById(6).value())->MapToDevice(512);
    cFailingIO disk(image->Clone());
    disk.Fails().badBlocks = {bitmap / kBlockSize};
    volume = MountAt(disk, record);
    // Marking would put a filler in the place of lost bytes. Taken for a bitmap, that would be
    // made-up clusters, so the strict call must still fail.
    SetBadSectorReadPolicy(eBadSectors::Mark); // which is for files
    EXPECT_FALSE(volume->CreateFreeSpaceInfo(nullptr, {}));
    for (const bool isUsed : {true, false}) {
        const auto guessed =
            volume->CreateFreeSpaceInfo(nullptr, {.isTolerant = true, .unreadableIsUsed = isUsed});
        ASSERT_TRUE(guessed);
        // Three sectors of the bitmap are compared: the middle one must have the value that was
        // asked for, while those before and behind it must be as on the sound disk.
        for (uint64_t unit = 0; unit < 3 * 4096; ++unit)
            ASSERT_EQ(guessed->used.TestBit(unit), unit / 4096 == 1 ? isUsed : space->used.TestBit(unit))
                << unit;
    }
    // The policy is not part of the volume, so it would stay in force for the tests that follow.
    SetBadSectorReadPolicy(eBadSectors::Short);
}

// What lies on the disk behind the written part belongs to a file that was there before.
TEST_F(NtfsVolume, ReadsZerosWhereNothingWasWritten)
{
    Open("ntfs-hard");
    const struct {
        std::u16string_view path;
        // For each file these lengths must fall from case to case, because the changes add up.
        // After 45000 the file reads as zeros from there on, and 7000 only cuts further; the other
        // way round, the expected text would have zeros where the disk still gives data.
        uint64_t written;
    } kCases[] = {{u"/plain.bin", 1234},
                  {u"/packed/mixed.bin", 45000},
                  {u"/packed/mixed.bin", 7000},
                  {u"/plain.bin", 0},
                  {u"/packed/mixed.bin", 0}};
    for (const auto &[path, written] : kCases) {
        const cFSObject file = Find(path);
        std::string expected = Read(path);
        std::fill(expected.begin() + static_cast<ptrdiff_t>(written), expected.end(), '\0');
        // Byte 56 of a non-resident attribute is the length that was really written. The size of
        // the file stays as it is.
        Put(FindAttribute(file, eNtfsAttribute::Data) + 56, written);
        Mount();
        EXPECT_TRUE(Read(path) == expected) << written;
        // Pieces of 333 bytes make one read cross the border: with 1234 written, the fourth piece
        // starts at 999 and has both data and zeros.
        EXPECT_TRUE(ReadAll(*volume->OpenObject(file), 333) == expected) << written;
    }
}

// Windows writes them past NTFS.
TEST_F(NtfsVolume, ReadsTheStoresOfShadowCopiesThoughNothingWasWrittenToThem)
{
    Open("ntfs-hard");
    const cFSObject file = Find(u"/plain.bin");
    const std::string expected = Read(u"/plain.bin");
    Put(FindAttribute(file, eNtfsAttribute::Data) + 56, uint64_t{0});
    // The value of the attribute starts at byte 24 and the file's flags are 32 bytes into it. Only
    // they tell this file from the case above where nothing was written and zeros are right.
    Put(FindAttribute(file, eNtfsAttribute::StandardInformation) + 24 + 32, uint32_t{0x26});
    Mount();
    EXPECT_TRUE(Read(u"/plain.bin") == expected);
}

TEST_F(NtfsVolume, MarksDataThatCannotBeUnpacked)
{
    Open("ntfs-hard");
    const std::string text = Read(u"/packed/text.txt");
    const auto data = volume->OpenObject(Find(u"/packed/text.txt"));
    // A unit has 16 clusters, here of 512 bytes, and is unpacked as a whole.
    constexpr size_t kUnit = 8192;
    for (const auto *sound : {u"/packed/text.txt", u"/packed/grown.bin", u"/packed/mixed.bin"}) {
        const auto other = volume->OpenObject(Find(sound));
        ReadAll(*other);
        EXPECT_FALSE(other->HasGivenFiller()); // that behind the file's end is no damage
    }
    ASSERT_EQ(data->GetExtents()[0].fileOffset, 0u);
    // The first two bytes are the header of the chunk, and the third says which of the next eight
    // items are repeats. With 0xFF the very first is one, though there is nothing before it to
    // repeat.
    image->Bytes()[static_cast<size_t>(data->GetExtents()[0].volumeOffset) + 2] = 0xFF; // repeats nothing

    const std::string damaged = ReadAll(*data);
    EXPECT_NE(damaged.substr(0, kUnit).find("bad_ntfs_decomprbad_ntfs_decompr"), std::string::npos);
    // Units are packed independently, so the damage must end with the first one.
    EXPECT_TRUE(damaged.substr(kUnit) == text.substr(kUnit));
    EXPECT_TRUE(data->HasGivenFiller());
}

TEST_F(NtfsVolume, AsksOnlyOnceForABadCompressedUnit)
{
    Open("ntfs-hard");
    const int64_t place = volume->OpenObject(Find(u"/packed/text.txt"))->GetExtents()[0].volumeOffset;
    cFailingIO disk(image->Clone());
    // The second sector of the first unit fails. A read of the first 512 bytes then gives nothing
    // either, since the whole unit is needed to unpack them.
    disk.Fails().badBlocks = {place / kBlockSize + 1};
    volume = MountAt(disk, record);
    const auto data = volume->OpenObject(Find(u"/packed/text.txt"));
    std::vector<uint8_t> piece(512);
    EXPECT_EQ(data->ReadAt(0, piece), 0u);
    const int asked = disk.Requests().all;
    EXPECT_EQ(data->ReadAt(512, piece), 0u);
    // The second read is for other bytes of the same unit. The failure must be remembered, or a
    // dying disk would be asked again for each piece.
    EXPECT_EQ(disk.Requests().all, asked);
    EXPECT_EQ(data->ReadAt(8192, piece), 512u);
}

TEST_F(NtfsVolume, ListsWhatADamagedIndexBlockLeaves)
{
    const struct {
        size_t at; // in the second block
        size_t size;
        int fewest;
    } cases[] = {{0, 4, 80}, {1024, 512, 90}};
    // Without its signature the second block is lost as a whole and at least 80 names must remain.
    // When only its third sector is lost, names in its other sectors count too, so at least 90 are
    // wanted.
    for (const auto &[at, size, fewest] : cases) {
        Open("ntfs-hard");
        const cFSObject folder = Find(u"/many");
        const int64_t secondBlock = volume->OpenObject(folder)->MapToDevice(4096);
        std::fill_n(image->Bytes().begin() + secondBlock + static_cast<ptrdiff_t>(at), size, uint8_t{0});
        Mount();
        // Only what the listing itself reports is of interest, and the earlier round has left its
        // entry.
        damages.clear();
        const auto [files, ended] = Count(folder);
        EXPECT_EQ(ended, eListing::Damaged);
        EXPECT_GE(files, fewest);
        EXPECT_LT(files, 120);
        // The block is told once and by its start, also when the loss is 1024 bytes into it.
        EXPECT_EQ(damages, std::vector<int64_t>{secondBlock});
    }
}

TEST_F(NtfsVolume, NamesAFileByItsRecordWhenALostSectorCutsItsNameInTheIndex)
{
    // Sector 0 of each block is left out, as it has the header. The others hold entries, and one
    // that starts in the sector before can lose the end of its name.
    for (uint64_t sector = 1; sector < 8; ++sector) {
        Open("ntfs");
        const cFSObject folder = Find(u"/Many");
        const auto index = volume->OpenObject(folder);
        for (uint64_t at = sector * kBlockSize; at < index->GetSize(); at += 4096)
            std::fill_n(image->Bytes().begin() + index->MapToDevice(at), kBlockSize, uint8_t{0});
        Mount();
        std::set<uint64_t> listed;
        volume->EnumerateFolder(folder, [&](const cFSObject &file) {
            EXPECT_EQ(file.name.find(u'\0'), file.name.npos) << sector;
            EXPECT_FALSE(file.name.empty()) << sector;
            // A file found both in the index and by its record must not be listed twice.
            EXPECT_TRUE(listed.insert(file.id).second) << sector;
            return true;
        });
    }
}

// Only some programs understand these. Some files have their data here all the same.
TEST_F(NtfsVolume, ShowsFilesWhoseDataIsElsewhere)
{
    Open("ntfs-hard");
    const cFSObject link = Find(u"/symlink");
    // The tag is at the start of the attribute's value. The pointer serves for all cases, since
    // Mount leaves the image where it is.
    uint8_t *const tag = FindAttribute(link, eNtfsAttribute::ReparsePoint) + 24;
    using namespace fs_attribute;
    const struct {
        uint32_t tag;
        // Zero means that the file is listed without either flag; no value means that it is not
        // listed at all.
        std::optional<uint32_t> attributes;
        bool hasData;
    } kCases[] = {
        {0x80000013, 0, false},
        {0x80000015, kPlaceholder, false},
        {0x9000001A, kPlaceholder, true},
        {0x9000401A, kPlaceholder, false},
        {0x9000601A, kPlaceholder | kPlaceholderWithData, true},
        {0x80000017, 0, false},
        {0x8000001B, std::nullopt, false},
    };
    for (const auto &one : kCases) {
        Put(tag, one.tag);
        Mount();
        const std::optional<cFSObject> file = volume->FindObjectByPath(u"/symlink", 0);
        EXPECT_EQ(file.has_value(), one.attributes.has_value()) << one.tag;
        if (file) {
            EXPECT_EQ(file->kind, eFsObject::File);
            EXPECT_EQ(file->attributes & (kPlaceholder | kPlaceholderWithData), one.attributes);
        }
        // The object found at the start is used, so this also holds for the tag that hides the
        // file from its folder.
        EXPECT_EQ(volume->OpenObject(link) != nullptr, one.hasData) << one.tag;
    }
}

// What is not here is a hole on the disk.
TEST_F(NtfsVolume, ReadsNoZerosForDataThatIsOnlyInACloud)
{
    Open("ntfs-odd");
    const cFSObject hole = Find(u"/overlaid.exe");
    for (const uint32_t tag : {0x9000001A, 0x9000201A, 0x9000601A, 0x9000F01A}) {
        Put(FindAttribute(hole, eNtfsAttribute::ReparsePoint) + 24, tag);
        Mount();
        EXPECT_EQ(Find(u"/overlaid.exe").size, 300000u);
        EXPECT_FALSE(volume->OpenObject(hole)) << tag;
    }

    Open("ntfs-hard");
    const cFSObject file = Find(u"/plain.bin");
    const std::string whole = Read(u"/plain.bin");
    for (const uint32_t flags : {0x1020, 0x400020}) {
        Put(FindAttribute(file, eNtfsAttribute::StandardInformation) + 24 + 32, flags);
        // The written length is first the whole size and then 1234. With these flags reading must
        // stop there, whereas a plain file would go on with zeros.
        for (const uint64_t here : {whole.size(), size_t{1234}}) {
            Put(FindAttribute(file, eNtfsAttribute::Data) + 56, here);
            Mount();
            EXPECT_TRUE(Read(u"/plain.bin") == whole.substr(0, here)) << here;
        }
        Put(FindAttribute(file, eNtfsAttribute::Data) + 56, uint64_t{0});
        Mount();
        // With nothing written there is nothing to give, so no handle is expected rather than an
        // empty one.
        EXPECT_FALSE(volume->OpenObject(file));
    }
}

TEST_F(NtfsVolume, ListsWithItsSizeWhatItCannotDecode)
{
    Open("ntfs-hard");
    const cFSObject file = Find(u"/symlink");
    uint8_t *const data = FindAttribute(file, eNtfsAttribute::Data);
    Put(data + 16, uint32_t{8}); // the length of the resident value
    for (const uint32_t tag : {0x80000017, 0x80000018}) {
        Put(FindAttribute(file, eNtfsAttribute::ReparsePoint) + 24, tag);
        Put(FindAttribute(Find(u"/junction"), eNtfsAttribute::ReparsePoint) + 24, tag);
        Mount();
        EXPECT_EQ(Find(u"/symlink").kind, eFsObject::File);
        EXPECT_EQ(Find(u"/symlink").size, 8u);
        EXPECT_FALSE(volume->OpenObject(file));
        EXPECT_TRUE(Find(u"/junction").IsFolder());
    }
}

// --- Lost metadata

TEST_F(NtfsVolume, ListsAFileWhoseRecordIsLostAsBad)
{
    Open("ntfs-hard");
    const cFSObject file = Find(u"/plain.bin");
    std::fill_n(image->Bytes().begin() + volume->GetObjectRecordOffset(file), 1024, uint8_t{0});
    Mount();
    // The name can only come from the folder's index now, as the record is all zeros.
    EXPECT_EQ(Find(u"/plain.bin").kind, eFsObject::Bad);
    EXPECT_FALSE(volume->OpenObject(file));
    EXPECT_EQ(Count(volume->GetObjectById(5).value()).second, eListing::Damaged);
}

// The name in the record of a file that grew says that it is empty. The one in its folder knows better.
TEST_F(NtfsVolume, CallsNoFileEmptyThatHasLostItsRuns)
{
    const auto expectLost = [this](std::u16string_view path, uint64_t size) {
        Mount();
        EXPECT_EQ(Find(path).size, size);
        EXPECT_FALSE(volume->OpenObject(Find(path)));
        const auto fromRecord = volume->GetObjectById(Find(path).id); // nothing when its name is lost, too
        EXPECT_TRUE(!fromRecord || fromRecord->kind == eFsObject::Bad);
    };
    Open("ntfs-hard");
    // This reference belongs to the mounted volume, so it may only be used until expectLost mounts
    // again.
    cNtfsMft &table = dynamic_cast<cVNTFS &>(*volume).GetMft();
    const cFSObject file = Find(u"/linked.txt");
    cNtfsMftRecord base;
    ASSERT_TRUE(table.ReadRecord(file.id, base));
    cNtfsFileRecords records(table, file.id, base);
    // The file has its attributes spread over several records. Wiping each one that the list names
    // for data takes the runs away but leaves the list itself.
    for (const cNtfsListEntry &entry : records.GetList()) {
        if (entry.GetType() == eNtfsAttribute::Data)
            std::fill_n(image->Bytes().begin() + table.MapRecord(entry.GetRecord()), 1024, uint8_t{0});
    }
    expectLost(u"/linked.txt", 21);

    constexpr std::u16string_view kPath = u"/A long name beside a short one.txt";
    std::ranges::fill(SecondSectorOf(Find(kPath)), uint8_t{0});
    expectLost(kPath, 6);
}

// Disks lose eight sectors at once, which are four records here: first those that the mirror has, then those
// with the root.
TEST_F(NtfsVolume, ListsTheRootAlsoWhenAPhysicalSectorOfTheTableIsLost)
{
    for (const uint64_t first : {0, 4}) {
        Open("ntfs");
        const int64_t lost = dynamic_cast<cVNTFS &>(*volume).GetMft().MapRecord(first);
        std::fill_n(image->Bytes().begin() + lost, 4096, uint8_t{0});
        Mount();
        std::vector<std::string> files = ListFileSystem(*volume);
        // The first four records are made good from the mirror, so no damage shows. Records 4 to 7
        // have no copy, and the loss of the root in record 5 must add one line; its names are
        // still expected in full.
        EXPECT_EQ(std::erase(files, "live\tdamaged\t\t\t\t"), first == 0 ? 0u : 1u);
        EXPECT_EQ(files, ListOfImage("ntfs")) << first;
    }
}

TEST_F(NtfsVolume, ListsTheWholeRootWhenASectorOfItsIndexIsLost)
{
    for (const uint64_t sector : {0, 3}) {
        Open("ntfs");
        const auto index = volume->OpenObject(*volume->GetObjectById(volume->GetRootId()));
        std::fill_n(image->Bytes().begin() + index->MapToDevice(sector * kBlockSize), kBlockSize, uint8_t{0});
        Mount();
        std::vector<std::string> files = ListFileSystem(*volume);
        EXPECT_EQ(std::erase(files, "live\tdamaged\t\t\t\t"), 1u);
        EXPECT_EQ(files, ListOfImage("ntfs")) << sector;
    }
}

// A rescued image has zeros or a filling where a sector was lost. When the power failed, one is older than
// the rest of its record and ends in another number.
TEST_F(NtfsVolume, ReadsASmallFileUpToTheSectorThatItsRecordHasLost)
{
    const std::function<void(std::span<uint8_t>)> losses[] = {
        [](std::span<uint8_t> sector) { std::ranges::fill(sector, uint8_t{0}); },
        [](std::span<uint8_t> sector) { std::ranges::fill(sector, kBadSectorMarker); },
        [](std::span<uint8_t> sector) { --sector[510]; }};
    for (const auto &lose : losses) {
        Open("ntfs");
        const cFSObject file = Find(u"/Pictures/picture.png");
        const std::string whole = Read(u"/Pictures/picture.png");
        lose(SecondSectorOf(file));
        Mount();
        EXPECT_EQ(Find(u"/Pictures/picture.png").size, whole.size());
        // The content is in the record itself. 144 bytes of it lie before byte 512, and what
        // follows was in the lost sector, though the size is still told in full.
        EXPECT_EQ(Read(u"/Pictures/picture.png"), whole.substr(0, 144));
    }
}

TEST_F(NtfsVolume, ReadsAFileUpToTheRunsThatItsRecordHasLost)
{
    Open("ntfs-hard");
    const std::string whole = Read(u"/fragments.bin");
    std::ranges::fill(SecondSectorOf(Find(u"/fragments.bin")), uint8_t{0});
    Mount();
    const std::string left = Read(u"/fragments.bin");
    EXPECT_GT(left.size(), 0u);
    EXPECT_LT(left.size(), whole.size());
    // What is left must be a true beginning of the file, with no gap and no bytes from elsewhere.
    EXPECT_TRUE(whole.starts_with(left));
}

TEST_F(NtfsVolume, ListsWhatIsLeftOfAFolderInItsRecord)
{
    Open("ntfs");
    const cFSObject folder = Find(u"/Compressed");
    const int files = Count(folder).first;
    std::ranges::fill(SecondSectorOf(folder), uint8_t{0});
    Mount();
    const auto [left, ended] = Count(folder);
    EXPECT_EQ(ended, eListing::Damaged);
    EXPECT_GT(left, 0);
    EXPECT_LT(left, files);
}

// The names in a lost root are looked for in all of the table, and the disk would keep the others waiting.
TEST_F(NtfsVolume, SearchesNoMoreOfATableThanThereIs)
{
    Open("ntfs");
    const std::vector<std::string> files = ListFileSystem(*volume);
    cNtfsMft &table = dynamic_cast<cVNTFS &>(*volume).GetMft();
    cFSObject first;
    uint8_t *const data = FindAttribute(first, eNtfsAttribute::Data);
    const uint64_t clusters = uint64_t{1} << 39;
    uint8_t *run = data + cByteView(data, 64).U16(32);
    // The low half of a run's first byte tells how many bytes its length takes, the high half
    // those of its start. Skipping both leads to the end mark, which shows that the table has a
    // single run.
    run += 1 + (*run & 15) + (*run >> 4);
    ASSERT_EQ(*run, 0);
    // Its hole takes the room of the next attribute, which nobody asks for.
    const uint32_t length = cByteView(data, 64).U32(4);
    Put(data + 4, length + cByteView(data + length, 64).U32(4));
    // The 6 announces a length of six bytes and no start, which makes a hole. The bytes are least
    // significant first, so 0x80 in the fifth is 2^39 clusters. The last zero ends the list.
    std::ranges::copy(std::string_view("\x06\0\0\0\0\x80\0\0", 8), run);
    // The last cluster and the three sizes must grow along with the runs, or the table would
    // contradict itself.
    Put(data + 24, cByteView(data, 64).U64(24) + clusters);
    for (const size_t size : {40, 48, 56})
        Put(data + size, cByteView(data, 64).U64(size) + clusters * 4096);
    // Without the root's record the names have to be searched for in the table. Going through each
    // record of the hole would practically never end.
    std::fill_n(image->Bytes().begin() + table.MapRecord(5), 1024, uint8_t{0});
    Mount();
    EXPECT_GT(dynamic_cast<cVNTFS &>(*volume).GetMft().CountRecords(), clusters);
    EXPECT_EQ(ListFileSystem(*volume).size(), files.size() + 1); // and that the root is damaged
}

// All files of a made-up disk may name the same long list, so a folder has room for so many bytes of them.
TEST_F(NtfsVolume, ReadsNoAttributeListForWhichThereIsNoRoom)
{
    Open("ntfs-hard");
    cNtfsMft &table = dynamic_cast<cVNTFS &>(*volume).GetMft();
    const uint64_t number = Find(u"/fragments.bin").id;
    cNtfsMftRecord base;
    ASSERT_TRUE(table.ReadRecord(number, base));
    cNtfsFileRecords whole(table, number, base);
    EXPECT_TRUE((*whole.GetList().begin()).IsThere());
    ASSERT_GT(whole.GetListSize(), 0u);
    // With one byte too little the list is dropped as a whole, not cut, and counts as no bytes.
    cNtfsFileRecords cut(table, number, base, whole.GetListSize() - 1);
    EXPECT_FALSE((*cut.GetList().begin()).IsThere());
    EXPECT_EQ(cut.GetListSize(), 0u);
}

// As after a disk was pulled out before the folder's index was written.
TEST_F(NtfsVolume, GivesNoFileTheDataOfTheNextOneInItsRecord)
{
    Open("ntfs-hard");
    const cFSObject file = Find(u"/plain.bin");
    const std::string before = Read(u"/plain.bin");
    // Byte 16 is the count of how often the record was used. The folder's entry still has the old
    // one, so the name must decide whether this is the same file.
    ++image->Bytes()[static_cast<size_t>(volume->GetObjectRecordOffset(file)) + 16];
    Mount();
    EXPECT_EQ(Read(u"/plain.bin"), before) << "replaced under its name";

    uint8_t *const name = FindAttribute(file, eNtfsAttribute::FileName);
    // The letters start 66 bytes into the value. Another case of the first letter is enough to
    // make it a different file when the count differs, too.
    name[cByteView(name, 64).U16(20) + 66] = 'P';
    Mount();
    const cFSObject entry = Find(u"/plain.bin");
    EXPECT_EQ(entry.kind, eFsObject::Bad);
    EXPECT_FALSE(volume->OpenObject(entry));
}

TEST_F(NtfsVolume, TakesTheTableToGoOnWhenItsRunsAreLost)
{
    Open("ntfs-4k");
    EXPECT_TRUE(volume->UsedBackupMetadata());
    cFSObject table;
    table.id = 0;
    uint8_t *const data = FindAttribute(table, eNtfsAttribute::Data);
    // A run whose length takes no bytes is invalid, so the table loses its runs while the rest of
    // its record stays sound.
    data[cByteView(data, 64).U16(32)] = 0x10;
    Mount();
    EXPECT_FALSE(dynamic_cast<cVNTFS &>(*volume).GetMft().IsAssumed()) << "the mirror knows";
    EXPECT_EQ(ListFileSystem(*volume), ListOfImage("ntfs-4k"));

    std::ranges::fill(FindMirror(), uint8_t{0});
    Mount();
    // With the copy gone too, the driver has to assume where the table continues, and it must say
    // so.
    EXPECT_TRUE(dynamic_cast<cVNTFS &>(*volume).GetMft().IsAssumed());
    EXPECT_EQ(ListFileSystem(*volume), ListOfImage("ntfs-4k"));
}

TEST_F(NtfsVolume, MountsByItsTableAlone)
{
    Open("ntfs-4k");
    const cVNTFS::sHint hint{static_cast<uint64_t>(volume->GetObjectRecordOffset(cFSObject())) / kBlockSize,
                             4096, 4096};
    cVNTFS hinted;
    ASSERT_TRUE(hinted.MountFromHint(record, hint));
    EXPECT_EQ(ListFileSystem(hinted), ListOfImage("ntfs-4k"));
    // A hint with a zero as its last value is refused, and so is one that points a sector past the
    // start of the table.
    EXPECT_FALSE(cVNTFS().MountFromHint(record, {hint.mftSector, 4096, 0}));
    EXPECT_FALSE(cVNTFS().MountFromHint(record, {hint.mftSector + 1, 4096, 4096}));
}

// Where Windows puts it, 3 GiB into the volume; both boot sectors are lost.
TEST_F(NtfsVolume, FindsItsTableAtTheUsualPlace)
{
    Open("ntfs-4k");
    cFSObject table;
    table.id = 0;
    const auto start = static_cast<size_t>(volume->GetObjectRecordOffset(table));
    const size_t length = volume->OpenObject(table)->GetSize();
    const uint64_t usual = kUsualNtfsMftOffsets[0];
    const auto cluster = static_cast<uint32_t>(usual / 4096);
    uint8_t *const data = FindAttribute(table, eNtfsAttribute::Data);
    uint8_t *const runs = data + cByteView(data, 64).U16(32);
    ASSERT_EQ(runs[0], 0x11);
    ASSERT_EQ(runs[3], 0);
    // The old run had one byte each for length and start. The start now takes four, so it fills
    // bytes 2 to 5 and the end mark moves from byte 3 to byte 6.
    runs[0] = 0x41;
    Put(runs + 2, cluster);
    runs[6] = 0;
    // This takes the boot sector's copy at the end. The first one needs no wiping, as this image
    // already mounts by backup metadata.
    std::fill_n(image->Bytes().end() - 4096, 4096, uint8_t{0});

    const auto firstBlock = static_cast<int64_t>(usual / kBlockSize);
    cIORemapIO disk;
    ASSERT_TRUE(disk.Attach(image->Clone()));
    // The table's blocks show up at the far place without an image of that size. The clone must be
    // made after the runs were changed.
    ASSERT_TRUE(disk.AddMapping(firstBlock, static_cast<int64_t>(length / kBlockSize),
                                static_cast<int64_t>(start / kBlockSize)));
    volume = MountAt(disk, record);
    ASSERT_TRUE(volume);
    EXPECT_EQ(volume->GetBlockSize(), 4096u);
    EXPECT_EQ(ListFileSystem(*volume), ListOfImage("ntfs-4k"));
}

TEST(NtfsObj, RestoresWhatAScanKeeps)
{
    const auto restore = [](uint64_t unitSize) {
        return RestoreNtfsObjHandle(std::make_shared<cFailingIO>(10), {}, 1000, unitSize);
    };
    EXPECT_EQ(restore(0)->GetUnitSize(), 0u);
    EXPECT_EQ(restore(65536)->GetUnitSize(), 65536u);
    EXPECT_FALSE(restore(768));
    // Cut to 32 bits this would be 0, which is a valid size. 768 is refused for not being a power
    // of two.
    EXPECT_FALSE(restore(uint64_t{1} << 32));
}

TEST_F(NtfsVolume, ListsItsOwnFilesOnlyWhenAsked)
{
    ASSERT_NO_FATAL_FAILURE(Open("ntfs-hard"));
    EXPECT_FALSE(volume->FindObjectByPath(u"/$MFT", 0));
    volume->SetListsMetadata(true);
    // The setting is made before cloning, and the clone has to take it over.
    const std::unique_ptr<cVFS> clone = volume->Clone();
    EXPECT_TRUE(
        ReadAll(*clone->OpenObject(clone->FindObjectByPath(u"/$MFT", 0).value())).starts_with("FILE"));
    EXPECT_TRUE(HoldsExactly(*clone, ListOfImage("ntfs-hard")));
}

TEST_F(NtfsVolume, TellsWhereTheTableShouldHaveBeen)
{
    ASSERT_NO_FATAL_FAILURE(Open("ntfs-hard"));
    const int64_t table = static_cast<cVNTFS &>(*volume).GetMft().MapRecord(0);
    std::fill_n(image->Bytes().begin() + table, 1024, uint8_t{0});
    EXPECT_TRUE(cVNTFS().Mount(record)) << "by the mirror";
    // The mirror is found through the volume that was mounted before the loss, as no new one can
    // be.
    std::ranges::fill(FindMirror(), uint8_t{0});
    EXPECT_FALSE(cVNTFS().Mount(record));
    // The list was never cleared, so this also proves that the first mount and the one by the
    // mirror reported nothing.
    EXPECT_EQ(damages, std::vector<int64_t>{table});
}

TEST_F(NtfsVolume, TakesOnlyZerosForHolesAlsoInCompressedFiles)
{
    ASSERT_NO_FATAL_FAILURE(Open("ntfs-hard"));
    for (const char16_t *path : {u"/packed/mixed.bin", u"/packed/text.txt", u"/grown.bin", u"/small.txt"}) {
        const auto data = volume->OpenObject(Find(path));
        const std::string all = ReadAll(*data);
        // Each search goes on where the last hole ended, until an empty one is returned. When only
        // zeros follow, find_first_not_of gives npos, which is past any end.
        for (sHole hole = data->FindHole(0); hole.first < hole.end; hole = data->FindHole(hole.end))
            EXPECT_GE(all.find_first_not_of('\0', hole.first), hole.end);
    }
    // At least one file must really have a hole, or the loop above would check nothing.
    EXPECT_LT(volume->OpenObject(Find(u"/packed/mixed.bin"))->FindHole(0).first,
              Find(u"/packed/mixed.bin").size);
}

} // namespace
} // namespace tessaro
