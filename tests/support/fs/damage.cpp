/*
 * Damages images of volumes in memory and checks that the readers cope. FindMetadata mounts the
 * sound image on a counting disk to learn which blocks matter. SurviveDamage then runs one round
 * per seed: cDamage changes some of those blocks, the caller's function uses the volume, and the
 * changes are taken back. cWatch runs beside it and aborts a round that does not end, and the
 * signal handler tells its seed. LoseSectors compares unreadable blocks with zeroed ones by the
 * number of files that still read right.
 */
#include "support/fs/damage.h"

#include "base/zeros.h"
#include "fs/core/walk.h"
#include "fs/detection/detect_manager.h"
#include "io/views/subrange_io.h"
#include "support/failing_io.h"
#include "support/images.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <random>
#include <set>
#include <thread>

// The sanitizers ask for these by name. A fault aborts, and so tells its seed. No reader needs so much
// memory; what was freed would count as in use.
extern "C" const char *__asan_default_options();
extern "C" const char *__asan_default_options()
{
    return "abort_on_error=1:max_allocation_size_mb=512:hard_rss_limit_mb=1024:quarantine_size_mb=32";
}
extern "C" const char *__ubsan_default_options();
extern "C" const char *__ubsan_default_options() { return "abort_on_error=1:print_stacktrace=1"; }

namespace tessaro {
namespace {

using namespace std::chrono_literals;

constexpr auto kLongestRound = 5s;

// What this process has used of the processors: on a busy machine a sound round takes long, but not much.
std::chrono::microseconds GetUsedTime()
{
    // Without this the ticks of std::clock could not be taken as microseconds.
    static_assert(CLOCKS_PER_SEC == 1'000'000);
    return std::chrono::microseconds(std::clock());
}

// Set by the thread that runs the rounds and read by the signal handler in whichever thread
// aborts, hence atomic.
std::atomic<uint64_t> currentSeed = 0;

void TellSeed(int /*signal*/)
{
    std::fprintf(stderr, "The damage was that of seed %llu.\n",
                 static_cast<unsigned long long>(currentSeed.load()));
}

// Ends the program when a round does not end.
class cWatch {
public:
    void StartRound(uint64_t seed)
    {
        currentSeed = seed;
        started_ = GetUsedTime();
    }

private:
    void Run(const std::stop_token &stop)
    {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        std::condition_variable_any wake;
        // Looks twice a second, and wakes at once when the destructor of the jthread asks it to
        // stop. The limit is 10 seconds of processor time, twice what SurviveDamage allows, so a
        // round that is slow but ends is reported as a failed expectation and does not end the
        // program.
        while (!wake.wait_for(lock, stop, 500ms, [&stop] { return stop.stop_requested(); })) {
            if (GetUsedTime() - started_.load() < 2 * kLongestRound)
                continue;
            std::abort();
        }
    }

