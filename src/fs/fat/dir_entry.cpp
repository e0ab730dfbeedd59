#include "fs/fat/dir_entry.h"

#include "base/text/code_pages.h"
#include "fs/core/fs_object.h"

#include <algorithm>
#include <bit>

namespace tessaro {

std::string cFatDirEntry::GetNameBytes() const
{
    std::string name(GetPaddedName());
    name.resize(11, ' ');
    if (IsDeleted())
        name[0] = '~';
    else if (name[0] == 5)
        name[0] = '\xE5';
    return name;
}

bool cFatDirEntry::IsWiped() const
{
    return IsDeleted() && ((bytes_.U8(2) == 0xE5 && bytes_.U8(4) == 0xE5) ||
                           bytes_.Text().find_first_not_of('\0', 1) == std::string_view::npos);
}

uint8_t cFatDirEntry::GetNameSum(uint8_t first) const
{
    uint8_t sum = first;
    for (const uint8_t byte : bytes_.Sub(1, 10))
        sum = static_cast<uint8_t>(std::rotr(sum, 1) + byte);
    return sum;
}

std::string cFatDirEntry::GetShortNameBytes() const
{
    constexpr uint8_t kSmallName = 0x08, kSmallExtension = 0x10;
    const std::string padded = GetNameBytes();
    const auto get = [&](size_t at, size_t length, uint8_t isSmall) {
        std::string part(TrimEnd(std::string_view(padded).substr(at, length)));
        if ((bytes_.U8(12) & isSmall) != 0) {
            std::ranges::transform(part, part.begin(), [](char letter) {
                return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;
            });
        }
        return part;
    };
    const bool hasExtension = padded[8] != ' ' && padded[8] != 0;
    return get(0, 8, kSmallName) + (hasExtension ? "." + get(8, 3, kSmallExtension) : "");
}

_guardchar<char16_t> cFatDirEntry::GetShortName(int codePage) const
{
    return MultiByteToWideText(GetShortNameBytes(), codePage);
}

_guardchar<char16_t> cFatDirEntry::GetLabel(int codePage) const
{
    return MultiByteToWideText(TrimEnd(GetNameBytes()), codePage);
}

void cFatLongName::Add(const cFatDirEntry &piece)
{
    constexpr size_t kMostCharacters = 20 * 13;

    // Pieces of other names may stand before those of this one, left by a system that knows no long names.
    if (piece.GetPieceSum() != sum_ || (isDeleted_ && !piece.IsDeleted()))
        Clear();
    sum_ = piece.GetPieceSum();
    isDeleted_ = piece.IsDeleted();

    characters_.insert(0, piece.GetNameCharacters());
    // Pieces beyond the twentieth are orphans of another name; they are at the end of the text.
    characters_.resize(std::min(characters_.size(), kMostCharacters));
}

_guardchar<char16_t> cFatLongName::TakeFor(const cFatDirEntry &entry)
{
    // The pieces may be those of a deleted file whose short entry has been used again. When it is deleted
    // itself, its sum cannot be told, for its first letter is lost.
    const bool isOthers =
        !entry.IsDeleted() && (isDeleted_ || (sum_ && sum_ != entry.GetNameSum(entry.GetBytes().U8(0))));
    _guardchar<char16_t> name(isOthers ? u"" : UpToZero(characters_));
    Clear();
    return name;
}

uint32_t AttributesFromDos(uint16_t attributes)
{
    return ((attributes & 0x01) != 0 ? fs_attribute::kReadOnly : 0) |
           ((attributes & 0x02) != 0 ? fs_attribute::kHidden : 0) |
           ((attributes & 0x04) != 0 ? fs_attribute::kSystem : 0);
}

} // namespace tessaro
