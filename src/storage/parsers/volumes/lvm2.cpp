// A physical volume of Linux's LVM2: a label, a metadata area with the text that describes the whole group,
// and the data area that holds the extents. Offsets are bytes from the volume's start.
//
//   label, in one of the first four sectors:
//      0  8  "LABELONE"    8  u64  its own sector   20  u32  where the header stands in it
//     24  8  "LVM2 001"
//   header:
//      0  32  the id      32  u64  the size of the device
//     40  data areas: offset u64, size u64 (0: not told); an offset of 0 ends them
//   metadata area, found by looking for it:
//      4  6  " LVM2 "     24  u64  its own offset   32  u64  its size
//     40  texts, 24 bytes each: offset in the area u64, size with the final zero u64
//
// Behind its first sector the metadata area is a ring, so a text may go on at its start. Each change of the
// group writes a new text behind the last one.

#include "storage/parsers/volumes/lvm2.h"

#include "base/rounding.h"
#include "base/zeros.h"
#include "storage/parsers/bounds.h"
#include "storage/parsers/volumes/lvm2_volumes.h"
#include "storage/partition_type.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint64_t kMostTextBytes = 4 << 20;

std::optional<uint64_t> FindLabel(cByteView blocks)
{
    for (uint64_t sector = 0; sector < 4; ++sector) {
        const cByteView label = blocks.Sub(sector * kBlockSize);
        if ((label.StartsWith("LABELONE") || label.StartsWith("\xDE\xAD\xDE\xADLONE")) &&
            label.Sub(24).StartsWith("LVM2 001"))
            return sector;
    }
    return std::nullopt;
}

// Where the metadata area begins as a rule, in blocks from the volume's start.
constexpr uint64_t kUsualArea = 8;

// The label cannot be read, but the metadata area behind it. That may also be left from before the disk was
// partitioned anew, so something has to say that the volume is still there.
bool HasLostLabel(const sPartStart &start)
{
    const cByteView area = start.blocks.Sub(kUsualArea * kBlockSize, kBlockSize);
    if (!area.Sub(4).StartsWith(" LVM2 ") || area.U64(24) != kUsualArea * kBlockSize ||
        !start.ReadBlocks(1).empty())
        return false;
    const std::vector<uint8_t> first = start.ReadBlocks(0);
    return start.item.record.GetType() == partition_type::kLinuxLvm ||
           (!first.empty() && IsZeroFilled(first));
}

bool IsLVM2Label(const sPartStart &start)
{
    return FindLabel(start.blocks).has_value() || HasLostLabel(start);
}

struct sDataArea {
    uint64_t offset;
    uint64_t size;
};

std::vector<sDataArea> ListDataAreas(cByteView header)
{
    std::vector<sDataArea> areas;
    for (uint64_t at = 40; header.Has(at, 16) && header.U64(at) != 0; at += 16) {
        const bool hasSize = header.U64(at + 8) >= kBlockSize;
        areas.push_back({header.U64(at), header.U64(hasSize ? at + 8 : 32)});
    }
    return areas;
}

// Fills what was lost, now zeros, from an earlier text. That must go on alike on both sides: a volume that
// was changed since then may lie elsewhere. False when it does not.
bool FillFromEarlier(std::string &text, std::string_view earlier)
{
    constexpr size_t kAlike = 100;
    constexpr int kMostGaps = 16; // a disk loses some sectors, and each gap is looked for in all of the text
    const std::string_view all = text;
    int gaps = 0;
    for (size_t first = all.find('\0'); first != std::string_view::npos; first = all.find('\0')) {
        if (++gaps > kMostGaps)
            return false;
        const size_t end = std::min(all.find_first_not_of('\0', first), all.size());
        const size_t alike = std::min(first, kAlike);
        const std::string_view before = all.substr(first - alike, alike), after = all.substr(end, kAlike);
        const size_t place = alike == 0 ? 0 : earlier.find(before);
        if (place != (alike == 0 ? 0 : earlier.rfind(before))) // none, or several
            return false;
        const std::string_view lost = earlier.substr(std::min(place, earlier.size()));
        if (lost.size() < alike + end - first || (after.empty() && lost.size() != alike + end - first) ||
            !lost.substr(alike + end - first).starts_with(after))
            return false;
        std::ranges::copy(lost.substr(alike, end - first), text.begin() + static_cast<ptrdiff_t>(first));
    }
    return true;
}

