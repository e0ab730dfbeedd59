#include "fs/core/walk.h"

#include <algorithm>
#include <deque>
#include <unordered_set>

namespace tessaro {

eListing WalkFolders(cVFS &fileSystem, const cFSObject &start, cFolderVisitor &visitor)
{
    struct sAhead {
        cFSObject folder;
        size_t level;
        size_t pathLength;             // of the folder that holds it
        std::optional<eListing> ended; // the listing, when the folder has been entered
    };
    std::deque<sAhead> ahead; // the next one last
    const uint64_t root = fileSystem.GetRootId();
    std::unordered_set<uint64_t> entered{root}; // no folder may lead back to the root
    _guardchar<char16_t> path;
    bool isStopped = false;
    bool isDamaged = false;

    // Visits the files of a folder, and queues its subfolders.
    const auto list = [&](const cFSObject &folder, size_t level) {
        entered.insert(folder.id);
        const size_t before = ahead.size();
        const eListing ended = fileSystem.EnumerateFolder(folder, [&](const cFSObject &object) {
            if (object.IsDotEntry())
                return true;
            if (object.IsFolder())
                ahead.push_back({object, level, path.size(), {}});
            else
                isStopped = visitor.Visit({object, path, level}) == eWalk::Stop;
            return !isStopped;
        });
        std::reverse(ahead.begin() + static_cast<ptrdiff_t>(before), ahead.end());
        isDamaged = isDamaged || ended == eListing::Damaged || ended == eListing::NotFolder;
        return ended;
    };

    const auto mayEnter = [&](const cFSObject &folder) {
        if (!entered.contains(folder.id))
            return true;
        const bool holdsItself = folder.id == root || folder.id == start.id ||
                                 std::ranges::any_of(ahead, [&](const sAhead &above) {
                                     return above.ended && above.folder.id == folder.id;
                                 });
        return !holdsItself && visitor.WantsAgain(folder);
    };

    if (list(start, 0) == eListing::NotFolder)
        return eListing::NotFolder;
    while (!ahead.empty() && !isStopped) {
        sAhead &next = ahead.back();
        path.resize(next.pathLength);
        const sWalkStep step{next.folder, path, next.level};
        if (next.ended) {
            isStopped = !visitor.Leave(step, *next.ended);
            ahead.pop_back();
            continue;
        }
        const eWalk answer = mayEnter(next.folder) ? visitor.Visit(step) : eWalk::Skip;
        isStopped = answer == eWalk::Stop;
        if (answer != eWalk::Continue) {
            ahead.pop_back();
            continue;
        }
        path.append(path.empty() ? u"" : u"/").append(next.folder.name);
        const bool isDeepest = next.level + 1 == kMostFolderLevels;
        isDamaged = isDamaged || isDeepest;
        next.ended = isDeepest ? eListing::Damaged : list(next.folder, next.level + 1);
    }

    if (isStopped)
        return eListing::Stopped;
    return isDamaged ? eListing::Damaged : eListing::Complete;
}

eListing WalkFolders(cVFS &fileSystem, const cFSObject &start,
                     const std::function<eWalk(const sWalkStep &)> &visit)
{
    struct sVisitor : cFolderVisitor {
        explicit sVisitor(const std::function<eWalk(const sWalkStep &)> &function) : visit_(function) {}
        eWalk Visit(const sWalkStep &step) override { return visit_(step); }
        const std::function<eWalk(const sWalkStep &)> &visit_;
    };
    sVisitor visitor(visit);
    return WalkFolders(fileSystem, start, visitor);
}

} // namespace tessaro
