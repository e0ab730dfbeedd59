// The names that recovered objects get on this machine.

#pragma once

#include "base/text/text.h"
#include "fs/core/fs_object.h"

#include <cstdint>
#include <string>

namespace tessaro {

// Who is to keep and open what gets a name. Linux takes nearly all of them as they are. Windows refuses some
// characters, and takes "aux.c" for a device, whatever folder it stands in. Behind a share may be anyone.
enum class eNamesFor { Host, Windows, Anyone };

// A name that they can keep, whatever the disk says: never empty, never a way out of the folder. What has no
// name is named by its id: "object00000042".
_guardchar<char16_t> MakeTargetFileName(std::u16string_view name, uint64_t id,
                                        eNamesFor reader = eNamesFor::Host);
// What to show while the person has not chosen where to save it: nothing is taken from it yet that the target
// may hold.
_guardchar<char16_t> ProposeFileName(std::u16string_view name, uint64_t id);

enum class eNumberAt { BeforeExtension, End };
// "a(1).txt" or "a.txt(1)".
_guardchar<char16_t> NumberedName(std::u16string_view name, unsigned number, eNumberAt place,
                                  eNamesFor reader = eNamesFor::Host);

// The parts of a path: "Photos/2024/a.jpg" is "a.jpg" in "Photos/2024/".
inline std::u16string_view LastNameOf(std::u16string_view path) { return path.substr(path.rfind(u'/') + 1); }
inline _guardchar<char16_t> FolderOf(std::u16string_view path)
{
    return _guardchar<char16_t>(path.substr(0, path.rfind(u'/') + 1));
}

// Under which a file is written until it is whole: "a.txt.partial", then "a.txt.partial1".
std::string PartialName(const std::string &name, unsigned attempt);

// What a link has to say on this machine to lead where it did, when it stands so many folders deep in the
// target. Neither a way from the root of its volume nor one upwards leads out of the target.
std::string MakeLinkTarget(const cFSObject &link, size_t depth, eNamesFor reader = eNamesFor::Host);

} // namespace tessaro
