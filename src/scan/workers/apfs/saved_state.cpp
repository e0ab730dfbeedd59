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

namespace tessaro {

using namespace apfs_scan;

namespace {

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
    const auto writeVolume = [&](const auto &entry) {
        const auto &[uuid, volume] = entry;
        out.Fields(uuid.low, uuid.high, volume.xid, volume.index);
        out.ShortText(volume.name);
        out.Records(volume.versions, [&](const auto &version) {
            out.Fields(version.first, version.second.objectMap, version.second.rootTreeId);
        });
    };
    out.Records(volumes, writeVolume, 2);
}

bool ReadVolumes(cScanStateReader &in, cVolumes &volumes)
{
    volumes.clear();
    const auto readVolume = [&] {
        sVolumeRec &volume = volumes[ReadUuid(in)];
        in.Fields(volume.xid, volume.index);
        volume.name = in.ShortText();
        return ReadTable(in, 24, volume.versions, [](cByteView r) {
            return sVolumeVersion{r.U64(8), r.U64(16)};
        });
    };
    return in.Records(readVolume, 2);
}

bool WriteImport(cScanStateWriter &out, const sContainerRec &import)
{
    if (VRFSSaveState(import.result->GetStore(), out) != eScanState::Done)
        return false;
    out.Fields(import.start, import.blockSize, UINT64_MAX);
    out.Records(import.importedVolumes, [&](const auto &volume) {
        out.Fields(volume.first);
        out.Bytes(volume.second.Bytes());
    });
    WriteVolumes(out, import.volumes);
    return true;
}

bool ReadImport(cScanStateReader &in, sContainerRec &import)
{
    if (!import.result || VRFSLoadState(import.result->GetStore(), in) != eScanState::Done)
        return false;
    in.Fields(import.start, import.blockSize);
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
        out.Fields(note.first, note.second.xid, note.second.objectMap, note.second.blockSize,
                   note.second.nextDescriptor);
    });
    out.Records(notes.objectMaps,
                [&](const auto &note) { out.Fields(note.first, note.second.tree, note.second.id); });
    out.Records(notes.leaves, [&](const auto &note) {
        out.Fields(note.first, note.second.id, note.second.xid, uint64_t{note.second.isUsed});
    });
    const auto writeNode = [&](const auto &entry) {
        const auto &[sector, node] = entry;
        out.Fields(sector, node.id, node.xid, UINT32_MAX, node.level);
        out.Records(
            node.entries, [&](const sOmapNodeEntry &object) { out.Fields(object.target, object.id); }, 2);
    };
    out.Records(notes.objectMapNodes, writeNode, 4);
    WriteVolumes(out, notes.volumes);
    out.Records(notes.volumeSuperblocks,
                [&](const auto &note) { out.Fields(note.first, note.second.low, note.second.high); });
}

bool ReadNodes(cScanStateReader &in, std::map<uint64_t, sOmapNodeRec> &nodes)
{
    nodes.clear();
    const auto readNode = [&] {
        const std::vector<uint8_t> bytes = in.Bytes(31);
        const cByteView head(bytes);
        const std::vector<uint8_t> entries = in.Bytes(uint64_t{16} * head.U16(29));
        sOmapNodeRec node{head.U64(8), head.U64(16), head.U8(28), {}};
        for (cByteView rest(entries); !rest.IsEmpty(); rest = rest.Sub(16))
            node.entries.push_back({rest.U64(0), rest.U64(8)});
        return !node.entries.empty() && nodes.emplace(head.U64(0), std::move(node)).second;
    };
    return in.Records(readNode, 4);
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
    const auto writeSet = [&](const auto &entry) {
        const auto &[start, set] = entry;
        out.Fields(start, set.count);
        out.Records(set.keys, [&](const auto &key) {
            out.Bytes(key.first.Bytes());
            out.Bytes({key.second.bytes.data(), key.second.bytes.size()});
            out.Fields(key.second.index);
        });
    };
    out.Records(notes.keySets, writeSet, 2);
}

bool ReadKeys(cScanStateReader &in, sNotes &notes)
{
    notes.keySets.clear();
    const auto readSet = [&] {
        sVolumeKeySet &set = notes.keySets[in.Number(8)];
        in.Fields(set.count);
        return in.Records(52, [&](cByteView record) {
            sVolumeKey &key = set.keys[sUuid::At(record, 0)];
            std::ranges::copy(record.Sub(16, key.bytes.size()), key.bytes.begin());
            key.index = static_cast<int32_t>(record.U32(48));
            return true;
        });
    };
    return in.Records(readSet, 2);
}

void WriteSnapshots(cScanStateWriter &out, const sNotes &notes)
{
    const auto writeVolume = [&](const auto &volume) {
        out.Bytes(volume.first.Bytes());
        out.Records(volume.second, [&](const auto &snapshot) {
            out.Fields(snapshot.first, snapshot.second.rootTreeId, uint64_t{snapshot.second.localTime});
        });
    };
    out.Records(notes.snapshots, writeVolume, 4);
}

bool ReadSnapshots(cScanStateReader &in, sNotes &notes)
{
    notes.snapshots.clear();
    const auto readVolume = [&] {
        const auto [volume, isNew] = notes.snapshots.try_emplace(ReadUuid(in));
        return isNew && ReadTable(in, 24, volume->second, [](cByteView r) {
                   return sSnapshotSbRec{r.U64(8), r.U32(16)};
               });
    };
    return in.Records(readVolume, 4);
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
