#include "base/host_files.h"

#include "base/text/format.h"
#include "base/text/letter_case.h"
#include "base/text/masks.h"
#include "base/text/misleading.h"
#include "base/text/utf8.h"
#include "platform/machine.h"
#include "platform/places.h"

#include <algorithm>

namespace tessaro {
namespace {

ePathKind KindOf(const platform::sFileInfo &info)
{
    switch (info.kind) {
    case platform::eKind::Missing:
        return ePathKind::Missing;
    case platform::eKind::File:
        return ePathKind::File;
    case platform::eKind::Folder:
        return ePathKind::Folder;
    case platform::eKind::Link:
    case platform::eKind::Device:
        break;
    }
    return ePathKind::Device;
}

_guardchar<char16_t> SettingsFolderIn(const std::string &folder, std::u16string_view name)
{
    return HostToWideText(folder) + u"/Kestrune/" + _guardchar<char16_t>(name) + u'/';
}

} // namespace

std::string HostPath(std::u16string_view path)
{
    const bool isPath = path.starts_with(u'/') || path.starts_with(u'.');
    if (!isPath || path.find(u'\0') != path.npos)
        return {};
    return WideToHostText(path);
}

_guardchar<char16_t> NormalizeEnvPath(std::u16string_view path)
{
    if (path.starts_with(u'"'))
        path.remove_prefix(1);
    _guardchar<char16_t> normal(path.substr(0, path.find_last_not_of(u" \"") + 1));
    std::ranges::replace(normal, u'\\', u'/');
    return normal;
}

ePathKind GetPathKind(std::u16string_view path)
{
    const std::string host = HostPath(path);
    const ePathKind kind = KindOf(platform::InfoOf(host));
    return kind != ePathKind::Missing ? kind : KindOf(platform::InfoOfLink(host));
}

bool CreateFolder(std::u16string_view path)
{
    return !platform::CreateFolder(HostPath(path)) || GetPathKind(path) == ePathKind::Folder;
}

bool EnsureFolderPath(std::u16string_view path)
{
    for (size_t slash = path.find(u'/', 1); slash != path.npos; slash = path.find(u'/', slash + 1))
        if (!CreateFolder(path.substr(0, slash)))
            return false;
    return CreateFolder(path);
}

bool IsFolderEmpty(std::u16string_view path)
{
    std::vector<platform::sListedFile> files;
    return !platform::ListFolder(HostPath(path), files) && std::ranges::all_of(files, [](const auto &file) {
        return file.info.kind == platform::eKind::Device;
    });
}

bool SetFileTimes(std::u16string_view path, uint32_t modified, uint32_t accessed)
{
    const platform::sFileTimes times = FileTimesFromLocal(modified, accessed);
    std::error_code error;
    return (times.modified || times.accessed) &&
           !platform::cFile::Open(HostPath(path), platform::cFile::eAccess::Read, error).SetTimes(times);
}

platform::sFileTimes FileTimesFromLocal(uint32_t modified, uint32_t accessed)
{
    const auto utc = [](uint32_t local) -> std::optional<int64_t> {
        if (local == 0 || local == kNoTime)
            return std::nullopt;
        return UnixTimeLocalToUtc(local);
    };
    return {utc(modified), utc(accessed)};
}

bool ShellOpenFile(std::u16string_view pathOrAddress)
{
    return platform::OpenForPerson(WideToHostText(pathOrAddress));
}

bool WildcardMatch(std::u16string_view name, std::u16string_view pattern)
{
    return pattern.empty() || MatchMask(pattern, name, eCase::Ignore);
}

bool MatchesAnyPattern(std::u16string_view name, std::u16string_view patterns)
{
    if (patterns.empty())
        return true;
    while (!patterns.empty()) {
        const size_t end = std::min(patterns.find(u';'), patterns.size());
        if (WildcardMatch(name, patterns.substr(0, end)))
            return true;
        patterns.remove_prefix(std::min(end + 1, patterns.size()));
    }
    return false;
}

_guardchar<char16_t> SanitizeFileName(std::u16string_view name)
{
    constexpr std::u16string_view kRefused = u"\"*/<>:|?\\";
    constexpr std::u16string_view kInstead = u"'@===__~-";

    _guardchar<char16_t> clean(name);
    for (char16_t &character : clean) {
        if (IsMisleading(character) || character == u'\uFFFF')
            character = u' ';
        else if (const size_t refused = kRefused.find(character); refused != kRefused.npos)
            character = kInstead[refused];
    }
    // Together, or ".. " would become the folder above.
    clean.resize(clean.find_last_not_of(u". ") + 1);
    clean.erase(0, clean.find_first_not_of(u' '));
    return clean;
}

_guardchar<char16_t> FitFileName(std::u16string_view name, size_t most, eCounted counted)
{
    const auto lengthOf = [counted](std::u16string_view text) {
        return counted == eCounted::Bytes ? WideToHostText(text).size() : text.size();
    };
    size_t length = lengthOf(name);
    if (length <= most)
        return _guardchar<char16_t>(name);

    constexpr size_t kLongestExtension = 16; // what follows the last dot of a sentence is none
    const size_t dot = name.rfind(u'.');
    const bool hasExtension = dot != name.npos && dot != 0 && name.size() - dot <= kLongestExtension;
    std::u16string_view stem = name.substr(0, hasExtension ? dot : name.size());
    const std::u16string_view extension = name.substr(stem.size());
    while (length > most && !stem.empty()) {
        const bool isPair = // of surrogates
            stem.size() > 1 && (stem.end()[-2] & 0xFC00) == 0xD800 && (stem.back() & 0xFC00) == 0xDC00;
        const size_t last = stem.size() - (isPair ? 2 : 1);
        length -= lengthOf(stem.substr(last));
        stem = stem.substr(0, last);
    }
    // Windows opens no name that ends with a blank or a dot.
    if (const size_t end = stem.find_last_not_of(u". "); end != stem.npos)
        stem = stem.substr(0, end + 1);
    return _guardchar<char16_t>(stem).append(extension);
}

_guardchar<char16_t> DescribePlace(const platform::sMountedPlace &place, const sPlaceTexts &texts)
{
    using eKind = platform::sMountedPlace::eKind;
    const std::u16string path = HostToWideText(place.path);
    const double gigabytes = static_cast<double>(place.size / 10737418) * 0.01;
    switch (place.kind) {
    case eKind::Fixed:
        if (place.label.empty())
            return FormatWideText(texts.disk, path, gigabytes);
        return FormatWideText(texts.labelledDisk, HostToWideText(place.label), path, gigabytes);
    case eKind::Network: {
        const std::u16string name = place.label.empty() ? path : HostToWideText(place.label);
        if (place.isOffline)
            return FormatWideText(texts.offlineShare, name, HostToWideText(place.source));
        return FormatWideText(texts.share, name, gigabytes, HostToWideText(place.source));
    }
    case eKind::Optical:
        return FormatWideText(texts.optical, path);
    case eKind::Memory:
        return FormatWideText(texts.memory, path);
    case eKind::Removable:
        break;
    }
    return FormatWideText(texts.other, path);
}

bool cFolderListing::List(std::u16string_view path)
{
    entries_.clear();
    std::vector<platform::sListedFile> files;
    if (platform::ListFolder(HostPath(path), files))
        return false;
    folder_ = path;
    for (const platform::sListedFile &file : files) {
        const uint32_t modified = UnixTimeUtcToLocal(UnixTimeFromSeconds(file.info.modified));
        entries_.push_back({.name = HostToWideText(file.name),
                            .displayText = {},
                            .size = file.info.size,
                            .kind = KindOf(file.info),
                            .isHidden = file.isHidden,
                            .modified = modified == 0 ? cDateTime() : UnixTimeToDateTime(modified)});
    }
    std::ranges::sort(entries_, [](const sFolderEntry &a, const sFolderEntry &b) {
        const std::strong_ordering order = CompareWideTextNoCase(a.name, b.name);
        return order != 0 ? order < 0 : a.name < b.name;
    });
    return true;
}

void cFolderListing::ListHostPlaces(const sPlaceTexts &texts)
{
    folder_.clear();
    entries_.clear();
    if (const std::string &home = platform::HomeFolder(); !home.empty())
        entries_.push_back({.name = HostToWideText(home),
                            .displayText = _guardchar<char16_t>(texts.home),
                            .kind = ePathKind::HomeFolder});
    for (const platform::sMountedPlace &place : platform::MountedPlaces())
        entries_.push_back({.name = HostToWideText(place.path),
                            .displayText = DescribePlace(place, texts),
                            .size = place.size,
                            .kind = place.isOffline ? ePathKind::OfflineDrive : ePathKind::Drive});
}

_guardchar<char16_t> cFolderListing::GetEntryPath(const sFolderEntry &entry) const
{
    if (folder_.empty() || folder_.ends_with(u'/'))
        return folder_ + entry.name;
    return folder_ + u'/' + entry.name;
}

_guardchar<char16_t> GetUserAppDataFolder(std::u16string_view name)
{
    const _guardchar<char16_t> folder = SettingsFolderIn(platform::SettingsFolder(), name);
    return !name.empty() && EnsureFolderPath(folder) ? folder : u"";
}

_guardchar<char16_t> GetSharedAppDataFolder(std::u16string_view name)
{
    const _guardchar<char16_t> folder = SettingsFolderIn(platform::SharedSettingsFolder(), name);
    return GetPathKind(folder) == ePathKind::Folder ? folder : u"";
}

} // namespace tessaro
