// The attributes of a file that tell of its data:
//
//   Inline data, with the key u32 0x80000001 at 8 and u16 0x80 at 12:  0x20 u64 size, 0x3C the bytes
//   Data in clusters: a head that begins with its length, 136, and then the node of extents. The size of the
//     stream is the u64 at 56 when the u32 at 44 is 40, else at 60. A value that begins with 4097 has all
//     this 96 bytes further.
//   An extent:  0 u64 virtual cluster, 8 u16 flags, 12 u32 its place in the file, 20 u32 clusters

#include "fs/refs/tables3.h"

#include "base/rounding.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint32_t kDataHead = 136;

// Whether a value is reparse data of a kind that we know, with all the bytes that it claims.
bool IsReparseData(const cReFsRow &row)
{
    const uint32_t tag = row.Value().U32(12);
    return row.Key().Size() <= 16 && row.Value().Has(20, row.Value().U32(16)) &&
           (tag == kDedupReparseTag || tag == cReFs3Tables::kJunctionTag ||
            tag == cReFs3Tables::kSymbolicLinkTag);
}

} // namespace

cReFsPageRef ReadReFs3PageRef(cByteView bytes)
{
    return {bytes.U64(0), bytes.U64(8), bytes.U64(16), bytes.U64(24)};
}

std::optional<cReFsPageRef> cReFs3Tables::ChildOf(const cReFsRow &row) const
{
    return row.Value().U64(32) == kChildMarker ? std::optional(ReadReFs3PageRef(row.Value())) : std::nullopt;
}

std::optional<sReFsPage> cReFs3Tables::ReadCheckedPage(const cReFsPageRef &ref) const
{
    const size_t parts = PageSizeFor(clusterSize) / clusterSize;
    sReFsPage page{.ref = ref, .partSize = clusterSize};
    for (size_t i = 0; i < parts; ++i) {
        const std::optional<uint64_t> at = PlaceOfUnit(containers.TranslateCluster(ref[i]), clusterSize);
        if (!at)
            return std::nullopt;
        page.places[i] = *at;
    }
    page.bytes.resize(parts * clusterSize);
    for (size_t first = 0, end = 1; first < parts; first = end++) {
        while (end < parts && page.places[end] == page.places[end - 1] + clusterSize)
            ++end;
        if (!ReadParts(page, first, end - first))
            return std::nullopt;
    }

    const cByteView bytes(page.bytes);
    if (ReadReFs3PageRef(bytes.Sub(32)) != ref || (signature && bytes.U32(12) != *signature) ||
        !page.FindNode(eReFs::Version3))
        return std::nullopt;
    page.version = bytes.U64(16);
    page.table = bytes.U64(72);
    return page;
}

// A row has the id at 24. In a leaf it names the root of that table at 64. In an index the id is the last one
// of its page, and the last row has none.
eListing cReFs3Tables::WalkObjects(uint64_t firstId, sReFsWalk rules, const cObjectCallback &callback) const
{
    rules.tables = {2, 4};
    rules.enters = [&](const cReFsRow &row) {
        return row.GetLength() == 64 || row.Bytes().U64(24) >= firstId;
    };
    return WalkTree(objectTable, rules, [&](const cReFsRow &row, const sReFsPage *) {
        const cByteView bytes = row.Bytes();
        return bytes.U64(24) < firstId || bytes.U64(96) != kChildMarker ||
               callback(bytes.U64(24), ReadReFs3PageRef(bytes.Sub(64)));
    });
}

// --- Attributes

eListing cReFs3Tables::WalkAttributes(const sReFsEntry &record, const sReFsWalk &rules,
                                      const cReFsRowCallback &callback) const
{
    const std::optional<cReFsNode> node = cReFsNode::Embedded(eReFs::Version3, record.attributeNode);
    if (!node || record.attributeNode.U32(0) != 40)
        return eListing::Damaged;
    return WalkNode(*node, node->IsIndex(), rules, callback);
}

