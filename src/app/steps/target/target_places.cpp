#include "app/steps/target/target_places.h"

#include "base/guards/aside.h"
#include "base/text/format.h"
#include "gui/forms/host_paths.h"
#include "gui/language/language.h"

#include <algorithm>

namespace tessaro {
namespace {

enum eText { kNoRoom = 3, kNoRoomAndLimit, kLimit, kForbidden = 7 };

constexpr std::chrono::seconds kPatience{2}; // with a network

std::u16string_view TextOf(eText text) { return FindLangSection("nvw::targetbar")->GetString(text); }

// Listing a network mount makes it connect again.
bool Reconnect(const _guardchar<char16_t> &path)
{
    return CallAside([path] { return cFolderListing().List(path); }, kPatience).value_or(false);
}

} // namespace

std::optional<eFitness> JudgeTargetVolume(const sTargetVolume &volume, const sCopySelectionSummary &summary)
{
    if (volume.isForbidden) {
        const sTargetVolume allowed{volume.type, volume.size, volume.free};
        return JudgeTargetVolume(allowed, summary) ? std::optional(eFitness::Forbidden) : std::nullopt;
    }
    // The file systems of this machine keep holes, and have no type here. Those of others may fill them.
    if (volume.type == eFsType::Unknown && summary.storedBytes < volume.free)
        return eFitness::Fits;
    const bool isFat = volume.type == eFsType::Fat || volume.type == eFsType::Fat32;
    const uint64_t largest = std::min<uint64_t>(volume.free, isFat ? UINT32_MAX : UINT64_MAX);
    if (summary.smallestFile > largest)
        return std::nullopt;
    const bool lacksRoom = summary.totalBytes > volume.free;
    if (summary.largestFile > largest)
        return lacksRoom ? eFitness::LacksRoomAndHasLimit : eFitness::HasLimit;
    return lacksRoom ? eFitness::LacksRoom : eFitness::Fits;
}

std::optional<eFitness> CheckCopyTargetPlace(const sCopySelectionSummary &summary, std::u16string_view path)
{
    const std::optional<sTargetVolume> volume = GetTargetVolumeInfo(path);
    return volume ? JudgeTargetVolume(*volume, summary) : std::nullopt;
}

bool IsStillAt(std::u16string_view path, const sTargetVolume &volume)
{
    const std::optional<sTargetVolume> present = GetTargetVolumeInfo(path);
    return present && present->device == volume.device;
}

std::u16string_view GetUnfitReason(eFitness fitness)
{
    constexpr eText kReasons[] = {kForbidden, kNoRoomAndLimit, kLimit, kNoRoom};
    return fitness == eFitness::Fits ? u"" : TextOf(kReasons[size_t(fitness)]);
}

std::vector<sCopyTargetRow> ListTargetPlaces(const sPartRecord *source)
{
    const cFolderListing listing = ListPlaces();
    _guardchar<char16_t> home;
    std::vector<sCopyTargetRow> places;
    for (const sFolderEntry &place : listing.GetEntries()) {
        const _guardchar<char16_t> path = listing.GetEntryPath(place);
        if (place.kind == ePathKind::HomeFolder)
            home = path;
        if (cJob::IsCurrentStopRequested() || (place.kind == ePathKind::OfflineDrive && !Reconnect(path)))
            continue;
        const std::chrono::seconds patience = PatienceWith(path);
        if (ProbePath(path, patience) != ePathKind::Folder) // some accounts have no home folder
            continue;
        std::optional<sTargetVolume> volume =
            CallAside([path] { return GetTargetVolumeInfo(path); }, patience).value_or(std::nullopt);
        if (!volume || volume->isInMemory ||
            (source && CheckTargetOffSourceDisks(path, *source) == eTargetDisk::Source))
            continue;
        if (volume->isForbidden && home.starts_with(path)) // "/" and "/home" belong to the system
            continue;
        // Others are writing, so the room on one file system is asked once, or its places would change their
        // order.
        const auto same = std::ranges::find(places, volume->device,
                                            [](const sCopyTargetRow &row) { return row.volume.device; });
        if (same != places.end())
            volume->free = same->volume.free;
        places.push_back({path, place.displayText, *volume});
    }
    return places;
}

std::vector<sCopyTargetRow> RankTargetPlaces(std::vector<sCopyTargetRow> places,
                                             const sCopySelectionSummary &summary)
{
    std::vector<sCopyTargetRow> rows;
    for (sCopyTargetRow &place : places) {
        const std::optional<eFitness> fitness = JudgeTargetVolume(place.volume, summary);
        if (!fitness || place.volume.free == summary.smallestFile || place.volume.free > place.volume.size)
            continue;
        place.fitness = *fitness;
        rows.push_back(std::move(place));
    }
    std::ranges::stable_sort(
        rows, {}, [](const sCopyTargetRow &row) { return std::pair(row.fitness, row.volume.free); });
    std::ranges::reverse(rows);
    return rows;
}

} // namespace tessaro
