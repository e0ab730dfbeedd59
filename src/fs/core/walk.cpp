#include "fs/core/walk.h"

#include <algorithm>
#include <deque>
#include <unordered_set>

namespace tessaro {
namespace {

class cWalk {
public:
    cWalk(cVFS &fileSystem, const cFSObject &start, cFolderVisitor &visitor)
        : fileSystem_(fileSystem), start_(start), visitor_(visitor), entered_{fileSystem.GetRootId()}
    {
    }

    eListing Run()
    {
        startEnded_ = List(start_, 0);
        while (!ahead_.empty() && !isStopped_) {
            sAhead &next = ahead_.back();
            path_.resize(next.pathLength);
            const sWalkStep step{next.folder, path_, next.level};
            if (next.ended) {
                isStopped_ = !visitor_.Leave(step, *next.ended);
                ahead_.pop_back();
                continue;
            }
            const eWalk answer = MayEnter(next.folder) ? visitor_.Visit(step) : eWalk::Skip;
            isStopped_ = answer == eWalk::Stop;
            if (answer == eWalk::Continue)
                Enter(next);
            else
                ahead_.pop_back();
        }
        return isStopped_ ? eListing::Stopped : startEnded_;
    }

private:
    struct sAhead {
        cFSObject folder;
        size_t level;
        size_t pathLength;             // of the folder that holds it
        std::optional<eListing> ended; // the listing, when the folder has been entered
    };

    bool MayEnter(const cFSObject &folder)
    {
        if (!entered_.contains(folder.id))
            return true;
        const bool holdsItself = folder.id == fileSystem_.GetRootId() || folder.id == start_.id ||
                                 std::ranges::any_of(ahead_, [&](const sAhead &above) {
                                     return above.ended && above.folder.id == folder.id;
                                 });
        // Whatever it held is lost: its entry leads somewhere else now.
        if (holdsItself)
            EndOfFolderAbove() = eListing::Damaged;
        return !holdsItself && visitor_.WantsAgain(folder);
    }

    eListing &EndOfFolderAbove()
    {
        const auto above = std::find_if(ahead_.rbegin(), ahead_.rend(),
                                        [](const sAhead &one) { return one.ended.has_value(); });
        return above == ahead_.rend() ? startEnded_ : *above->ended;
    }

    void Enter(sAhead &next)
    {
        path_.append(path_.empty() ? u"" : u"/").append(next.folder.name);
        const bool isDeepest = next.level + 1 == kMostFolderLevels;
        next.ended = isDeepest ? eListing::Damaged : List(next.folder, next.level + 1);
    }

    // Visits the files of a folder, and queues its subfolders.
    eListing List(const cFSObject &folder, size_t level)
    {
        entered_.insert(folder.id);
        const size_t before = ahead_.size();
        const eListing ended = fileSystem_.EnumerateFolder(folder, [&](const cFSObject &object) {
            if (object.IsDotEntry())
                return true;
            if (object.IsFolder())
                ahead_.push_back({object, level, path_.size(), {}});
            else
                isStopped_ = visitor_.Visit({object, path_, level}) == eWalk::Stop;
            return !isStopped_;
        });
        std::reverse(ahead_.begin() + static_cast<ptrdiff_t>(before), ahead_.end());
        return ended;
    }

    cVFS &fileSystem_;
    const cFSObject &start_;
    cFolderVisitor &visitor_;
    std::deque<sAhead> ahead_;             // still to be visited, the next one last
    std::unordered_set<uint64_t> entered_; // the root from the beginning: no folder may lead back to it
    _guardchar<char16_t> path_;
    eListing startEnded_ = eListing::Complete;
    bool isStopped_ = false;
};

} // namespace

eListing WalkFolders(cVFS &fileSystem, const cFSObject &start, cFolderVisitor &visitor)
{
    return cWalk(fileSystem, start, visitor).Run();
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
