#include "storage/part_record.h"

#include "storage/partition_type.h"

#include <algorithm>

namespace tessaro {

sPartRecord::sPartRecord(cBaseIO &io, uint64_t firstBlock, uint64_t blockCount, uint16_t type)
    : io_(&io), firstBlock_(firstBlock), blockCount_(blockCount), type_(type)
{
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
