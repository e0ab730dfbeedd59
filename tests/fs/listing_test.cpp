// The helpers by which readers and workers are judged must themselves be able to fail.

#include "support/fs/listing.h"

#include "fs/detection/detect_manager.h"
#include "support/images.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(Listing, OfAVolumeOfGigabytesNamesWhatIsMissingWrongOrSurplus)
{
    const auto disk = OpenImage("exfat-8g");
    ASSERT_EQ(disk->GetByteSize(), int64_t{8} << 30);
    sPartRecord whole(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
    const auto volume = cVFSDetectManager().Detect(whole);
    std::vector<std::string> list = ListOfImage("exfat-8g");
    EXPECT_TRUE(HoldsExactly(*volume, list));

    list.pop_back();
    list.back() += "0";
    list.push_back("live\tfile\tabsent\t1\t1\t00");
    const std::string faults = HoldsExactly(*volume, list).message();
    for (const char *expected : {"3 faults", "missing:", "wrong:", "surplus:"})
        EXPECT_NE(faults.find(expected), faults.npos) << faults;
}

} // namespace
} // namespace tessaro
