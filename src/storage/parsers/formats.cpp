#include "storage/parsers/formats.h"

#include "storage/parsers/encrypted/bitlocker.h"
#include "storage/parsers/encrypted/core_storage.h"
#include "storage/parsers/encrypted/luks.h"
#include "storage/parsers/marks/apfs_fusion.h"
#include "storage/parsers/marks/san.h"
#include "storage/parsers/marks/ssd_cache.h"
#include "storage/parsers/marks/swap_and_drobo.h"
#include "storage/parsers/marks/virtual_disk.h"
#include "storage/parsers/marks/volume_managers.h"
#include "storage/parsers/marks/zfs_label.h"
#include "storage/parsers/raid/apple_raid.h"
#include "storage/parsers/raid/ddf.h"
#include "storage/parsers/raid/enmotus.h"
#include "storage/parsers/raid/intel_matrix.h"
#include "storage/parsers/raid/linux_md.h"
#include "storage/parsers/raid/raid_sd.h"
#include "storage/parsers/raid/silicon_image.h"
#include "storage/parsers/tables/apple_map.h"
#include "storage/parsers/tables/bsd_label.h"
#include "storage/parsers/tables/gpt.h"
#include "storage/parsers/tables/mbr.h"
#include "storage/parsers/tables/snap.h"
#include "storage/parsers/tables/solaris_label.h"
#include "storage/parsers/tables/unix_divisions.h"
#include "storage/parsers/volumes/aix_lvm.h"
#include "storage/parsers/volumes/hpux_lvm.h"
#include "storage/parsers/volumes/ldm.h"
#include "storage/parsers/volumes/lvm2.h"
#include "storage/parsers/volumes/netware.h"

#include <algorithm>

namespace tessaro {
namespace {

using cRecogniser = bool (*)(const sPartStart &start);

// In each table the first that answers true ends the search.
// clang-format off
constexpr const sPartFormat *kStorageFormats[] = {
    &kLdmFormat,
    &kAixLvmFormat,
    &kMbrFormat,
    &kAppleMapFormat,
    &kGptFormat,
    &kSnapFormat,
    &kBsdLabelFormat,
    &kLvm2DiskFormat, // its former array's metadata may be left
    &kLinuxMdFormat,
    &kLvm2Format,
    &kLuksFormat,
    &kSolarisLabelFormat,
    &kHpUxLvmFormat,
    &kGptBackupFormat,
};

constexpr const sPartFormat *kNestedFormats[] = {
    &kLvm2DiskFormat, // as above
    &kLinuxMdFormat,
    &kAppleRaidFormat,
    &kGptFormat,
    &kBsdLabelFormat,
    &kSolarisLabelFormat,
    &kNetWareFormat,
    &kNssFormat,
    &kUnixDivisionFormat,
    &kMbrFormat,
    &kLvm2Format,
    &kLuksFormat,
    &kGptBackupFormat,
};

constexpr cRecogniser kStorageMarks[] = {
    DetectSwapSpace,
    DetectDroboVolume,
    DetectCoreStorageVolume,
    DetectBitLockerVolume,
    DetectLVM2ThinPool,
    DetectStorageSpacesDB,
    DetectSymphonySAN,
    DetectLeftHandSAN,
    DetectHPEVASAN,
    ReadZFSLabel,
    DetectSSDCache,
    DetectAPFSFusion,
};

constexpr cRecogniser kNestedMarks[] = {
    DetectSwapSpace,
    DetectDroboVolume,
    DetectBitLockerVolume,
    DetectCoreStorageVolume,
    DetectVMFSComponent,
    DetectStorageSpacesDB,
    DetectSymphonySAN,
    DetectLeftHandSAN,
    DetectHPEVASAN,
    DetectLVM2ThinPool,
    ReadZFSLabel,
    DetectSSDCache,
    DetectAPFSFusion,
};
// clang-format on

} // namespace

bool ReadFirmwareRecords(const sPartStart &root, cPartTreeBuilder &builder)
{
    ReadIntelMatrixMetadata(root, builder);
    ReadDDFAnchor(root, builder);
    ReadDDFAnchorSwapped(root, builder);
    ReadSiliconImageMetadata(root, builder);
    ReadEnmotusTiering(root);
    if (ReadRaidSDMetadata(root, builder))
        return true;
    DetectVirtualDiskContainer(root);
    return false;
}

const sPartFormat *RecogniseStorageFormat(const sPartStart &root)
{
    for (const sPartFormat *format : kStorageFormats)
        if (format->recognise(root))
            return format;
    return nullptr;
}

const sPartFormat *RecogniseNestedFormat(const sPartStart &start, bool allowMbr)
{
    for (const sPartFormat *format : kNestedFormats)
        if ((allowMbr || format->id != ePartParser::Mbr) && format->recognise(start))
            return format;
    return nullptr;
}

bool MarkStorage(const sPartStart &root)
{
    return std::ranges::any_of(kStorageMarks, [&](cRecogniser recognise) { return recognise(root); });
}

bool MarkNested(const sPartStart &start)
{
    return std::ranges::any_of(kNestedMarks, [&](cRecogniser recognise) { return recognise(start); });
}

} // namespace tessaro
