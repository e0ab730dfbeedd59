// A node has no magic number. It is known by its sizes: heads, items and free bytes add up to a block.

#include "scan/workers/reiser/found_nodes.h"

#include "fs/core/reading/unix_mode.h"

#include <algorithm>

namespace tessaro::reiser_scan {
namespace {

using reiser::cNode;
using reiser::eItem;
using reiser::sItem;

// Before it lie the boot area, the superblock and the first bitmap.
constexpr uint32_t kFirstTreeBlock = 18;
// Of the items that note a deletion in progress.
constexpr uint64_t kNoDirectory = 0xFFFFFFFF;

// The size of the block, or 0 when this is no leaf.
uint32_t MeasureLeaf(cByteView bytes)
{
    const cNode leaf(bytes);
    uint64_t size = leaf.GetHeadsEnd() + leaf.GetFreeBytes();
    uint64_t itemsEnd = 0;
    for (uint32_t i = 0; i < leaf.GetCount(); ++i) {
        const std::optional<sItem> item = leaf.GetItem(i);
        if (!item || item->version > 1 || size > bytes.Size())
            return 0;
        size += item->body.Size();
        itemsEnd = std::max(itemsEnd, item->location + item->body.Size());
    }
    return reiser::IsBlockSize(size) && itemsEnd <= size && size <= bytes.Size() ? static_cast<uint32_t>(size)
                                                                                 : 0;
}

} // namespace

void cFoundNodes::Scan(const cScanChunk &chunk)
{
    const cByteView bytes = chunk.From(0);
    for (uint32_t i = 0; i < chunk.GetCount(); ++i) {
        const cNode node(bytes.Sub(uint64_t{i} * kBlockSize));
        if (node.IsLeaf() && node.GetCount() != 0)
            TestLeaf(chunk, i);
        else if (node.GetLevel() == cNode::kLeafLevel + 1 && node.GetCount() != 0)
            TestInternalNode(chunk.From(i), static_cast<int64_t>(chunk.GetFirstSector() + i));
    }
}

void cFoundNodes::Clear()
{
    leaves_.clear();
    nodes_.clear();
    arena_.Release();
}

void cFoundNodes::TestInternalNode(cByteView bytes, int64_t sector)
{
    const cNode node(bytes);
    sNodeRec found;
    found.blockSize = node.GetHeadsEnd() + node.GetFreeBytes();
    if (!reiser::IsBlockSize(found.blockSize) || found.blockSize > bytes.Size())
        return;
    for (uint32_t i = 0; i < node.GetCount(); ++i) {
        const uint32_t used = node.GetChildUsedBytes(i);
        if (node.GetChild(i) < kFirstTreeBlock || used == 0 || used > found.blockSize)
            return;
        found.keys.push_back(node.GetKey(i));
        found.children.push_back(node.GetChild(i));
    }
    found.children.push_back(node.GetChild(node.GetCount()));
    nodes_[sector] = std::move(found);
}

void cFoundNodes::TestLeaf(const cScanChunk &chunk, uint32_t index)
{
    const cByteView bytes = chunk.From(index).Sub(0, reiser::kLargestBlock);
    const uint32_t blockSize = MeasureLeaf(bytes);
    if (blockSize == 0)
        return;
    const cNode leaf(bytes);
    std::vector<cL1Item> items;
    for (uint32_t i = 0; i < leaf.GetCount(); ++i) {
        const sItem item = *leaf.GetItem(i);
        // The zeros of a bad sector would read as holes, or as an empty file.
        const uint32_t firstSector = item.location / kBlockSize;
        const auto lastSector = static_cast<uint32_t>((item.location + item.body.Size() - 1) / kBlockSize);
        if (item.object >> 32 == kNoDirectory ||
            !chunk.WasRead(index + firstSector, lastSector - firstSector + 1))
            continue;
        if (const std::optional<cL1Item> parsed = ParseItem(item))
            items.push_back(*parsed);
    }
    leaves_[static_cast<int64_t>(chunk.GetFirstSector() + index)] = {
        leaf.GetKey(0), leaf.GetKey(leaf.GetCount() - 1), blockSize, Keep(items)};
}

std::optional<cL1Item> cFoundNodes::ParseItem(const sItem &item)
{
    if (const std::optional<reiser::sStatData> stat = item.GetStatData()) {
        const std::optional<eFsObject> kind = KindOfUnixMode(stat->mode);
        if (kind == eFsObject::Folder)
            return cL1Item{item.object, cL1StatFolderItem{stat->modified}};
        if (kind == eFsObject::File || kind == eFsObject::Link)
            return cL1Item{item.object, cL1StatFileItem{stat->size, stat->modified, kind == eFsObject::Link,
                                                        stat->changed}};
    } else if (item.type == eItem::Direct) {
        return cL1Item{item.object,
                       cL1PtrItem{item.fileOffset, item.location, static_cast<uint32_t>(item.body.Size())}};
    } else if (item.type == eItem::Indirect && item.body.Size() >= 4) {
        return cL1Item{item.object, cL1InderectItem{item.fileOffset, Keep(reiser::ToRuns(item.body))}};
    } else if (item.type == eItem::Folder) {
        std::vector<cL1dirDataItem::sEntry> entries;
        item.ForEachEntry([&](uint64_t target, std::string_view name) {
            if (!reiser::IsDots(name))
                entries.push_back({target, arena_.Keep(name).Text()});
            return true;
        });
        if (!entries.empty())
            return cL1Item{item.object, cL1dirDataItem{Keep(entries)}};
    }
    return std::nullopt;
}

std::vector<const cFoundNodes::cLeaves::value_type *> cFoundNodes::SortLeavesByLastKey() const
{
    std::vector<const cLeaves::value_type *> sorted;
    for (const auto &leaf : leaves_)
        sorted.push_back(&leaf);
    std::ranges::stable_sort(sorted, {}, [](const auto *leaf) { return leaf->second.last; });
    return sorted;
}

} // namespace tessaro::reiser_scan
