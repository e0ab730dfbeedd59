#include "copyout/target/target_names.h"

#include "base/host_files.h"
#include "base/text/format.h"
#include "base/text/misleading.h"
#include "base/text/unicode_composition.h"
#include "base/text/utf8.h"
#include "copyout/source_facts.h"

#include <algorithm>
#include <filesystem>

namespace tessaro {
namespace {

using cPath = std::filesystem::path;

constexpr std::u16string_view kDevicesOfWindows = u"CON;PRN;AUX;NUL;COM1;COM2;COM3;COM4;COM5;COM6;COM7;COM8;"
                                                  u"COM9;LPT1;LPT2;LPT3;LPT4;LPT5;LPT6;LPT7;LPT8;LPT9";

// Disks for Windows count the characters of a name, the file systems that only Linux reads count its bytes.
_guardchar<char16_t> Fit(std::u16string_view name, size_t most, eNamesFor reader)
{
    return FitFileName(name, most, reader == eNamesFor::Windows ? eCounted::Characters : eCounted::Bytes);
}

// Only '/' parts a path, and "." and ".." are no names.
_guardchar<char16_t> NameForHost(std::u16string_view name)
{
    if (name == u"." || name == u"..")
        return {};
    _guardchar<char16_t> kept(name);
    std::ranges::replace(kept, u'/', u'=');
    std::ranges::replace_if(kept, IsMisleading, u' ');
    return kept;
}

_guardchar<char16_t> NameForWindows(std::u16string_view name)
{
    _guardchar<char16_t> clean = SanitizeFileName(name);
    const size_t stem = std::min(clean.find(u'.'), clean.size());
    if (stem > 0 && MatchesAnyPattern(clean.substr(0, stem), kDevicesOfWindows))
        clean.insert(stem, 1, u'_');
    return clean;
}

_guardchar<char16_t> UncutName(std::u16string_view name, uint64_t id, eNamesFor reader)
{
    const _guardchar<char16_t> clean =
        ComposeUnicodeText(reader == eNamesFor::Host ? NameForHost(name) : NameForWindows(name));
    return clean.empty() ? FormatWideText(u"object%08lld", id) : clean;
}

// With every name as the copy writes it.
cPath TargetPathOf(std::u16string_view path, eNamesFor reader)
{
    cPath onHost(path.starts_with(u'/') ? "/" : "");
    while (!path.empty()) {
        const std::u16string_view name = path.substr(0, path.find(u'/'));
        path.remove_prefix(std::min(name.size() + 1, path.size()));
        if (!name.empty())
            onHost /= WideToHostText(name == u"." || name == u".." ? _guardchar<char16_t>(name)
                                                                   : MakeTargetFileName(name, 0, reader));
    }
    return onHost;
}

bool HasWayUp(std::u16string_view path)
{
    return (u'/' + _guardchar<char16_t>(path) + u'/').find(u"/../") != path.npos;
}

bool GoesUpBehindName(std::u16string_view path)
{
    return HasWayUp(path.substr(std::min(path.find_first_not_of(u"./"), path.size())));
}

_guardchar<char16_t> WrittenIn(const cFSObject &link)
{
    _guardchar<char16_t> path = link.linkTarget;
    if (IsFromWindows(link))
        std::ranges::replace(path, u'\\', u'/');
    return path;
}

// Where the link in a folder leads. In "current/../shared" the ".." goes up from where "current" leads, which
// may be a link itself. Such a way is followed on the source, and comes back as one from the root of the
// volume.
_guardchar<char16_t> PathBehind(const cFSObject &link, std::u16string_view folder)
{
    // Linux follows no longer ways. They were made up to take long.
    constexpr int kMostLookUps = 40;
    constexpr size_t kLongestPath = 4096;
    _guardchar<char16_t> left = WrittenIn(link);
    if (left.size() > kLongestPath || !HasWayUp(left))
        return left;

    _guardchar<char16_t> way(folder); // ends with '/', and has no links
    for (int lookUps = 0; HasWayUp(left);) {
        if (left.starts_with(u'/'))
            way = u"/";
        left.erase(0, left.find_first_not_of(u'/'));
        const _guardchar<char16_t> name = left.substr(0, left.find(u'/'));
        left.erase(0, left.find_first_not_of(u'/', name.size()));
        if (name == u"..") {
            way = way == u"/" ? way : FolderOf(std::u16string_view(way).substr(0, way.size() - 1));
        } else if (name != u".") {
            const auto object =
                lookUps++ < kMostLookUps ? link.fileSystem->FindObjectByPath(way + name, 0) : std::nullopt;
            if (object && object->kind == eFsObject::Link &&
                object->linkTarget.size() + left.size() < kLongestPath)
                left = WrittenIn(*object) + u'/' + left;
            else
                way += name + u'/';
        }
    }
    return way + left;
}

} // namespace

_guardchar<char16_t> MakeTargetFileName(std::u16string_view name, uint64_t id, eNamesFor reader)
{
    return Fit(UncutName(name, id, reader), kLongestFileName, reader);
}

_guardchar<char16_t> ProposeFileName(std::u16string_view name, uint64_t id)
{
    return UncutName(name, id, eNamesFor::Host);
}

_guardchar<char16_t> NumberedName(std::u16string_view name, unsigned number, eNumberAt place,
                                  eNamesFor reader)
{
    const _guardchar<char16_t> mark = FormatWideText(u"(%u)", number);
    _guardchar<char16_t> numbered = Fit(name, kLongestFileName - mark.size(), reader);
    const size_t dot = place == eNumberAt::End ? numbered.npos : numbered.rfind(u'.');
    return numbered.insert(std::min(dot, numbered.size()), mark);
}

std::string PartialName(const std::string &name, unsigned attempt)
{
    const std::string mark = ".partial" + (attempt == 0 ? "" : std::to_string(attempt));
    const size_t room = kLongestFileName - mark.size();
    return (name.size() <= room ? name : WideToHostText(FitFileName(HostToWideText(name), room))) + mark;
}

std::string MakeLinkTarget(const cFSObject &link, size_t depth, eNamesFor reader)
{
    const auto staysInside = [depth](const cPath &way) {
        return static_cast<size_t>(std::ranges::count(way, cPath(".."))) <= depth;
    };
    const _guardchar<char16_t> written = WrittenIn(link);
    if (!GoesUpBehindName(written)) {
        // Such a way leads out of no folder that it comes through, whatever links there are: each begins
        // where it stands, goes no higher than the target, and then only down.
        const cPath target = TargetPathOf(written, reader).lexically_normal();
        if (target.is_relative() && staysInside(target))
            return target;
    }

    // Some file systems search all folders above for the path: most links do without.
    const _guardchar<char16_t> folderPath = FolderOf(link.fileSystem->GetObjectPath(link).value_or(u"/"));
    // Of a folder that is copied by itself, the target holds only the last levels.
    const cPath folder = TargetPathOf(folderPath, reader);
    const cPath wanted = (folder / TargetPathOf(PathBehind(link, folderPath), reader)).lexically_normal();
    const cPath way = wanted.lexically_relative(folder);
    if (!way.empty() && staysInside(way))
        return way;
    // It leads to what is not copied along: the target stands for the root.
    cPath fromTarget = ".";
    for (size_t level = 0; level < depth; ++level)
        fromTarget /= "..";
    return (fromTarget / wanted.relative_path()).lexically_normal();
}

} // namespace tessaro
