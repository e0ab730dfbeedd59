#include "scan/workers/reiser/volume_finder.h"

#include "base/rounding.h"

#include <algorithm>
#include <set>

namespace tessaro::reiser_scan {
namespace {

constexpr uint8_t kFromMultiNode = 2;
constexpr uint8_t kFromSingleNode = 3;
constexpr uint8_t kGuessed = 100;
constexpr size_t kMostCandidates = 4096; // for one node
constexpr size_t kTriedChildren = 16;    // of a node, in case that some are lost
constexpr size_t kSureMatches = 8;       // so many leaves in the right places are no chance
// The usual journal has 8192 blocks and a header, and follows the first bitmap.
constexpr int64_t kJournalEndBlock = 18 + 8193;

// Strict gives up at the first child that is missing or does not fit.
enum class eTest { Strict, Lenient };

class cVolumeFinder {
public:
    cVolumeFinder(const cFoundNodes &found, const std::deque<sVolumeHypRec> &volumes,
                  const cGetOrAddHyp &getOrAddHyp, cProgressNotifyTarget &progress)
        : leaves_(found.GetLeaves()), byLastKey_(found.SortLeavesByLastKey()), volumes_(volumes),
          getOrAddHyp_(getOrAddHyp), progress_(progress)
    {
        // From the end of the disk: the nodes of a volume come before their copies in its journal, and those
        // of the second of two like volumes before they could be taken for nodes of the first.
        for (auto node = found.GetNodes().rbegin(); node != found.GetNodes().rend(); ++node)
            nodes_.push_back({node->first, node->second, nullptr});
    }

    bool Find()
    {
        for (const sVolumeHypRec &volume : volumes_)
            AssignNodesToHyp(volume);
        FoundVolumesOfLargeNodes();
        FoundVolumes(kFromMultiNode);
        if (volumes_.empty())
            FoundVolumes(kFromSingleNode);
        if (volumes_.empty())
            FoundVolumesLeniently();
        if (volumes_.empty()) {
            for (const auto &[sector, leaf] : leaves_)
                getOrAddHyp_(0, leaf.blockSize, kGuessed);
        }
        AssignDamagedNodes();
        return GoesOn();
    }

    std::vector<std::vector<sAttachedLeaf>> AttachLeaves()
    {
        std::vector<std::vector<sAttachedLeaf>> attached;
        std::set<int64_t> taken;
        for (const sVolumeHypRec &volume : volumes_)
            attached.push_back(TakeReferredLeaves(volume, taken));
        for (size_t i = 0; i < volumes_.size(); ++i)
            AddLooseLeaves(volumes_[i], taken, attached[i]);
        return attached;
    }

private:
    struct sNode {
        int64_t sector;
        const sNodeRec &record;
        const sVolumeHypRec *volume;
    };
    struct sCandidate {
        int64_t start = 0;
        size_t matches = 0;
        int64_t leaf = 0; // one of them

        // Whether the other start was told by a copy of a leaf in this volume's journal, or by a like volume
        // before this one. Such a start may match more leaves than a damaged tree has.
        bool Explains(const sCandidate &other, uint32_t blockSize) const
        {
            return matches >= kSureMatches &&
                   other.leaf < start + kJournalEndBlock * (blockSize / kBlockSize);
        }
    };

    bool GoesOn()
    {
        isStopped_ = isStopped_ || !progress_.ReportPercent(0);
        return !isStopped_;
    }

    static int64_t SectorOfChild(const sNodeRec &node, size_t child, int64_t start)
    {
        return start + int64_t{node.children[child]} * (node.blockSize / kBlockSize);
    }

    // Null unless a leaf lies there that can be this child.
    const sLeafRec *FindChild(const sNodeRec &node, size_t child, int64_t start) const
    {
        const auto found = leaves_.find(SectorOfChild(node, child, start));
        if (found == leaves_.end() || found->second.blockSize != node.blockSize)
            return nullptr;
        const sLeafRec &leaf = found->second;
        const bool fits =
            child < node.keys.size() ? leaf.last <= node.keys[child] : leaf.first >= node.keys.back();
        return fits ? &leaf : nullptr;
    }

