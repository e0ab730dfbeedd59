// What the worker knows beyond the lists of its saved state (saved_state.cpp). With it a state needs nothing
// from the disk, of which more may have gone bad since. Each list stands behind its length in 8 bytes.
//
//   records        sector, owner, version, changed u64; modified, accessed, created, number u32; sequence,
//                  flags u16; sectors, cluster shift u8; length u32 and the packed parts (found_record.h)
//   tables         sector u64, cluster size u32, first cluster, cluster of the mirror, formatted u64
//   index blocks   sector, reference to the folder u64, 1 for the first block u8
//   folders        reference, reference to the parent, sector, changed u64, length u16 and the name
//   boot sectors   sector, sectors, offset of the table u64, cluster size, record size u32, has a loader u8
//
// Of the imported volume, when there is one:
//
//   formatted, own sectors u64
//   its table      offset, place, length u64
//   its folders    reference, id u64
//   its files      id, version u64

#pragma once

#include "scan/store/scan_state.h"
#include "scan/workers/ntfs/found/found_structures.h"
#include "scan/workers/ntfs/volumes/volume.h"

namespace tessaro::ntfs_scan {

void WriteNotes(const cFoundStructures &found, cScanStateWriter &out);
void WriteNotes(const sVolumeCandidate &imported, cScanStateWriter &out);

// False when they are cut or damaged. The structures are empty before.
bool ReadNotes(cFoundStructures &found, cScanStateReader &in);
bool ReadNotes(sVolumeCandidate &imported, cScanStateReader &in);

} // namespace tessaro::ntfs_scan
