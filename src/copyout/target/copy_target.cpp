#include "copyout/target/copy_target.h"

#include "base/host_files.h"
#include "base/text/letter_case.h"
#include "base/text/utf8.h"
#include "copyout/target/target_checks.h"
#include "platform/places.h"

#include <algorithm>
#include <ranges>

namespace tessaro {
namespace {

// FNV-1a over the letters in lower case. Two paths that share a key cost a needless number behind a name.
uint64_t KeyOf(uint64_t folderKey, std::u16string_view name)
{
    uint64_t key = folderKey ^ 0xCBF29CE484222325;
    for (const char16_t letter : name)
        key = (key ^ FoldCharLower(letter)) * 0x100000001B3;
    return key ^ key >> 32;
}

// The same key as that of its last folder, when that is reached from one folder to the next.
uint64_t KeyOf(std::u16string_view path)
{
    uint64_t key = 0;
    for (const auto name : std::views::split(path, u'/'))
        if (!name.empty())
            key = KeyOf(key, std::u16string_view(name.begin(), name.end()));
    return key;
}

size_t SpellingOf(std::u16string_view name) { return std::hash<std::u16string_view>()(name); }

// Whom the names in an open folder are for. The type of NTFS may be hidden behind that of its driver.
eNamesFor ReaderOf(const platform::cFolder &folder, std::u16string_view path)
{
    if (platform::HoldsNamedStreams(folder.AsFile()))
        return eNamesFor::Windows;
    const auto volume = GetTargetVolumeInfo(path);
    return volume ? volume->namesFor : eNamesFor::Host;
}

} // namespace

_guardchar<char16_t> sTargetFolder::PathOf(std::u16string_view name) const
{
    _guardchar<char16_t> whole;
    whole.reserve(path.size() + 1 + name.size());
    whole.append(path).append(path.empty() ? u"" : u"/").append(name);
    return whole;
}

size_t sTargetFolder::GetDepth() const
{
    return path.empty() ? 0 : static_cast<size_t>(std::ranges::count(path, u'/')) + 1;
}

std::error_code MakePartialFile(const platform::cFolder &folder, const std::string &name,
                                platform::cFile &file, std::string &partialName)
{
    std::error_code error = std::make_error_code(std::errc::file_exists);
    if (folder.InfoOf(name).kind != platform::eKind::Missing)
        return error;
    for (unsigned attempt = 0; error == std::errc::file_exists; ++attempt) {
        partialName = PartialName(name, attempt);
        file = folder.MakeFile(partialName, error);
    }
    return error;
}

cCopyTarget::cCopyTarget(_guardchar<char16_t> path, std::string mountPath)
    : path_(std::move(path)), mountPath_(std::move(mountPath))
{
    if (mountPath_.empty())
        MoveTo(path_);
}

void cCopyTarget::MoveTo(_guardchar<char16_t> path)
{
    path_ = std::move(path);
    const auto fileSystem = platform::FileSystemOf(HostPath(path_));
    mountPath_ = fileSystem ? fileSystem->mountPath : "";
}

_guardchar<char16_t> cCopyTarget::WholePath(std::u16string_view pathInTarget) const
{
    _guardchar<char16_t> whole;
    whole.reserve(path_.size() + 1 + pathInTarget.size());
    whole.append(path_);
    if (!pathInTarget.empty())
        whole.append(path_.ends_with(u'/') ? u"" : u"/").append(pathInTarget);
    return whole;
}

bool cCopyTarget::IsDiskThere() const
{
    const auto fileSystem = platform::FileSystemOf(HostPath(path_));
    return fileSystem && (mountPath_.empty() || fileSystem->mountPath == mountPath_);
}

std::error_code cCopyTarget::Open(sTargetFolder &folder)
{
    const std::string host = HostPath(path_);
    if (!IsDiskThere())
        return std::make_error_code(std::errc::no_such_device);

    const bool isMissing = GetPathKind(path_) == ePathKind::Missing;
    std::error_code error;
    if (isMissing && !EnsureFolderPath(path_))
        return std::make_error_code(std::errc::no_such_file_or_directory);
    folder = {platform::cFolder::Open(host, error), {}, KeyOf(path_), isMissing};
    if (!error) {
        namesFor_ = ReaderOf(folder.folder, path_);
        NoteNamesIn(folder);
    }
    return error;
}

// What it holds when the copy comes there.
void cCopyTarget::NoteNamesIn(const sTargetFolder &folder)
{
    if (!IsOfWindows() || folder.isMade || !noted_.insert(folder.key).second)
        return;
    for (const std::string &name : folder.folder.Names()) {
        const std::u16string wide = HostToWideText(name);
        spellings_.emplace(KeyOf(folder.key, wide), SpellingOf(wide));
    }
}

bool cCopyTarget::IsStillAt(const sTargetFolder &folder) const { return folder.folder.IsAt(HostPath(path_)); }

std::error_code cCopyTarget::EnterFolder(const sTargetFolder &parent, std::u16string_view name,
                                         sTargetFolder &folder, eExisting existing)
{
    folder = {};
    const auto enter = [&](const std::string &host) {
        std::error_code error;
        folder.folder = parent.folder.MakeFolder(host, error);
        folder.isMade = !error;
        if (error == std::errc::file_exists && existing == eExisting::Enter) {
            folder.folder = parent.folder.OpenFolder(host, error);
            if (error == std::errc::not_a_directory || error == std::errc::too_many_symbolic_link_levels)
                error = std::make_error_code(std::errc::file_exists);
        }
        return error;
    };
    _guardchar<char16_t> entered;
    const std::error_code error = MakeUnderFreeName(parent, name, eNumberAt::End, enter, entered);
    folder.path = parent.PathOf(entered);
    folder.key = KeyOf(parent.key, entered);
    if (!error)
        NoteNamesIn(folder);
    return error;
}

std::error_code cCopyTarget::Make(const sTargetFolder &folder, std::u16string_view name, const cMake &make)
{
    if (IsOfWindows()) {
        const size_t spelling = SpellingOf(name);
        if (spellings_.emplace(KeyOf(folder.key, name), spelling).first->second != spelling)
            return std::make_error_code(std::errc::file_exists);
    }
    return make(WideToHostText(name));
}

std::error_code cCopyTarget::MakeUnderFreeName(const sTargetFolder &folder, std::u16string_view name,
                                               eNumberAt place, const cMake &make, _guardchar<char16_t> &made)
{
    made = name;
    const std::error_code error = Make(folder, name, make);
    return error == std::errc::file_exists ? MakeNumbered(folder, name, place, make, made) : error;
}

std::error_code cCopyTarget::MakeNumbered(const sTargetFolder &folder, std::u16string_view name,
                                          eNumberAt place, const cMake &make, _guardchar<char16_t> &made)
{
    // Thousands of files may want one name, so their next number is remembered. A folder is looked for from 1
    // on, because the copy may have made it before.
    unsigned from = 0;
    unsigned &highest = place == eNumberAt::End ? from : numbers_[KeyOf(folder.key, name)];
    std::error_code error;
    do {
        made = NumberedName(name, ++highest, place, namesFor_);
        error = Make(folder, made, make);
    } while (error == std::errc::file_exists);
    return error;
}

bool cCopyTarget::HasWritten(const sTargetFolder &folder, std::u16string_view name) const
{
    return written_.contains(KeyOf(folder.key, name));
}

void cCopyTarget::RememberWritten(const sTargetFolder &folder, std::u16string_view name)
{
    written_.insert(KeyOf(folder.key, name));
}

void cCopyTarget::RememberLost(std::u16string_view pathInTarget)
{
    const uint64_t key = KeyOf(WholePath(pathInTarget));
    written_.erase(key);
    lost_.insert(key);
}

bool cCopyTarget::HasLost(const sTargetFolder &folder, std::u16string_view name) const
{
    const uint64_t key = KeyOf(folder.key, name);
    return lost_.contains(key) && !written_.contains(key);
}

} // namespace tessaro
