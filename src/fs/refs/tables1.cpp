/*
 * Reads ReFS version 1 structures: it checks pages, lists the tables, and turns the record of a
 * file into runs on the disk. MapFile finds the node of extents inside the record and walks it
 * with the callback of CollectRuns, which decodes each row and hands it to AddExtent. The runs in
 * sReFsData are the shared state: their end tells where the next extent may begin, so extents must
 * come in file order. The place, page size and object table have to be set before any read.
 */
#include "fs/refs/tables1.h"

#include "base/rounding.h"

#include <algorithm>

namespace tessaro {
namespace {

// The name length counts UTF-16 units. With parentAt 12 the count is at 84 and the name at 94, so
// a count of 5 needs bytes 94 to 103. An empty or cut name, or a parent above the last folder id,
// gives no link.
std::optional<sReFs1ParentLink> LinkIn(cByteView value, size_t parentAt)
{
    const size_t length = size_t{2} * value.U16(parentAt + 72);
    if (length == 0 || !value.Has(parentAt + 82, length) || value.U64(parentAt) > kReFsLastFolder)
        return std::nullopt;
    return sReFs1ParentLink{value.U64(parentAt), value.Sub(parentAt + 82, length)};
}

} // namespace

// The link is the attribute of type 0x38. Where none has that type, it is the second of two, with its value
// at the end of the row, or else the first.
std::optional<sReFs1ParentLink> ReadReFs1ParentLink(const sReFsEntry &ownRecord)
{
    const std::optional<cReFsNode> node = cReFsNode::Embedded(eReFs::Version1, ownRecord.attributeNode);
    if (!node || node->GetCount() == 0)
        return std::nullopt;
    for (uint32_t i = 0; i < node->GetCount(); ++i) {
        if (const cReFsRow row = node->GetRow(i); row.Bytes().U32(24) == 0x38)
            return LinkIn(row.Value(), 12);
    }
    if (const cReFsRow row = node->GetRow(1);
        node->GetCount() == 2 && row.Key().Size() == 14 && row.GetValueOffset() == 32) {
        // Here the value is counted back from the end of the row, and the parent is at 8, not 12.
        // A failure still falls through to the first row.
        if (const auto link = LinkIn(row.Bytes().Sub(uint64_t{row.GetLength()} - row.GetValueLength()), 8))
            return link;
    }
    return LinkIn(node->GetRow(0).Value(), 12);
}

std::optional<cReFsNode> FindReFs1Extents(const sReFsEntry &record)
{
    const std::optional<cReFsNode> attributes = cReFsNode::Embedded(eReFs::Version1, record.attributeNode);
    if (!attributes || attributes->GetCount() == 0)
        return std::nullopt;
    const cByteView data = attributes->GetRow(0).Value();
    return cReFsNode::Embedded(eReFs::Version1, data.Sub(data.U32(0)));
}

std::optional<sReFs1Extent> ReadReFs1Extent(const cReFsRow &row)
{
    const cByteView value = row.Value();
    // The length that the row claims and the bytes really present are checked apart; only 24 of
    // the 32 are used.
    if (row.GetValueLength() != 32 || value.Size() < 24)
        return std::nullopt;
    return sReFs1Extent{value.U64(0), value.U64(8), value.U64(16)};
}

std::optional<uint64_t> cReFs1Tables::ChildPageOf(const cReFsRow &row)
{
    return row.Value().U64(8) == kChildMarker ? std::optional(row.Value().U64(0)) : std::nullopt;
}

std::optional<cReFsPageRef> cReFs1Tables::ChildOf(const cReFsRow &row) const
{
    const std::optional<uint64_t> page = ChildPageOf(row);
    // The other three numbers stay 0, so references to the same page compare equal.
    return page ? std::optional(cReFsPageRef{*page}) : std::nullopt;
}

std::optional<sReFsPage> cReFs1Tables::ReadCheckedPage(const cReFsPageRef &ref) const
{
    const std::optional<uint64_t> at = PlaceOfUnit(ref[0], pageSize);
    if (!at)
        return std::nullopt;
    sReFsPage page{
        .ref = ref, .bytes = std::vector<uint8_t>(pageSize), .partSize = pageSize, .places = {*at}};
    const cByteView bytes(page.bytes);
    // The view was taken before the read and sees the bytes read into the same buffer, which must
    // not be reallocated in between.
    if (!ReadParts(page, 0, 1) || bytes.U64(0) != ref[0] || !page.FindNode(eReFs::Version1))
        return std::nullopt;
    page.version = bytes.U64(8);
    page.table = bytes.U64(24);
    return page;
}

// Every row of this table names a page: one more of its own, or the root of another table.
eListing cReFs1Tables::WalkObjects(uint64_t firstId, sReFsWalk rules, const cObjectCallback &callback) const
{
    const auto idOf = [](const cReFsRow &row) { return row.Bytes().U64(24); };
    rules.tables = {2};
    // A row without a key has no id to compare, so its page is entered whatever firstId is.
    rules.enters = [&](const cReFsRow &row) { return row.Key().IsEmpty() || idOf(row) >= firstId; };
    rules.onForeignPage = [&](const cReFsRow &row) {
        return row.Key().IsEmpty() || callback(idOf(row), *ChildOf(row));
    };
    // Roots belong to tables other than 2 and so reach the callback through onForeignPage; the
    // leaf rows themselves have nothing to add.
    return WalkTree(objectTable, rules, [](const cReFsRow &, const sReFsPage *) { return true; });
}

bool cReFs1Tables::AddExtent(sReFsData &file, const sReFs1Extent &extent) const
{
    // Clamping to this count before multiplying keeps huge fields from overflowing. With pages of
    // 16384 and a size of 40000 it is 3; an extent at place 2 with length 5 gets offset 32768 and
    // length 7232.
    const uint64_t pages = DivideUp(file.size, pageSize);
    const uint64_t end = file.runs.GetEnd();
    // An extent that does not tell its place follows the one before it.
    const uint64_t offset =
        extent.place == 0 ? end : std::min(std::min(extent.place, pages) * pageSize, file.size);
    const uint64_t length = std::min(std::min(extent.length, pages) * pageSize, file.size - offset);
    // Going backwards is damage, while a gap before the extent becomes a hole.
    if (offset < end || !file.runs.AppendRun(kSparse, offset - end))
        return false;
    if (extent.first == 0 || length == 0)
        return file.runs.AppendRun(kSparse, length);
    const std::optional<uint64_t> at = PlaceOfUnit(extent.first, pageSize);
    file.mapped += length;
    if (!at)
        file.form = sReFsData::eForm::Unreadable;
    // More mapped bytes than the disk has means that clusters repeat, which ends the walk as
    // damage.
    return at && file.mapped <= place.end && file.runs.AppendRun(static_cast<int64_t>(*at), length);
}

// Stops at the size of the file, and at a row that is no sound extent.
cReFsRowCallback cReFs1Tables::CollectRuns(sReFsData &file) const
{
    return [this, &file](const cReFsRow &row, const sReFsPage *) {
        const std::optional<sReFs1Extent> extent = ReadReFs1Extent(row);
        // False means damage as well as a finished file, so callers must also ask IsCovered.
        return extent && AddExtent(file, *extent) && !file.IsCovered();
    };
}

bool cReFs1Tables::ReadRunTablePage(sReFsData &file, uint64_t page, const sReFsWalk &rules) const
{
    return WalkTree({page}, rules, CollectRuns(file)) == eListing::Complete || file.IsCovered();
}

sReFsData cReFs1Tables::MapFile(const sReFsEntry &record, uint64_t newest) const
{
    sReFsData file{.size = std::min(record.size, cExtentMap::kLongest)};
    const std::optional<cReFsNode> extents = FindReFs1Extents(record);
    if (extents && !file.IsCovered()) {
        // Damage ends the walk, since a skipped row would shift later extents that do not tell
        // their place.
        const eListing ended =
            WalkNode(*extents, false, {.newest = newest, .endsAtDamage = true}, CollectRuns(file));
        // Only a sparse file may end in a hole that no extent describes; another file that falls
        // short stays Broken, or Unreadable if AddExtent said so.
        if (ended == eListing::Complete && record.IsSparse())
            file.runs.AppendRun(kSparse, file.size - file.runs.GetEnd());
    }
    if (file.IsCovered())
        file.form = record.IsEncrypted() ? sReFsData::eForm::Unreadable : sReFsData::eForm::Runs;
    return file;
}

} // namespace tessaro