class cMetadataArea {
public:
    // Looks at `count` blocks of the volume from `first` on.
    cMetadataArea(cBaseIO &io, uint64_t volumeBlock, uint64_t first, uint32_t count);

    // Empty when there is no area, or no such text that could be right.
    std::string ReadText(uint64_t index);

private:
    std::string ReadEarlierText() const;

    cBaseIO &io_;
    uint64_t place_ = 0; // in bytes of the device
    std::string header_;
    std::optional<std::string> earlierText_; // once it was needed
};

cMetadataArea::cMetadataArea(cBaseIO &io, uint64_t volumeBlock, uint64_t first, uint32_t count) : io_(io)
{
    const std::vector<uint8_t> blocks = ReadWithZeros(io, volumeBlock + first, count);
    for (uint64_t i = 0; i < count; ++i) {
        const cByteView sector = cByteView(blocks).Sub(i * kBlockSize, kBlockSize);
        if (!sector.Sub(4).StartsWith(" LVM2 "))
            continue;
        if (sector.U64(24) == (first + i) * kBlockSize) {
            place_ = (volumeBlock + first + i) * kBlockSize;
            header_ = sector.Text();
        }
        return;
    }
}

std::string cMetadataArea::ReadText(uint64_t index)
{
    const cByteView header = header_;
    const uint64_t areaSize = header.U64(32);
    const uint64_t offset = header.U64(40 + 24 * index);
    const uint64_t size = header.U64(48 + 24 * index);
    if (offset <= 64 || offset > UINT64_MAX / 4 || size == 0 || size >= kMostTextBytes)
        return {};

    const auto read = [this](uint64_t from, uint64_t bytes) {
        const uint64_t first = (place_ + from) / kBlockSize,
                       end = DivideUp(place_ + from + bytes, kBlockSize);
        const std::vector<uint8_t> blocks = ReadWithZeros(io_, first, static_cast<uint32_t>(end - first));
        return std::string(cByteView(blocks).Sub(place_ + from - first * kBlockSize, bytes).Text());
    };
    const uint64_t head = offset < areaSize ? std::min(size, areaSize - offset) : size;
    std::string text = read(offset, head) + read(kBlockSize, size - head);
    text.pop_back();
    if (text.find('\0') == std::string::npos)
        return text;
    if (!earlierText_)
        earlierText_ = ReadEarlierText();
    return FillFromEarlier(text, *earlierText_) ? text : std::string();
}

// The newest that is whole.
std::string cMetadataArea::ReadEarlierText() const
{
    const uint64_t blocks = std::min(cByteView(header_).U64(32), kMostTextBytes) / kBlockSize;
    if (blocks < 2)
        return {};
    std::vector<uint8_t> ring =
        ReadWithZeros(io_, place_ / kBlockSize + 1, static_cast<uint32_t>(blocks - 1));
    const size_t size = ring.size();
    ring.resize(2 * size);
    std::copy_n(ring.begin(), size, ring.begin() + static_cast<ptrdiff_t>(size));

    std::string_view newest;
    int64_t newestVersion = -1;
    for (size_t at = 0; at < size; at += kBlockSize) {
        const std::string_view start = UpToZero(cByteView(ring).Sub(at, kBlockSize).Text());
        if (start.find("{\nid = ") == std::string_view::npos ||
            start.find("\nseqno = ") == std::string_view::npos)
            continue;
        const std::string_view text = UpToZero(cByteView(ring).Sub(at, size).Text());
        at += text.size() / kBlockSize * kBlockSize; // the next one begins behind its end
        cLVM2TextConfig config;
        if (!config.Parse(text) || !config.GetTop().FindValue("creation_time")) // its last line
            continue;
        if (const int64_t version = GetLvm2Version(config); version > newestVersion) {
            newest = text;
            newestVersion = version;
        }
    }
    return std::string(newest);
}

