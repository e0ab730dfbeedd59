#include "scan/workers/fat/family/writer_habits.h"

#include <algorithm>
#include <map>

namespace tessaro::fat_scan {
namespace {

using cCounts = std::map<eEnding, int>;

struct sGuess {
    uint64_t size;
    uint64_t end; // the byte of the range behind it, if the file lies in one piece
    std::string_view kind;
    bool hasHeader;
};

std::string_view KindOf(std::string_view name) { return name.substr(name.rfind('.') + 1); }

std::vector<sGuess> GuessEnds(const cDeferredEntries &entries, const sVolumeGeometry &geometry,
                              const cEvidence &evidence, const cObjectWriter &writer, bool ofDeleted)
{
    std::vector<sGuess> guesses;
    for (uint32_t i = 0; i < entries.GetCount(); ++i) {
        const sEntryFacts &file = entries[i];
        if (file.HasData() && file.IsDeleted() == ofDeleted && geometry.HasCluster(file.cluster) &&
            !writer.IsUsed(file.cluster))
            guesses.push_back({file.size, geometry.SectorOf(file.cluster) * kBlockSize + file.size,
                               KindOf(entries.GetNameBytes(i)),
                               evidence.HasHeaderAt(geometry, file.cluster)});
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

// The extensions of files that end where they should next to never, though there are many: those that a
// camera has written, on a card that a computer has used too. Where no file begins any more, something else
// was written over it. Errs where all films of a kind lie in pieces.
std::set<std::string_view> FindUnfilledKinds(const std::vector<sGuess> &deleted, const cEvidence &evidence)
{
    constexpr int kRare = 8;
    std::map<std::string_view, cCounts> kinds;
    for (const sGuess &file : deleted) {
        if (file.hasHeader)
            ++kinds[file.kind][evidence.CheckEnding(file.end)];
    }
    std::set<std::string_view> unfilled;
    for (auto &[kind, counts] : kinds) {
        if (counts[eEnding::Differs] >= kRare * std::max(counts[eEnding::Fits], 1))
            unfilled.insert(kind);
    }
    return unfilled;
}

bool HaveAllChains(const cDeferredEntries &entries, const sVolumeGeometry &geometry)
{
    constexpr int kRare = 4;
    constexpr int kFewest = 16; // a few files may all lie in pieces
    int chains = 0;
    int pieces = 0;
    for (uint32_t i = 0; i < entries.GetCount(); ++i) {
        if (entries[i].size > geometry.clusterSize)
            ++(entries[i].isOnePiece ? pieces : chains);
    }
    return chains >= kFewest && chains > kRare * pieces;
}

} // namespace

cWriterHabits::cWriterHabits(const cDeferredEntries &entries, const sVolumeGeometry &geometry,
                             const cEvidence &evidence, const cObjectWriter &writer)
    : givesAllFilesChains_(HaveAllChains(entries, geometry))
{
    const std::vector<sGuess> deleted = GuessEnds(entries, geometry, evidence, writer, true);
    fillsEndings_ =
        entries.GetCount() != 0 &&
        FillsMostEndings(GuessEnds(entries, geometry, evidence, writer, false), deleted, evidence, writer);
    if (fillsEndings_)
        unfilledKinds_ = FindUnfilledKinds(deleted, evidence);
}

bool cWriterHabits::FillsEndings(const cVRFSName &name) const
{
    return fillsEndings_ && !unfilledKinds_.contains(KindOf(name.Bytes()));
}

} // namespace tessaro::fat_scan
