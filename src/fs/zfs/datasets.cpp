//   object set      0 the dnode of its table of dnodes, 704 its type u64
//   DSL directory   in the bonus: 8 its dataset u64, 32 ZAP of its children u64
//   DSL dataset     in the bonus: 128 pointer to the object set
//   space map       in the bonus: 16 how much its entries add up to u64

#include "fs/zfs/datasets.h"

#include "fs/zfs/zap.h"
#include "storage/parsers/marks/zfs_label.h"

#include <algorithm>
#include <set>

namespace tessaro {
namespace {

constexpr size_t kLargestUberblock = 8192;
constexpr uint64_t kUsualRootDirectory = 2;
constexpr uint64_t kFileSystemSet = 2;

struct sUberblock {
    uint64_t guidSum;
    sZfsBlockPtr mos;
};
using cUberblocks = std::map<uint64_t, sUberblock, std::greater<>>; // by transaction

void FindUberblocks(cBaseIO &disk, cUberblocks &found)
{
    VisitUberblocks(disk, 0, [&](cOrderedView slot, uint64_t offset) {
        const sZfsBlockPtr mos = DecodeBlockPointer(slot.Sub(40));
        if (mos.GetType() != static_cast<uint32_t>(eZfsType::ObjectSet) || found.contains(mos.GetBirth()))
            return;
        for (size_t size = kBlockSize; size <= kLargestUberblock; size *= 2) {
            if (VerifyEmbeddedChecksum(slot.Sub(0, size), offset))
                found[mos.GetBirth()] = {slot.U64(24), mos};
        }
    });
}

std::optional<cZfsDnode> OfType(std::optional<cZfsDnode> dnode, eZfsType type)
{
    return dnode && dnode->GetType() == type ? dnode : std::nullopt;
}

std::optional<cZfsDnode> GetDnodes(const sZfsBlock &objectSet)
{
    return OfType(cZfsDnode::From(objectSet), eZfsType::Dnodes);
}

class cDatasetReader {
public:
    cDatasetReader(cZfsPool &pool, cZfsDnode mos) : pool_(pool), mos_(std::move(mos)) {}

    std::optional<sZfsContents> Read();

private:
    struct sDirectory {
        uint64_t object;
        std::string name;
        size_t parent;
    };

    std::optional<cZfsDnode> ReadDslObject(uint64_t object, eZfsType type);
    void AddDataset(const sDirectory &directory);
    bool AddVolume(const sDirectory &directory, uint64_t head, const cZfsDnode &dnodes, bool isLocked);
    bool ReadChildDatasets(uint64_t childMap, size_t parent);

