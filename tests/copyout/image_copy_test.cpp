/*
 * Copies files out of disk images with the copy job of cCopyTest, then compares the files that
 * arrive and the problems the owner collects with what is known of each image. One test checks an
 * NTFS volume against its list, one spoils sectors that hold a folder's names and expects that
 * folder to be reported, and one looks at what HFS+ keeps beside the data. Volumes come from
 * cVFSDetectManager and, in the second test, also from a scan.
 */
#include "copyout/copy_fixture.h"

#include "crypto/sha256.h"
#include "fs/detection/detect_manager.h"
#include "scan/core/uni_scan.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/scan_workers.h"
#include "support/images.h"

#include <algorithm>
#include <iomanip>
#include <set>
#include <sstream>

namespace tessaro {
namespace {

std::string DigestOf(const std::string &data)
{
    cSha256 hash;
    hash.Update(data);
    std::ostringstream text;
    // The width holds for one output only, so it is set again for each byte.
    for (const uint8_t byte : hash.Final())
        text << std::hex << std::setw(2) << std::setfill('0') << int{byte};
    return text.str();
}

class ImageCopy : public cCopyTest {};

// Every file of a volume that Windows could have written, as its list says: place, size, date and content.
TEST_F(ImageCopy, BringsARealVolume)
{
    const std::unique_ptr<cMemoryIO> image = OpenImage("ntfs");
    sPartRecord partition(*image, 0, static_cast<uint64_t>(image->GetBlockCount()));
    const std::unique_ptr<cVFS> volume = cVFSDetectManager().Detect(partition);
    ASSERT_TRUE(volume);
    Copy({.sources = {*volume->GetObjectById(volume->GetRootId())}});
    for (const auto &[path, result] : owner.problems) // not every machine's temporary folder takes attributes
        EXPECT_EQ(result, eCopyResult::DoneWithoutStreams) << WideToHostText(path);

    std::set<std::string> expected, found;
    for (const std::string &line : ListOfImage("ntfs"))
        if (line.starts_with("live\tfile\t"))
            expected.insert(line);
    // Rebuilds the list's lines from the copies: path, size, modification time and digest, divided
    // by tabs. Empty folders end in a slash and are left out. Comparing sets shows lost and
    // surplus files alike.
    for (const auto &[path, content] : Found())
        if (!path.ends_with('/'))
            found.insert("live\tfile\t" + path + '\t' + std::to_string(content.size()) + '\t' +
                         std::to_string(platform::InfoOf(folder / "target/" + path).modified) + '\t' +
                         DigestOf(content));
    EXPECT_EQ(found, expected);
}

// The sectors with the names of a folder: the first of its own data, or those of the trees with one of them.
std::set<int64_t> FindNamesOf(cVFS &volume, const cFSObject &folder, std::string_view image)
{
    // The index of an NTFS folder only repeats what the records of its files say.
    const auto data = volume.GetTypeCode() == eFsType::Ntfs ? nullptr : volume.OpenObject(folder);
    // Only the first sector of the folder's own data is chosen, not the whole of it.
    if (data && !data->GetExtents().empty())
        return {data->GetExtents()[0].volumeOffset / kBlockSize};
    std::vector<std::u16string> names;
    volume.EnumerateFolder(folder, [&](const cFSObject &entry) {
        names.push_back(entry.name);
        return true;
    });
    // One name from the middle stands for the folder; at() throws if the folder is empty.
    const std::u16string &name = names.at(names.size() / 2);
    // The name is looked for as UTF-8 and as UTF-16 in both byte orders. The high byte is simply
    // zero, which fits only letters below U+0100.
    std::string little, big;
    for (const char16_t letter : name) {
        little += {static_cast<char>(letter), '\0'};
        big += {'\0', static_cast<char>(letter)};
    }
    std::set<int64_t> sectors;
    for (const std::string &written : {WideToHostText(name), little, big}) {
        // The name may stand in several places, and the sector where each begins is taken, once
        // even if it holds more than one.
        for (size_t at = 0; (at = image.find(written, at)) != image.npos; ++at)
            sectors.insert(static_cast<int64_t>(at) / kBlockSize);
    }
    return sectors;
}

TEST_F(ImageCopy, TellsWhichFolderLostNamesAlsoAfterAScan)
{
    const std::pair<const char *, std::u16string> cases[] = {
        {"fat16", u"/Deep"},    {"exfat", u"/Deep"},  {"ext4", u"/deep"},
        {"ntfs", u"/Many"},     {"hfsplus", u"/d15"}, {"apfs", u"/Data/long"},
        {"reiserfs", u"/many"}, {"refs1", u"/Many"},  {"refs3-4k", u"/Many"}};
    for (const auto &[image, name] : cases) {
        SCOPED_TRACE(image);
        std::unique_ptr<cMemoryIO> sectors = OpenImage(image);
        // Taken before the move, which empties the pointer; the image itself stays where it is, so
        // the view remains valid.
        const std::string_view bytes = cByteView(sectors->Span()).Text();
        cFailingIO scanned(std::move(sectors));
        sPartRecord partition(scanned, 0, static_cast<uint64_t>(scanned.GetBlockCount()));
        const std::unique_ptr<cVFS> sound = cVFSDetectManager().Detect(partition);
        const auto damaged = sound->FindObjectByPath(name, 0);
        ASSERT_TRUE(damaged);
        scanned.Fails().badBlocks = FindNamesOf(*sound, *damaged, bytes);
        // Detected anew now that the sectors are bad, so that this volume meets the errors itself;
        // sound served to find them.
        partition.SetExtension(cVFSDetectManager().Detect(partition));
        cVFS &volume = *partition.Find<cVFS>();

        cUniRScan scan(GetScanWorkers());
        sScanSettings settings;
        settings.rawMode = eRawMode::Off;
        scan.Run(partition, settings, nullptr);
        ASSERT_FALSE(scan.GetResults().empty());
        cVFS &found = *scan.GetResults()[0].fileSystem;
        for (cVFS *source : {&volume, &found}) {
            // The owner is shared by all these copies, so earlier problems must go before the
            // count.
            owner.problems.clear();
            const std::u16string target = Target() + HostToWideText(image) + (source == &found ? u"+" : u"");
            Copy({.sources = {*source->GetObjectById(source->GetRootId())}, .target = target});
            // Other problems are allowed, but the damaged folder must be named exactly once, for
            // the scanned FAT16 volume with a path that ends in targetfat16+/Deep.
            EXPECT_EQ(
                std::ranges::count(owner.problems, std::pair(target + name, eCopyResult::DoneWithReadErrors)),
                1)
                << (source == &found);
        }
    }
}

TEST_F(ImageCopy, KeepsWhatAMacHasBesideTheData)
{
    const std::unique_ptr<cMemoryIO> image = OpenImage("hfsplus");
    sPartRecord partition(*image, 0, static_cast<uint64_t>(image->GetBlockCount()));
    const std::unique_ptr<cVFS> volume = cVFSDetectManager().Detect(partition);
    sCopyTask task;
    for (const char16_t *path : {u"/program", u"/font", u"/folder link", u"/compressed"})
        task.sources.push_back(volume->FindObjectByPath(path, 0).value());
    // Passed as a copy, since the sources are needed again below.
    Copy(task);
    ASSERT_EQ(owner.problems.size(), 1u);
    EXPECT_EQ(owner.problems[0].second, eCopyResult::CompressedByMac);

    std::map<std::string, std::string> found = Found();
    EXPECT_FALSE(found.contains("compressed"));
    // Found() does not follow links, so a path below this one shows that a folder was made in
    // place of the link.
    EXPECT_EQ(found["folder link/shared"].size(), 30u);
    // In AppleDouble a 26-byte header and two 12-byte entries come first, 26 + 24 = 50; then the
    // Finder information starts with the type APPL and the creator test.
    EXPECT_EQ(found["._program"].substr(50, 9), "APPLtest!");
    EXPECT_NE(found["._program"].find("of a file"), std::string::npos);
    // The first two sources, program and font, have resource forks, and the fork must be the last
    // part of the file beside each.
    for (const cFSObject &file : std::span(task.sources).first(2)) {
        const auto fork = volume->OpenStream(file, u"com.apple.ResourceFork")->ReadAll(1 << 20).value();
        EXPECT_TRUE(found["._" + WideToHostText(file.name)].ends_with(cByteView(fork).Text()));
    }
}

} // namespace
} // namespace tessaro
