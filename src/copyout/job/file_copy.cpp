#include "copyout/job/file_copy.h"

#include "base/guards/guarded_call.h"
#include "base/text/utf8.h"
#include "copyout/events.h"
#include "copyout/source_facts.h"
#include "copyout/target/efs_backup.h"
#include "copyout/target/target_metadata.h"
#include "fs/core/reading/apple_streams.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr std::u16string_view kBadFiles = u"$BadFiles";

// "!<symlink>", then the target in UTF-16 with its byte-order mark and a zero behind it.
std::string MakeLinkFile(std::u16string_view target)
{
    std::string text = "!<symlink>\xFF\xFE";
    for (const char16_t unit : target)
        text.append({static_cast<char>(unit & 0xFF), static_cast<char>(unit >> 8)});
    return text.append(2, '\0');
}

// A file has one result. The first flaw is the one that is told: those of the data come first.
void AddFlaw(eCopyResult &result, eCopyResult flaw)
{
    if (result == eCopyResult::Done)
        result = flaw;
}

} // namespace

cFileCopy::cFileCopy(const sCopyTask &task, cCopyDialogue &dialogue, cCopyTarget &target,
                     const sTargetFolder &top)
    : task_(task), dialogue_(dialogue), target_(target), top_(top),
      data_((task.flags & copy_flag::kTolerant) != 0)
{
}

eCopyResult cFileCopy::CopyFile(const cFSObject &file, const sTargetFolder &folder, std::u16string_view name)
{
    const bool isLinked = (task_.flags & copy_flag::kLinkFiles) != 0 && HasSeveralNames(file);
    if (const auto *known = isLinked ? linkedFiles_.Find(file) : nullptr) {
        const auto link = [&](const std::string &free) {
            return linkedFiles_.Link(*known, folder.folder, free);
        };
        cNewEntry entry;
        const auto ended = entry.Make(folder, name, file, link, target_, dialogue_);
        if (!ended && Keep(entry, file, folder))
            return known->result;
        if (ended && *ended != eCopyResult::FileNotMade)
            return *ended;
    }
    const eCopyResult result = MakeCopy(file, folder, name);
    // Only one file was given up, not the whole copy.
    return result == eCopyResult::Aborted && !dialogue_.IsStopped() ? eCopyResult::Skipped : result;
}

eCopyResult cFileCopy::MakeCopy(const cFSObject &file, const sTargetFolder &folder, std::u16string_view name)
{
    cNewEntry entry;
    platform::cFile target;
    if (const auto ended = entry.MakeFile(folder, name, file, target, target_, dialogue_))
        return *ended;

    const _guardchar<char16_t> path = target_.WholePath(folder.PathOf(HostToWideText(entry.GetName())));
    eCopyResult result = eCopyResult::SourceNotRead; // also after an exception
    GuardedCall([&] { result = CopyContent(file, target, path); });
    if (!HasArrived(result)) {
        if (!task_.options.deleteFailedFiles && result != eCopyResult::SourceNotOpened &&
            result != eCopyResult::CompressedByMac)
            entry.KeepIncomplete();
        return result;
    }
    const bool needsTwin =
        (task_.flags & copy_flag::kStreams) != 0 && IsFromApple(file) && !CopyAppleToStreams(file, target);
    const uint32_t attributes = DosAttributesOf(file);
    SetTimesAndAttributes(target, file, attributes == 0 ? 0 : attributes | platform::kDosArchive);
    // Some file systems tell of a failed write only when the file is closed.
    if (target.Close() || !Keep(entry, file, folder))
        return eCopyResult::TargetNotWritten;

    if (needsTwin && !CopyAppleTwin(file, folder, entry.GetName(), entry.HasReplaced()))
        AddFlaw(result, eCopyResult::DoneWithoutStreams);
    if ((task_.flags & copy_flag::kLinkFiles) != 0 && HasSeveralNames(file))
        linkedFiles_.Remember(file, result, folder.folder, entry.GetName(), top_, target_);
    if (result == eCopyResult::DoneWithReadErrors && (task_.flags & copy_flag::kSetBadFilesApart) != 0)
        SetBadFileApart(folder, entry.GetName());
    return result;
}

