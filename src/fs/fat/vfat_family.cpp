#include "fs/fat/vfat_family.h"

#include "fs/core/reading/reader_tools.h"
#include "fs/core/reading/tolerant_read.h"

#include <algorithm>
#include <utility>

namespace tessaro {

cVFATFamily::cVFATFamily(const cVFATFamily &other)
    : cVFS(other), usedBackup_(other.usedBackup_), chains_(Metadata(), other.Clusters())
{
}

std::vector<uint8_t> cVFATFamily::GetIdentity() const { return IdentityByPlace(*this); }

bool cVFATFamily::SetClusters(const sClusterLayout &clusters)
{
    // Most of a volume may be missing from an image that was cut short. But a number of clusters that has
    // nothing to do with the device would only cost memory.
    constexpr uint64_t kMostMissing = 8;
    if (clusters.clusterCount / kMostMissing > static_cast<uint64_t>(Volume()->GetBlockCount()))
        return false;
    chains_ = cClusterChains(Metadata(), clusters);
    return true;
}

void cVFATFamily::NamePartition(std::u16string_view bootLabel)
{
    sPartRecord &record = GetRecord();
    if (!record.Find<cPartNameData>())
        record.SetExtension(std::make_unique<cPartNameData>(u"NO NAME"));
    _guardchar<char16_t> &name = record.Find<cPartNameData>()->name;
    if (!bootLabel.empty())
        name = bootLabel;
    EnumerateFolder(MakeFolder(GetRootId(), GetRootId()), [&name](const cFSObject &object) {
        if (object.kind != eFsObject::VolumeName || object.name.empty())
            return true;
        name = object.name;
        return false;
    });
}

std::unique_ptr<cObjectHandle> cVFATFamily::OpenChain(sClusterChain chain, uint64_t size) const
{
    // A chain that ends or breaks off before the size gives what it leads to. A size that the volume cannot
    // hold is damaged itself.
    const bool leadsNowhere = !chain.isWhole && chain.extents.GetExtents().empty();
    if (leadsNowhere || size > chain.extents.GetEnd() + Clusters().GetCapacity())
        return nullptr;
    chain.extents.SetGaps(eGaps::Lost);
    return std::make_unique<cDirectlyMappedObjectHandle>(Volume(), std::move(chain.extents), size);
}

cFSObject cVFATFamily::MakeFolder(uint64_t id, uint64_t parentId, std::u16string_view name)
{
    return MakeFsObject(*this, eFsObject::Folder, id, parentId, name);
}

} // namespace tessaro
