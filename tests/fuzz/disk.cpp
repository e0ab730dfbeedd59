// For libFuzzer: the test image that FUZZ_IMAGE names goes through the partition tables, the assembly of
// arrays, the readers and the workers. An image is too large to be the input; the input is what changes in
// it:
//
//   0  u8       what is done: see eTask
//   1  12 ...   changes: u16 which of the sectors with structures, u16 place and width, 8 new bytes

#include "base/events.h"
#include "fs/core/walk.h"
#include "fs/detection/detect_manager.h"
#include "io/streams/mem_io_target.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/scan_workers.h"
#include "storage/raid/assembly.h"
#include "support/array_images.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <random>

// libFuzzer itself defines this one; LLVMFuzzerCustomMutator hands it part of the inputs, so that
// changes already in an input are altered too and not only added to.
extern "C" size_t LLVMFuzzerMutate(uint8_t *data, size_t size, size_t mostSize);

namespace tessaro {
namespace {

// Two bytes for the sector, two for place and width, eight for the value. An input of n whole
// changes is 1 + 12 * n bytes long, a length that the mutator restores before it appends.
constexpr size_t kChangeSize = 12;

// Lets each step run to its end, since no report of progress asks it to stop.
struct cGoOn : cProgressNotifyTarget {
    bool ReportPercent(double) override { return true; }
};

// Of each file its two ends: the rest takes the same code, and only costs rounds.
void Use(cVFS &fileSystem)
{
    // The second read comes only after a first one that filled the piece, as shorter data has been
    // read whole by then. Of 10000 bytes it takes 0 to 8191, then 1808 to 9999. The buffer is
    // shared by all calls because nobody looks at what was read.
    const auto read = [](const std::unique_ptr<cObjectHandle> &data) {
        static std::vector<uint8_t> piece(8192);
        if (data && data->ReadAt(0, piece) == piece.size())
            data->ReadAt(data->GetSize() - piece.size(), piece);
    };
    // Without a root there is nothing to walk, but the free space is still worked out below.
    if (const auto root = fileSystem.GetObjectById(fileSystem.GetRootId())) {
        WalkFolders(fileSystem, *root, [&](const sWalkStep &step) {
            read(fileSystem.OpenObject(step.object));
            for (const sFsStream &stream : fileSystem.GetStreams(step.object))
                read(fileSystem.OpenStream(step.object, stream.name));
            if (step.object.IsFolder())
                fileSystem.GetObjectPath(step.object);
            return eWalk::Continue;
        });
    }
    fileSystem.CreateFreeSpaceInfo(nullptr, {});
}

// The program goes on after an exception. Here it is a find.
class cNoExceptions : public cEventSink {
    void AddEvent(const sEvent &event) override
    {
        // Other events are passed over. The abort is what makes libFuzzer stop and keep the input
        // as a crash.
        if (const auto *caught = dynamic_cast<const sCaughtException *>(&event)) {
            std::fprintf(stderr, "SUMMARY: exception: %s\n", caught->what.c_str());
            std::abort();
        }
    }
};

// Images that hold several disks of the same size, one behind the other.
const std::map<std::string, size_t> kDisksOfArrays = {
    {"btrfs-raid0", 2},  {"btrfs-raid1", 2},  {"btrfs-raid10", 4}, {"btrfs-raid5", 3}, {"btrfs-raid6", 4},
    {"btrfs-single", 2}, {"ddf-raid10", 4},   {"ddf-raid6", 5},    {"intel-raid1", 3}, {"intel-raid5", 6},
    {"lvm2", 5},         {"md-raid1-1.0", 2}, {"md-raid10", 3},    {"md-raid5", 6},    {"md-raid5-0.90", 6},
    {"md-raid6", 5},     {"zfs-mirror", 2},   {"zfs-raidz", 8},    {"zfs-raidz3", 7},  {"zfs-stripe", 2}};

// The five disks of "lvm2" are images of their own, "lvm2-0" to "lvm2-4". They are joined in that
// order, so that this seed has the same form as the other arrays and can be cut up by its count in
// kDisksOfArrays.
std::unique_ptr<cMemoryIO> OpenSeed(const std::string &name)
{
    if (name != "lvm2")
        return OpenImage(name);
    std::vector<uint8_t> all;
    for (const char disk : {'0', '1', '2', '3', '4'}) {
        const auto one = OpenImage(name + '-' + disk);
        all.insert(all.end(), one->Span().begin(), one->Span().end());
    }
    return std::make_unique<cMemoryIO>(std::move(all));
}

// The order counts: TaskOf reaches the first one, three or five by a remainder, and PlaceOf takes
// everything before Load as a change to the disk. Save is out of reach for an input, as the
// largest remainder is 4.
enum class eTask {
    Mount,
    Scan,
    ScanMounted, // takes over the mounted volume first
    Load,        // the changes are in the saved state of a scan
    LoadAndScan,
    Save, // of the sound image only, with the mounted volume
};

// Keeps one image in memory for the whole run, together with the workers that suit it and the
// states they saved. Changes are written straight into these buffers through spans and taken back
// after each input, so the buffers must neither move nor change their size once the constructor is
// done.
class cSeed {
public:
    explicit cSeed(const std::string &name) : disk_(OpenSeed(name))
    {
        if (const auto array = kDisksOfArrays.find(name); array != kDisksOfArrays.end())
            diskCount_ = array->second;
        // Has to come before the scans below, because ScanStructures goes through the sectors
        // found here.
        FindStructures();
        for (const sScanWorkerKind &kind : GetScanWorkers()) {
            sScanner scanner{kind};
            // Save is tried first, as it also leaves the state for the load tasks; a plain scan
            // follows only if that finds nothing. Kinds of type Unknown are not tried out: they
            // are kept for "samples" alone, and without a state.
            if (kind.type == eFsType::Unknown ? name == "samples"
                                              : Scan(scanner, eTask::Save) || Scan(scanner, eTask::Scan))
                scanners_.push_back(std::move(scanner));
        }
        for (sScanner &scanner : scanners_)
            for (size_t at = 0; at < scanner.state.size(); at += kBlockSize)
                ofStates_.push_back(std::span(scanner.state).subspan(at, kBlockSize));
    }