std::optional<std::vector<uint8_t>> cReFs3Tables::FindReparseData(const sReFsEntry &record) const
{
    std::vector<uint8_t> value;
    const eListing ended = WalkAttributes(record, {}, [&](const cReFsRow &row, const sReFsPage *) {
        if (IsReparseData(row))
            value.assign(row.Value().begin(), row.Value().end());
        return value.empty();
    });
    return ended == eListing::Damaged ? std::nullopt : std::optional(std::move(value));
}

// The link to the parent has the type 0x38 and the parent in its value; on newer volumes 0x39, and the parent
// in its key.
std::optional<uint64_t> cReFs3Tables::FindParent(const sReFsEntry &ownRecord) const
{
    std::optional<uint64_t> parent;
    WalkAttributes(ownRecord, {}, [&](const cReFsRow &row, const sReFsPage *) {
        const cByteView bytes = row.Bytes();
        if (bytes.U32(24) == 0x38 && bytes.Size() >= 60)
            parent = bytes.U64(52);
        else if (bytes.U16(28) == 0x39 && row.Key().Size() >= 24)
            parent = bytes.U64(32);
        return !parent;
    });
    return parent <= kReFsLastFolder ? parent : std::nullopt;
}

// --- Data

class cReFs3Tables::cFileMapper {
public:
    cFileMapper(const cReFs3Tables &tables, const sReFsEntry &record, uint64_t newest)
        : tables_(tables), record_(record),
          newest_(newest), file_{.size = std::min(record.size, cExtentMap::kLongest)}
    {
    }

    sReFsData Map()
    {
        const eListing ended = tables_.WalkAttributes(record_, RulesFor(nullptr),
                                                      [this](const cReFsRow &row, const sReFsPage *page) {
                                                          return ReadAttribute(row, page) && !IsDone();
                                                      });
        if (ended == eListing::Complete && hasExtents_ && MayHaveGaps())
            file_.runs.AppendRun(kSparse, file_.size - file_.runs.GetEnd());
        if (file_.form == eForm::Broken && !isDeduplicated_ && file_.IsCovered())
            file_.form = isMisplaced_ ? eForm::Unreadable : eForm::Runs;
        if (file_.form != eForm::Broken && record_.IsEncrypted())
            file_.form = eForm::Unreadable;
        return std::move(file_);
    }

private:
    using eForm = sReFsData::eForm;

    // Other files have gaps where a snapshot, a cloud or the chunk store holds the data.
    bool MayHaveGaps() const { return record_.IsSparse() && !record_.HasReparsePoint(); }
    bool IsDone() const
    {
        const bool needsReparseData = isDeduplicated_ || record_.HasReparsePoint();
        return file_.form != eForm::Broken || (file_.IsCovered() && !needsReparseData);
    }

    // For the pages that a row of this page names; null for the record itself.
    sReFsWalk RulesFor(const sReFsPage *page)
    {
        const uint64_t newest = page && newest_ != kAnyReFsVersion ? page->version : newest_;
        return {.newest = newest, .endsAtDamage = true, .visited = &visited_};
    }

    // False when the file is lost.
    bool ReadAttribute(const cReFsRow &row, const sReFsPage *page)
    {
        const cByteView value = row.Value();
        if (row.Key().U32(8) == 0x80000001 && row.Key().U16(12) == 0x80 && !record_.HasReparsePoint())
            return ReadInlineData(value);
        if (IsReparseData(row) && value.U32(12) == kDedupReparseTag)
            return ReadDescriptor(value);
        const cByteView data = value.U32(0) == 4097 ? value.Sub(96) : value;
        if (data.U32(0) != kDataHead || isDeduplicated_ || file_.IsCovered())
            return true;
        // In a page of attributes the data may be spread over several.
        const uint64_t rest = file_.size - file_.runs.GetEnd();
        const uint64_t streamSize = page ? data.U64(data.U32(44) == 40 ? 56 : 60) : rest;
        // A file that is deduplicated needs none of its extents.
        return CollectRuns(data.Sub(kDataHead), file_.runs.GetEnd() + std::min(rest, streamSize), page) ||
               record_.HasReparsePoint();
    }

