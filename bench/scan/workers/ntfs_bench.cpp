// What the NTFS worker costs for each sector: of the many that hold nothing, and of records, which it takes
// apart and keeps.

#include "scan/workers/ntfs/found/found_structures.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <random>
#include <vector>

using namespace tessaro;
using namespace tessaro::ntfs_scan;

namespace {

constexpr size_t kSector = 512;

void ScanAll(benchmark::State &state, const std::vector<uint8_t> &bytes)
{
    for (auto _ : state) {
        // New for every pass, so the records of earlier passes do not pile up.
        cFoundStructures found;
        // Examine gets everything from this sector to the end and returns how many sectors to move
        // on, so a structure of several sectors is not examined again from its middle.
        for (uint64_t sector = 0; sector < bytes.size() / kSector;)
            sector += found.Examine(sector, cByteView(bytes).Sub(sector * kSector));
        benchmark::DoNotOptimize(found.records.GetCount());
    }
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(bytes.size()));
}

void OtherSectors(benchmark::State &state)
{
    std::vector<uint8_t> bytes(size_t{64} << 20);
    std::mt19937_64 random(1);
    // The seed is fixed, so each run examines the same 64 MiB of noise.
    for (size_t at = 0; at < bytes.size(); at += 8) {
        const uint64_t value = random();
        std::memcpy(&bytes[at], &value, 8);
    }
    ScanAll(state, bytes);
}
BENCHMARK(OtherSectors)->Unit(benchmark::kMillisecond);

// A file with a name and one run of clusters.
std::vector<uint8_t> MakeRecord()
{
    std::vector<uint8_t> record(1024);
    // The type of the value sets how many bytes are written, so each call names it. Bytes go in
    // the machine's own order, which has to be little-endian, as NTFS is.
    const auto put = [&record]<class Number>(size_t at, Number value) {
        std::memcpy(&record[at], &value, sizeof(value));
    };
    std::memcpy(record.data(), "FILE", 4);
    // The update sequence array at 0x30 has three entries: the number itself and one for each of
    // the two sectors. They stay zero, as do the last two bytes of both sectors, so the record
    // passes as complete.
    put(4, uint16_t{0x30}), put(6, uint16_t{3});
    put(16, uint16_t{1}), put(18, uint16_t{1}), put(20, uint16_t{0x38}), put(22, uint16_t{1});
    put(24, uint32_t{0x190}), put(28, uint32_t{1024}), put(44, uint32_t{100});

    // Each attribute starts where the one before it ends: 0x38 + 0x60 = 0x98, then + 0x90 = 0x128,
    // then + 0x48 = 0x170, where 0xFFFFFFFF closes the list.
    put(0x38, uint32_t{0x10}), put(0x3C, uint32_t{0x60}), put(0x48, uint32_t{0x48}),
        put(0x4C, uint16_t{0x18});
    // The name has 27 characters, 54 bytes, and ends at 0xF2 + 54 = 0x128, exactly where the next
    // attribute starts. A name of another length needs other values at 0x9C and 0xA8, and a longer
    // one would be overwritten.
    constexpr std::u16string_view kName = u"a document of some year.txt";
    put(0x98, uint32_t{0x30}), put(0x9C, uint32_t{0x90}), put(0xA8, uint32_t{0x78}),
        put(0xAC, uint16_t{0x18});
    // A reference to the parent folder: record number 5 in the low 48 bits and sequence number 5
    // above them. Record 5 is the root folder in NTFS.
    put(0xB0, uint64_t{5} | uint64_t{5} << 48);
    put(0xF0, static_cast<uint8_t>(kName.size())), put(0xF1, uint8_t{1});
    std::memcpy(&record[0xF2], kName.data(), 2 * kName.size());
    put(0x128, uint32_t{0x80}), put(0x12C, uint32_t{0x48}), put(0x130, uint8_t{1}),
        put(0x148, uint16_t{0x40});
    put(0x150, uint64_t{4096}), put(0x158, uint64_t{4000}), put(0x160, uint64_t{4000});
    put(0x168, uint32_t{0x00123411}), put(0x170, uint32_t{0xFFFFFFFF});
    return record;
}

void Records(benchmark::State &state)
{
    const std::vector<uint8_t> record = MakeRecord();
    std::vector<uint8_t> bytes;
    // 65,536 copies of the record, 64 MiB as in OtherSectors, so the two times can be compared
    // directly.
    while (bytes.size() < size_t{64} << 20)
        bytes.insert(bytes.end(), record.begin(), record.end());
    ScanAll(state, bytes);
}
BENCHMARK(Records)->Unit(benchmark::kMillisecond);

} // namespace
