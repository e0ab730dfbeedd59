#include "copyout/copy_fixture.h"

#include "crypto/sha256.h"
#include "fs/detection/detect_manager.h"
#include "support/images.h"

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
    EXPECT_EQ(owner.problems, cScriptedOwner::cResults());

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

} // namespace
} // namespace tessaro
