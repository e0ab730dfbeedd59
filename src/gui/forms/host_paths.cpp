#include "gui/forms/host_paths.h"

#include "base/guards/aside.h"
#include "base/text/format.h"
#include "gui/forms/custom_form.h"
#include "gui/forms/new_folder_name_req_form.h"
#include "gui/language/language.h"
#include "platform/places.h"

namespace tessaro {
namespace {

using eOutcome = sNewFolder::eOutcome;

constexpr std::chrono::seconds kPatience{2}; // what comes after it is reported as a failure

_guardchar<char16_t> Joined(std::u16string_view folder, std::u16string_view name)
{
    _guardchar<char16_t> path(folder);
    if (!path.empty() && !path.ends_with(u'/'))
        path += u'/';
    return path += name;
}

eOutcome CreateIfMissing(cChildElement &owner, const _guardchar<char16_t> &path, const cPathCheck &mayWrite)
{
    // Where nothing answers, the check would wait for good.
    const std::optional<ePathKind> kind = ProbePath(path, kPatience);
    if (!kind)
        return eOutcome::Failed;
    switch (*kind) {
    case ePathKind::Missing:
        break;
    case ePathKind::File:
        return eOutcome::IsFile;
    case ePathKind::Folder:
        return eOutcome::IsFolder;
    default:
        return eOutcome::IsOther;
    }
    if (mayWrite && !mayWrite(owner, path))
        return eOutcome::Cancelled;
    return CallAside([path] { return CreateFolder(path); }, kPatience).value_or(false) ? eOutcome::Created
                                                                                       : eOutcome::Failed;
}

} // namespace

cFolderListing ListPlaces()
{
    const cLangStringTable &texts = *FindLangSection("wyom::places");
    cFolderListing places;
    places.ListHostPlaces({texts.GetString(0), texts.GetString(1), texts.GetString(2), texts.GetString(3),
                           texts.GetString(4), texts.GetString(5), texts.GetString(6), texts.GetString(7)});
    return places;
}

std::vector<sPathSegment> SplitPath(std::u16string_view path)
{
    std::vector<sPathSegment> segments;
    if (path.starts_with(u'/'))
        segments.push_back({u"/", u"/"});
    for (size_t at = path.find_first_not_of(u'/'); at != path.npos;) {
        const size_t end = std::min(path.find(u'/', at), path.size());
        segments.push_back(
            {_guardchar<char16_t>(path.substr(at, end - at)), _guardchar<char16_t>(path.substr(0, end))});
        at = path.find_first_not_of(u'/', end);
    }
    return segments;
}

_guardchar<char16_t> ResolveTypedPath(std::u16string_view text, std::u16string_view folder)
{
    const _guardchar<char16_t> typed = NormalizeEnvPath(text);
    const _guardchar<char16_t> whole = typed.starts_with(u'/') ? typed : Joined(folder, typed);
    if (!whole.starts_with(u'/'))
        return {};
    _guardchar<char16_t> path;
    for (const sPathSegment &segment : SplitPath(whole)) {
        if (segment.name == u"..")
            path = path == u"/" ? path : GetFolderOfPath(path);
        else if (segment.name != u".")
            path = Joined(path, segment.name);
    }
    return path;
}

_guardchar<char16_t> GetFolderOfPath(std::u16string_view path)
{
    const std::vector<sPathSegment> segments = SplitPath(path);
    return segments.size() < 2 ? u"" : segments[segments.size() - 2].path;
}

std::u16string_view GetFolderNotFoundText() { return FindLangSection("wyom::folderchoose")->GetString(8); }

std::chrono::seconds PatienceWith(std::u16string_view path)
{
    return std::chrono::seconds(platform::IsOnDisk(HostPath(path)) ? 30 : 2);
}

std::optional<ePathKind> ProbePath(std::u16string_view path, std::chrono::milliseconds patience)
{
    return CallAside([own = _guardchar<char16_t>(path)] { return GetPathKind(own); }, patience);
}

void OpenForPerson(cChildElement &owner, std::u16string_view pathOrAddress)
{
    constexpr int kNotOpened = 7;
    const _guardchar<char16_t> what(pathOrAddress);
    if (!CallAside([what] { return ShellOpenFile(what); }, kPatience).value_or(false))
        cCustomForm::ShowInformation(
            owner, FormatWideText(FindLangSection("wyom::messages")->GetString(kNotOpened), what));
}

sNewFolder AskAndCreateFolder(cChildElement &owner, const _guardchar<char16_t> &parent,
                              const cPathCheck &mayWrite)
{
    _guardchar<char16_t> name;
    if (!cNewFolderNameReqForm::AskNewFolderName(owner, name))
        return {eOutcome::Cancelled};
    if (name == u"." || name == u".." || name.find_first_of(u"/\\") != name.npos)
        return {eOutcome::Failed};
    const _guardchar<char16_t> path = Joined(parent, name);
    return {CreateIfMissing(owner, path, mayWrite), path};
}

} // namespace tessaro
