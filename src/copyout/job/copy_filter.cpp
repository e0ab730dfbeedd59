#include "copyout/job/copy_filter.h"

#include "base/text/masks.h"
#include "copyout/source_facts.h"

#include <algorithm>

namespace tessaro {
namespace {

bool PassesMasks(const cFSObject &object, const sCopyFilterOptions &options)
{
    const eCase letters = options.masksCaseSensitive ? eCase::Exact : eCase::Ignore;
    return MatchMaskList(options.includeMasks, object.name, letters) &&
           (options.excludeMasks.empty() || !MatchMaskList(options.excludeMasks, object.name, letters));
}

bool PassesTimes(const cFSObject &object, const sCopyFilterOptions &options)
{
    return object.modified == kNoTime ||
           (object.modified >= options.notOlderThan &&
            (options.notNewerThan == 0 || object.modified <= options.notNewerThan));
}

} // namespace

bool PassesFilter(const cFSObject &object, const sCopyFilterOptions &options)
{
    if (std::ranges::any_of(options.skipRules, [&](const auto &skips) { return skips(object); }))
        return false;
    if (object.IsFolder())
        return !options.masksApplyToFolders || PassesMasks(object, options);
    if (object.kind != eFsObject::File)
        return true;

    const bool copiesAll = options.copyExisting && options.copyDeleted;
    return (copiesAll || (WasDeleted(object) ? options.copyDeleted : options.copyExisting)) &&
           object.size >= options.minSize && object.size <= options.maxSize && PassesTimes(object, options) &&
           PassesMasks(object, options);
}

} // namespace tessaro
