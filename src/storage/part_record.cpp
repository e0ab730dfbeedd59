#include "storage/part_record.h"

#include "storage/partition_type.h"

#include <algorithm>

namespace tessaro {
namespace {

class cProbedIO : public cNestedIO {
public:
    cProbedIO(std::unique_ptr<cBaseIO> device, std::weak_ptr<cProbeIO> probe, cProbeIO::eBadAreas badAreas)
        : cNestedIO(std::move(device)), probe_(std::move(probe)), badAreas_(badAreas)
    {
        SetName(parent_->GetName());
    }

    // A clone may go to another thread, which the probe does not serve.
    std::unique_ptr<cBaseIO> Clone() const override { return parent_->Clone(); }
    bool IsSameSource(const cBaseIO &other) const override { return parent_->IsSameSource(other); }
    eIOKind GetIOKind() const override { return parent_->GetIOKind(); }

private:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override
    {
        const std::shared_ptr<cProbeIO> probe = probe_.lock();
        return probe ? probe->Read(first, buffer, count, badAreas_)
                     : parent_->ReadBlocksAt(first, buffer, count, readMap);
    }

    std::weak_ptr<cProbeIO> probe_;
    cProbeIO::eBadAreas badAreas_;
};

} // namespace

sPartRecord::sPartRecord(cBaseIO &io, uint64_t firstBlock, uint64_t blockCount, uint16_t type)
    : io_(&io), firstBlock_(firstBlock), blockCount_(blockCount), type_(type)
{
}

std::unique_ptr<cBaseIO> sPartRecord::CloneProbedIO(cProbeIO::eBadAreas badAreas) const
{
    std::unique_ptr<cBaseIO> device = io_ ? io_->Clone() : nullptr;
    if (!device || probe_.expired())
        return device;
    return std::make_unique<cProbedIO>(std::move(device), probe_, badAreas);
}

std::u16string_view sPartRecord::GetTypeName() const
{
    return typeName_.empty() ? GetPartitionTypeName(type_) : std::u16string_view(typeName_);
}

void sPartRecord::SetRange(uint64_t firstBlock, uint64_t blockCount)
{
    const uint64_t deviceBlocks = io_ ? static_cast<uint64_t>(io_->GetBlockCount()) : 0;
    if (firstBlock >= deviceBlocks || blockCount == 0)
        return;
    firstBlock_ = firstBlock;
    blockCount_ = std::min(blockCount, deviceBlocks - firstBlock);
}

void sPartRecord::SetExtension(std::unique_ptr<cPartExtension> extension)
{
    if (!extension)
        return;
    RemoveExtension(extension->GetKind());
    extensions_.push_back(std::move(extension));
}

cPartExtension *sPartRecord::FindExtension(eExtension kind) const
{
    const auto found = std::find_if(extensions_.begin(), extensions_.end(),
                                    [kind](const auto &one) { return one->GetKind() == kind; });
    return found == extensions_.end() ? nullptr : found->get();
}

void sPartRecord::RemoveExtension(eExtension kind)
{
    std::erase_if(extensions_, [kind](const auto &one) { return one->GetKind() == kind; });
}

void sPartRecord::CloneExtensionsTo(sPartRecord &target) const
{
    for (const auto &extension : extensions_)
        target.SetExtension(extension->CloneExtension());
}

} // namespace tessaro
