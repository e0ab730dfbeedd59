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

// Nobody's limit is reached before that of the bytes.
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

} // namespace

_guardchar<char16_t> MakeTargetFileName(std::u16string_view name, uint64_t id, eNamesFor reader)
{
    const _guardchar<char16_t> clean =
        ComposeUnicodeText(reader == eNamesFor::Host ? NameForHost(name) : NameForWindows(name));
    return clean.empty() ? FormatWideText(u"object%08lld", id) : Fit(clean, kLongestFileName, reader);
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
    _guardchar<char16_t> written = link.linkTarget;
    if (IsFromWindows(link))
        std::ranges::replace(written, u'\\', u'/');
    const cPath target = TargetPathOf(written, reader);
    const auto staysInside = [depth](const cPath &way) {
        return static_cast<size_t>(std::ranges::count(way, cPath(".."))) <= depth;
    };
    // A ".." behind the name of another link would lead from where that one leads.
    if (target.is_relative() && staysInside(target.lexically_normal()))
        return target.lexically_normal();

    // Of a folder that is copied by itself, the target holds only the last levels.
    const cPath folder =
        TargetPathOf(link.fileSystem->GetObjectPath(link).value_or(u""), reader).parent_path();
    const cPath wanted = ("/" / folder / target).lexically_normal();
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
