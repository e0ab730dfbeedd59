/*
 * Keeps settings as trees in memory, one for each section and each backed by a file. A lookup goes
 * from the path to its section, reads the file again if its details differ from those noted, and
 * lays the unsaved changes over what was read. Setting and deleting alter the tree and note the
 * change; saving reads the file once more under a lock file, replays the changes and replaces it.
 * Load must find a folder first, or lookups find nothing. A second class joins two such stores and
 * asks the person's own before the shared one.
 */
#include "base/settings/wy_app_config.h"

#include "base/text/utf8.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <thread>
#include <tuple>
#include <utility>

namespace tessaro {
namespace {

constexpr uint64_t kLargestFile = 16 << 20;

// Takes the first part off a path.
std::string_view TakePart(std::string_view &path)
{
    const size_t slash = path.find('/');
    const std::string_view part = path.substr(0, slash);
    // "a/b" gives "a" and leaves "b". Without a slash nothing is left; npos + 1 would wrap to 0,
    // and loops over the parts would never end.
    path.remove_prefix(slash == path.npos ? path.size() : slash + 1);
    return part;
}

// A file that is not there is an empty one. Nothing when it cannot be read.
std::optional<sConfigNode> ReadFile(const std::string &path, const platform::sFileInfo &info)
{
    if (info.kind == platform::eKind::Missing)
        return sConfigNode();
    std::error_code error;
    if (info.kind != platform::eKind::File || info.size > kLargestFile)
        return std::nullopt;
    const platform::cFile file = platform::cFile::Open(path, platform::cFile::eAccess::Read, error);
    std::vector<uint8_t> bytes(info.size);
    if (error || file.ReadAt(bytes, 0).error)
        return std::nullopt;
    return ReadConfigFile(bytes);
}

bool IsSameFile(const platform::sFileInfo &before, const platform::sFileInfo &now)
{
    return std::tie(before.kind, before.inode, before.modified, before.size) ==
           std::tie(now.kind, now.inode, now.modified, now.size);
}

// Waits until no other program saves to the folder; the turn lasts as long as the answer. The lock is a file
// of its own, for the others are replaced. False when somebody keeps it for good.
bool TakeTurn(const std::string &folder, platform::cFile &turn)
{
    std::error_code error;
    turn = platform::cFile::Create(folder + "/.lock", error);
    for (int tries = 0; turn.TryLock() == std::errc::resource_unavailable_try_again; ++tries) {
        // 1000 waits of 5 ms make about five seconds; after that Save gives up and keeps its
        // changes.
        if (tries == 1000)
            return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return true; // also where the file system knows no locks
}

// Nobody waits for the disk: the window would stand still while a slow one writes. Where the power fails just
// then, only settings are lost.
bool ReplaceFile(const std::string &path, const std::string &content, const std::string &temporary)
{
    // The name of the temporary file is the same for all sections, so the caller must hold the
    // turn. The file is closed before it takes the place of the old one, since an error may show
    // only then.
    std::error_code error;
    platform::cFile file = platform::cFile::Create(temporary, error);
    const std::span bytes(reinterpret_cast<const uint8_t *>(content.data()), content.size());
    const bool isReplaced =
        !error && !file.WriteAt(bytes, 0).error && !file.Close() && !platform::Replace(temporary, path);
    if (!isReplaced)
        platform::RemoveFile(temporary);
    return isReplaced;
}

} // namespace

bool cWYAppConfig::Load(std::u16string_view folderOrName)
{
    const cSafeCriticalSectionAccess access(lock_);
    sections_.clear();
    folder_ = HostPath(folderOrName);
    if (folder_.empty())
        folder_ = HostPath(GetUserAppDataFolder(folderOrName));
    if (platform::InfoOf(folder_).kind != platform::eKind::Folder)
        folder_.clear();
    while (folder_.ends_with('/'))
        folder_.pop_back();
    return !folder_.empty();
}

bool cWYAppConfig::Save()
{
    const cSafeCriticalSectionAccess access(lock_);
    const auto isSaved = [](const auto &entry) { return entry.second.changes.empty(); };
    if (std::ranges::all_of(sections_, isSaved))
        return true;

    platform::cFile turn;
    if (!TakeTurn(folder_, turn))
        return false;
    for (auto &[name, section] : sections_) {
        if (section.changes.empty())
            continue;
        // Reading again here takes in what others have saved since, before our changes are
        // replayed. If we set one value and another program saved a different one meanwhile, the
        // new file holds both.
        if (ReadSection(section) &&
            ReplaceFile(section.path, WriteConfigFile(section.root), folder_ + "/.new")) {
            // A section that failed keeps its changes for the next Save. The details of the new
            // file are noted so that the next lookup does not take our own save for a foreign one.
            section.changes.clear();
            section.file = platform::InfoOf(section.path);
        }
    }
    return std::ranges::all_of(sections_, isSaved);
}

bool cWYAppConfig::Revert()
{
    const cSafeCriticalSectionAccess access(lock_);
    bool isReverted = true;
    for (auto &[name, section] : sections_) {
        // ReadSection replays the section's changes, so they are taken out first; if the file
        // cannot be read, the tree still contains them and the list gets them back.
        std::vector<sChange> changes = std::exchange(section.changes, {});
        if (!changes.empty() && !ReadSection(section)) {
            section.changes = std::move(changes);
            isReverted = false;
        }
    }
    return isReverted;
}

bool cWYAppConfig::HasValue(std::string_view path)
{
    const cSafeCriticalSectionAccess access(lock_);
    return FindNode(path) != nullptr;
}

bool cWYAppConfig::EnumChildren(std::string_view path, const cChildCallback &callback)
{
    const cSafeCriticalSectionAccess access(lock_);
    const sConfigNode *node = FindNode(path);
    if (node == nullptr)
        return false;
    for (auto child = node->children.begin(); child != node->children.end();) {
        // A copy, since the key goes with its node when the callback deletes it or the file is
        // read again.
        const std::string name = child->first;
        if (!callback(name))
            return false;
        // The callback may have changed the settings, and with them every node.
        node = FindNode(path);
        if (node == nullptr || !node->children.contains(name))
            break;
        child = node->children.upper_bound(name);
    }
    return true;
}

std::optional<int64_t> cWYAppConfig::GetInteger(std::string_view path)
{
    const cSafeCriticalSectionAccess access(lock_);
    const sConfigNode *node = FindNode(path);
    if (node == nullptr || node->value.empty() || node->value.size() > 8)
        return std::nullopt;
    std::array<uint8_t, 8> number = {};
    std::ranges::copy(node->value, number.begin());
    return static_cast<int64_t>(cByteView(number).U64(0));
}

std::optional<_guardchar<char16_t>> cWYAppConfig::GetString(std::string_view path)
{
    const std::optional<std::vector<uint8_t>> value = GetBinary(path);
    return value ? std::optional(Utf8ToWideText(cByteView(*value).Text())) : std::nullopt;
}

std::optional<std::vector<uint8_t>> cWYAppConfig::GetBinary(std::string_view path)
{
    const cSafeCriticalSectionAccess access(lock_);
    const sConfigNode *node = FindNode(path);
    // A node without a value of its own gives an empty one, which is not the same as nothing: in
    // cWYAppFullConfig it hides the shared value.
    return node ? std::optional(node->value) : std::nullopt;
}

bool cWYAppConfig::SetBinary(std::string_view path, cByteView value)
{
    const cSafeCriticalSectionAccess access(lock_);
    if (folder_.empty())
        return false;
    Change(path, std::vector<uint8_t>(value.begin(), value.end()));
    return true;
}

bool cWYAppConfig::DeleteValue(std::string_view path)
{
    const cSafeCriticalSectionAccess access(lock_);
    // A section itself cannot be deleted: its change would have an empty path, and ApplyTo would
    // read a value that is not there.
    if (path.find('/') == path.npos || path.ends_with('/') || !FindNode(path))
        return false;
    Change(path, std::nullopt);
    return true;
}

void cWYAppConfig::Change(std::string_view path, std::optional<std::vector<uint8_t>> value)
{
    // "lang/current" finds section "lang" and leaves "current" in path, which is what the change
    // keeps. Applying it at once keeps the tree equal to the file plus the changes.
    sSection &section = FindSection(TakePart(path));
    section.changes.push_back({std::string(path), std::move(value)});
    section.changes.back().ApplyTo(section.root);
}

void cWYAppConfig::sChange::ApplyTo(sConfigNode &root) const
{
    sConfigNode *node = &root;
    for (std::string_view rest = path; !rest.empty();) {
        const std::string name(TakePart(rest));
        if (!value && rest.empty()) {
            node->children.erase(name);
            return;
        }
        node = &node->children[name];
    }
    node->value = *value;
}

const sConfigNode *cWYAppConfig::FindNode(std::string_view path)
{
    if (folder_.empty() || path.empty())
        return nullptr;
    const sSection &section = FindSection(TakePart(path));
    // A lookup adds the section to the map, and its root always exists; without this test any name
    // asked for would seem to be there.
    if (section.file.kind != platform::eKind::File && section.changes.empty())
        return nullptr;
    const sConfigNode *node = &section.root;
    while (!path.empty()) {
        const auto child = node->children.find(TakePart(path));
        if (child == node->children.end())
            return nullptr;
        node = &child->second;
    }
    return node;
}

cWYAppConfig::sSection &cWYAppConfig::FindSection(std::string_view name)
{
    const auto [entry, isNew] = sections_.try_emplace(std::string(name));
    sSection &section = entry->second;
    if (isNew)
        section.path = folder_ + '/' + entry->first;
    // If the reading fails, the old tree and details stay, so the next lookup tries again.
    if (!IsSameFile(section.file, platform::InfoOf(section.path)))
        ReadSection(section);
    return section;
}

bool cWYAppConfig::ReadSection(sSection &section)
{
    // Taken before the reading: if the file is replaced in between, the noted details are out of
    // date and the next lookup reads again.
    const platform::sFileInfo info = platform::InfoOf(section.path);
    std::optional<sConfigNode> root = ReadFile(section.path, info);
    if (!root)
        return false;
    section.root = std::move(*root);
    section.file = info;
    for (const sChange &change : section.changes)
        change.ApplyTo(section.root);
    return true;
}

cWYAppFullConfig::cWYAppFullConfig(std::u16string_view sharedFolder) { shared_.Load(sharedFolder); }

bool cWYAppFullConfig::Save()
{
    shared_.Save();
    return user_.Save();
}

bool cWYAppFullConfig::Revert()
{
    shared_.Revert();
    return user_.Revert();
}

bool cWYAppFullConfig::EnumChildren(std::string_view path, const cChildCallback &callback)
{
    bool goesOn = true;
    // Notes the callback's own answer, because false from the store may also mean that it lacks
    // the path, and then the person's own must still be listed.
    const cChildCallback untilStopped = [&](std::string_view name) { return goesOn = callback(name); };
    const bool hasShared = shared_.EnumChildren(path, untilStopped);
    return goesOn && user_.EnumChildren(path, callback) && hasShared;
}

std::optional<int64_t> cWYAppFullConfig::GetInteger(std::string_view path)
{
    const std::optional<int64_t> own = user_.GetInteger(path);
    // An own value that is empty or longer than 8 bytes is no integer, so the shared one answers.
    return own ? own : shared_.GetInteger(path);
}

std::optional<_guardchar<char16_t>> cWYAppFullConfig::GetString(std::string_view path)
{
    const std::optional<_guardchar<char16_t>> own = user_.GetString(path);
    return own ? own : shared_.GetString(path);
}

std::optional<std::vector<uint8_t>> cWYAppFullConfig::GetBinary(std::string_view path)
{
    const std::optional<std::vector<uint8_t>> own = user_.GetBinary(path);
    return own ? own : shared_.GetBinary(path);
}

bool cWYAppFullConfig::DeleteValue(std::string_view path)
{
    // Done first and kept: && would otherwise skip one of the two when the other fails.
    const bool wasShared = shared_.DeleteValue(path);
    return user_.DeleteValue(path) && wasShared;
}

} // namespace tessaro
