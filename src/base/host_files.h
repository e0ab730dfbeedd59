// The files and folders of the machine the program runs on, by the program's own names: wide texts with '/'.

#pragma once

#include "base/date_time.h"
#include "base/text/text.h"
#include "platform/files.h"

#include <cstdint>
#include <vector>

namespace tessaro {
namespace platform {
struct sMountedPlace;
}

// The path as the host knows it; "", which it knows no file by, unless it begins with '/' or '.': a bare name
// is a mistake and must not become a file wherever the program happens to run.
std::string HostPath(std::u16string_view path);

// A path as people type or paste it: without quotes around it and blanks behind it, and with '/' for '\\'.
_guardchar<char16_t> NormalizeEnvPath(std::u16string_view path);

enum class ePathKind {
    Missing, // or out of reach
    File,
    Folder,
    Device, // anything else, such as a link that leads nowhere
    Drive,  // this and the next two only among the places
    HomeFolder,
    OfflineDrive, // a network mount that does not answer
};
ePathKind GetPathKind(std::u16string_view path);

// True when the folder is there now.
bool CreateFolder(std::u16string_view path);
// The same, with all the folders that it stands in.
bool EnsureFolderPath(std::u16string_view path);
// Devices do not count. False when it cannot be listed.
bool IsFolderEmpty(std::u16string_view path);

// Unix times in local time, of a file or folder; unknown ones stay as they are. False when both are unknown.
bool SetFileTimes(std::u16string_view path, uint32_t modified, uint32_t accessed);
// What platform::cFile::SetTimes takes for them.
platform::sFileTimes FileTimesFromLocal(uint32_t modified, uint32_t accessed);

// Opens a file, a folder or an address with the person's own program for it.
bool ShellOpenFile(std::u16string_view pathOrAddress);

// Whether a name matches a pattern in which '?' is any character and '*' any run of them, whatever their
// case. Every name matches an empty pattern.
bool WildcardMatch(std::u16string_view name, std::u16string_view pattern);
// The same for any of several patterns with ';' between them.
bool MatchesAnyPattern(std::u16string_view name, std::u16string_view patterns);

// A name that any system takes, from that of a recovered file. Empty when nothing is left of it.
_guardchar<char16_t> SanitizeFileName(std::u16string_view name);

// The name cut to what a file system can keep, before its extension. Those of Linux count the bytes of UTF-8,
// those of Windows the characters of UTF-16. Who adds something to a name cuts it first, to leave room for
// that.
constexpr size_t kLongestFileName = 255;
enum class eCounted { Bytes, Characters };
_guardchar<char16_t> FitFileName(std::u16string_view name, size_t most = kLongestFileName,
                                 eCounted counted = eCounted::Bytes);

struct sFolderEntry {
    _guardchar<char16_t> name;             // of a place: its path
    _guardchar<char16_t> displayText = {}; // of a place
    uint64_t size = 0;
    ePathKind kind = ePathKind::Missing;
    bool isHidden = false;
    cDateTime modified = {}; // local time
};

// How places are named. The patterns take, as far as they apply, the label, the path, the size in gigabytes,
// and the address of a network share.
struct sPlaceTexts {
    std::u16string_view home = u"Home folder";
    std::u16string_view labelledDisk = u"%s (%s, %.02fGB fixed drive)";
    std::u16string_view disk = u"Fixed disk %s (%.02fGB)";
    std::u16string_view share = u"%s (%.02fGB on %s)";
    std::u16string_view offlineShare = u"%s (%s - Offline)";
    std::u16string_view optical = u"CD/DVD drive %s";
    std::u16string_view memory = u"RAM drive %s";
    std::u16string_view other = u"Disk %s";
};
// "Photos (/media/me/Photos, 465.76GB fixed drive)"
_guardchar<char16_t> DescribePlace(const platform::sMountedPlace &place, const sPlaceTexts &texts = {});

// What a folder holds, in the order of the names; or the places that a person can choose from.
class cFolderListing {
public:
    bool List(std::u16string_view path);
    // The home folder, then every drive: what is mounted where files can be kept.
    void ListHostPlaces(const sPlaceTexts &texts = {});

    // Empty for the places.
    const _guardchar<char16_t> &GetFolder() const { return folder_; }
    const std::vector<sFolderEntry> &GetEntries() const { return entries_; }
    _guardchar<char16_t> GetEntryPath(const sFolderEntry &entry) const;

private:
    _guardchar<char16_t> folder_;
    std::vector<sFolderEntry> entries_;
};

// The folder of that name for the person's settings, which is made if need be, and the one for everybody's,
// which an administrator makes. With a '/' at the end; "" when there is none.
_guardchar<char16_t> GetUserAppDataFolder(std::u16string_view name);
_guardchar<char16_t> GetSharedAppDataFolder(std::u16string_view name);

} // namespace tessaro
