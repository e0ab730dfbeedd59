#include "scan/workers/fat/family/writer_habits.h"

#include <algorithm>
#include <map>

namespace tessaro::fat_scan {
namespace {

using cCounts = std::map<eEnding, int>;

struct sGuess {
    uint64_t size;
    uint64_t end; // the byte of the range behind it, if the file lies in one piece
};

std::string_view KindOf(std::string_view name) { return name.substr(name.rfind('.') + 1); }

uint64_t GuessEnd(const sEntryFacts &file, const sVolumeGeometry &geometry)
{
    return geometry.SectorOf(file.cluster) * kBlockSize + file.size;
}

std::vector<sGuess> GuessEnds(const cDeferredEntries &entries, const sVolumeGeometry &geometry,
                              const cObjectWriter &writer, bool ofDeleted)
{
    std::vector<sGuess> guesses;
    for (uint32_t i = 0; i < entries.GetCount(); ++i) {
        const sEntryFacts &file = entries[i];
        if (file.HasData() && file.IsDeleted() == ofDeleted && geometry.HasCluster(file.cluster) &&
            !writer.IsUsed(file.cluster))
            guesses.push_back({file.size, GuessEnd(file, geometry)});
    }
    return guesses;
}

// The smallest files lie in pieces least often.
void CountSmallest(std::vector<sGuess> files, const cEvidence &evidence, cCounts &counts)
{
    constexpr ptrdiff_t kSample = 64;
    const auto end = files.begin() + std::min(kSample, std::ssize(files));
    std::ranges::partial_sort(files, end, {}, &sGuess::size);
    std::for_each(files.begin(), end, [&](const sGuess &file) { ++counts[evidence.CheckEnding(file.end)]; });
}

// By a sample: some files whose place is certain, and lost ones. On a card from which all was deleted, the
// deleted ones have to tell.
bool FillsMostEndings(std::vector<sGuess> lost, std::vector<sGuess> deleted, const cEvidence &evidence,
                      const cObjectWriter &writer)
{
    constexpr size_t kSample = 64;
    cCounts counts;
    for (const uint64_t end : writer.GetFileEnds(kSample))
        ++counts[evidence.CheckEnding(end)];
    CountSmallest(std::move(lost), evidence, counts);
    if (counts[eEnding::Fits] + counts[eEnding::Differs] < sFileSigns::kLeastProof)
        CountSmallest(std::move(deleted), evidence, counts);
    return counts[eEnding::Fits] >= sFileSigns::kLeastProof &&
           counts[eEnding::Fits] > 2 * counts[eEnding::Differs];
}

// The files of several clusters that lie in one piece: another file begins right behind them, and none before
// that. Only these tell a habit. Of the others, data behind the end or a chain may as well come from their
// pieces, or from what was written over them. A file in pieces passes by chance at times.
std::vector<uint32_t> FindWholeFiles(const cDeferredEntries &entries, const sVolumeGeometry &geometry,
                                     const cClusterMap &used)
{
    cClusterMap starts(used.GetSize());
    for (uint32_t i = 0; i < entries.GetCount(); ++i)
        starts.SetBit(entries[i].cluster, true);
    std::vector<uint32_t> whole;
    for (uint32_t i = 0; i < entries.GetCount(); ++i) {
        const sEntryFacts &file = entries[i];
        const uint64_t length = geometry.CountClusters(file.size);
        const uint64_t next = file.cluster + length;
        if (file.HasData() && geometry.HasCluster(file.cluster) && length > 1 &&
            !used.AnySet(file.cluster, length) && !starts.AnySet(file.cluster + 1, length - 1) &&
            (used.TestBit(next) || starts.TestBit(next)))
            whole.push_back(i);
    }
    return whole;
}

// The extensions of files with data behind their end though they lie in one piece: those that a camera has
// written, on a card that a computer has used too. Where no file begins any more, something else was written
// over it.
std::set<std::string_view> FindUnfilledKinds(const cDeferredEntries &entries, std::span<const uint32_t> whole,
                                             const sVolumeGeometry &geometry, const cEvidence &evidence)
{
    constexpr int kRare = 8;
    std::map<std::string_view, cCounts> kinds;
    for (const uint32_t i : whole) {
        if (evidence.HasHeaderAt(geometry, entries[i].cluster))
            ++kinds[KindOf(entries.GetNameBytes(i))][evidence.CheckEnding(GuessEnd(entries[i], geometry))];
    }
    std::set<std::string_view> unfilled;
    for (auto &[kind, counts] : kinds) {
        if (counts[eEnding::Differs] >= std::max(sFileSigns::kLeastProof, kRare * counts[eEnding::Fits]))
            unfilled.insert(kind);
    }
    return unfilled;
}

// Whether many of the files with a chain lie in one piece.
bool HaveAllChains(const cDeferredEntries &entries, std::span<const uint32_t> whole,
                   const sVolumeGeometry &geometry)
{
    constexpr int64_t kFew = 4; // every fourth; many neighbours of a file may be forgotten
    const auto hasChain = [&](uint32_t i) { return !entries[i].isOnePiece; };
    const int64_t wholeChains = std::ranges::count_if(whole, hasChain);
    int64_t chains = 0;
    for (uint32_t i = 0; i < entries.GetCount(); ++i)
        chains += entries[i].size > geometry.clusterSize && hasChain(i);
    return wholeChains >= sFileSigns::kLeastProof && kFew * wholeChains > chains;
}

} // namespace

cWriterHabits::cWriterHabits(const cDeferredEntries &entries, const sVolumeGeometry &geometry,
                             const cEvidence &evidence, const cObjectWriter &writer)
{
    const std::vector<uint32_t> whole = FindWholeFiles(entries, geometry, writer.GetUsedClusters());
    givesAllFilesChains_ = HaveAllChains(entries, whole, geometry);
    fillsEndings_ = entries.GetCount() != 0 &&
                    FillsMostEndings(GuessEnds(entries, geometry, writer, false),
                                     GuessEnds(entries, geometry, writer, true), evidence, writer);
    if (fillsEndings_)
        unfilledKinds_ = FindUnfilledKinds(entries, whole, geometry, evidence);
}

bool cWriterHabits::FillsEndings(const cVRFSName &name) const
{
    return fillsEndings_ && !unfilledKinds_.contains(KindOf(name.Bytes()));
}

} // namespace tessaro::fat_scan
