// What every worker must survive: scans of real volumes with random damage, whose results are listed and read
// whole. A worker joins by adding an image to the list.

#include "scan/core/uni_scan.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/scan_workers.h"
#include "support/fs/damage.h"

#include "fs/detection/detect_manager.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

// One case: which image to damage, which worker to enable and whether to look for a mounted volume
// first. The type names a worker, so the ufs images go to the one for Ext.
struct sScanned {
    const char *image;
    eFsType type;
    bool isMounted; // what is still there is taken over, not found again in the sectors
};
// An image listed twice takes both ways, once from the bare sectors and once with its volume
// mounted.
const std::vector<sScanned> kImages = {{"apfs", eFsType::Apfs, false},
                                       {"apfs", eFsType::Apfs, true},
                                       {"ext3", eFsType::Ext, false},
                                       {"ext4", eFsType::Ext, true},
                                       {"ufs1", eFsType::Ext, true},
                                       {"ufs2-be", eFsType::Ext, false},
                                       {"ntfs", eFsType::Ntfs, false},
                                       {"ntfs-hard", eFsType::Ntfs, true},
                                       {"fat12", eFsType::Fat, false},
                                       {"fat16", eFsType::Fat, true},
                                       {"fat32", eFsType::Fat, false},
                                       {"hfsplus", eFsType::HfsPlus, false},
                                       {"hfsplus", eFsType::HfsPlus, true},
                                       {"hfsx", eFsType::HfsPlus, true},
                                       {"exfat", eFsType::ExFat, false},
                                       {"exfat", eFsType::ExFat, true},
                                       {"reiserfs", eFsType::ReiserFs, false},
                                       {"reiserfs", eFsType::ReiserFs, true},
                                       {"jfs", eFsType::LinuxJfs, false},
                                       {"jfs", eFsType::LinuxJfs, true},
                                       {"refs1", eFsType::ReFs, false},
                                       {"ntfs-dedup", eFsType::Ntfs, true},
                                       {"xfs", eFsType::Xfs, true},
                                       {"xfs-v4-1k", eFsType::Xfs, false}};

class ScanDamage : public testing::TestWithParam<sScanned> {};
// Cases are named by their index, as image names repeat and some hold a hyphen, which the test
// framework does not allow in names. The first ufs1 case is number 4, for example. A new entry at
// the end leaves the existing numbers as they are.
INSTANTIATE_TEST_SUITE_P(Images, ScanDamage, testing::ValuesIn(kImages),
                         [](const auto &image) { return std::to_string(image.index); });

TEST_P(ScanDamage, IsSurvived)
{
    SurviveDamage(GetParam().image, [](sPartRecord &range) {
        // The damage may keep the volume from being detected. Then there is no extension, and the
        // case goes on as a scan of the bare sectors. This must come before Run, which looks at
        // the extension.
        if (auto mounted = GetParam().isMounted ? cVFSDetectManager().Detect(range) : nullptr)
            range.SetExtension(std::move(mounted));
        cUniRScan scan(GetScanWorkers());
        scan.EnableFSType(GetParam().type);
        // The outcome is not checked, since damage may well make a scan fail. What counts is that
        // it returns and that whatever it did find can be used.
        scan.Run(range, {}, nullptr);
        // The file systems are read while the scan that holds the results still exists. Listing
        // and reading them matters as much as the scan, since damaged values taken over by a
        // worker may do harm only when they are used.
        for (const sScanResultEntry &found : scan.GetResults())
            UseWhole(*found.fileSystem);
    });
}

} // namespace
} // namespace tessaro
