#include "storage/parsers/formats.h"

#include "storage/parsers/marks/swap_and_drobo.h"
#include "storage/parsers/raid/apple_raid.h"
#include "storage/parsers/raid/ddf.h"
#include "storage/parsers/raid/enmotus.h"
#include "storage/parsers/raid/intel_matrix.h"
#include "storage/parsers/raid/linux_md.h"
#include "storage/parsers/raid/raid_sd.h"
#include "storage/parsers/raid/silicon_image.h"
#include "storage/parsers/tables/gpt.h"
#include "storage/parsers/tables/mbr.h"
#include "storage/parsers/tables/snap.h"

#include <algorithm>

namespace tessaro {
namespace {

using cRecogniser = bool (*)(const sPartStart &start);

// In each table the first that answers true ends the search.
// clang-format off
constexpr const sPartFormat *kStorageFormats[] = {
    &kMbrFormat,
    &kGptFormat,
    &kSnapFormat,
    &kLinuxMdFormat,
};

constexpr const sPartFormat *kNestedFormats[] = {
    &kLinuxMdFormat,
    &kAppleRaidFormat,
    &kGptFormat,
    &kMbrFormat,
};

constexpr cRecogniser kStorageMarks[] = {
    DetectSwapSpace,
    DetectDroboVolume,
};

constexpr cRecogniser kNestedMarks[] = {
    DetectSwapSpace,
    DetectDroboVolume,
};
// clang-format on

} // namespace

bool ReadFirmwareRecords(const sPartStart &root, cPartTreeBuilder &builder)
{
    ReadIntelMatrixMetadata(root, builder);
    if (ReadDDFAnchor(root, builder) || ReadDDFAnchorSwapped(root, builder) ||
        ReadSiliconImageMetadata(root, builder))
        return true;
    ReadEnmotusTiering(root);
    return ReadRaidSDMetadata(root, builder);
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