    eTask TaskOf(cByteView input) const
    {
        // A first byte of 7 gives 7 % 5 = 2, ScanMounted. Without saved states it gives 7 % 3 = 1,
        // Scan, and without scanners only Mount is left.
        return eTask(input.U8(0) % (scanners_.empty() ? 1 : ofStates_.empty() ? 3 : 5));
    }

    std::span<uint8_t> PlaceOf(cByteView change, eTask task) const
    {
        // Bits 9 and 10 choose a width of 1, 2, 4 or 8 bytes. The place is pulled back where the
        // field would cross the end of the sector: with blocks of 512 bytes, 0x07FF means width 8
        // at 511, which becomes 504.
        const size_t width = size_t{1} << (change.U16(2) >> 9) % 4;
        const auto &sectors = task < eTask::Load ? ofDisk_ : ofStates_;
        return sectors[change.U16(0) % sectors.size()].subspan(
            std::min<size_t>(change.U16(2) % kBlockSize, kBlockSize - width), width);
    }

    void Try(cByteView input)
    {
        const eTask task = TaskOf(input);
        std::vector<std::pair<std::span<uint8_t>, uint64_t>> before;
        // A rest of fewer than 12 bytes at the end of the input is ignored.
        for (cByteView change = input.Sub(1); change.Size() >= kChangeSize;
             change = change.Sub(kChangeSize)) {
            const std::span<uint8_t> place = PlaceOf(change, task);
            // The number serves as a plain buffer of up to 8 old bytes. They are copied back with
            // the same width, so their order in it does not matter.
            std::memcpy(&before.emplace_back(place, 0).second, place.data(), place.size());
            std::ranges::copy(change.Sub(4, place.size()), place.begin());
        }
        if (task == eTask::Mount)
            MountAll();
        else
            for (sScanner &scanner : scanners_)
                Scan(scanner, task);
        // Backwards, because changes may overlap. If a byte goes from 5 to 6 and then to 7, the
        // saved values are 5 and 6, and only undoing the last one first ends at 5.
        for (; !before.empty(); before.pop_back())
            std::memcpy(before.back().first.data(), &before.back().second, before.back().first.size());
    }

private:
    struct sScanner {
        sScanWorkerKind kind;
        std::vector<uint8_t> state{}; // in whole sectors
    };

