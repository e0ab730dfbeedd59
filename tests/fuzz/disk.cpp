// For libFuzzer: the test image that FUZZ_IMAGE names goes through the partition tables, the readers and the
// workers. An image is too large to be the input; the input is what changes in it:
//
//   0  u8       what is done: 0 mount, 1 scan, 2 take over the mounted volume and scan
//   1  12 ...   changes: u16 which of the sectors with structures, u16 place and width, 8 new bytes

#include "fs/core/walk.h"
#include "fs/detection/detect_manager.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/scan_workers.h"
#include "storage/tree_builder.h"
#include "support/images.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <random>

extern "C" size_t LLVMFuzzerMutate(uint8_t *data, size_t size, size_t mostSize);

namespace tessaro {
namespace {

constexpr size_t kChangeSize = 12;

struct cGoOn : cProgressNotifyTarget {
    bool ReportPercent(double) override { return true; }
};

// Of each file its two ends: the rest takes the same code, and only costs rounds.
void Use(cVFS &fileSystem)
{
    const auto read = [](const std::unique_ptr<cObjectHandle> &data) {
        static std::vector<uint8_t> piece(8192);
        if (data && data->ReadAt(0, piece) == piece.size())
            data->ReadAt(data->GetSize() - piece.size(), piece);
    };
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

void MountAll(cPartTreeItem &item)
{
    if (const std::unique_ptr<cVFS> fileSystem = cVFSDetectManager().Detect(item.record))
        Use(*fileSystem);
    for (const auto &child : item.GetChildren())
        MountAll(*child);
}

class cSeed {
public:
    explicit cSeed(const std::string &name) : disk_(OpenImage(name)), workers_(GetScanWorkers())
    {
        FindStructures();
        std::erase_if(workers_, [&](const sScanWorkerKind &kind) {
            return kind.type == eFsType::Unknown ? name != "samples" : !Scan(kind, nullptr);
        });
    }

    std::span<uint8_t> PlaceOf(cByteView change) const
    {
        const size_t width = size_t{1} << (change.U16(2) >> 9) % 4;
        const uint64_t sector = structures_[change.U16(0) % structures_.size()];
        return disk_->Span().subspan(sector * kBlockSize + std::min<size_t>(change.U16(2) % 512, 512 - width),
                                     width);
    }

    void Try(cByteView input)
    {
        std::vector<std::pair<std::span<uint8_t>, uint64_t>> before;
        for (cByteView change = input.Sub(1); change.Size() >= kChangeSize;
             change = change.Sub(kChangeSize)) {
            const std::span<uint8_t> place = PlaceOf(change);
            std::memcpy(&before.emplace_back(place, 0).second, place.data(), place.size());
            std::ranges::copy(change.Sub(4, place.size()), place.begin());
        }
        Run(workers_.empty() ? 0 : input.U8(0) % 3);
        for (; !before.empty(); before.pop_back())
            std::memcpy(before.back().first.data(), &before.back().second, before.back().first.size());
    }

private:
    // Neither one byte repeated, nor the stamped text that the files of the images hold.
    void FindStructures()
    {
        for (uint64_t sector = 0; sector < uint64_t(disk_->GetBlockCount()); ++sector) {
            const std::span<uint8_t> bytes = disk_->Span().subspan(sector * kBlockSize, kBlockSize);
            if (std::memcmp(&bytes[0], &bytes[1], kBlockSize - 1) != 0 &&
                !std::ranges::all_of(bytes, [](uint8_t byte) { return byte >= '\n' && byte < 0x7F; }))
                structures_.push_back(sector);
        }
    }

    void Run(int what)
    {
        if (what == 0) {
            cPartTree tree;
            cPartTreeBuilder(tree).BuildPartitionTree(*disk_);
            return MountAll(*tree.GetItems().front());
        }
        sPartRecord whole(*disk_, 0, uint64_t(disk_->GetBlockCount()));
        const std::unique_ptr<cVFS> mounted = what == 2 ? cVFSDetectManager().Detect(whole) : nullptr;
        for (const sScanWorkerKind &kind : workers_)
            Scan(kind, mounted && kind.Serves(mounted->GetTypeCode()) ? mounted.get() : nullptr);
    }

    // The worker is called without the scan's guards, so that an exception is a find; and it sees only the
    // stretches with structures. Answers whether it found anything.
    bool Scan(const sScanWorkerKind &kind, cVFS *mounted)
    {
        const auto size = uint64_t(disk_->GetBlockCount());
        sPartRecord whole(*disk_, 0, size);
        std::unique_ptr<cVRFSUniScanWorker> worker = kind.make();
        cGoOn progress;
        if (!worker->Attach(whole, {}) || (mounted && !worker->MapIntactVolume(*mounted, progress)))
            return false;

        constexpr uint32_t kChunk = 32, kLookAhead = 256;
        cBitMap allRead;
        allRead.Create(kChunk + kLookAhead, true);
        uint64_t end = 0;
        for (const uint64_t first : structures_) {
            if (first < end)
                continue;
            end = std::min(first + kChunk, size);
            worker->ScanSectors({&disk_->Span()[first * kBlockSize], first, uint32_t(end - first),
                                 uint32_t(std::min<uint64_t>(kLookAhead, size - end)), allRead});
        }
        worker->BuildResults(nullptr, progress, eImported::HandOver);
        std::vector<sScanResultEntry> results = worker->CollectResults();
        worker->BuildRawResults(results, progress);
        for (const sScanResultEntry &found : results)
            Use(*found.fileSystem);
        return !results.empty();
    }

    const std::unique_ptr<cMemoryIO> disk_;
    std::vector<uint64_t> structures_;
    std::vector<sScanWorkerKind> workers_; // those that find something in the sound image
};

cSeed &Seed()
{
    static cSeed seed(std::getenv("FUZZ_IMAGE"));
    return seed;
}

// Mostly at a field that is in use, and to a value near the old one or at the end of the range.
void MakeChange(std::span<uint8_t> change, std::mt19937_64 &random)
{
    uint64_t old = 0;
    for (int tries = 1 << random() % 4; tries > 0 && old == 0; --tries) {
        const uint64_t width = random() % 4;
        const auto where =
            uint32_t(random() % 0x10000 | (random() % 512 >> width << width | width << 9) << 16);
        std::memcpy(change.data(), &where, 4);
        const std::span<uint8_t> place = Seed().PlaceOf(change);
        std::memcpy(&old, place.data(), place.size());
    }
    const uint64_t values[] = {0,       1, UINT64_MAX, old - 1, old + 1, old * 2, old ^ 1ul << random() % 64,
                               random()};
    std::memcpy(&change[4], &values[random() % std::size(values)], 8);
}

} // namespace
} // namespace tessaro

extern "C" int LLVMFuzzerInitialize(int *, char ***)
{
    tessaro::Seed();
    return 0;
}

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t *data, size_t size, size_t mostSize, unsigned seed)
{
    using tessaro::kChangeSize;
    std::mt19937_64 random(seed);
    if (size > kChangeSize && random() % 3 == 0)
        return LLVMFuzzerMutate(data, size, mostSize);
    if (size == 0 || random() % 8 == 0)
        data[0] = uint8_t(random());
    size = size == 0 ? 1 : size - (size - 1) % kChangeSize;
    for (uint64_t more = 1 << random() % 4; more > 0 && size + kChangeSize <= mostSize;
         --more, size += kChangeSize)
        tessaro::MakeChange({data + size, kChangeSize}, random);
    return size;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    tessaro::Seed().Try({data, size});
    return 0;
}