    bool ReadInlineData(cByteView value)
    {
        if (value.U64(0x20) < file_.size || !value.Has(0x3C, file_.size))
            return false;
        const cByteView bytes = value.Sub(0x3C, file_.size);
        file_.bytes.assign(bytes.begin(), bytes.end());
        file_.form = eForm::Inline;
        return true;
    }

    bool ReadDescriptor(cByteView value)
    {
        constexpr uint32_t kShortest = 260;
        isDeduplicated_ = true;
        const uint32_t length = value.U32(16);
        auto descriptor = length < kShortest
                              ? std::nullopt
                              : ParseDedupReparsePoint(value.Sub(24, length - 4), value.U8(20));
        if (!descriptor)
            return false;
        file_ = {.form = eForm::Deduplicated,
                 .size = descriptor->GetFileSize(),
                 .descriptor = std::move(*descriptor)};
        return true;
    }

    // Up to a byte of the file.
    bool CollectRuns(cByteView bytes, uint64_t end, const sReFsPage *page)
    {
        const std::optional<cReFsNode> node = cReFsNode::Embedded(eReFs::Version3, bytes);
        if (!node)
            return false;
        hasExtents_ = true;
        sReFsWalk rules = RulesFor(page);
        rules.hasRows = false;
        const auto isFinished = [&] { return isDeduplicated_ || file_.runs.GetEnd() == end; };
        const eListing ended = tables_.WalkNode(*node, node->IsIndexOfExtents(), rules,
                                                [&](const cReFsRow &row, const sReFsPage *) {
                                                    return AddExtent(row.Room(), end) && !isFinished();
                                                });
        return ended == eListing::Complete || isFinished();
    }

    bool AddExtent(cByteView extent, uint64_t end)
    {
        constexpr uint16_t kIsElsewhere = 0x200;
        if (extent.Size() < 24)
            return false;
        const uint64_t cluster = extent.U64(0);
        if (cluster == 0 && (extent.U16(8) & kIsElsewhere) != 0) {
            isDeduplicated_ = true;
            return true;
        }
        // An extent that does not tell its place follows the one before it.
        const uint64_t size = tables_.clusterSize;
        const uint64_t mapped = file_.runs.GetEnd();
        const uint64_t offset =
            extent.U32(12) == 0 && !MayHaveGaps() ? mapped : std::min(extent.U32(12) * size, end);
        const uint64_t length = std::min(extent.U32(20) * size, end - offset);
        if (offset != mapped && (offset < mapped || !MayHaveGaps()))
            return false;
        file_.runs.AppendRun(kSparse, offset - mapped);
        if (cluster == 0 || length == 0)
            return file_.runs.AppendRun(kSparse, length);

        const auto first = tables_.containers.TranslateRun(cluster, DivideUp(length, size));
        const auto at = first ? tables_.PlaceOfUnit(*first, tables_.clusterSize) : std::nullopt;
        file_.mapped += length;
        isMisplaced_ = isMisplaced_ || !at || file_.mapped > tables_.place.end;
        return file_.runs.AppendRun(at ? static_cast<int64_t>(*at) : kSparse, length);
    }

    const cReFs3Tables &tables_;
    const sReFsEntry &record_;
    const uint64_t newest_;
    sReFsData file_;
    std::set<cReFsPageRef> visited_;
    bool hasExtents_ = false;
    bool isDeduplicated_ = false;
    bool isMisplaced_ = false; // a run lies in a lost container, or outside the disk
};

sReFsData cReFs3Tables::MapFile(const sReFsEntry &record, uint64_t newest) const
{
    return cFileMapper(*this, record, newest).Map();
}

} // namespace tessaro