    // Must stay above thread_: the thread reads it as soon as it runs, and members are destroyed
    // in reverse, so it is still there until the thread has been joined.
    std::atomic<std::chrono::microseconds> started_ = GetUsedTime();
    std::jthread thread_{[this](const std::stop_token &stop) { Run(stop); }};
};

// Reads an object to its end. Of those that damage made endless the first part will do.
void ReadWhole(cObjectHandle *data)
{
    // 8 MiB, read in pieces of 256 KiB, which makes 32 reads when each is full.
    constexpr uint64_t kMost = uint64_t{1} << 23;
    static std::vector<uint8_t> piece(size_t{1} << 18);
    // Starts at 1 only to let the loop begin; a read that gives nothing ends it.
    size_t got = 1;
    for (uint64_t offset = 0; data && offset < kMost && got > 0; offset += got)
        got = data->ReadAt(offset, piece);
    // The end is read too, even where the loop stopped long before it. A size of 5000 gives offset
    // 4000, a size of 300 gives 0. The piece is larger than what is left, so this also asks past
    // the end.
    if (data)
        data->ReadAt(data->GetSize() - std::min<uint64_t>(data->GetSize(), 1000), piece);
}

// The blocks that a reader looks at, but for the files' own data.
std::vector<int64_t> FindMetadata(const cMemoryIO &image, const cOnRange &describe)
{
    // No failure is set on this disk; it serves only to count which blocks are asked for.
    cFailingIO disk(image.Clone());
    sPartRecord record(disk, 0, static_cast<uint64_t>(disk.GetBlockCount()));
    if (describe)
        describe(record);
    const std::unique_ptr<cVFS> fileSystem = cVFSDetectManager().Detect(record);
    if (!fileSystem)
        return {};

    std::vector<bool> isData(static_cast<size_t>(disk.GetBlockCount()));
    // Mounting alone touches few blocks. The walk makes the reader look at the folders, and
    // opening each file at what describes it.
    WalkFolders(*fileSystem, *fileSystem->GetObjectById(fileSystem->GetRootId()), [&](const sWalkStep &step) {
        const auto data = step.object.IsFolder() ? nullptr : fileSystem->OpenObject(step.object);
        for (const sExtent &run : data ? data->GetExtents() : std::span<const sExtent>()) {
            // Sparse runs have no place on the volume to mark. The length is rounded down to whole
            // blocks.
            if (!run.IsSparse())
                std::fill_n(isData.begin() + run.volumeOffset / kBlockSize, run.length / kBlockSize, true);
        }
        return eWalk::Continue;
    });

    std::vector<int64_t> blocks;
    for (size_t block = 0; block < isData.size(); ++block) {
        if (disk.Requests().ofBlock[block] > 0 && !isData[block])
            blocks.push_back(static_cast<int64_t>(block));
    }
    return blocks;
}

// Makes the damage of one seed, and takes it back.
class cDamage {
public:
    cDamage(cMemoryIO &image, const std::vector<int64_t> &metadata, uint64_t seed)
        : blockCount(image.GetBlockCount()), image_(image), metadata_(metadata), random_(seed)
    {
        // Between 1 and 12 changes, with few more likely than many: the inner draw sets the limit
        // of the outer one, and a single change comes in about a quarter of the rounds.
        const uint64_t changes = 1 + Below(Below(12) + 1);
        for (uint64_t i = 0; i < changes; ++i)
            ChangeBlock();
        if (Below(8) == 0)
            badBlocks.insert(AnyBlock());
        // One round in 16 cuts the disk short, to between 1 block and its full length.
        if (Below(16) == 0)
            blockCount = static_cast<int64_t>(Below(static_cast<uint64_t>(blockCount)) + 1);
    }
    // A copy would write the old bytes back a second time, perhaps into a later round.
    cDamage(const cDamage &) = delete;
    cDamage &operator=(const cDamage &) = delete;
    ~cDamage()
    {
        // Backwards, since a block can be changed twice. The second entry then holds bytes that
        // were already damaged, and only the first one, put back last, holds the sound ones.
        for (auto change = before_.rbegin(); change != before_.rend(); ++change)
            std::ranges::copy(change->bytes, Bytes(change->block));
    }

    std::set<int64_t> badBlocks;
    int64_t blockCount;

private:
    struct sBefore {
        int64_t block;
        std::vector<uint8_t> bytes;
    };

    // Each draw moves the generator on, so one more or one fewer changes all that follows for the
    // same seed. A limit of 0 is not allowed; for AnyBlock, SurviveDamage makes sure that there is
    // metadata.
    uint64_t Below(uint64_t limit) { return random_() % limit; }
    int64_t AnyBlock() { return metadata_[Below(metadata_.size())]; }
    uint8_t *Bytes(int64_t block) { return image_.Span().data() + block * kBlockSize; }

    void ChangeBlock()
    {
        const int64_t block = AnyBlock();
        uint8_t *const bytes = Bytes(block);
        before_.push_back({block, {bytes, bytes + kBlockSize}});
        switch (Below(10)) {
        case 0:
            std::generate_n(bytes, kBlockSize, [this] { return static_cast<uint8_t>(random_()); });
            break;
        case 1:
            std::fill_n(bytes, kBlockSize, uint8_t{0});
            break;
        case 2:
            // A block that is well formed but stands in the wrong place.
            std::copy_n(Bytes(AnyBlock()), kBlockSize, bytes);
            break;
        case 3:
        case 4:
            bytes[Below(kBlockSize)] ^= static_cast<uint8_t>(1u << Below(8));
            break;
        // Half of the changes end here, against one in five that flip a single bit.
        default:
            ChangeNumber(bytes);
        }
    }