    size_t CountMatches(const sNode &node, int64_t start, eTest test) const
    {
        size_t matches = 0;
        for (size_t child = 0; start <= node.sector && child < node.record.children.size(); ++child) {
            if (FindChild(node.record, child, start))
                ++matches;
            else if (test == eTest::Strict)
                break;
        }
        return matches;
    }
    size_t CountMatches(const sNode &node, const sVolumeHypRec &volume, eTest test) const
    {
        return volume.blockSize == node.record.blockSize ? CountMatches(node, volume.start, test) : 0;
    }

    bool IsInJournal(int64_t sector) const
    {
        return std::ranges::any_of(volumes_, [sector](const sVolumeHypRec &volume) {
            return sector >= volume.start && (sector - volume.start) % volume.GetSectorsPerBlock() == 0 &&
                   sector < volume.start + kJournalEndBlock * volume.GetSectorsPerBlock();
        });
    }

    void AssignNodesToHyp(const sVolumeHypRec &volume)
    {
        for (sNode &node : nodes_) {
            if (!node.volume && CountMatches(node, volume, eTest::Strict) == node.record.children.size())
                node.volume = &volume;
        }
    }

    // The start at which most of the node's children fit. It is tried with the leaves that can be the second
    // child, whose keys are bounded on both sides, or else the first. A lenient test goes on with the next
    // ones, for that leaf may be lost.
    sCandidate FindStart(const sNode &node, eTest test)
    {
        sCandidate best;
        if (node.record.HasSingleKey())
            TryStarts(node, test, 0, best);
        const size_t count = node.record.keys.size();
        const size_t step = test == eTest::Strict ? count : DivideUp(count, kTriedChildren);
        for (size_t child = 1; child < count; child += step)
            TryStarts(node, test, child, best);
        return best;
    }

    void TryStarts(const sNode &node, eTest test, size_t child, sCandidate &best)
    {
        const sNodeRec &record = node.record;
        const size_t most = test == eTest::Strict ? kMostCandidates : kMostCandidates / kTriedChildren;
        auto at = std::ranges::upper_bound(byLastKey_, record.keys[child], {},
                                           [](const auto *leaf) { return leaf->second.last; });
        for (size_t tried = 0; at != byLastKey_.begin() && tried < most && GoesOn(); ++tried) {
            const auto &[sector, leaf] = **--at;
            if ((test == eTest::Strict && best.matches == record.children.size()) ||
                (child != 0 && leaf.last < record.keys[child - 1]))
                break;
            if ((child != 0 && leaf.first < record.keys[child - 1]) || IsInJournal(sector))
                continue;
            const int64_t start = sector - SectorOfChild(record, child, 0);
            const sCandidate candidate{start, CountMatches(node, start, test), sector};
            if (candidate.Explains(best, record.blockSize) ||
                (candidate.matches > best.matches && !best.Explains(candidate, record.blockSize)))
                best = candidate;
        }
    }

    // A large node tells where its volume begins though it has lost many leaves. If it did not, the copies of
    // a few leaves in the journal would pass for the tree of another volume.
    void FoundVolumesOfLargeNodes()
    {
        for (sNode &node : nodes_) {
            const auto isIn = [&](const sVolumeHypRec &volume) {
                return CountMatches(node, volume, eTest::Lenient) >= kSureMatches;
            };
            if (node.volume || node.record.children.size() < 2 * kSureMatches || IsInJournal(node.sector) ||
                std::ranges::any_of(volumes_, isIn))
                continue;
            const sCandidate best = FindStart(node, eTest::Lenient);
            if (best.matches < kSureMatches)
                continue;
            node.volume = &getOrAddHyp_(best.start, node.record.blockSize, kFromMultiNode);
            AssignNodesToHyp(*node.volume);
        }
    }

    // From the nodes of one key, or from those of several, which may lack their last child.
    void FoundVolumes(uint8_t rating)
    {
        for (sNode &node : nodes_) {
            if (node.volume || node.record.HasSingleKey() != (rating == kFromSingleNode) ||
                IsInJournal(node.sector))
                continue;
            const sCandidate best = FindStart(node, eTest::Strict);
            if (best.matches < std::max<size_t>(node.record.keys.size(), 2))
                continue;
            node.volume = &getOrAddHyp_(best.start, node.record.blockSize, rating);
            AssignNodesToHyp(*node.volume);
        }
    }