    // Neither one byte repeated, nor the stamped text that the files of the images hold.
    void FindStructures()
    {
        for (size_t at = 0; at < disk_->Span().size(); at += kBlockSize) {
            const std::span<uint8_t> bytes = disk_->Span().subspan(at, kBlockSize);
            // Comparing the sector with itself shifted by one byte is equal only if each byte
            // equals the next, that is, if all are the same. In the text test below, a single byte
            // outside '\n' to 0x7E is enough to keep the sector.
            if (std::memcmp(&bytes[0], &bytes[1], kBlockSize - 1) != 0 &&
                !std::ranges::all_of(bytes, [](uint8_t byte) { return byte >= '\n' && byte < 0x7F; }))
                ofDisk_.push_back(bytes);
        }
    }

    void MountAll()
    {
        cVFSDetectManager detector;
        cQRNLStorageManager storages(detector);
        // The image is registered as diskCount_ disks named "a", "b" and so on, all of them before
        // the arrays are assembled. An image that is not in kDisksOfArrays is one disk.
        for (size_t i = 0; i < diskCount_; ++i)
            storages.AddStorage(std::make_unique<cDiskWithSerial>(
                *disk_, std::u16string(1, char16_t(u'a' + i)), i, diskCount_));
        AssembleVirtualRaids(storages, {.allowIncomplete = true});
        for (sStorage &storage : storages.GetStorages()) {
            storage.tree.ForEachItem([](cPartTreeItem &item) {
                if (cVFS *fileSystem = item.record.Find<cVFS>())
                    Use(*fileSystem);
            });
        }
    }

    // The worker is called without the scan's guards. Answers whether it found anything.
    bool Scan(sScanner &scanner, eTask task)
    {
        sPartRecord whole(*disk_, 0, uint64_t(disk_->GetBlockCount()));
        // Detected anew each time, so that it reflects the changes now in the image. It may be
        // null, and then the scan goes on without a mounted volume.
        const std::unique_ptr<cVFS> mounted =
            task == eTask::ScanMounted || task == eTask::Save ? cVFSDetectManager().Detect(whole) : nullptr;
        const std::unique_ptr<cVRFSUniScanWorker> worker = scanner.kind.make();
        cGoOn progress;
        cMemIOTarget state;
        if (!worker->Attach(whole, {}))
            return false;
        if (mounted && scanner.kind.Serves(mounted->GetTypeCode()) &&
            !worker->MapIntactVolume(*mounted, progress))
            return false;
        // The stored copy is written to a fresh target and rewound, so that LoadState reads it
        // from its start.
        if (task == eTask::Load || task == eTask::LoadAndScan) {
            state.Write(scanner.state);
            if (!state.Seek(0) || !worker->LoadState(state))
                return false;
        }
        // Load builds its results from the state alone, while LoadAndScan adds a scan on top of
        // it.
        if (task != eTask::Load)
            ScanStructures(*worker);
        if (task == eTask::Save && worker->SaveState(state)) {
            const auto saved = state.CopyToBuffer();
            scanner.state.assign(saved.begin(), saved.end());
            // Filled up with zeros to whole blocks, since the constructor cuts the state into
            // spans of that size. With blocks of 512 bytes, 1300 bytes become 1536.
            scanner.state.resize((saved.size() + kBlockSize - 1) / kBlockSize * kBlockSize);
        }

        worker->BuildResults(nullptr, progress, eImported::HandOver);
        std::vector<sScanResultEntry> results = worker->CollectResults();
        worker->BuildRawResults(results, progress);
        for (const sScanResultEntry &found : results)
            Use(*found.fileSystem);
        return !results.empty();
    }

