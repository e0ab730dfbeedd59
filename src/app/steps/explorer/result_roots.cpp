/*
 * Turns the results of a scan into the labelled roots of the explorer. ChooseRoots first gathers
 * the useful results, sums up what they hold and passes the folder flags to the view. It then sets
 * the view mode if it may, and only after that filters and ranks the results, because the filter
 * depends on the mode. The area's own file system can only come last.
 */
#include "app/steps/explorer/result_roots.h"

#include "app/steps/explorer/explorer_look.h"
#include "gui/core/child_element.h"
#include "scan/store/virtual_rfs.h"

#include <cmath>
#include <numbers>
#include <ranges>

namespace tessaro {
namespace {

enum eText {
    kOwnFiles = 7,
    kNamedOwnFiles = 8,
    kFoundFiles = 12,
    kNamedFoundFiles = 13,
    kFilesByContent = 14
};

// By quality, and within one quality by the number of files. Volumes that consist mostly of deleted files or
// of the system's own are remains of earlier ones, as a rule, and count for less.
uint32_t RankOf(const sFoundFileSystem &result, const sVRFSStatistics &files)
{
    // Rank 0 is the lowest, so results without a file system type come after the volumes.
    if (result.type == eFsType::Unknown)
        return 0;
    // The share of all bytes that is not in the given group. It divides by all.bytes, which must
    // not be 0; ChooseRoots ranks no volume without bytes.
    const auto without = [&](const sVRFSStatistics::sFiles &some) {
        return 1 - static_cast<double>(some.bytes) / static_cast<double>(files.all.bytes);
    };
    const double count =
        static_cast<double>(files.all.count) * without(files.deleted) * without(files.system);
    // The arc tangent squeezes any count into 24 bits and keeps the order. A weighted count of
    // 2,000,000 gives atan(1), a quarter of pi, and so half of 0xFFFFFF.
    const double score = std::atan(count * 5e-7) * (0xFFFFFF / (std::numbers::pi / 2));
    // The top byte holds the quality, where a smaller number is better: 1 gives 254 and 2 gives
    // 253. No number of files can outweigh it.
    return static_cast<uint32_t>(std::clamp(score, 0.0, double{0xFFFFFF})) |
           (result.quality < 255 ? (255 - result.quality) << 24 : 0);
}

sResultRoot RootOf(const sFoundFileSystem &result, cVirtualRFS &fileSystem, const cChildElement &explorer)
{
    if (result.type == eFsType::Unknown)
        return {&fileSystem, _guardchar<char16_t>(explorer.LangText(kFilesByContent)), eRootPicture::Raw};
    const sVRFSStatistics &files = fileSystem.GetStore().GetStatistics();
    // Size and count both leave out the system's own files.
    const _guardchar<char16_t> size = FormatExplorerSize(files.all.bytes - files.system.bytes);
    const uint64_t count = files.all.count - files.system.count;
    const std::u16string_view type = GetFsTypeName(result.type);
    return {&fileSystem,
            result.name.empty()
                ? FormatWideText(explorer.LangText(kFoundFiles), type, size, count)
                : FormatWideText(explorer.LangText(kNamedFoundFiles), result.name, type, size, count),
            result.quality <= 1   ? eRootPicture::Good
            : result.quality == 2 ? eRootPicture::Doubtful
                                  : eRootPicture::Poor};
}

sResultRoot OwnRootOf(const sPartRecord &area, cVFS &fileSystem, const cChildElement &explorer)
{
    const auto *name = area.Find<cPartNameData>();
    const std::u16string_view type = GetFsTypeName(fileSystem.GetTypeCode());
    return {&fileSystem,
            name && !name->name.empty() ? FormatWideText(explorer.LangText(kNamedOwnFiles), name->name, type)
                                        : FormatWideText(explorer.LangText(kOwnFiles), type),
            eRootPicture::Own};
}

// What people see first: where files have their names.
eViewMode FirstViewOf(const sResultRoots &found, bool areMostlyNamed)
{
    // The view is narrowed only if there are lost files and no available ones.
    if (!found.hasLostFiles || found.hasAvailableFiles)
        return eViewMode::All;
    return areMostlyNamed ? eViewMode::Available : eViewMode::Lost;
}

} // namespace

sResultRoots ChooseRoots(cScanResultList &results, const sPartRecord &area, bool choosesView,
                         cDelObjInfoProvider &view, const cChildElement &explorer)
{
    cVFS *own = area.Find<cVFS>();
    sResultRoots chosen;
    chosen.offersOwnFiles = own != nullptr;
    bool areMostlyNamed = false;
    std::vector<std::pair<const sFoundFileSystem *, cVirtualRFS *>> useful;
    for (const sFoundFileSystem &result : results) {
        auto *fileSystem = dynamic_cast<cVirtualRFS *>(result.record.Find<cVFS>());
        // Results dropped here do not count for the flags below either.
        if (!fileSystem || !result.hasFileWithData)
            continue;
        const bool isVolume = result.type != eFsType::Unknown;
        if (isVolume)
            view.SetFolderFlags(*fileSystem, result.folderFlags);
        // One rebuilt volume is enough to clear this, while results of unknown type leave it as it
        // is.
        chosen.offersOwnFiles &= !isVolume;
        chosen.hasLostFiles |= result.hasLostFiles;
        chosen.hasAvailableFiles |= result.hasAvailableFiles;
        areMostlyNamed |= result.areMostlyNamed;
        useful.emplace_back(&result, fileSystem);
    }
    if (choosesView)
        view.SetViewMode(FirstViewOf(chosen, areMostlyNamed));

    const eViewMode mode = view.GetViewMode();
    std::multimap<uint32_t, sResultRoot> ranked;
    bool hasVolume = false;
    for (const auto &[result, fileSystem] : useful) {
        const bool isVolume = result->type != eFsType::Unknown;
        const sVRFSStatistics &files = fileSystem->GetStore().GetStatistics();
        const bool isInView = mode == eViewMode::All ||
                              (mode == eViewMode::Lost ? result->hasLostFiles : result->hasAvailableFiles);
        // Also keeps volumes without bytes away from the division in RankOf.
        if (isInView && (!isVolume || files.all.bytes > 0)) {
            ranked.emplace(RankOf(*result, files), RootOf(*result, *fileSystem, explorer));
            hasVolume |= isVolume;
        }
    }
    // The map sorts upwards, so it is read backwards. Of two equal ranks, the later result comes
    // first.
    for (sResultRoot &root : ranked | std::views::values | std::views::reverse)
        chosen.roots.push_back(std::move(root));

    // Here hasVolume counts only volumes in view, so the own file system can be listed even though
    // offersOwnFiles is false.
    if (own && !hasVolume && mode != eViewMode::Lost)
        chosen.roots.push_back(OwnRootOf(area, *own, explorer));
    return chosen;
}

} // namespace tessaro
