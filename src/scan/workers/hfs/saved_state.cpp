// What the worker has seen, for a later session. Each list stands behind its count.
//
//   u8   1 when a mounted volume was taken over; then its objects
//   u32  attributes from its journal
//   u64  header nodes: sector u64; attributes, node size, nodes, 0 (u32)
//   u64  journals: sector, length (u64)
//   u64  volume headers: sector u64, 512 bytes
//   u32  attribute leaves: sector u64, u32 attributes
//   u32  layouts: layout u32, u32 catalog leaves: sector u64, then
//          u16 folders: id, parent, modified, accessed, created (u32), Finder flags u16, name
//          u16 files: the same up to the flags, the sizes of both forks (u64), name,
//                     u32 extents for each fork
//          u16 threads: id, parent (u32), name
//          u16 hard links: id, parent, link number (u32), name
//   u32  extents leaves: sector u64, u8 1 in a journal,
//          u16 records: file, block of the fork (u32), u16 extents
//   u32  volumes: start, catalog offset, size (u64); block size, node size, attributes, rank, 1024 (u32);
//          0 u8
//
// An attribute is: file u32, u8 1 in a fork or 2 inline, u16 bytes of value, u16 bytes of name. An extent is
// its first block and its count (u32). Names are UTF-8, those of the catalog behind one byte of length. The
// upper half of the count of a file's data extents says that it is a symbolic link (1) or compressed (2).

#include "base/text/utf8.h"
#include "scan/store/scan_state.h"
#include "scan/workers/hfs/hfs_worker.h"

#include <algorithm>

namespace tessaro {
namespace hfs_scan {
namespace {

constexpr uint32_t kIsSymbolicLink = 0x10000;
constexpr uint32_t kIsCompressed = 0x20000;
constexpr uint8_t kInFork = 1;
constexpr uint8_t kInline = 2;
// No sum of a few sectors overflows.
constexpr int64_t kMostSectors = int64_t{1} << 56;

// The four lists of a catalog leaf.
constexpr eCatalogKind kLists[] = {eCatalogKind::Folder, eCatalogKind::File, eCatalogKind::Thread,
                                   eCatalogKind::FileLink};

eCatalogKind ListOf(const sCatalogRecord &record)
{
    if (record.IsHardLink())
        return eCatalogKind::FileLink;
    return record.kind == eCatalogKind::SymbolicLink ? eCatalogKind::File : record.kind;
}

class cWriter {
public:
    explicit cWriter(cScanStateWriter &out) : out_(out) {}

    void Write(const cNotes &notes, const std::vector<sVolumeRec> &volumes)
    {
        Attributes(notes.journalAttributes);
        BySector(notes.headerNodes, 8, [&](const sBTreeHeader &node) {
            Numbers({node.attributes, node.nodeSize, node.nodeCount, 0});
        });
        BySector(notes.journals, 8, [&](uint64_t length) { out_.Number(length, 8); });
        BySector(notes.volumeHeaders, 8, [&](const cHeaderSector &header) { out_.Bytes(header); });
        BySector(notes.attributeNodes, 4, [&](const auto &records) { Attributes(records); });
        out_.Number(notes.catalogLayouts.size(), 4);
        for (const auto &[layout, nodes] : notes.catalogLayouts) {
            out_.Number(layout, 4);
            BySector(nodes, 4, [&](const auto &records) { CatalogLeaf(records); });
        }
        BySector(notes.extentsNodes, 4, [&](const sExtentsNodeRec &node) { ExtentsLeaf(node); });
        out_.Number(volumes.size(), 4);
        for (const sVolumeRec &volume : volumes) {
            for (const int64_t sectors : {volume.start, volume.catalogOffset, volume.size})
                out_.Number(static_cast<uint64_t>(sectors), 8);
            Numbers({volume.blockSize, volume.nodeSize, volume.treeAttributes,
                     static_cast<uint32_t>(volume.rank), 1024});
            out_.Number(0, 1);
        }
    }

private:
    // With its control characters, by which the hidden folders are known.
    static _guardchar<char> Utf8Of(cByteView name)
    {
        std::u16string wide = name.WideText();
        std::ranges::transform(wide, wide.begin(), [](char16_t letter) { return __builtin_bswap16(letter); });
        return WideToUtf8Text(wide);
    }

    void Numbers(std::initializer_list<uint32_t> numbers)
    {
        for (const uint32_t number : numbers)
            out_.Number(number, 4);
    }

    template <class Note, class Write>
    void BySector(const cBySector<Note> &notes, int countSize, const Write &write)
    {
        out_.Number(notes.size(), countSize);
        for (const auto &[sector, note] : notes) {
            out_.Number(static_cast<uint64_t>(sector), 8);
            write(note);
        }
    }

