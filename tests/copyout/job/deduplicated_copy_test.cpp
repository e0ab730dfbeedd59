/*
 * Copies files from an NTFS image whose content lies deduplicated in container files of the volume
 * itself. One test reads the volume from a second thread during the copy; the others damage a
 * container first and check that only the file that depends on it is reported.
 */
#include "copyout/copy_fixture.h"

#include "support/fs/image_volume.h"

#include <thread>

namespace tessaro {
namespace {

using DeduplicatedCopy = cCopyTest;
using ThreadsOfDeduplicatedCopy = cCopyTest;

const std::u16string kData =
    u"/System Volume Information/Dedup/ChunkStore/{6F1C2AB7-90DE-4C35-8E41-0B7D5A3C9E12}.ddp/Data/";

TEST_F(ThreadsOfDeduplicatedCopy, HasTheTrueSizeWhileAnotherThreadReads)
{
    cImageVolume image("ntfs-dedup");
    const std::string content = image.Read(u"/chained maps.bin").value();
    ASSERT_EQ(content.size(), 179'569u);
    // The reader works on its own clone of the volume. The jthread is declared last, so it is
    // stopped and joined before the image goes away.
    const std::jthread preview([volume = image->Clone()](const std::stop_token &stop) {
        const cFSObject other = volume->FindObjectByPath(u"/named maps.bin", 0).value();
        while (!stop.stop_requested())
            EXPECT_TRUE(volume->OpenObject(other)->ReadAll(1 << 20));
    });
    Copy({.sources = {image.Find(u"/")}});
    EXPECT_TRUE(Found()["chained maps.bin"] == content);
    EXPECT_EQ(owner.problems, cScriptedOwner::cResults());
}

TEST_F(DeduplicatedCopy, ReportsTheFilesOfAMissingContainer)
{
    cImageVolume image("ntfs-dedup");
    image.Put(image.RecordOf(kData + u"0000002a.00000000.ccc"), "gone");
    Copy({.sources = {image.Find(u"/chained maps.bin"), image.Find(u"/first container.bin")}});
    EXPECT_EQ(owner.problems.size(), 1u);
    EXPECT_EQ(Found()["chained maps.bin"], "");
    EXPECT_EQ(Found()["first container.bin"].size(), 93'334u);
}

TEST_F(DeduplicatedCopy, MarksAndReportsAChunkThatDoesNotDecode)
{
    cImageVolume image("ntfs-dedup");
    const std::string content = image.Read(u"/first container.bin").value();
    const auto container = image->OpenObject(image.Find(kData + u"00000001.00000000.ccc"));
    // Maps a place in the container file to its place on the device, so that the damage lands
    // inside the stored data.
    image.Put(static_cast<uint64_t>(container->MapToDevice(0x5000 + 88)), "\xff\xff\xff\xff");
    Copy({.sources = {image.Find(u"/first container.bin"), image.Find(u"/named maps.bin")}});
    EXPECT_EQ(owner.problems.size(), 1u);
    // What precedes the damaged chunk has to arrive unchanged.
    EXPECT_TRUE(Found()["first container.bin"].starts_with(content.substr(0, 33'333)));
}

} // namespace
} // namespace tessaro
