#include "copyout/job/tree_copy.h"

#include "base/guards/guarded_call.h"
#include "base/host_files.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "copyout/source_facts.h"
#include "copyout/target/target_metadata.h"
#include "scan/search/search_view.h"

#include <algorithm>

namespace tessaro {
namespace {

using eChosen = cFileCopyFilter::eChosen;

constexpr std::u16string_view kSharedFolders = u".hlFolders";

// What a search found is copied as what it is, with its streams and attributes.
cFSObject OriginalOf(const cFSObject &object) { return cVSearchRFS::FindOriginal(object).value_or(object); }

} // namespace

cTreeCopy::cTreeCopy(const sCopyTask &task, cCopyDialogue &dialogue)
    : task_(task), isSingleFile_(task.sources.size() == 1 && task.sources[0].kind == eFsObject::File),
      dialogue_(dialogue), target_(isSingleFile_ ? FolderOf(task.target) : task.target,
                                   task.series ? task.series->mountPath : std::string()),
      levels_(1), watch_(task, dialogue, target_, levels_[0].target, [this] { CloseFolders(); }),
      files_(task, dialogue, target_, levels_[0].target)
{
}

// --- The walk

void cTreeCopy::Run()
{
    do {
        watch_.BeginWalk();
        CopySources();
    } while (!watch_.EndWalk());
    if (task_.series)
        task_.series->mountPath = target_.GetMountPath();
}

void cTreeCopy::CopySources()
{
    if (isSingleFile_)
        return CopySingleFile(OriginalOf(task_.sources[0]));
    for (const cFSObject &source : task_.sources)
        if (!watch_.IsWalkOver())
            CopySource(source);
}

void cTreeCopy::CopySingleFile(const cFSObject &file)
{
    const std::u16string_view name = LastNameOf(task_.target);
    dialogue_.Begin(target_.WholePath(name), file.size, task_.target);
    const eCopyResult result = dialogue_.IsStopped() ? eCopyResult::Aborted
                               : OpenFolders()       ? files_.CopyFile(file, Here(), name)
                                                     : eCopyResult::FolderNotMade;
    Tell(result, file, name);
}

void cTreeCopy::CopySource(const cFSObject &source)
{
    if (Save(source) != eWalk::Continue)
        return;
    eListing ended = eListing::Damaged; // also after an exception
    GuardedCall([&] { ended = WalkFolders(*source.fileSystem, source, *this); });
    while (levels_.size() > 2)
        Leave({levels_.back().source, {}, 0}, eListing::Stopped);
    Leave({source, {}, 0}, ended);
}

bool cTreeCopy::Leave(const sWalkStep &, eListing ended)
{
    // The names of what is lost are unknown, so the folder is reported.
    if ((ended == eListing::Damaged || ended == eListing::NotFolder) && !watch_.IsWalkOver()) {
        if (IsSourceGone(levels_.back().source))
            dialogue_.End(eCopyEnd::SourceLost);
        const eCopyResult result =
            ended == eListing::Damaged ? eCopyResult::DoneWithReadErrors : eCopyResult::SourceNotRead;
        dialogue_.Owner().OnObjectResult(result, target_.WholePath(Here().path), 0, false);
    }
    FinishFolder(levels_.size() - 1);
    levels_.pop_back();
    return !watch_.IsWalkOver();
}

bool cTreeCopy::WantsAgain(const cFSObject &folder) { return HasSeveralNames(folder); }

// --- One object

uint64_t cTreeCopy::KeyOf(const cFSObject &object) const
{
    const uint64_t folder = (levels_.back().key ^ object.id) * 0x9E3779B97F4A7C15;
    return (folder ^ folder >> 32) + std::hash<std::u16string_view>()(object.name);
}

eWalk cTreeCopy::Save(const cFSObject &object)
{
    const eChosen chosen = ChoiceOf(task_, object, levels_.back().isWhole);
    if (chosen == eChosen::No)
        return eWalk::Skip;
    const cFSObject source = OriginalOf(object);
    const uint64_t key = KeyOf(source);
    if (watch_.Copied().IsPassedOver(key))
        return eWalk::Skip;

    _guardchar<char16_t> name = watch_.Copied().NameOf(key, source.name);
    std::optional<eWalk> next;
    while (!next) {
        if (watch_.HasLostWrites())
            watch_.AskAboutLostWrites();
        next = watch_.IsWalkOver() ? eWalk::Stop : TrySave(source, chosen == eChosen::Whole, name);
    }
    if (watch_.IsWalkOver())
        watch_.Copied().RememberName(key, name);
    return *next;
}

std::optional<eWalk> cTreeCopy::TrySave(const cFSObject &object, bool isWhole, _guardchar<char16_t> &name)
{
    const bool isLink = object.kind == eFsObject::Link;
    if (object.kind == eFsObject::VolumeName || object.kind == eFsObject::Deleted ||
        (isLink && (task_.flags & copy_flag::kLinks) == 0))
        return eWalk::Skip;
    const bool isTargetItself = object.fileSystem->IsRoot(object);
    if (isTargetItself)
        name.clear(); // the target has its own
    // Comes before the name is made, for that depends on the target's file system.
    const bool isOpen = OpenFolders();
    const _guardchar<char16_t> targetName =
        isTargetItself ? u"" : MakeTargetFileName(name, object.id, target_.GetNamesFor());
    if (!isOpen)
        return Conclude(eCopyResult::FolderNotMade, object, name, targetName);
    if (object.kind == eFsObject::Bad)
        return Conclude(eCopyResult::SourceNotOpened, object, name, targetName);
    if (isLink)
        return Conclude(files_.CopyLink(object, Here(), targetName), object, name, targetName);

    const _guardchar<char16_t> path = target_.WholePath(Here().PathOf(targetName));
    const uint64_t size = object.IsFolder() ? 0 : object.size;
    if (const auto newTarget = dialogue_.Begin(path, size, target_.GetPath())) {
        watch_.MoveTo(*newTarget);
        return std::nullopt;
    }
    if (dialogue_.IsStopped())
        return eWalk::Stop;
    return object.IsFolder()
               ? EnterFolder(object, isWhole, name, targetName)
               : Conclude(files_.CopyFile(object, Here(), targetName), object, name, targetName);
}

std::optional<eWalk> cTreeCopy::EnterFolder(const cFSObject &folder, bool isWhole, _guardchar<char16_t> &name,
                                            const _guardchar<char16_t> &targetName)
{
    const bool isShared = (task_.flags & copy_flag::kLinkFolders) != 0 && HasSeveralNames(folder);
    const auto known = sharedFolders_.find({folder.fileSystem, folder.id});
    if (isShared && known != sharedFolders_.end() && LinkSharedFolder(Here(), targetName, known->second))
        return eWalk::Skip;
    levels_.push_back({folder, isWhole, targetName, isShared, KeyOf(folder), {}});
    if (!OpenFolder(levels_.size() - 1))
        return eWalk::Continue;
    levels_.pop_back();
    return Conclude(eCopyResult::FolderNotMade, folder, name, targetName);
}

std::optional<eWalk> cTreeCopy::Conclude(eCopyResult result, const cFSObject &object,
                                         _guardchar<char16_t> &name, std::u16string_view targetName)
{
    if (dialogue_.IsStopped())
        return eWalk::Stop;
    const bool isTargetsFault = result == eCopyResult::TargetNotWritten ||
                                result == eCopyResult::FileNotMade || result == eCopyResult::FolderNotMade;
    if (isTargetsFault &&
        watch_.AskAboutFailure(result, name, Here().PathOf(targetName)) == eSaveFailedAnswer::Retry)
        return std::nullopt;

    const bool isSourcesFault =
        result == eCopyResult::SourceNotOpened || result == eCopyResult::SourceNotRead;
    if (isSourcesFault && IsSourceGone(object))
        dialogue_.End(eCopyEnd::SourceLost);
    Tell(result, object, targetName);
    return dialogue_.IsStopped() ? eWalk::Stop : eWalk::Skip;
}

void cTreeCopy::Tell(eCopyResult result, const cFSObject &object, std::u16string_view targetName)
{
    const bool isFile = object.kind == eFsObject::File;
    const uint64_t size = isFile ? object.size : 0;
    // What arrived may have another name than was wanted, because that was taken.
    const _guardchar<char16_t> path =
        Here().PathOf(HasArrived(result) ? HostToWideText(files_.GetMadeName()) : targetName);
    if (isFile || (result != eCopyResult::Done && result != eCopyResult::KeptExisting))
        dialogue_.Owner().OnObjectResult(result, target_.WholePath(path), size, isFile);
    if (HasArrived(result))
        watch_.Copied().AddWritten({KeyOf(object), path, result, size, isFile});
    else
        watch_.Copied().AddSettled(KeyOf(object));
}

// --- Folders of the target

// Opens the target folders above the next object, as far as they are not open yet.
bool cTreeCopy::OpenFolders()
{
    if (!watch_.LookAgain())
        return false;
    for (size_t i = 0; i < levels_.size(); ++i)
        if (!levels_[i].target.folder.IsOpen() && OpenFolder(i))
            return false;
    return true;
}

std::error_code cTreeCopy::OpenFolder(size_t level)
{
    sLevel &wanted = levels_[level];
    if (wanted.name.empty())
        return target_.Open(wanted.target);
    if (!wanted.isShared)
        return target_.EnterFolder(levels_[level - 1].target, wanted.name, wanted.target);

    sTargetFolder shared;
    if (const std::error_code error = target_.EnterFolder(levels_[0].target, kSharedFolders, shared))
        return error;
    return target_.EnterFolder(shared, FormatWideText(u"%016llx", wanted.source.id), wanted.target,
                               cCopyTarget::eExisting::LeaveAlone);
}

void cTreeCopy::CloseFolders()
{
    for (size_t level = levels_.size(); level-- > 1;) {
        if (!watch_.IsLost())
            FinishFolder(level);
        levels_[level].target = {};
    }
    files_.ForgetLinkedFiles();
    sharedFolders_.clear();
}

// After everything was written to it, for that changes its time.
void cTreeCopy::FinishFolder(size_t level)
{
    sLevel &done = levels_[level];
    const bool isTargetItself = done.name.empty();
    if (!done.target.folder.IsOpen() || (isTargetItself && !levels_[0].target.isMade))
        return;
    const sTargetFolder &parent = levels_[level - 1].target;
    const std::string name = WideToHostText(LastNameOf(done.target.path));
    if (!isTargetItself && !done.isShared && done.target.isMade && task_.options.removeEmptyFolders &&
        !parent.folder.RemoveFolder(name))
        return;

    platform::cFile &folder = done.target.folder.AsFile();
    const _guardchar<char16_t> path = target_.WholePath(done.target.path);
    if (!CopyFolderStreams(done, parent, name))
        dialogue_.Owner().OnObjectResult(eCopyResult::DoneWithoutStreams, path, 0, false);
    SetTimesAndAttributes(folder, done.source, isTargetItself ? 0 : DosAttributesOf(done.source));

    if (done.isShared)
        PlaceSharedFolder(done, parent);
}

bool cTreeCopy::CopyFolderStreams(sLevel &folder, const sTargetFolder &parent, const std::string &name)
{
    if ((task_.flags & copy_flag::kStreams) == 0)
        return true;
    if (!IsFromApple(folder.source))
        return CopyStreams(folder.source, folder.target.folder.AsFile(),
                           target_.WholePath(folder.target.path));
    if (CopyAppleToStreams(folder.source, folder.target.folder.AsFile()))
        return true;
    const uint64_t twin = folder.key + 1; // for the "._" file, which is no object of the source
    if (folder.name.empty() || folder.isShared || watch_.Copied().IsPassedOver(twin))
        return true;
    watch_.Copied().AddWritten(
        {twin, parent.PathOf(u"._" + HostToWideText(name)), eCopyResult::Done, 0, false});
    return files_.CopyAppleTwin(folder.source, parent, name, false);
}

// A shared folder gets its first name. Where the target knows no links it moves there, and every further name
// gets a copy.
void cTreeCopy::PlaceSharedFolder(const sLevel &shared, const sTargetFolder &place)
{
    if (LinkSharedFolder(place, shared.name, shared.target.path)) {
        sharedFolders_.emplace(std::pair(shared.source.fileSystem, shared.source.id), shared.target.path);
        return;
    }
    sTargetFolder all;
    if (target_.EnterFolder(levels_[0].target, kSharedFolders, all))
        return;
    const auto move = [&](const std::string &free) {
        return all.folder.Rename(WideToHostText(LastNameOf(shared.target.path)), place.folder, free);
    };
    _guardchar<char16_t> moved;
    target_.MakeUnderFreeName(place, shared.name, eNumberAt::End, move, moved);
    levels_[0].target.folder.RemoveFolder(WideToHostText(all.path));
}

// A link that stays right when the whole target is moved.
bool cTreeCopy::LinkSharedFolder(const sTargetFolder &place, std::u16string_view name,
                                 const _guardchar<char16_t> &sharedPath)
{
    std::string way;
    for (size_t steps = place.GetDepth(); steps > 0; --steps)
        way += "../";
    way += WideToHostText(sharedPath);
    const auto link = [&](const std::string &free) { return place.folder.MakeLink(free, way); };
    _guardchar<char16_t> linked;
    return !target_.MakeUnderFreeName(place, name, eNumberAt::End, link, linked);
}

} // namespace tessaro