    void Extents(cByteView extents, int countSize, uint32_t marks = 0)
    {
        out_.Number(extents.Size() / 8 | marks, countSize);
        for (size_t at = 0; at < extents.Size(); at += 4)
            out_.Number(extents.U32Be(at), 4);
    }

    void Attributes(const std::vector<sAttributeRecord> &attributes)
    {
        out_.Number(attributes.size(), 4);
        for (const sAttributeRecord &attribute : attributes) {
            const _guardchar<char> name = Utf8Of(attribute.name);
            out_.Number(attribute.file, 4);
            out_.Number(attribute.isInFork ? kInFork : kInline, 1);
            for (const cByteView bytes : {attribute.value, cByteView(name)}) {
                out_.Number(bytes.Size(), 2);
                out_.Bytes(bytes);
            }
        }
    }

    void CatalogLeaf(const std::vector<sCatalogRecord> &records)
    {
        for (const eCatalogKind list : kLists) {
            out_.Number(static_cast<uint64_t>(std::ranges::count(records, list, ListOf)), 2);
            for (const sCatalogRecord &record : records) {
                if (ListOf(record) == list)
                    CatalogRecord(record, list);
            }
        }
    }

    void CatalogRecord(const sCatalogRecord &record, eCatalogKind list)
    {
        Numbers({record.id, record.parent});
        if (list == eCatalogKind::FileLink) {
            out_.Number(record.linkNumber, 4);
        } else if (list != eCatalogKind::Thread) {
            Numbers({record.modified, record.accessed, record.created});
            out_.Number(record.finderInfo.U16Be(0), 2);
        }
        if (list == eCatalogKind::File) {
            out_.Number(record.data.size, 8);
            out_.Number(record.resource.size, 8);
        }
        out_.ShortText(Utf8Of(record.name));
        if (list == eCatalogKind::File) {
            Extents(record.data.extents, 4,
                    (record.kind == eCatalogKind::SymbolicLink ? kIsSymbolicLink : 0) |
                        (record.isCompressed ? kIsCompressed : 0));
            Extents(record.resource.extents, 4);
        }
    }

    void ExtentsLeaf(const sExtentsNodeRec &node)
    {
        out_.Number(node.isInJournal, 1);
        out_.Number(node.records.size(), 2);
        for (const sExtentsRecord &record : node.records) {
            Numbers({record.file, record.forkBlock});
            Extents(record.extents, 2);
        }
    }

    cScanStateWriter &out_;
};

class cReader {
public:
    cReader(cScanStateReader &in, cNotes &notes) : in_(in), notes_(notes) {}

    bool Read(std::vector<sVolumeRec> &volumes)
    {
        Attributes(notes_.journalAttributes);
        BySector(notes_.headerNodes, 8, [&](sBTreeHeader &node) {
            node.attributes = U32();
            node.nodeSize = U32();
            node.nodeCount = U32();
            U32();
        });
        BySector(notes_.journals, 8, [&](uint64_t &length) { length = in_.Number(8); });
        BySector(notes_.volumeHeaders, 8, [&](cHeaderSector &header) {
            std::ranges::copy(in_.Bytes(header.size()), header.begin());
            isSound_ &= IsPlausible(cHfsVolumeHeader(header));
        });
        // What a failed load leaves may still be built from.
        std::erase_if(notes_.volumeHeaders,
                      [](const auto &header) { return !IsPlausible(cHfsVolumeHeader(header.second)); });
        BySector(notes_.attributeNodes, 4, [&](auto &records) { Attributes(records); });
        notes_.catalogLayouts.clear();
        Repeat(4, [&] {
            const auto [layout, isNew] = notes_.catalogLayouts.try_emplace(U32());
            isSound_ &= isNew;
            BySector(layout->second, 4, [&](auto &records) { CatalogLeaf(records); });
        });
        BySector(notes_.extentsNodes, 4, [&](sExtentsNodeRec &node) { ExtentsLeaf(node); });
        volumes.clear();
        Repeat(4, [&] { Volume(volumes); });
        return GoesOn();
    }

private:
    bool GoesOn() const { return isSound_ && !in_.HasFailed(); }
    uint32_t U32() { return static_cast<uint32_t>(in_.Number(4)); }

    int64_t Sectors()
    {
        const auto sectors = static_cast<int64_t>(in_.Number(8));
        isSound_ &= sectors > -kMostSectors && sectors < kMostSectors;
        return isSound_ ? sectors : 0;
    }

    template <class Read> void Repeat(int countSize, const Read &read)
    {
        for (uint64_t left = GoesOn() ? in_.Number(countSize) : 0; left > 0 && GoesOn(); --left)
            read();
    }