    cZfsPool &pool_;
    cZfsDnode mos_;
    sZfsContents contents_;
    std::vector<sDirectory> pending_;
    std::set<uint64_t> seen_;
};

std::optional<sZfsContents> cDatasetReader::Read()
{
    const std::optional<cZfsDnode> objects = mos_.ReadDnode(pool_, 1);
    if (!objects)
        return std::nullopt;
    pending_.push_back({ZapLookup(pool_, *objects, "root_dataset").value_or(kUsualRootDirectory), "", 0});
    seen_.insert(pending_.back().object);
    while (!pending_.empty()) {
        const sDirectory directory = std::move(pending_.back());
        pending_.pop_back();
        AddDataset(directory);
    }
    const auto isThere = [this](const sZfsDataset &dataset) {
        return dataset.isLocked || FindRootDirectory(pool_, dataset);
    };
    if (contents_.volumes.empty() && std::ranges::none_of(contents_.datasets, isThere))
        return std::nullopt;
    return std::move(contents_);
}

std::optional<cZfsDnode> cDatasetReader::ReadDslObject(uint64_t object, eZfsType type)
{
    const std::optional<cZfsDnode> dnode = mos_.ReadDnode(pool_, object);
    return dnode && dnode->GetBonusType() == type && dnode->GetType() == eZfsType::WithExtensions
               ? dnode
               : OfType(dnode, type);
}

// One that cannot be read stays as a folder, which tells of the loss and holds its children.
void cDatasetReader::AddDataset(const sDirectory &directory)
{
    const std::optional<cZfsDnode> record = ReadDslObject(directory.object, eZfsType::DslDirectory);
    const uint64_t head = record ? record->GetBonus().U64(8) : 0;
    const std::optional<cZfsDnode> headRecord = ReadDslObject(head, eZfsType::DslDataset);
    const sZfsBlockPtr pointer =
        headRecord ? DecodeBlockPointer(headRecord->GetBonus().Sub(128)) : sZfsBlockPtr();
    const bool isLocked = pointer.IsEncrypted();
    const sZfsBlock objectSet = pool_.ReadMetadata(pointer);
    const std::optional<cZfsDnode> dnodes = GetDnodes(objectSet);
    if (dnodes && objectSet.U64(704) != kFileSystemSet && directory.parent != 0 &&
        AddVolume(directory, head, *dnodes, isLocked))
        return;

    sZfsDataset dataset{directory.name, directory.parent, isLocked ? std::nullopt : dnodes, isLocked};
    const size_t number = contents_.datasets.size() + 1;
    dataset.lacksChildren = !record || !ReadChildDatasets(record->GetBonus().U64(32), number);
    contents_.datasets.push_back(std::move(dataset));
    if (directory.parent != 0)
        contents_.datasets[directory.parent - 1].children.push_back(number);
}

bool cDatasetReader::AddVolume(const sDirectory &directory, uint64_t head, const cZfsDnode &dnodes,
                               bool isLocked)
{
    const auto data = OfType(dnodes.ReadDnode(pool_, 1), eZfsType::Volume);
    const auto properties = OfType(dnodes.ReadDnode(pool_, 2), eZfsType::VolumeProperties);
    if (!data || !properties)
        return false;
    std::optional<uint64_t> size = ZapLookup(pool_, *properties, "size");
    size = size ? size : ZapLookup(pool_, *properties, "volsize");
    if (!size || *size > INT64_MAX || head >> 48 != 0 ||
        !contents_.volumes.emplace(head, sZfsVolume{directory.name, directory.parent, *data, *size, isLocked})
             .second)
        return false;
    contents_.datasets[directory.parent - 1].volumes.push_back(head);
    return true;
}

bool cDatasetReader::ReadChildDatasets(uint64_t childMap, size_t parent)
{
    const auto children = OfType(mos_.ReadDnode(pool_, childMap), eZfsType::DslChildMap);
    const auto add = [&](std::string_view name, uint64_t object) {
        // $MOS, $FREE, $ORIGIN and the like are there for accounting, and hold nothing.
        if (name.starts_with('$') || object == 0)
            return true;
        if (seen_.size() == sZfsContents::kMostDatasets)
            return false;
        if (seen_.insert(object).second)
            pending_.push_back({object, std::string(name), parent});
        return true;
    };
    return children && ParseZapObject(pool_, *children, add) == eListing::Complete;
}

} // namespace

std::optional<uint64_t> FindRootDirectory(cZfsPool &pool, const sZfsDataset &dataset)
{
    if (!dataset.dnodes)
        return std::nullopt;
    const auto master = OfType(dataset.dnodes->ReadDnode(pool, 1), eZfsType::MasterNode);
    const auto root = master ? ZapLookup(pool, *master, "ROOT") : std::nullopt;
    return root && OfType(dataset.dnodes->ReadDnode(pool, *root), eZfsType::Directory) ? root : std::nullopt;
}

bool IsEmptyMissingList(cZfsPool &pool, const cZfsDnode &mos, uint64_t object)
{
    const auto list = OfType(mos.ReadDnode(pool, object), eZfsType::SpaceMap);
    return list && list->GetBonus().bytes.Has(16, 8) && list->GetBonus().U64(16) == 0;
}

std::optional<sZfsContents> ReadZfsContents(cZfsPool &pool, std::span<const std::shared_ptr<cBaseIO>> disks)
{
    cUberblocks uberblocks;
    for (const auto &disk : disks)
        FindUberblocks(*disk, uberblocks);
    for (const auto &[transaction, uberblock] : uberblocks) {
        for (size_t copy = 0; copy < sZfsBlockPtr::kCopies; ++copy) {
            const std::optional<cZfsDnode> mos = GetDnodes(pool.ReadMetadata(uberblock.mos.OnlyCopy(copy)));
            if (std::optional<sZfsContents> contents =
                    mos ? cDatasetReader(pool, *mos).Read() : std::nullopt) {
                contents->guidSum = uberblock.guidSum;
                if (transaction == uberblocks.begin()->first)
                    contents->newestMos = mos;
                return contents;
            }
        }
    }
    return std::nullopt;
}

} // namespace tessaro
