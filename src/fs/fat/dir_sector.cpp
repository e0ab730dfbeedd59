#include "fs/fat/dir_sector.h"

#include "fs/fat/dir_entry.h"
#include "io/base_io.h"

#include <algorithm>
#include <utility>

namespace tessaro {
namespace {

bool IsFilledWith(cByteView bytes, uint8_t value)
{
    return std::ranges::all_of(bytes, [value](uint8_t byte) { return byte == value; });
}

// Devices without a clock leave both zero.
bool IsPossibleTime(uint16_t date, uint16_t time)
{
    if (date == 0)
        return time == 0;
    const int month = date >> 5 & 15;
    return (date & 31) != 0 && month >= 1 && month <= 12 && (time & 31) <= 29 && (time >> 5 & 63) <= 59 &&
           time >> 11 <= 23;
}

bool HasPossibleTimes(cByteView entry)
{
    const uint16_t created = entry.U16(16);
    return IsPossibleTime(entry.U16(24), entry.U16(22)) &&
           (created == 0 || created == 0xFFFF || IsPossibleTime(created, entry.U16(14)));
}

// Spaces fill a field up, so nothing follows them.
bool IsPadded(std::string_view field)
{
    const size_t end = std::min(field.find(' '), field.size());
    return field.find_first_not_of(' ', end) == std::string_view::npos;
}

bool HasNameCharacters(std::string_view field)
{
    constexpr std::string_view kForbidden = "\"*+,./:;<=>?";
    return std::ranges::none_of(field, [kForbidden](char character) {
        return static_cast<uint8_t>(character) < 0x20 || kForbidden.find(character) != std::string_view::npos;
    });
}

bool HasPossibleName(const cFatDirEntry &entry, bool hasLongName)
{
    std::string_view name = entry.GetBytes().Sub(0, 8).Text();
    const std::string_view extension = entry.GetBytes().Sub(8, 3).Text();
    if (!IsPadded(extension) || !HasNameCharacters(extension))
        return false;
    if (entry.IsDeleted())
        return true;
    if (name.starts_with('\5'))
        name.remove_prefix(1);
    // Some systems are careless with the short name that they make of a long one.
    return IsPadded(name) &&
           (HasNameCharacters(name) || (hasLongName && name.find('~') != std::string_view::npos));
}

bool HasPossibleFields(const cFatDirEntry &entry)
{
    const bool isLost = entry.GetSize() != 0 && entry.GetFirstCluster(true) == 0 && !entry.IsDeleted();
    return entry.HasValidAttributes() && entry.GetFirstCluster(true) >> 28 == 0 && !isLost;
}

// Whether an entry shows a folder to be there also when it stands alone. The last letters of a text may look
// like a folder without a cluster, or like a label with attributes that no label has.
bool IsTelling(const cFatDirEntry &entry)
{
    constexpr uint8_t kOfLabels = 0x28;
    return entry.IsDeleted() || (entry.IsLabel() ? (entry.GetAttributes() & ~kOfLabels) == 0
                                                 : !entry.IsFolder() || entry.GetFirstCluster(true) != 0);
}

// The pieces of a long name count down to 1, and then comes its file.
class cPieceOrder {
public:
    bool IsPossible(const cFatDirEntry &piece)
    {
        constexpr int kMostPieces = 20;
        if (isNameComplete_)
            return false;
        if (piece.IsDeleted())
            return true;
        const int number = piece.GetPieceNumber();
        const bool isNext = next_ == 0 ? number >= 1 && number <= kMostPieces : number == next_;
        next_ = number - 1;
        isNameComplete_ = next_ == 0;
        return isNext && std::ranges::none_of(piece.GetNameCharacters(), [](char16_t character) {
                   return character >= 1 && character < 0x20;
               });
    }
    // Whether the entry had a long name.
    bool EndName()
    {
        next_ = 0;
        return std::exchange(isNameComplete_, false);
    }

private:
    int next_ = 0; // 0 when any piece may come
    bool isNameComplete_ = false;
};

} // namespace

bool IsFatDirSector(cByteView sector)
{
    bool hasObject = false;
    bool hasLabel = false;
    cPieceOrder pieces;
    for (uint32_t at = 0; at < kBlockSize; at += kFatEntrySize) {
        const cFatDirEntry entry(sector.Sub(at));
        const cByteView bytes = entry.GetBytes();
        if (entry.IsDeleted() && IsFilledWith(bytes.Sub(1), 0))
            continue;
        if (entry.IsNamePiece()) {
            if (!pieces.IsPossible(entry))
                return false;
            continue;
        }
        if (entry.IsEnd())
            return hasObject && IsFilledWith(sector.Sub(at), 0);
        if (bytes.U8(2) == 0xE5 && bytes.U8(4) == 0xE5) // as some formatters leave what was never used
            return hasObject && IsFilledWith(sector.Sub(at), 0xE5);

        if (!HasPossibleFields(entry))
            return false;
        const bool hasLongName = pieces.EndName();
        if (entry.IsDot() || entry.IsDotDot()) {
            if (at != (entry.IsDot() ? 0 : kFatEntrySize))
                return false;
        } else if (entry.IsLabel()) {
            if (std::exchange(hasLabel, true))
                return false;
        } else if (!HasPossibleTimes(bytes) || !HasPossibleName(entry, hasLongName)) {
            return false;
        }
        hasObject = hasObject || IsTelling(entry);
    }
    return hasObject;
}

bool IsFatNameSector(cByteView sector)
{
    cPieceOrder pieces;
    const std::optional<uint8_t> sum = cFatDirEntry(sector).GetPieceSum();
    for (uint32_t at = 0; at < kBlockSize; at += kFatEntrySize) {
        const cFatDirEntry entry(sector.Sub(at));
        if (!entry.IsNamePiece() || entry.GetPieceSum() != sum || entry.GetFirstCluster(false) != 0 ||
            !pieces.IsPossible(entry))
            return false;
    }
    return true;
}

} // namespace tessaro