    // Any leaf with the right keys gives some start now, so the nodes with the most matches come first, and
    // one that has a child in a known volume founds no other.
    void FoundVolumesLeniently()
    {
        std::vector<std::pair<sCandidate, sNode *>> candidates;
        for (sNode &node : nodes_) {
            if (!node.record.HasSingleKey())
                candidates.emplace_back(FindStart(node, eTest::Lenient), &node);
        }
        std::ranges::stable_sort(candidates, std::greater(),
                                 [](const auto &one) { return one.first.matches; });
        for (const auto &[best, node] : candidates) {
            const auto hasChildIn = [&, node = node](const sVolumeHypRec &volume) {
                return CountMatches(*node, volume, eTest::Lenient) != 0;
            };
            if (best.matches == 0 || !GoesOn())
                break;
            if (!IsInJournal(node->sector) && std::ranges::none_of(volumes_, hasChildIn))
                node->volume = &getOrAddHyp_(best.start, node->record.blockSize, kFromMultiNode);
        }
    }

    // A node that has lost a few leaves still vouches for the others; an outdated one has lost most.
    void AssignDamagedNodes()
    {
        for (sNode &node : nodes_) {
            if (node.volume || IsInJournal(node.sector))
                continue;
            for (const sVolumeHypRec &volume : volumes_) {
                if (!node.volume && GoesOn() &&
                    2 * CountMatches(node, volume, eTest::Lenient) > node.record.children.size())
                    node.volume = &volume;
            }
        }
    }

    // A node in the journal may name leaves that were freed since, and still fit: it counts only for keys of
    // which no other node tells.
    std::vector<const sNodeRec *> ChooseNodes(const sVolumeHypRec &volume) const
    {
        std::vector<const sNodeRec *> chosen;
        for (const sNode &node : nodes_) {
            const auto overlaps = [&keys = node.record.keys](const sNodeRec *other) {
                return keys.front() <= other->keys.back() && other->keys.front() <= keys.back();
            };
            if (node.volume == &volume &&
                !(IsInJournal(node.sector) && std::ranges::any_of(chosen, overlaps)))
                chosen.push_back(&node.record);
        }
        return chosen;
    }

    std::vector<sAttachedLeaf> TakeReferredLeaves(const sVolumeHypRec &volume, std::set<int64_t> &taken) const
    {
        std::vector<sAttachedLeaf> referred;
        for (const sNodeRec *node : ChooseNodes(volume)) {
            for (size_t child = 0; child < node->children.size(); ++child) {
                const int64_t sector = SectorOfChild(*node, child, volume.start);
                const sLeafRec *leaf = FindChild(*node, child, volume.start);
                if (leaf && taken.insert(sector).second)
                    referred.push_back({sector, leaf, true});
            }
        }
        return referred;
    }

    // Those on the volume's grid, up to the next volume that begins behind its referred leaves.
    void AddLooseLeaves(const sVolumeHypRec &volume, const std::set<int64_t> &taken,
                        std::vector<sAttachedLeaf> &attached) const
    {
        int64_t lastReferred = volume.start;
        for (const sAttachedLeaf &leaf : attached)
            lastReferred = std::max(lastReferred, leaf.sector);
        int64_t end = INT64_MAX;
        for (const sVolumeHypRec &other : volumes_) {
            if (other.start > lastReferred)
                end = std::min(end, other.start);
        }
        for (auto at = leaves_.lower_bound(volume.start); at != leaves_.end() && at->first < end; ++at) {
            const auto &[sector, leaf] = *at;
            if (leaf.blockSize == volume.blockSize &&
                (sector - volume.start) % volume.GetSectorsPerBlock() == 0 && !taken.contains(sector))
                attached.push_back({sector, &leaf, false});
        }
    }

    const cFoundNodes::cLeaves &leaves_;
    const std::vector<const cFoundNodes::cLeaves::value_type *> byLastKey_;
    const std::deque<sVolumeHypRec> &volumes_;
    const cGetOrAddHyp &getOrAddHyp_;
    cProgressNotifyTarget &progress_;
    std::vector<sNode> nodes_;
    bool isStopped_ = false;
};

} // namespace

std::optional<std::vector<std::vector<sAttachedLeaf>>> FindVolumes(const cFoundNodes &found,
                                                                   const std::deque<sVolumeHypRec> &volumes,
                                                                   const cGetOrAddHyp &getOrAddHyp,
                                                                   cProgressNotifyTarget &progress)
{
    cVolumeFinder finder(found, volumes, getOrAddHyp, progress);
    if (!finder.Find())
        return std::nullopt;
    return finder.AttachLeaves();
}

} // namespace tessaro::reiser_scan
