// The state of the APFS worker. A table is a u64 count and its records; a UUID has 16 bytes.
//
//   u8 1 when a container was imported, and then:
//        its store; u64 first sector, u32 block size, u64 of ones; table {i32 index, UUID}; volumes
//   table of container superblocks   {u64 sector, u64 xid, u64 object map, u32 block size,
//                                     u32 next descriptor}
//   table of object maps             {u64 sector, u64 tree, u64 id}
//   table of leaves                  {u64 sector, u64 id, u64 xid, u8 used, 7 zeros}
//   u32 nodes of object maps         {u64 sector, u64 id, u64 xid, u32 of ones, u8 level,
//                                     u16 entries {u64 target, u64 id}}
//   volumes: u16 of them             {UUID, u64 xid, i32 index, u8 length, name,
//                                     table {u64 xid, u64 object map, u64 root tree}}
//   table of volume superblocks      {u64 sector, UUID}
//   u16 sets of keys                 {u64 first sector, u16 keys, table {UUID, 32 bytes of key, i32 index}}
//   u32 volumes with snapshots       {UUID, table {u64 xid, u64 root tree, u32 time, 4 zeros}}
//
// The keys stand in it as they are: whoever has the state can read their volumes.

#include "scan/store/scan_state.h"
#include "scan/workers/apfs/apfs_worker.h"

#include <algorithm>
#include <ranges>

