// What all parts of the hex viewer share: their texts, their colours, and the way to the files that they
// write.

#pragma once

#include "viewers/hex/data/hex_settings.h"

#include <map>

namespace tessaro {

class sPartRecord;

using cMarkedPositions = std::map<uint64_t, _guardchar<char16_t>>; // with their comments

constexpr uint32_t kHexIconColour = 0x917022;
constexpr uint32_t kHexPaper = 0xFFFFFF;

// For what stands inside a control with a section of its own.
std::u16string_view HexText(int n, std::string_view section = "wyhex::hv");

// Whether these files, all of one folder, may be written. Refuses with a message what is no file, and the
// images that the source is read from. Asks before a file is replaced, and before the source's own disk is
// written to. The source may be null.
bool ConfirmTargets(cChildElement &owner, std::span<const _guardchar<char16_t>> paths,
                    const sPartRecord *source);
// The same for a chooser.
cPathCheck MakePathCheck(const sPartRecord *source);

} // namespace tessaro