    template <class Note, class Read> void BySector(cBySector<Note> &notes, int countSize, const Read &read)
    {
        notes.clear();
        Repeat(countSize, [&] {
            const auto [note, isNew] = notes.try_emplace(Sectors());
            isSound_ &= isNew;
            if (isNew)
                read(note->second);
        });
    }

    // Little-endian numbers of that size, kept as the disk has them.
    cByteView KeepSwapped(cByteView numbers, size_t size)
    {
        std::vector<uint8_t> bytes(numbers.begin(), numbers.end());
        for (size_t at = 0; at + size <= bytes.size(); at += size)
            std::ranges::reverse(std::span(bytes).subspan(at, size));
        return notes_.pool.Keep(bytes);
    }

    cByteView Name(int lengthSize)
    {
        const _guardchar<char16_t> wide = Utf8ToWideText(cByteView(in_.Bytes(in_.Number(lengthSize))).Text());
        return KeepSwapped({reinterpret_cast<const uint8_t *>(wide.data()), 2 * wide.size()}, 2);
    }

    cByteView Extents(uint64_t count)
    {
        isSound_ &= count <= 8;
        return isSound_ ? KeepSwapped(in_.Bytes(8 * count), 4) : cByteView();
    }

    void Attributes(std::vector<sAttributeRecord> &attributes)
    {
        Repeat(4, [&] {
            sAttributeRecord &attribute = attributes.emplace_back();
            attribute.file = U32();
            attribute.isInFork = in_.Number(1) == kInFork;
            attribute.value = notes_.pool.Keep(in_.Bytes(in_.Number(2)));
            attribute.name = Name(2);
        });
    }

    void CatalogLeaf(std::vector<sCatalogRecord> &records)
    {
        for (const eCatalogKind list : kLists)
            Repeat(2, [&] { records.push_back(CatalogRecord(list)); });
    }

    sCatalogRecord CatalogRecord(eCatalogKind list)
    {
        sCatalogRecord record;
        record.kind = list;
        record.id = U32();
        record.parent = U32();
        if (list == eCatalogKind::FileLink) {
            record.linkNumber = U32();
        } else if (list != eCatalogKind::Thread) {
            for (uint32_t *time : {&record.modified, &record.accessed, &record.created})
                *time = U32();
            record.finderInfo = KeepSwapped(in_.Bytes(2), 2);
        }
        if (list == eCatalogKind::File) {
            record.data.size = in_.Number(8);
            record.resource.size = in_.Number(8);
        }
        record.name = Name(1);
        if (list == eCatalogKind::File) {
            const uint32_t count = U32();
            record.kind = (count & kIsSymbolicLink) != 0 ? eCatalogKind::SymbolicLink : list;
            record.isCompressed = (count & kIsCompressed) != 0;
            record.data.extents = Extents(count & ~(kIsSymbolicLink | kIsCompressed));
            record.resource.extents = Extents(U32());
        }
        return record;
    }

    void ExtentsLeaf(sExtentsNodeRec &node)
    {
        node.isInJournal = in_.Number(1) == 1;
        Repeat(2, [&] { node.records.push_back({U32(), eFork::Data, U32(), Extents(in_.Number(2))}); });
    }

    void Volume(std::vector<sVolumeRec> &volumes)
    {
        const sVolumeRec volume{
            Sectors(), Sectors(), Sectors(), U32(), U32(), U32(), static_cast<int32_t>(U32())};
        in_.Number(5);
        isSound_ &= volume.blockSize >= kBlockSize && volume.size >= 0;
        if (GoesOn())
            volumes.push_back(volume);
    }

    cScanStateReader &in_;
    cNotes &notes_;
    bool isSound_ = true;
};

} // namespace
} // namespace hfs_scan

bool cVRFSUniScanWorkerHFSP::SaveState(cFileIOTarget &stream) const
{
    cScanStateWriter out(stream);
    out.Number(imported_ != nullptr, 1);
    if (imported_ && VRFSSaveState(imported_->GetStore(), out) != eScanState::Done)
        return false;
    hfs_scan::cWriter(out).Write(notes_, volumes_);
    return out.Finish();
}

bool cVRFSUniScanWorkerHFSP::LoadState(cFileIOTarget &stream)
{
    cScanStateReader in(stream);
    if (in.Number(1) != 0) {
        imported_ = MakeResult();
        if (!imported_ || VRFSLoadState(imported_->GetStore(), in) != eScanState::Done)
            return false;
    }
    return hfs_scan::cReader(in, notes_).Read(volumes_);
}

} // namespace tessaro
