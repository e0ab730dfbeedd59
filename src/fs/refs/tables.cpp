#include "fs/refs/tables.h"

#include "fs/core/reading/lost_sectors.h"

#include <algorithm>
#include <deque>

namespace tessaro {

bool sReFsPage::FindNode(eReFs format)
{
    const std::optional<cReFsNode> found = cReFsNode::OfPage(format, bytes);
    const auto offsetOf = [this](cByteView part) { return static_cast<size_t>(part.Data() - bytes.data()); };
    const auto wipe = [&](cByteView number) {
        std::fill_n(bytes.begin() + static_cast<ptrdiff_t>(offsetOf(number)), 4, uint8_t{0});
    };
    for (uint32_t i = 0; found && hasBadSectors && i < found->GetCount(); ++i) {
        const cByteView row = found->GetRow(i).Bytes();
        if (row.IsEmpty() || !HasLostSector(bytes, offsetOf(row), row.Size()))
            continue;
        const cByteView attributes = ReadReFsEntry(format, found->GetRow(i)).attributeNode;
        if (attributes.Size() < 4 ||
            HasLostSector(bytes, offsetOf(row), offsetOf(attributes) - offsetOf(row)))
            wipe(found->GetSlot(i));
        else
            wipe(attributes);
    }
    node = found.value_or(cReFsNode());
    return found.has_value();
}

uint64_t sReFsPage::PlaceOf(const cReFsRow &row) const
{
    const auto offset = static_cast<size_t>(row.Room().Data() - bytes.data());
    return places[offset / partSize] + offset % partSize;
}

std::vector<sExtent> sReFsPage::GetExtents() const
{
    std::vector<sExtent> parts;
    for (size_t i = 0; i < bytes.size() / partSize; ++i)
        parts.push_back({i * partSize, static_cast<int64_t>(places[i]), partSize});
    return parts;
}

class cReFsTables::cWalk {
public:
    cWalk(const cReFsTables &tables, const sReFsWalk &rules, const cReFsRowCallback &callback)
        : tables_(tables), rules_(rules), callback_(callback), visited_(rules.visited ? *rules.visited : own_)
    {
    }

    void Begin(const cReFsNode &node, bool isIndex) { path_.push_back({std::nullopt, node, isIndex}); }

    bool Enter(const cReFsPageRef &ref)
    {
        constexpr size_t kDeepest = 32;
        if (path_.size() == kDeepest || !visited_.insert(ref).second)
            return false;
        std::optional<sReFsPage> page = tables_.ReadCheckedPage(ref);
        if (!page || !Belongs(*page))
            return false;
        if (rules_.onPage)
            rules_.onPage(*page);
        const cReFsNode node = page->node;
        path_.push_back({std::move(page), node, node.IsIndex()});
        return true;
    }

    eListing Run()
    {
        bool isDamaged = false;
        while (!path_.empty() && !(isDamaged && rules_.endsAtDamage)) {
            sLevel &level = path_.back();
            if (level.next == level.node.GetCount()) {
                path_.pop_back();
                continue;
            }
            const eListing ended = Visit(level, level.node.GetRow(level.next++));
            if (ended == eListing::Stopped)
                return ended;
            isDamaged = isDamaged || ended == eListing::Damaged;
        }
        return isDamaged ? eListing::Damaged : eListing::Complete;
    }

private:
    struct sLevel {
        std::optional<sReFsPage> page;
        cReFsNode node;
        bool isIndex;
        uint32_t next = 0;
    };

    bool Belongs(const sReFsPage &page) const
    {
        const sReFsPage *parent = path_.empty() || !path_.back().page ? nullptr : &*path_.back().page;
        const bool checksVersion = rules_.newest != kAnyReFsVersion;
        if (checksVersion && page.version > (parent ? parent->version : rules_.newest))
            return false;
        if (parent && parent->node.IsIndex() && page.node.GetLevel() + 1 != parent->node.GetLevel())
            return false;
        const auto [table, copy] = rules_.tables;
        return table == 0 || page.table == table || (copy != 0 && page.table == copy);
    }

    eListing Visit(const sLevel &level, const cReFsRow &row)
    {
        const auto answer = [](bool goesOn) { return goesOn ? eListing::Complete : eListing::Stopped; };
        const bool isRow = level.isIndex || rules_.hasRows;
        if (isRow ? !row.IsValid() : row.Room().IsEmpty())
            return eListing::Damaged;
        const bool mayNamePage =
            level.isIndex || tables_.GetVersion() == eReFs::Version1 || rules_.tables[0] >= kReFsFirstFolder;
        const std::optional<cReFsPageRef> child = mayNamePage ? tables_.ChildOf(row) : std::nullopt;
        if (!child)
            return level.isIndex ? eListing::Damaged
                                 : answer(callback_(row, level.page ? &*level.page : nullptr));
        if ((rules_.enters && !rules_.enters(row)) || Enter(*child))
            return eListing::Complete;
        return rules_.onForeignPage ? answer(rules_.onForeignPage(row)) : eListing::Damaged;
    }

    const cReFsTables &tables_;
    const sReFsWalk &rules_;
    const cReFsRowCallback &callback_;
    std::set<cReFsPageRef> own_;
    std::set<cReFsPageRef> &visited_;
    std::deque<sLevel> path_; // from the root to the node that is being read
};

eListing cReFsTables::WalkTree(const cReFsPageRef &root, const sReFsWalk &rules,
                               const cReFsRowCallback &callback) const
{
    cWalk walk(*this, rules, callback);
    return walk.Enter(root) ? walk.Run() : eListing::Damaged;
}

eListing cReFsTables::WalkNode(const cReFsNode &node, bool isIndex, const sReFsWalk &rules,
                               const cReFsRowCallback &callback) const
{
    cWalk walk(*this, rules, callback);
    walk.Begin(node, isIndex);
    return walk.Run();
}

std::optional<cReFsPageRef> cReFsTables::LookupObject(uint64_t id) const
{
    std::optional<cReFsPageRef> found;
    WalkObjects(id, {}, [&](uint64_t first, const cReFsPageRef &root) {
        if (first == id)
            found = root;
        return false;
    });
    return found;
}

eListing cReFsTables::WalkObjectRoot(uint64_t id, sReFsWalk rules, const cReFsRowCallback &callback) const
{
    const std::optional<cReFsPageRef> root = id < kReFsFirstFolder ? std::nullopt : LookupObject(id);
    rules.tables = {id};
    return root ? WalkTree(*root, rules, callback) : eListing::NotFolder;
}

std::optional<uint64_t> cReFsTables::PlaceOfUnit(uint64_t unit, uint32_t unitSize) const
{
    const uint64_t byte = place.start + unit * unitSize;
    return unit < cExtentMap::kLongest / unitSize && byte < place.end ? std::optional(byte) : std::nullopt;
}

bool cReFsTables::ReadParts(sReFsPage &page, size_t first, size_t count) const
{
    const auto parts = std::span(page.bytes).subspan(first * page.partSize, count * page.partSize);
    const eBadSectors policy = first == 0 ? eBadSectors::Zeros : eBadSectors::TableZeros;
    size_t lost = 0;
    const size_t came = ReadBytesTolerant(*place.disk, page.places[first], parts, policy, &lost);
    page.hasBadSectors |= lost > 0 || came < parts.size();
    return first > 0 || came == parts.size();
}

} // namespace tessaro
