// What the ReiserFS worker has seen, behind its volumes. A key is two u64: the object, the offset word.
//
//   u32 leaves         u64 sector, first key, last key, u32 block size, u16 items: u8 kind, u64 object, and
//                        0 file, 5 link   u64 size, u32 time
//                        1 folder         u32 time
//                        2 direct         u64 offset, u32 position in the leaf, u32 length
//                        3 indirect       u64 offset, u16 blocks, u32 each
//                        4 entries        u16 entries: u64 target, short text
//   u32 leaves again   by their last keys: last key, first key, u64 sector
//   u32 nodes of one key   u64 sector, key, u32 and u32 children, u32 block size
//   u32 other nodes    u64 sector, u32 keys: key, u32 child, 4 spare; u32 last child, u32 block size

#include "scan/workers/common/volume_list_worker.h"
#include "scan/workers/reiser/found_nodes.h"

#include <algorithm>

namespace tessaro::reiser_scan {
namespace {

using reiser::sBlockRun;
using reiser::sKey;

enum eKind : uint8_t { File, Folder, Direct, Indirect, Entries, Link };

uint32_t ReadU32(cScanStateReader &in) { return static_cast<uint32_t>(in.Number(4)); }
sKey ReadKey(cScanStateReader &in) { return {in.Number(8), in.Number(8)}; }

void WriteKey(cScanStateWriter &out, const sKey &key) { out.Fields(key.object, key.offsetWord); }

struct sItemWriter {
    cScanStateWriter &out;
    uint64_t object;

