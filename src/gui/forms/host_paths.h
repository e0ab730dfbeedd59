// What both choosers do with the paths of this machine. None of it keeps the window waiting for long: a
// network mount whose server is gone never answers.

#pragma once

#include "base/host_files.h"
#include "gui/core/child_element.h"

#include <chrono>
#include <functional>

namespace tessaro {

// Whether something may be written at a path, which is not so on the disk that is being recovered. It may ask
// the person, before the element. An empty one agrees to all.
using cPathCheck = std::function<bool(cChildElement &asker, std::u16string_view path)>;

inline constexpr size_t kLongestTypedPath = 0x8000;

inline std::u16string_view GetShownName(const sFolderEntry &entry)
{
    return entry.displayText.empty() ? entry.name : entry.displayText;
}
// A folder, or one of the places.
inline bool LeadsToFolder(const sFolderEntry &entry)
{
    return entry.kind != ePathKind::Missing && entry.kind != ePathKind::File &&
           entry.kind != ePathKind::Device;
}

// The places that this machine has, named in the language of the interface.
cFolderListing ListPlaces();

// "/a/b" consists of {"/", "/"}, {"a", "/a"} and {"b", "/a/b"}.
struct sPathSegment {
    _guardchar<char16_t> name;
    _guardchar<char16_t> path;
};
std::vector<sPathSegment> SplitPath(std::u16string_view path);

// Where a text leads that is typed while a folder is shown, without "." and "..". Empty when it does not
// begin at the root and there is no folder.
_guardchar<char16_t> ResolveTypedPath(std::u16string_view text, std::u16string_view folder = {});
// The folder that it stands in; empty for the root and for a bare name.
_guardchar<char16_t> GetFolderOfPath(std::u16string_view path);

// What to say when a typed path leads to none.
std::u16string_view GetFolderNotFoundText();

// How long to wait for an answer about a place: a disk may have to spin up, which takes large ones half a
// minute, and a network that is gone never answers.
std::chrono::seconds PatienceWith(std::u16string_view path);

// Nothing when the answer does not come in time.
std::optional<ePathKind> ProbePath(std::u16string_view path,
                                   std::chrono::milliseconds patience = std::chrono::milliseconds{250});

// As the person's desktop does it. Where that fails, a message says where to look.
void OpenForPerson(cChildElement &owner, std::u16string_view pathOrAddress);

struct sNewFolder {
    enum class eOutcome { Cancelled, Created, Failed, IsFile, IsFolder, IsOther };

    eOutcome outcome;
    _guardchar<char16_t> path{};
};
// Asks for a name and creates that folder, if it may. It fails for a name that would lead out of `parent`.
sNewFolder AskAndCreateFolder(cChildElement &owner, const _guardchar<char16_t> &parent,
                              const cPathCheck &mayWrite);

} // namespace tessaro