    // It sees only the stretches with structures.
    void ScanStructures(cVRFSUniScanWorker &worker) const
    {
        constexpr uint32_t kChunk = 32, kLookAhead = 256;
        const auto size = uint64_t(disk_->GetBlockCount());
        cBitMap allRead;
        allRead.Create(kChunk + kLookAhead, true);
        uint64_t end = 0;
        for (const std::span<uint8_t> sector : ofDisk_) {
            const auto first = uint64_t(sector.data() - disk_->Span().data()) / kBlockSize;
            // The list ascends, so a sector before the end of the last chunk has been scanned with
            // it. With structures at 0, 8 and 40, the chunks are 0 to 31 and 40 to 71. At the end
            // of the disk both the chunk and its look-ahead are cut short.
            if (first < end)
                continue;
            end = std::min(first + kChunk, size);
            worker.ScanSectors({sector.data(), first, uint32_t(end - first),
                                uint32_t(std::min<uint64_t>(kLookAhead, size - end)), allRead});
        }
    }

    const std::unique_ptr<cMemoryIO> disk_;
    size_t diskCount_ = 1;
    std::vector<sScanner> scanners_;                    // those that find something in the sound image
    std::vector<std::span<uint8_t>> ofDisk_, ofStates_; // the sectors that changes go to
};

// Built on the first call, which LLVMFuzzerInitialize makes; FUZZ_IMAGE has to be set by then.
cSeed &Seed()
{
    static cSeed seed(std::getenv("FUZZ_IMAGE"));
    return seed;
}

// Mostly at a field that is in use, and to a value near the old one or at the end of the range.
void MakeChange(std::span<uint8_t> change, eTask task, std::mt19937_64 &random)
{
    uint64_t old = 0;
    // Looks at up to 1, 2, 4 or 8 places until one does not hold zero. If none is found, the last
    // one is used.
    for (int tries = 1 << random() % 4; tries > 0 && old == 0; --tries) {
        const uint64_t width = random() % 4;
        // The place is rounded down to a multiple of the width, as fields mostly lie. Width code 3
        // and place 300 give 296 | 3 << 9 = 1832, which PlaceOf reads as 8 bytes at 296.
        const auto where =
            uint32_t(random() % 0x10000 | (random() % 512 >> width << width | width << 9) << 16);
        std::memcpy(change.data(), &where, 4);
        const std::span<uint8_t> place = Seed().PlaceOf(change, task);
        std::memcpy(&old, place.data(), place.size());
    }
    // Try uses only as many of the 8 bytes as the field is wide, so UINT64_MAX is the largest
    // value for each width.
    const uint64_t values[] = {0,       1, UINT64_MAX, old - 1, old + 1, old * 2, old ^ 1ul << random() % 64,
                               random()};
    std::memcpy(&change[4], &values[random() % std::size(values)], 8);
}

} // namespace
} // namespace tessaro

extern "C" int LLVMFuzzerInitialize(int *, char ***)
{
    // Installed before the seed is built, so that an exception on the sound image ends the run as
    // well.
    static tessaro::cNoExceptions noExceptions;
    tessaro::InstallEventSink(&noExceptions);
    tessaro::Seed();
    return 0;
}

// Either leaves the input to libFuzzer or keeps its changes and appends new ones that MakeChange
// aims at fields in use.
extern "C" size_t LLVMFuzzerCustomMutator(uint8_t *data, size_t size, size_t mostSize, unsigned seed)
{
    using tessaro::kChangeSize;
    std::mt19937_64 random(seed);
    if (size > kChangeSize && random() % 3 == 0)
        return LLVMFuzzerMutate(data, size, mostSize);
    // An empty input has no task yet, so it gets one in any case.
    if (size == 0 || random() % 8 == 0)
        data[0] = uint8_t(random());
    // Cuts off an incomplete change: 30 bytes become 30 - 29 % 12 = 25, which is the task and two
    // changes.
    size = size == 0 ? 1 : size - (size - 1) % kChangeSize;
    for (uint64_t more = 1 << random() % 4; more > 0 && size + kChangeSize <= mostSize;
         --more, size += kChangeSize)
        tessaro::MakeChange({data + size, kChangeSize}, tessaro::Seed().TaskOf({data, 1}), random);
    return size;
}

// Try puts back what it changed, so each input starts from the sound image.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    tessaro::Seed().Try({data, size});
    return 0;
}
