#include "fs/hfsplus/btree.h"

#include "fs/core/reading/lost_sectors.h"

#include <algorithm>
#include <array>
#include <bit>
#include <set>

namespace tessaro {

std::optional<sBTreeRecord> sBTreeRecord::Read(cByteView bytes, sKeyFormat format)
{
    const uint32_t length = format.lengthSize == 2 ? bytes.U16Be(0) : bytes.U8(0);
    const uint32_t dataAt = format.paddedSize != 0 ? format.paddedSize : (length + 2) & ~1u;
    if (dataAt < format.idAt + 4u || dataAt >= bytes.Size())
        return std::nullopt;
    return sBTreeRecord{bytes.U32Be(format.idAt), bytes.Sub(0, dataAt), bytes.Sub(dataAt)};
}

bool cBTreeNode::HasSoundOffsets() const
{
    const uint32_t count = GetCount();
    if (GetOffset(0) != kFirstRecordAt || GetOffset(count) + 2 * (count + 1) > bytes_.Size())
        return false;
    for (uint32_t i = 0; i < count; ++i) {
        if (GetOffset(i) >= GetOffset(i + 1))
            return false;
    }
    return true;
}

cByteView cBTreeNode::GetRecord(uint32_t record) const
{
    const uint32_t first = GetOffset(record);
    const uint32_t next = GetOffset(record + 1);
    if (first < kFirstRecordAt)
        return {};
    if (next <= first)
        return bytes_.Sub(first);
    // No key is 0. Zeros in its place are a lost sector, which may begin in the record before.
    const bool isCut = (hasBadSectors_ || record + 1 < GetCount()) && HasLostSector(bytes_, next, 1);
    const uint32_t end = isCut ? next - next % kBlockSize : next;
    return end > first ? bytes_.Sub(first, end - first) : cByteView();
}

std::optional<sBTreeHeader> sBTreeHeader::Read(cByteView sector)
{
    const uint32_t nodeSize = sector.U16Be(32);
    if (cBTreeNode(sector).GetKind() != eNodeKind::Header || nodeSize < kSmallestNode ||
        !std::has_single_bit(nodeSize))
        return std::nullopt;
    return sBTreeHeader{sector.U32Be(16), sector.U32Be(20), nodeSize, sector.U32Be(36), sector.U32Be(52)};
}

class cBTree::cWalk {
public:
    cWalk(cBTree &tree, uint32_t id, const cVisit &visit) : tree_(tree), id_(id), visit_(visit) {}

    eListing Run()
    {
        for (ahead_ = {tree_.header_.root}; !ahead_.empty();) {
            const uint32_t number = ahead_.back();
            ahead_.pop_back();
            if (!visited_.insert(number).second)
                continue;
            const std::vector<uint8_t> bytes = tree_.ReadNode(number);
            const cBTreeNode node(bytes, tree_.EndsOnBadSector(number, bytes));
            if (node.GetKind() == eNodeKind::Leaf && node.GetCount() < bytes.size() / 2) {
                if (!VisitLeaf(node, number))
                    return eListing::Stopped;
            } else if (node.GetKind() != eNodeKind::Index || !Descend(node)) {
                isDamaged_ = true;
            }
        }
        return isDamaged_ ? eListing::Damaged : eListing::Complete;
    }

private:
    // The records begin in the last child whose id is below the wanted one, or in the first. The children
    // behind it that have the id too are needed only when a leaf before them is lost.
    bool Descend(const cBTreeNode &node)
    {
        const size_t first = ahead_.size();
        for (uint32_t i = 0; i < node.GetCount(); ++i) {
            const auto record = sBTreeRecord::Read(node.GetRecord(i), tree_.keys_);
            if (!record || record->data.Size() < 4)
                continue;
            if (record->id < id_)
                ahead_.resize(first);
            else if (record->id > id_ && ahead_.size() > first)
                break;
            ahead_.push_back(record->data.U32Be(0));
        }
        std::reverse(ahead_.begin() + static_cast<ptrdiff_t>(first), ahead_.end());
        return ahead_.size() > first && (hasSeenLeaf_ || !visited_.contains(ahead_.back()));
    }

    bool VisitLeaf(const cBTreeNode &node, uint32_t number)
    {
        hasSeenLeaf_ = true;
        uint32_t lastId = 0;
        for (uint32_t i = 0; i < node.GetCount(); ++i) {
            const cByteView bytes = node.GetRecord(i);
            const auto record = sBTreeRecord::Read(bytes, tree_.keys_);
            // What cannot be read, or is out of order, may have been one of the wanted records.
            isDamaged_ |= record ? record->id < lastId : lastId <= id_;
            if (!record)
                continue;
            lastId = record->id;
            const sRecordPlace place{number, static_cast<uint16_t>(node.GetOffset(i)),
                                     static_cast<uint16_t>(bytes.Size())};
            if (record->id == id_ && !visit_(*record, place))
                return false;
        }
        if (lastId > id_)
            ahead_.clear();
        else if (visited_.contains(node.GetNext()))
            isDamaged_ = true;
        else if (node.GetNext() != 0)
            ahead_.push_back(node.GetNext());
        return true;
    }

    cBTree &tree_;
    const uint32_t id_;
    const cVisit &visit_;
    std::vector<uint32_t> ahead_; // nodes; the last one is next
    std::set<uint32_t> visited_;
    bool hasSeenLeaf_ = false; // before that, a node that comes again is a loop in the index
    bool isDamaged_ = false;
};

cBTree::cBTree(std::shared_ptr<cBaseIO> volume, cExtentMap runs, uint64_t size, sKeyFormat keys)
    : file_(std::move(volume), std::move(runs), size, eBadSectors::Zeros), keys_(keys)
{
    std::array<uint8_t, kSmallestNode> sector;
    if (file_.ReadAt(0, sector) == sector.size())
        header_ = sBTreeHeader::Read(sector).value_or(sBTreeHeader());
}

eListing cBTree::Walk(uint32_t id, const cVisit &visit)
{
    return header_.root == 0 ? eListing::Complete : cWalk(*this, id, visit).Run();
}

std::vector<uint8_t> cBTree::ReadNode(uint32_t number)
{
    std::vector<uint8_t> bytes(header_.nodeSize);
    if (file_.ReadAt(uint64_t{number} * header_.nodeSize, bytes) < bytes.size())
        bytes.clear();
    return bytes;
}

bool cBTree::EndsOnBadSector(uint32_t number, cByteView bytes)
{
    const cBTreeNode node(bytes);
    const uint32_t end = node.GetOffset(node.GetCount());
    std::array<uint8_t, kBlockSize> sector;
    return end < bytes.Size() && HasLostSector(bytes, end, 1) &&
           file_.ReadAt(uint64_t{number} * header_.nodeSize + end - end % kBlockSize, sector) == 0;
}

std::vector<uint8_t> cBTree::ReadRecord(sRecordPlace place)
{
    std::vector<uint8_t> bytes(place.length);
    if (file_.ReadAt(uint64_t{place.node} * header_.nodeSize + place.offset, bytes) < bytes.size())
        bytes.clear();
    return bytes;
}

int64_t cBTree::MapToDevice(uint32_t node, uint32_t offset) const
{
    return file_.MapToDevice(uint64_t{node} * header_.nodeSize + offset);
}

} // namespace tessaro
