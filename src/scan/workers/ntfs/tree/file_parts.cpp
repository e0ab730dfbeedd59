#include "scan/workers/ntfs/tree/file_parts.h"

#include <algorithm>
#include <tuple>

namespace tessaro::ntfs_scan {
namespace {

bool StandsBefore(const sFoundPart &a, const sFoundPart &b)
{
    const auto order = [](const sFoundPart &part) {
        const bool isName = part.kind == sFoundPart::Name; // the first one is the best
        return std::tuple(part.kind, isName ? std::string_view() : part.name, part.firstVcn);
    };
    return order(a) < order(b);
}

} // namespace

cFileParts::cFileParts(const cFoundRecords &records) : records_(records)
{
    for (uint32_t i = 0; i < records.GetCount(); ++i) {
        if (records[i].Is(sFoundRecord::kIsExtension))
            extensions_.emplace_back(records[i].owner, i);
    }
    std::ranges::sort(extensions_);
}

std::span<const sFoundPart> cFileParts::Collect(const sFoundRecord &base)
{
    parts_.clear();
    AddPartsOf(base);
    if (base.Is(sFoundRecord::kHasExtensions)) {
        const auto extensions = std::ranges::equal_range(extensions_, base.Reference(), {},
                                                         &std::pair<uint64_t, uint32_t>::first);
        for (const auto &[reference, index] : extensions) {
            const sFoundRecord &extension = records_[index];
            // An extension record that is not in use holds outdated attributes of a live file.
            const bool isCurrent = extension.Is(sFoundRecord::kInUse) || !base.Is(sFoundRecord::kInUse);
            if (extension.volume == base.volume && isCurrent)
                AddPartsOf(extension);
        }
    }
    if (!std::ranges::is_sorted(parts_, StandsBefore))
        std::ranges::stable_sort(parts_, StandsBefore);
    return parts_;
}

void cFileParts::AddPartsOf(const sFoundRecord &record)
{
    cFoundParts parts = records_.PartsOf(record);
    while (const std::optional<sFoundPart> part = parts.Next())
        parts_.push_back(*part);
}

std::span<const sFoundPart> PartsOfKind(std::span<const sFoundPart> parts, sFoundPart::eKind kind)
{
    const auto found = std::ranges::equal_range(parts, kind, {}, &sFoundPart::kind);
    return {found.begin(), found.end()};
}

std::span<const sFoundPart> TakeStream(std::span<const sFoundPart> &parts)
{
    const auto end = std::ranges::find_if(
        parts, [&parts](const sFoundPart &part) { return part.name != parts.front().name; });
    const std::span<const sFoundPart> stream(parts.begin(), end);
    parts = {end, parts.end()};
    return stream;
}

} // namespace tessaro::ntfs_scan