// The volumes in a data area, as the text tells.
void BuildVolumes(const sPartStart &start, const sDataArea &area, std::string_view id,
                  const std::string &text, cPartTreeBuilder &builder)
{
    sPartRecord &record = start.item.record;
    cPartTreeItem *item = AddLvm2DataArea(start.item, area.offset, area.size, builder);
    if (cLVM2TextConfig config; item && config.Parse(text)) {
        BuildLvm2Volumes(config, {id, record.GetFirstBlock(), *item}, builder);
        record.Find<cLVMPVID>()->text = text;
    }
}

bool ParseWithoutLabel(const sPartStart &start, cPartTreeBuilder &builder)
{
    const sPartRecord &record = start.item.record;
    const std::string text = cMetadataArea(start.GetIO(), record.GetFirstBlock(), kUsualArea, 1).ReadText(0);
    cLVM2TextConfig config;
    if (!config.Parse(text) || ListLvm2PhysicalVolumes(config).empty())
        return false;
    const auto volume = FindLvm2VolumeBySize(config, record.GetBlockCount(), {});
    if (!volume) { // the other disks may tell
        MarkLvm2Volume(start.item, 0, {});
        record.Find<cLVMPVID>()->text = text;
        return true;
    }
    MarkLvm2Volume(start.item, volume->dataOffset, volume->id);
    BuildVolumes(start, {volume->dataOffset, record.GetBlockCount() * kBlockSize}, volume->id, text, builder);
    return true;
}

bool ParseLvm2(const sPartStart &start, cPartTreeBuilder &builder)
{
    const auto labelSector = FindLabel(start.blocks);
    if (!labelSector)
        return ParseWithoutLabel(start, builder);
    sPartRecord &record = start.item.record;
    const cByteView label = start.blocks.Sub(*labelSector * kBlockSize, 32 * kBlockSize);
    if (label.U64(8) > record.GetFirstBlock() + *labelSector)
        return false;
    // The label knows better than a partition table where the volume begins.
    const uint64_t volumeBlock = record.GetFirstBlock() + *labelSector - label.U64(8);
    record.SetRange(volumeBlock, record.GetBlockCount());
    const uint64_t headerOffset = label.U32(20);
    if (headerOffset + 56 > kBlockSize)
        return false;
    const cByteView header = label.Sub(headerOffset);
    const std::string_view id = header.Sub(0, 32).Text();
    MarkLvm2Volume(start.item, header.U64(40), id);

    const std::vector<sDataArea> areas = ListDataAreas(header);
    if (areas.empty())
        return true;
    cMetadataArea metadata(start.GetIO(), volumeBlock,
                           *labelSector + DivideUp(headerOffset + 16 * areas.size(), kBlockSize),
                           static_cast<uint32_t>(128 + DivideUp((areas.size() - 1) * 24 + 64, kBlockSize)));
    for (size_t i = 0; i < areas.size(); ++i)
        BuildVolumes(start, areas[i], id, metadata.ReadText(i), builder);
    return true;
}

} // namespace

constinit const sPartFormat kLvm2Format = {ePartParser::Lvm2, IsLVM2Label, ParseLvm2};

constinit const sPartFormat kLvm2DiskFormat = {ePartParser::Lvm2, IsLvm2OfThisDisk, ParseLvm2};

bool IsLvm2OfThisDisk(const sPartStart &start)
{
    const auto sector = FindLabel(start.blocks);
    if (!sector || !start.blocks.Sub(kUsualArea * kBlockSize + 4).StartsWith(" LVM2 "))
        return false;
    const cByteView label = start.blocks.Sub(*sector * kBlockSize, kBlockSize);
    return label.Sub(label.U32(20)).U64(32) == start.item.record.GetBlockCount() * kBlockSize;
}

void MarkLvm2Volume(cPartTreeItem &item, uint64_t dataOffset, std::string_view id)
{
    item.record.SetExtension(std::make_unique<cLVMPVID>(dataOffset / kBlockSize, id));
    cPartTreeItem *root = &item;
    while (root->GetParent())
        root = root->GetParent();
    root->record.SetExtension(std::make_unique<cLVMDriveIndication>());
}

cPartTreeItem *AddLvm2DataArea(cPartTreeItem &volume, uint64_t offset, uint64_t size,
                               cPartTreeBuilder &builder)
{
    return AddBoundedChild(builder, volume, volume.record.GetFirstBlock() + offset / kBlockSize,
                           size / kBlockSize, partition_type::kLvm);
}

} // namespace tessaro
