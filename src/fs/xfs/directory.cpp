/*
 * Turns the bytes of a folder, already read by the caller, into lists of entries. ReadEntries
 * picks the parser of a block by its magic, while the short form has functions of its own, which
 * take the width of inode numbers from the fork. A parser stops at the first thing that does not
 * fit and returns what it has, with isWhole left false. Names are views, so the parsed bytes must
 * outlive the lists.
 */
#include "fs/xfs/directory.h"

namespace tessaro {
namespace {

sXfsDirEntry EntryAt(cByteView block, uint64_t at)
{
    return {block.U64Be(at), block.Sub(at + 9, block.U8(at + 8)).Text(), static_cast<uint32_t>(at)};
}

} // namespace

uint64_t ReadXfsShortformNumber(cByteView fork, uint64_t at)
{
    return GetXfsShortformWidth(fork) == 8 ? fork.U64Be(at) : fork.U32Be(at);
}

uint64_t ReadXfsShortformParent(cByteView fork, eXfsShortform layout)
{
    return ReadXfsShortformNumber(fork, layout == eXfsShortform::Padded ? 4 : 2);
}

sXfsDirEntries ReadXfsShortform(cByteView fork, eXfsShortform layout)
{
    const bool isPadded = layout == eXfsShortform::Padded;
    const uint64_t width = GetXfsShortformWidth(fork);
    sXfsDirEntries entries;
    entries.end = (isPadded ? 4 : 2) + width;
    uint16_t lastOffset = 0;
    while (entries.list.size() < fork.U8(0)) {
        const uint64_t at = entries.end;
        const uint64_t nameAt = at + (isPadded ? 8 : 3);
        // The comparison adds 1 for the type byte. A Typed entry at 6 with a name of 5 and 4-byte
        // numbers has its name at 9, its number at 15 and its end at 19.
        const uint64_t numberAt = nameAt + fork.U8(at) + (layout == eXfsShortform::Typed);
        const uint64_t end = numberAt + width + (isPadded ? 3 : 0);
        const std::string_view name = fork.Sub(nameAt, fork.U8(at)).Text();
        if (end > fork.Size() || name.empty() || name.find('\0') != name.npos ||
            (!isPadded && fork.U16Be(at + 1) <= lastOffset))
            return entries;
        entries.list.push_back({ReadXfsShortformNumber(fork, numberAt), name});
        lastOffset = fork.U16Be(at + 1);
        entries.end = end;
    }
    // With a count of 0 this is the sole check, that the parent lies inside.
    entries.isWhole = entries.end <= fork.Size();
    return entries;
}

std::optional<eXfsShortform> CheckXfsShortformLayout(cByteView fork)
{
    // The order matters for an empty folder: it can fit both, and comes out as Plain.
    for (const eXfsShortform layout : {eXfsShortform::Plain, eXfsShortform::Padded}) {
        if (ReadXfsShortform(fork, layout).isWhole)
            return layout;
    }
    return std::nullopt;
}

eXfsDirBlock sXfsDirBlock::GetForm() const
{
    if (bytes.StartsWith("XDB3") || bytes.StartsWith("XD2B"))
        return eXfsDirBlock::Single;
    if (bytes.StartsWith("XDD3") || bytes.StartsWith("XD2D"))
        return eXfsDirBlock::Data;
    if (bytes.U16Be(8) == 0xFEEB)
        return eXfsDirBlock::Version1Leaf;
    return bytes.U16Be(8) == 0xFEBE ? eXfsDirBlock::Version1Node : eXfsDirBlock::None;
}

sXfsDirEntries sXfsDirBlock::ReadItems(bool hasFileTypes) const
{
    sXfsDirEntries entries;
    entries.end = GetHeaderSize();
    while (entries.end < bytes.Size()) {
        const uint64_t at = entries.end;
        const bool isFree = bytes.U16Be(at) == 0xFFFF;
        // A wrong hasFileTypes can move the end: a name of 5 takes 16 bytes without the type and
        // 24 with it.
        const uint64_t length =
            isFree ? bytes.U16Be(at + 2) : GetXfsDirEntrySize(bytes.U8(at + 8), hasFileTypes);
        // A length of 0 would keep the loop in place. Zeroed space fails too, as its last two
        // bytes are 0 while `at` is 16 or more.
        if (length == 0 || length % 8 != 0 || bytes.U16Be(at + length - 2) != at)
            return entries;
        if (!isFree)
            entries.list.push_back(EntryAt(bytes, at));
        entries.end += length;
    }
    entries.isWhole = true;
    return entries;
}

sXfsDirEntries sXfsDirBlock::ReadIndexed() const
{
    sXfsDirEntries entries;
    const uint64_t tail = bytes.Size() - 8;
    const uint64_t count = bytes.U32Be(tail);
    // The upper bound, 341 pairs in a block of 4096, also keeps the subtraction below from
    // wrapping.
    if (count < 2 || count > bytes.Size() / 12)
        return entries;
    entries.end = tail - 8 * count;
    for (uint64_t pair = entries.end; pair < tail; pair += 8) {
        const uint64_t at = 8 * uint64_t{bytes.U32Be(pair + 4)};
        if (at == 0) // deleted
            continue;
        const uint8_t length = bytes.U8(at + 8);
        // A name has to end before the index begins.
        if (at < GetHeaderSize() || length == 0 || at + 9 + length > entries.end)
            return entries;
        entries.list.push_back(EntryAt(bytes, at));
    }
    entries.isWhole = true;
    return entries;
}

sXfsDirEntries sXfsDirBlock::ReadVersion1Leaf() const
{
    sXfsDirEntries entries;
    // The u32 at 10 has the count at 12 as its low half, so 3 rows end at 56. Anything but zeros
    // at 10 puts the end at 524320 or beyond, which a block of up to 64 KiB refuses.
    const uint64_t tableEnd = 32 + 8 * uint64_t{bytes.U32Be(10)};
    if (tableEnd >= bytes.Size())
        return entries;
    entries.end = tableEnd;
    for (uint64_t row = 32; row < tableEnd; row += 8) {
        const uint16_t at = bytes.U16Be(row + 4);
        const uint64_t length = bytes.U8(row + 6);
        if (length == 0 || at < tableEnd || !bytes.Has(at, 8 + length))
            return entries;
        entries.list.push_back({bytes.U64Be(at), bytes.Sub(at + 8u, length).Text(), at});
    }
    entries.isWhole = true;
    return entries;
}

sXfsDirEntries sXfsDirBlock::ReadEntries(bool hasFileTypes) const
{
    switch (GetForm()) {
    case eXfsDirBlock::Single:
        return ReadIndexed();
    case eXfsDirBlock::Data:
        return ReadItems(hasFileTypes || IsVersion5());
    case eXfsDirBlock::Version1Leaf:
        return ReadVersion1Leaf();
    case eXfsDirBlock::Version1Node:
        // A node holds no names, so its empty list is whole and not a sign of damage.
        return {.list = {}, .isWhole = true};
    case eXfsDirBlock::None:
        break;
    }
    return {};
}

} // namespace tessaro