// The data, and the streams beside it.
eCopyResult cFileCopy::CopyContent(const cFSObject &file, platform::cFile &target, std::u16string_view path)
{
    eCopyResult result = eCopyResult::Done;
    if (file.size > 0) {
        std::unique_ptr<cObjectHandle> data =
            file.fileSystem->CheckObject(file.id) ? file.fileSystem->OpenObject(file) : nullptr;
        if (!data)
            return file.fileSystem->OpenStream(file, kDecmpfsStream) ? eCopyResult::CompressedByMac
                                                                     : eCopyResult::SourceNotOpened;
        const std::optional<sEfsLayout> encryption = GetEfsLayout(file, *data);
        if (!encryption)
            return eCopyResult::EncryptionNotKnown;
        if (encryption->keysLength > 0) {
            data = MakeEfsBackup(file, std::move(data), *encryption);
            DispatchGlobalEvent(sCopyEvent(sCopyEvent::kStillEncrypted, path));
        }
        result = data_.Copy(file, *data, target, dialogue_);
        if (!HasArrived(result))
            return result;
        if (data_.HasReadZerosOnly() && HeldMoreThanZeros(file))
            AddFlaw(result, eCopyResult::DoneBlank);
        if (IsOverwritten(file))
            AddFlaw(result, eCopyResult::DoneOverwritten);
        if (encryption->keysLength > 0)
            AddFlaw(result, eCopyResult::DoneStillEncrypted);
    }
    if ((task_.flags & copy_flag::kStreams) != 0 && !IsFromApple(file) && !CopyStreams(file, target, path))
        AddFlaw(result, eCopyResult::DoneWithoutStreams);
    return result;
}

eCopyResult cFileCopy::CopyLink(const cFSObject &link, const sTargetFolder &folder, std::u16string_view name)
{
    if (link.linkTarget.empty())
        return eCopyResult::SourceNotOpened;
    cNewEntry entry;
    if ((task_.flags & copy_flag::kRealLinks) != 0) {
        const std::string way = MakeLinkTarget(link, folder.GetDepth(), target_.GetNamesFor());
        const auto make = [&](const std::string &free) { return folder.folder.MakeLink(free, way); };
        const auto ended = entry.Make(folder, name, link, make, target_, dialogue_);
        if (!ended && Keep(entry, link, folder))
            return eCopyResult::Done;
        if (ended && *ended != eCopyResult::FileNotMade)
            return *ended;
    }

    // The target knows no links.
    platform::cFile target;
    if (const auto ended = entry.MakeFile(folder, name, link, target, target_, dialogue_))
        return *ended;
    const std::string text = MakeLinkFile(link.linkTarget);
    const bool isWritten = target.WriteAt(cByteView(text), 0).bytes == text.size();
    SetTimesAndAttributes(target, link, platform::kDosSystem | platform::kDosArchive);
    return isWritten && !target.Close() && Keep(entry, link, folder) ? eCopyResult::Done
                                                                     : eCopyResult::TargetNotWritten;
}

bool cFileCopy::Keep(cNewEntry &entry, const cFSObject &object, const sTargetFolder &folder)
{
    if (!entry.Keep())
        return false;
    // A link has no times yet, and a file server may have dated the file when it was closed. Disks of Windows
    // do not, and their drivers take long for each call.
    if (object.kind == eFsObject::Link || !target_.IsOfWindows())
        folder.folder.SetTimesOf(entry.GetName(), TimesOf(object));
    madeName_ = entry.GetName();
    return true;
}

bool cFileCopy::CopyAppleTwin(const cFSObject &object, const sTargetFolder &folder, const std::string &name,
                              bool hasReplaced)
{
    const _guardchar<char16_t> twin = u"._" + HostToWideText(name);
    const bool isLost = target_.HasLost(folder, twin);
    target_.RememberWritten(folder, twin);
    return CopyAppleStreams(object, folder.folder, name, hasReplaced || isLost,
                            target_.WholePath(folder.PathOf(HostToWideText(name))));
}

// Moves the file to the same path below "$BadFiles".
void cFileCopy::SetBadFileApart(const sTargetFolder &folder, const std::string &name)
{
    sTargetFolder place;
    std::error_code error = target_.EnterFolder(top_, kBadFiles, place);
    for (std::u16string_view way = folder.path; !way.empty() && !error;) {
        const std::u16string_view next = way.substr(0, way.find(u'/'));
        way.remove_prefix(std::min(next.size() + 1, way.size()));
        const sTargetFolder parent = std::move(place);
        error = target_.EnterFolder(parent, next, place);
    }
    if (error)
        return dialogue_.Owner().OnObjectResult(eCopyResult::FolderNotMade, target_.WholePath(place.path), 0,
                                                false);

    const auto move = [&](const std::string &free) { return folder.folder.Rename(name, place.folder, free); };
    _guardchar<char16_t> moved;
    if (target_.MakeUnderFreeName(place, HostToWideText(name), eNumberAt::BeforeExtension, move, moved))
        dialogue_.Owner().OnObjectResult(eCopyResult::FileNotMade, target_.WholePath(place.PathOf(moved)), 0,
                                         true);
}

} // namespace tessaro
