// Which places of this machine can take what was selected, and how well.

#pragma once

#include "copyout/selection/copy_selection.h"
#include "copyout/target/target_checks.h"

namespace tessaro {

// The higher the better.
enum class eFitness { Forbidden, LacksRoomAndHasLimit, HasLimit, LacksRoom, Fits };

// Nothing when the volume takes not even the smallest file.
std::optional<eFitness> JudgeTargetVolume(const sTargetVolume &volume, const sCopySelectionSummary &summary);
// The same for a folder; also nothing when its volume cannot be asked. It may take long to answer, here as
// below: the window asks by AskPlace.
std::optional<eFitness> CheckCopyTargetPlace(const sCopySelectionSummary &summary, std::u16string_view path);
// Whether the file system at the path is the one that was seen there, and not what an unmounted one has left.
bool IsStillAt(std::u16string_view path, const sTargetVolume &volume);
// Why the place does not fit, in the person's language; empty when it does.
std::u16string_view GetUnfitReason(eFitness fitness);

struct sCopyTargetRow {
    _guardchar<char16_t> path;
    _guardchar<char16_t> name;
    sTargetVolume volume;
    eFitness fitness = eFitness::Fits;
};

// The places that answer and lie neither on the source nor in memory, not judged yet. For a job, whose stop
// ends it early.
std::vector<sCopyTargetRow> ListTargetPlaces(const sPartRecord *source);
// Leaves out those that are of no use, and puts the best first.
std::vector<sCopyTargetRow> RankTargetPlaces(std::vector<sCopyTargetRow> places,
                                             const sCopySelectionSummary &summary);

} // namespace tessaro