    void operator()(const cL1StatFileItem &item) const
    {
        out.Fields(item.isLink ? Link : File, object, item.size, item.modified);
    }
    void operator()(const cL1StatFolderItem &item) const { out.Fields(Folder, object, item.modified); }
    void operator()(const cL1PtrItem &item) const
    {
        out.Fields(Direct, object, item.fileOffset, item.position, item.length);
    }
    void operator()(const cL1InderectItem &item) const
    {
        out.Fields(Indirect, object, item.fileOffset);
        uint64_t blockCount = 0;
        for (const sBlockRun &run : item.runs)
            blockCount += run.count;
        out.Number(blockCount, 2);
        for (const sBlockRun &run : item.runs) {
            for (uint32_t i = 0; i < run.count; ++i)
                out.Number(run.first == 0 ? 0 : run.first + i, 4);
        }
    }
    void operator()(const cL1dirDataItem &item) const
    {
        out.Fields(Entries, object);
        const auto write = [this](const cL1dirDataItem::sEntry &entry) {
            out.Fields(entry.target);
            out.ShortText(entry.name);
        };
        out.Records(item.entries, write, 2);
    }
};

void WriteNodes(cScanStateWriter &out, const cFoundNodes::cNodes &nodes)
{
    const auto singleCount = static_cast<size_t>(
        std::ranges::count_if(nodes, [](const auto &node) { return node.second.HasSingleKey(); }));
    out.Number(singleCount, 4);
    for (const auto &[sector, node] : nodes) {
        if (!node.HasSingleKey())
            continue;
        out.Fields(sector);
        WriteKey(out, node.keys[0]);
        out.Fields(node.children[0], node.children[1], node.blockSize);
    }
    out.Number(nodes.size() - singleCount, 4);
    for (const auto &[sector, node] : nodes) {
        if (node.HasSingleKey())
            continue;
        out.Fields(sector, static_cast<uint32_t>(node.keys.size()));
        for (size_t i = 0; i < node.keys.size(); ++i) {
            WriteKey(out, node.keys[i]);
            out.Number(node.children[i], 8);
        }
        out.Fields(node.children.back(), node.blockSize);
    }
}

} // namespace

void cFoundNodes::Save(cScanStateWriter &out) const
{
    const auto writeItem = [&](const cL1Item &item) {
        std::visit(sItemWriter{out, item.object}, item.content);
    };
    const auto writeLeaf = [&](const auto &entry) {
        const auto &[sector, leaf] = entry;
        out.Fields(sector);
        WriteKey(out, leaf.first);
        WriteKey(out, leaf.last);
        out.Fields(leaf.blockSize);
        out.Records(leaf.items, writeItem, 2);
    };
    const auto writeKeys = [&](const auto *leaf) {
        WriteKey(out, leaf->second.last);
        WriteKey(out, leaf->second.first);
        out.Fields(leaf->first);
    };
    out.Records(leaves_, writeLeaf, 4);
    out.Records(SortLeavesByLastKey(), writeKeys, 4);
    WriteNodes(out, nodes_);
}

std::optional<cL1Item> cFoundNodes::LoadItem(cScanStateReader &in)
{
    const uint64_t kind = in.Number(1), object = in.Number(8);
    switch (kind) {
    case File:
    case Link: {
        const uint64_t size = in.Number(8);
        const uint32_t modified = ReadU32(in);
        return cL1Item{object, cL1StatFileItem{size, modified, kind == Link, /*changed=*/modified}};
    }
    case Folder:
        return cL1Item{object, cL1StatFolderItem{ReadU32(in)}};
    case Direct:
        return cL1Item{object, cL1PtrItem{in.Number(8), ReadU32(in), ReadU32(in)}};
    case Indirect: {
        const uint64_t fileOffset = in.Number(8);
        return cL1Item{object, cL1InderectItem{fileOffset, Keep(reiser::ToRuns(in.Bytes(4 * in.Number(2))))}};
    }
    case Entries: {
        std::vector<cL1dirDataItem::sEntry> entries(in.Number(2));
        for (auto &entry : entries)
            entry = {in.Number(8), arena_.Keep(in.ShortText()).Text()};
        return cL1Item{object, cL1dirDataItem{Keep(entries)}};
    }
    default:
        return std::nullopt;
    }
}

bool cFoundNodes::LoadLeaf(cScanStateReader &in)
{
    constexpr uint32_t kTakenMark = 0x80000000; // says that a build has used the leaf
    const uint64_t sector = in.Number(8);
    sLeafRec leaf{ReadKey(in), ReadKey(in), ReadU32(in) & ~kTakenMark, {}};
    std::vector<cL1Item> items;
    const auto loadItem = [&] {
        const std::optional<cL1Item> item = LoadItem(in);
        if (item)
            items.push_back(*item);
        return item.has_value();
    };
    if (!in.Records(loadItem, 2))
        return false;
    leaf.items = Keep(items);
    return cVolumeListWorker::IsPossibleSector(sector) && reiser::IsBlockSize(leaf.blockSize) &&
           leaves_.emplace(sector, leaf).second;
}

bool cFoundNodes::AddLoadedNode(uint64_t sector, sNodeRec node)
{
    return cVolumeListWorker::IsPossibleSector(sector) && reiser::IsBlockSize(node.blockSize) &&
           !node.keys.empty() && nodes_.emplace(sector, std::move(node)).second;
}

bool cFoundNodes::Load(cScanStateReader &in)
{
    Clear();
    if (!in.Records([&] { return LoadLeaf(in); }, 4))
        return false;
    in.Bytes(40 * in.Number(4)); // the leaves say as much

    const auto loadSingle = [&] {
        const uint64_t sector = in.Number(8);
        const sKey key = ReadKey(in);
        const std::vector<uint32_t> children{ReadU32(in), ReadU32(in)};
        return AddLoadedNode(sector, {ReadU32(in), {key}, children});
    };
    const auto loadOther = [&] {
        const uint64_t sector = in.Number(8);
        sNodeRec node;
        for (uint64_t keys = in.Number(4); keys > 0 && !in.HasFailed(); --keys) {
            node.keys.push_back(ReadKey(in));
            node.children.push_back(static_cast<uint32_t>(in.Number(8)));
        }
        node.children.push_back(ReadU32(in));
        node.blockSize = ReadU32(in);
        return AddLoadedNode(sector, std::move(node));
    };
    return in.Records(loadSingle, 4) && in.Records(loadOther, 4);
}

} // namespace tessaro::reiser_scan
