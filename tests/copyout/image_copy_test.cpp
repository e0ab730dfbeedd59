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
    for (const auto &[path, content] : Found())
        if (!path.ends_with('/'))
            found.insert("live\tfile\t" + path + '\t' + std::to_string(content.size()) + '\t' +
                         std::to_string(platform::InfoOf(folder / "target/" + path).modified) + '\t' +
                         DigestOf(content));
    EXPECT_EQ(found, expected);
}

TEST_F(ImageCopy, TellsWhichFolderLostNamesAlsoAfterAScan)
{
    for (const auto &[image, name] :
         {std::pair("fat16", u"/Deep"), {"exfat", u"/Deep"}, {"ext4", u"/deep"}}) {
        cFailingIO scanned(OpenImage(image));
        sPartRecord partition(scanned, 0, static_cast<uint64_t>(scanned.GetBlockCount()));
        partition.SetExtension(cVFSDetectManager().Detect(partition));
        cVFS &volume = *partition.Find<cVFS>();
        const cFSObject damaged = volume.FindObjectByPath(name, 0).value();
        scanned.Fails().badBlocks = {volume.OpenObject(damaged)->GetExtents()[0].volumeOffset / kBlockSize};

        cUniRScan scan(GetScanWorkers());
        sScanSettings settings;
        settings.rawMode = eRawMode::Off;
        scan.Run(partition, settings, nullptr);
        ASSERT_FALSE(scan.GetResults().empty()) << image;
        cVFS &found = *scan.GetResults()[0].fileSystem;
        for (cVFS *source : {&volume, &found}) {
            owner.problems.clear();
            const std::u16string target = Target() + HostToWideText(image) + (source == &found ? u"+" : u"");
            Copy({.sources = {*source->GetObjectById(source->GetRootId())}, .target = target});
            EXPECT_EQ(
                std::ranges::count(owner.problems, std::pair(target + name, eCopyResult::SourceNotRead)), 1)
                << image << (source == &found);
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
    Copy(task);
    ASSERT_EQ(owner.problems.size(), 1u);
    EXPECT_EQ(owner.problems[0].second, eCopyResult::CompressedByMac);

    std::map<std::string, std::string> found = Found();
    EXPECT_FALSE(found.contains("compressed"));
    EXPECT_EQ(found["folder link/shared"].size(), 30u);
    EXPECT_EQ(found["._program"].substr(50, 9), "APPLtest!");
    EXPECT_NE(found["._program"].find("of a file"), std::string::npos);
    for (const cFSObject &file : std::span(task.sources).first(2)) {
        const auto fork = volume->OpenStream(file, u"com.apple.ResourceFork")->ReadAll(1 << 20).value();
        EXPECT_TRUE(found["._" + WideToHostText(file.name)].ends_with(cByteView(fork).Text()));
    }
}

} // namespace
} // namespace tessaro