namespace tessaro {

using namespace apfs_scan;

namespace {

void WriteWords(cScanStateWriter &out, std::initializer_list<uint64_t> words)
{
    for (const uint64_t word : words)
        out.Number(word, 8);
}

// As many as a number of that many bytes can count.
template <class Map, class Write>
void WriteCounted(cScanStateWriter &out, const Map &map, int bytes, const Write &write)
{
    const uint64_t count = std::min<uint64_t>(map.size(), (uint64_t{1} << 8 * bytes) - 1);
    out.Number(count, bytes);
    for (const auto &[key, value] : map | std::views::take(count))
        write(key, value);
}

// `read` answers whether the record is good.
template <class Read> bool ReadCounted(cScanStateReader &in, int bytes, const Read &read)
{
    for (uint64_t left = in.Number(bytes); left > 0; --left) {
        if (!read() || in.HasFailed())
            return false;
    }
    return !in.HasFailed();
}

// A table whose records begin with their u64 key.
template <class Value, class Decode>
bool ReadTable(cScanStateReader &in, size_t width, std::map<uint64_t, Value> &map, const Decode &decode)
{
    map.clear();
    return in.Records(width,
                      [&](cByteView record) { return map.emplace(record.U64(0), decode(record)).second; });
}

sUuid ReadUuid(cScanStateReader &in) { return sUuid::At(in.Bytes(16), 0); }

void WriteVolumes(cScanStateWriter &out, const cVolumes &volumes)
{
    WriteCounted(out, volumes, 2, [&](const sUuid &uuid, const sVolumeRec &volume) {
        WriteWords(out, {uuid.low, uuid.high, volume.xid});
        out.Number(static_cast<uint32_t>(volume.index), 4);
        out.ShortText(volume.name);
        out.Records(volume.versions, [&](const auto &version) {
            WriteWords(out, {version.first, version.second.objectMap, version.second.rootTreeId});
        });
    });
}

bool ReadVolumes(cScanStateReader &in, cVolumes &volumes)
{
    volumes.clear();
    return ReadCounted(in, 2, [&] {
        sVolumeRec &volume = volumes[ReadUuid(in)];
        volume.xid = in.Number(8);
        volume.index = static_cast<int32_t>(in.Number(4));
        volume.name = in.ShortText();
        return ReadTable(in, 24, volume.versions, [](cByteView r) {
            return sVolumeVersion{r.U64(8), r.U64(16)};
        });
    });
}

bool WriteImport(cScanStateWriter &out, const sContainerRec &import)
{
    if (VRFSSaveState(import.result->GetStore(), out) != eScanState::Done)
        return false;
    out.Number(import.start, 8);
    out.Number(import.blockSize, 4);
    out.Number(UINT64_MAX, 8);
    out.Records(import.importedVolumes, [&](const auto &volume) {
        out.Number(static_cast<uint32_t>(volume.first), 4);
        out.Bytes(volume.second.Bytes());
    });
    WriteVolumes(out, import.volumes);
    return true;
}

bool ReadImport(cScanStateReader &in, sContainerRec &import)
{
    if (!import.result || VRFSLoadState(import.result->GetStore(), in) != eScanState::Done)
        return false;
    import.start = in.Number(8);
    import.blockSize = static_cast<uint32_t>(in.Number(4));
    in.Number(8);
    const auto readIndex = [&](cByteView record) {
        return import.importedVolumes.emplace(static_cast<int32_t>(record.U32(0)), sUuid::At(record, 4))
            .second;
    };
    return apfs::IsBlockSize(import.blockSize) && in.Records(20, readIndex) &&
           ReadVolumes(in, import.volumes);
}

void WriteStructures(cScanStateWriter &out, const sNotes &notes)
{
    out.Records(notes.containerSuperblocks, [&](const auto &note) {
        WriteWords(out, {note.first, note.second.xid, note.second.objectMap});
        out.Number(note.second.blockSize, 4);
        out.Number(note.second.nextDescriptor, 4);
    });
    out.Records(notes.objectMaps, [&](const auto &note) {
        WriteWords(out, {note.first, note.second.tree, note.second.id});
    });
    out.Records(notes.leaves, [&](const auto &note) {
        WriteWords(out, {note.first, note.second.id, note.second.xid, note.second.isUsed});
    });
    WriteCounted(out, notes.objectMapNodes, 4, [&](uint64_t sector, const sOmapNodeRec &node) {
        WriteWords(out, {sector, node.id, node.xid});
        out.Number(UINT32_MAX, 4);
        out.Number(node.level, 1);
        out.Number(node.entries.size(), 2);
        for (const sOmapNodeEntry &entry : node.entries)
            WriteWords(out, {entry.target, entry.id});
    });
    WriteVolumes(out, notes.volumes);
    out.Records(notes.volumeSuperblocks, [&](const auto &note) {
        WriteWords(out, {note.first, note.second.low, note.second.high});
    });
}

bool ReadNodes(cScanStateReader &in, std::map<uint64_t, sOmapNodeRec> &nodes)
{
    nodes.clear();
    return ReadCounted(in, 4, [&] {
        const std::vector<uint8_t> bytes = in.Bytes(31);
        const cByteView head(bytes);
        const std::vector<uint8_t> entries = in.Bytes(uint64_t{16} * head.U16(29));
        sOmapNodeRec node{head.U64(8), head.U64(16), head.U8(28), {}};
        for (cByteView rest(entries); !rest.IsEmpty(); rest = rest.Sub(16))
            node.entries.push_back({rest.U64(0), rest.U64(8)});
        return !node.entries.empty() && nodes.emplace(head.U64(0), std::move(node)).second;
    });
}

bool ReadStructures(cScanStateReader &in, sNotes &notes)
{
    const bool isRead =
        ReadTable(in, 32, notes.containerSuperblocks,
                  [](cByteView r) {
                      return sContainerSbRec{r.U64(8), r.U64(16), r.U32(24), r.U32(28)};
                  }) &&
        ReadTable(in, 24, notes.objectMaps,
                  [](cByteView r) {
                      return sOmapObjRec{r.U64(8), r.U64(16)};
                  }) &&
        ReadTable(in, 32, notes.leaves,
                  [](cByteView r) {
                      return sFsLeafRec{r.U64(8), r.U64(16), r.U8(24) != 0};
                  }) &&
        ReadNodes(in, notes.objectMapNodes) && ReadVolumes(in, notes.volumes) &&
        ReadTable(in, 24, notes.volumeSuperblocks, [](cByteView r) { return sUuid::At(r, 8); });
    std::erase_if(notes.volumeSuperblocks,
                  [&](const auto &note) { return !notes.volumes.contains(note.second); });
    return std::erase_if(notes.containerSuperblocks,
                         [](const auto &note) { return !apfs::IsBlockSize(note.second.blockSize); }) == 0 &&
           isRead;
}

void WriteKeys(cScanStateWriter &out, const sNotes &notes)
{
    WriteCounted(out, notes.keySets, 2, [&](uint64_t start, const sVolumeKeySet &set) {
        out.Number(start, 8);
        out.Number(set.count, 2);
        out.Records(set.keys, [&](const auto &key) {
            out.Bytes(key.first.Bytes());
            out.Bytes({key.second.bytes.data(), key.second.bytes.size()});
            out.Number(static_cast<uint32_t>(key.second.index), 4);
        });
    });
}

bool ReadKeys(cScanStateReader &in, sNotes &notes)
{
    notes.keySets.clear();
    return ReadCounted(in, 2, [&] {
        sVolumeKeySet &set = notes.keySets[in.Number(8)];
        set.count = static_cast<uint16_t>(in.Number(2));
        return in.Records(52, [&](cByteView record) {
            sVolumeKey &key = set.keys[sUuid::At(record, 0)];
            std::ranges::copy(record.Sub(16, key.bytes.size()), key.bytes.begin());
            key.index = static_cast<int32_t>(record.U32(48));
            return true;
        });
    });
}

void WriteSnapshots(cScanStateWriter &out, const sNotes &notes)
{
    WriteCounted(out, notes.snapshots, 4, [&](const sUuid &uuid, const auto &snapshots) {
        out.Bytes(uuid.Bytes());
        out.Records(snapshots, [&](const auto &snapshot) {
            WriteWords(out, {snapshot.first, snapshot.second.rootTreeId, snapshot.second.localTime});
        });
    });
}

bool ReadSnapshots(cScanStateReader &in, sNotes &notes)
{
    notes.snapshots.clear();
    return ReadCounted(in, 4, [&] {
        const auto [volume, isNew] = notes.snapshots.try_emplace(ReadUuid(in));
        return isNew && ReadTable(in, 24, volume->second, [](cByteView r) {
                   return sSnapshotSbRec{r.U64(8), r.U32(16)};
               });
    });
}

} // namespace

bool cVRFSUniScanWorkerAPFS::SaveState(cFileIOTarget &stream) const
{
    cScanStateWriter out(stream);
    out.Number(import_.result ? 1 : 0, 1);
    if (import_.result && !WriteImport(out, import_))
        return false;
    WriteStructures(out, notes_);
    WriteKeys(out, notes_);
    WriteSnapshots(out, notes_);
    return out.Finish();
}

bool cVRFSUniScanWorkerAPFS::LoadState(cFileIOTarget &stream)
{
    cScanStateReader in(stream);
    if (in.Number(1) != 0) {
        sContainerRec import{.result = source_.MakeResult()};
        if (!ReadImport(in, import))
            return false;
        import_ = std::move(import);
    }
    return ReadStructures(in, notes_) && ReadKeys(in, notes_) && ReadSnapshots(in, notes_);
}

} // namespace tessaro
