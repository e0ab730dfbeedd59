#include "scan/workers/hfs/notes.h"

#include "base/rounding.h"
#include "scan/core/scan_worker.h"

#include <algorithm>
#include <bit>

namespace tessaro::hfs_scan {
namespace {

enum class eTree { Catalog, Extents, Attributes };

// Whether the key ends with a name, which stands behind the number of its letters.
bool EndsWithName(cByteView key, size_t nameAt)
{
    const uint32_t letters = key.U16Be(nameAt);
    return letters <= kLongestHfsName && key.U16Be(0) == nameAt + 2 * letters && key.Has(2, key.U16Be(0));
}

// No folder has the id 0, which is what the key of an attribute would say here.
bool IsCatalogKey(cByteView key) { return key.U32Be(2) != 0 && EndsWithName(key, kCatalogNameAt); }

bool IsExtentsKey(cByteView key)
{
    const eFork fork{key.U8(2)};
    return key.U16Be(0) == 10 && (fork == eFork::Data || fork == eFork::Resource) && key.U8(3) == 0 &&
           key.U32Be(4) != 0;
}

bool IsAttributeKey(cByteView key) { return key.U16Be(2) == 0 && EndsWithName(key, kAttributeNameAt); }

bool HasKeys(const cBTreeNode &node, bool (*isKey)(cByteView), sKeyFormat format)
{
    uint32_t lastId = 0;
    for (uint32_t i = 0; i < node.GetCount(); ++i) {
        const cByteView key = node.GetRecord(i);
        if (!isKey(key) || key.U32Be(format.idAt) < lastId)
            return false;
        lastId = key.U32Be(format.idAt);
    }
    return true;
}

// A node does not say to which tree it belongs; the form of its keys does.
std::optional<eTree> ClassifyLeafNode(const cBTreeNode &node)
{
    constexpr size_t kLeastForRecord = 6;
    const size_t room = (node.Bytes().Size() - cBTreeNode::kFirstRecordAt) / kLeastForRecord;
    if (node.GetCount() == 0 || node.GetCount() > room || !node.HasSoundOffsets())
        return std::nullopt;
    if (HasKeys(node, IsCatalogKey, kCatalogKeys))
        return eTree::Catalog;
    if (HasKeys(node, IsExtentsKey, kFileKeys))
        return eTree::Extents;
    if (HasKeys(node, IsAttributeKey, kFileKeys))
        return eTree::Attributes;
    return std::nullopt;
}

// The tree's header node would say whether keys are padded; here the zeros behind them have to.
sKeyFormat FindKeyFormat(const cBTreeNode &node, sKeyFormat format, uint16_t paddedSize)
{
    for (uint32_t i = 0; i < node.GetCount(); ++i) {
        const cByteView record = node.GetRecord(i);
        const cByteView padding = record.Sub(0, paddedSize).Sub(2u + record.U16Be(0));
        if (record.Size() <= paddedSize || padding.Text().find_first_not_of('\0') != std::string_view::npos)
            return format;
    }
    format.paddedSize = paddedSize;
    return format;
}

template <class Note> bool HasKeyIn(const cBySector<Note> &notes, int64_t first, int64_t end)
{
    const auto found = notes.lower_bound(first);
    return found != notes.end() && found->first < end;
}

} // namespace

bool IsPlausible(const cHfsVolumeHeader &header)
{
    const uint32_t blockSize = header.GetBlockSize();
    const sHfsFork catalog = header.GetFork(hfs_id::kCatalog);
    return blockSize >= kBlockSize && std::has_single_bit(blockSize) && header.GetBlockCount() != 0 &&
           catalog.size != 0 && catalog.blockCount == DivideUp(catalog.size, blockSize);
}

sCatalogRecord cRecordPool::Keep(sCatalogRecord record)
{
    for (cByteView *bytes :
         {&record.name, &record.finderInfo, &record.data.extents, &record.resource.extents})
        *bytes = Keep(*bytes);
    return record;
}

sAttributeRecord cRecordPool::Keep(sAttributeRecord record)
{
    record.name = Keep(record.name);
    record.value = Keep(record.value);
    return record;
}

// --- Sectors

void cNotes::ScanSectors(const cScanChunk &chunk)
{
    const cByteView all = chunk.From(0);
    for (uint32_t i = 0; i < chunk.GetCount(); ++i) {
        const cByteView bytes = all.Sub(uint64_t{i} * kBlockSize, kBlockSize);
        const auto sector = static_cast<int64_t>(chunk.GetFirstSector() + i);
        const cBTreeNode node(bytes);
        const uint8_t first = bytes.U8(0);
        if (node.GetKind() == eNodeKind::Header && NoteHeaderNode(bytes, sector))
            continue;
        if ((first == 'J' || first == 'x') && NoteJournal(bytes, sector))
            continue;
        if (first == 'H' && NoteVolumeHeader(bytes, sector))
            continue;
        if (node.GetKind() == eNodeKind::Leaf && node.GetLevel() == 1 && node.GetReserved() == 0)
            NoteLeafOfAnySize(chunk, i);
    }
}

std::optional<int64_t> cNotes::FindJournalAround(int64_t sector) const
{
    const auto behind = journals.upper_bound(sector);
    if (behind == journals.begin())
        return std::nullopt;
    const auto &[first, length] = *std::prev(behind);
    return static_cast<uint64_t>(sector - first) < length ? std::optional(first) : std::nullopt;
}

bool cNotes::NoteHeaderNode(cByteView bytes, int64_t sector)
{
    const cBTreeNode node(bytes);
    const bool isFirstNode = node.GetPrevious() == 0 && node.GetCount() == 3 && node.GetReserved() == 0;
    const std::optional<sBTreeHeader> header = isFirstNode ? sBTreeHeader::Read(bytes) : std::nullopt;
    if (!header || FindJournalAround(sector))
        return false;
    headerNodes[sector] = *header;
    return true;
}

bool cNotes::NoteJournal(cByteView bytes, int64_t sector)
{
    constexpr uint32_t kMagic = 0x4A4E4C78;
    constexpr uint32_t kByteOrder = 0x12345678;
    constexpr uint64_t kMostSectors = (uint64_t{1} << 32) / kBlockSize;
    uint64_t sectors = 0;
    if (bytes.U32(0) == kMagic && bytes.U32(4) == kByteOrder)
        sectors = bytes.U64(24) / kBlockSize;
    else if (bytes.U32Be(0) == kMagic && bytes.U32Be(4) == kByteOrder)
        sectors = bytes.U64Be(24) / kBlockSize;
    if (sectors == 0 || sectors > kMostSectors || FindJournalAround(sector))
        return false;
    journals[sector] = sectors;
    return true;
}

bool cNotes::NoteVolumeHeader(cByteView bytes, int64_t sector)
{
    const cHfsVolumeHeader header(bytes);
    if (!header.HasSignature() || !IsPlausible(header))
        return false;
    // A journal follows the block that describes it, so a copy in it tells where the header itself belongs.
    if (const std::optional<int64_t> journal = FindJournalAround(sector)) {
        const int64_t blocksBefore = int64_t{header.GetJournalInfoBlock()} + 1;
        sector = *journal - blocksBefore * (header.GetBlockSize() / kBlockSize) + cHfsVolumeHeader::kSector;
        if (volumeHeaders.contains(sector))
            return true;
    }
    std::ranges::copy(bytes, volumeHeaders[sector].begin());
    return true;
}

// The smallest size first: two nodes whose records have equal lengths would also pass for a larger one.
void cNotes::NoteLeafOfAnySize(const cScanChunk &chunk, uint32_t index)
{
    const cByteView bytes = chunk.From(index);
    for (uint32_t size = kSmallestNode; size <= kLargestNode && size <= bytes.Size(); size *= 2) {
        const cBTreeNode node(bytes.Sub(0, size));
        if (!node.HasSoundOffsets())
            continue;
        // The zeros in place of a bad sector would pass for the empty fork of a file.
        const uint32_t usedSectors = (node.GetOffset(node.GetCount()) + kBlockSize - 1) / kBlockSize;
        if (chunk.WasRead(index, usedSectors) &&
            NoteLeaf(node, static_cast<int64_t>(chunk.GetFirstSector() + index)))
            return;
    }
}

bool cNotes::HasAnyIn(int64_t first, int64_t end) const
{
    const auto hasLeaf = [&](const auto &layout) { return HasKeyIn(layout.second, first, end); };
    return HasKeyIn(headerNodes, first, end) || HasKeyIn(volumeHeaders, first, end) ||
           std::ranges::any_of(catalogLayouts, hasLeaf) || HasKeyIn(extentsNodes, first, end) ||
           HasKeyIn(attributeNodes, first, end);
}

// --- Leaves

bool cNotes::NoteLeaf(const cBTreeNode &node, int64_t sector)
{
    const std::optional<eTree> tree = ClassifyLeafNode(node);
    if (tree == eTree::Catalog)
        ParseCatalogLeaf(node, sector);
    else if (tree == eTree::Extents)
        ParseExtentsLeaf(node, sector);
    else if (tree == eTree::Attributes)
        ParseAttributesLeaf(node, sector);
    return tree.has_value();
}

void cNotes::ParseCatalogLeaf(const cBTreeNode &node, int64_t sector)
{
    const sKeyFormat keys = FindKeyFormat(node, kCatalogKeys, kPaddedCatalogKey);
    std::vector<sCatalogRecord> records;
    ForEachRecord<sCatalogRecord>(node, keys, [&](sCatalogRecord record) {
        record.finderInfo = record.finderInfo.Sub(8, 2);
        if (record.kind != eCatalogKind::Other && record.hasFittingMode &&
            record.data.size / kBlockSize <= sourceSectors_)
            records.push_back(pool.Keep(record));
    });
    auto &layout =
        catalogLayouts[static_cast<uint32_t>(node.Bytes().Size()) + (keys.paddedSize != 0 ? kPaddedKeys : 0)];
    if (!records.empty())
        layout[sector].assign(records.begin(), records.end());
}

void cNotes::ParseExtentsLeaf(const cBTreeNode &node, int64_t sector)
{
    sExtentsNodeRec noted{{}, FindJournalAround(sector).has_value()};
    ForEachRecord<sExtentsRecord>(node, kFileKeys, [&](sExtentsRecord record) {
        if (record.fork != eFork::Data)
            return;
        record.extents = pool.Keep(record.extents);
        noted.records.push_back(record);
    });
    if (!noted.records.empty())
        extentsNodes[sector] = std::move(noted);
}

void cNotes::ParseAttributesLeaf(const cBTreeNode &node, int64_t sector)
{
    std::vector<sAttributeRecord> records;
    ForEachRecord<sAttributeRecord>(
        node, FindKeyFormat(node, kFileKeys, kPaddedAttributeKey),
        [&](const sAttributeRecord &record) { records.push_back(pool.Keep(record)); });
    if (!records.empty())
        attributeNodes[sector] = std::move(records);
}

} // namespace tessaro::hfs_scan