    // Lengths, offsets and counts stand at even places, and a reader trips over the extreme ones.
    void ChangeNumber(uint8_t *bytes)
    {
        // 1, 2, 4 or 8 bytes, at a multiple of that size within the block.
        const uint64_t size = uint64_t{1} << Below(4);
        uint8_t *const number = bytes + Below(kBlockSize / size) * size;
        uint64_t value = 0;
        std::copy_n(number, size, reinterpret_cast<uint8_t *>(&value));
        // All are worked out in 64 bits and then cut to size when copied back. With size 2 and an
        // old value of 0, value - 1 is written as 0xFFFF; the fourth entry is 0x8000, the lowest
        // signed number.
        const uint64_t values[] = {0,
                                   1,
                                   UINT64_MAX,
                                   uint64_t{1} << (8 * size - 1),
                                   value - 1,
                                   value + 1,
                                   value * 2,
                                   value / 2,
                                   value ^ random_(),
                                   Below(4096)};
        value = values[Below(std::size(values))];
        std::copy_n(reinterpret_cast<const uint8_t *>(&value), size, number);
    }

    cMemoryIO &image_;
    const std::vector<int64_t> &metadata_;
    std::mt19937_64 random_;
    std::vector<sBefore> before_;
};

// The path of each file, and how it begins; empty when it cannot be read.
using cFiles = std::set<std::pair<std::u16string, std::vector<uint8_t>>>;

cFiles ReadFiles(cBaseIO &disk)
{
    constexpr uint64_t kBeginning = 65536;
    sPartRecord record(disk, 0, static_cast<uint64_t>(disk.GetBlockCount()));
    const std::unique_ptr<cVFS> fileSystem = cVFSDetectManager().Detect(record);
    const auto root = fileSystem ? fileSystem->GetObjectById(fileSystem->GetRootId()) : std::nullopt;
    cFiles files;
    if (root) {
        WalkFolders(*fileSystem, *root, [&](const sWalkStep &step) {
            if (step.object.IsFolder())
                return eWalk::Continue;
            const std::unique_ptr<cObjectHandle> data = fileSystem->OpenObject(step.object);
            std::vector<uint8_t> bytes(data ? std::min(data->GetSize(), kBeginning) : 0);
            // Cut to what was really read, so that a file that gives less than before no longer
            // equals its sound entry.
            bytes.resize(data ? data->ReadAt(0, bytes) : 0);
            files.emplace(std::u16string(step.folder) + u'/' + step.object.name, std::move(bytes));
            return eWalk::Continue;
        });
    }
    return files;
}

uint64_t NumberFromOutside(const char *name, uint64_t otherwise)
{
    const char *const text = std::getenv(name);
    return text ? std::strtoull(text, nullptr, 10) : otherwise;
}

} // namespace

void UseWhole(cVFS &fileSystem)
{
    // The time is checked only between objects, so a single call that hangs is left to cWatch. A
    // walk that is stopped here has used up the whole limit, so the expectation in SurviveDamage
    // fails and names the seed.
    const auto end = GetUsedTime() + kLongestRound;
    const auto root = fileSystem.GetObjectById(fileSystem.GetRootId());
    if (!root)
        return;
    WalkFolders(fileSystem, *root, [&](const sWalkStep &step) {
        ReadWhole(fileSystem.OpenObject(step.object).get());
        for (const sFsStream &stream : fileSystem.GetStreams(step.object))
            ReadWhole(fileSystem.OpenStream(step.object, stream.name).get());
        fileSystem.GetObjectRecordOffset(step.object);
        if (step.object.IsFolder())
            fileSystem.GetObjectPath(step.object);
        return GetUsedTime() < end ? eWalk::Continue : eWalk::Stop;
    });
    fileSystem.GetCreationTime();
    fileSystem.CreateFreeSpaceInfo(nullptr, {});
    // The clone must be able to work by itself, so it lists the root once more.
    if (const std::unique_ptr<cVFS> clone = fileSystem.Clone())
        clone->EnumerateFolder(*root, [](const cFSObject &) { return true; });
}

void UseMounted(sPartRecord &range)
{
    // Damage may well keep a volume from mounting; that is no failure, and the round ends here.
    if (const std::unique_ptr<cVFS> fileSystem = cVFSDetectManager().Detect(range))
        UseWhole(*fileSystem);
}

void SurviveDamage(const std::string &name, const cOnRange &use, const cOnRange &describe)
{
    const uint64_t firstSeed = NumberFromOutside("DAMAGE_SEED", 1);
    const uint64_t rounds = NumberFromOutside("DAMAGE_ROUNDS", 30);
    const std::unique_ptr<cMemoryIO> image = OpenImage(name);
    const std::vector<int64_t> metadata = FindMetadata(*image, describe);
    ASSERT_FALSE(metadata.empty()) << name << " does not mount as it is";

    std::signal(SIGABRT, TellSeed);
    cWatch watch;
    for (uint64_t seed = firstSeed; seed < firstSeed + rounds; ++seed) {
        watch.StartRound(seed);
        const auto start = GetUsedTime();
        // Made before the image is cloned, so that the disk shows it. It goes last at the end of
        // the round, after the record and the disk, and leaves the image sound for the next seed.
        const cDamage damage(*image, metadata, seed);
        cFailingIO disk(std::make_unique<cSubrangeIO>(image->Clone(), 0, damage.blockCount));
        disk.Fails().badBlocks = damage.badBlocks;
        // Has the full length even where the disk was cut short, so the volume then reaches past
        // the end of its disk.
        sPartRecord record(disk, 0, static_cast<uint64_t>(image->GetBlockCount()));
        if (describe)
            describe(record);
        use(record);
        EXPECT_LT(GetUsedTime() - start, kLongestRound) << name << ", seed " << seed;
    }
}

void LoseSectors(const std::string &name)
{
    constexpr size_t kPlaces = 24;
    const std::unique_ptr<cMemoryIO> image = OpenImage(name);
    const auto bytesOf = [&image](int64_t block) {
        return image->Span().subspan(static_cast<size_t>(block) * kBlockSize, kBlockSize);
    };
    std::vector<int64_t> metadata = FindMetadata(*image, {});
    // Zeros written over zeros change nothing, so such blocks would have nothing to compare.
    std::erase_if(metadata, [&bytesOf](int64_t block) { return IsZeroFilled(bytesOf(block)); });
    ASSERT_FALSE(metadata.empty()) << name << " does not mount as it is";
    const cFiles sound = ReadFiles(*image);
    const auto countRightFiles = [&sound](cBaseIO &disk) {
        const cFiles files = ReadFiles(disk);
        // A file is right when both its path and its beginning equal those of the sound image.
        return std::ranges::count_if(files, [&sound](const auto &file) { return sound.contains(file); });
    };

    for (size_t i = 0; i < kPlaces; ++i) {
        // Spreads the places evenly: of 100 blocks it takes number 0, 4, 8, 12 and so on up to 95.
        // With fewer than 24 blocks some come more than once.
        const int64_t block = metadata[i * metadata.size() / kPlaces];
        cFailingIO disk(image->Clone());
        disk.Fails().badBlocks = {block};
        const auto files = countRightFiles(disk);
        const std::span<uint8_t> bytes = bytesOf(block);
        const std::vector<uint8_t> before(bytes.begin(), bytes.end());
        std::ranges::fill(bytes, uint8_t{0});
        // An unreadable block may cost no more files than one that reads as zeros, so a reader
        // must not give up the rest of the volume because of the error.
        EXPECT_GE(files, countRightFiles(*image)) << name << ", sector " << block;
        // Put back, so that the next place is tried on a sound image.
        std::ranges::copy(before, bytes.begin());
    }
}

} // namespace tessaro
