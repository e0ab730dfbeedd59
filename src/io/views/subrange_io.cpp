#include "io/views/subrange_io.h"

#include "base/text/format.h"

#include <algorithm>

namespace tessaro {

cSubrangeIO::cSubrangeIO(std::unique_ptr<cBaseIO> parent, int64_t firstBlock, int64_t blockCount)
    : cNestedIO(std::move(parent)), firstBlock_(std::max<int64_t>(firstBlock, 0))
{
    if (!parent_)
        return;
    const int64_t parentBlocks = parent_->GetBlockCount();
    const int64_t rest = parentBlocks == kEndless ? INT64_MAX : parentBlocks - firstBlock_;
    blockCount_ = std::clamp<int64_t>(blockCount, 0, std::max<int64_t>(rest, 0));
    isReadOnly_ = parent_->IsReadOnly();
    cBaseIO::SetName(Describe());
}

std::unique_ptr<cBaseIO> cSubrangeIO::Clone() const
{
    std::unique_ptr<cBaseIO> parent = parent_ ? parent_->Clone() : nullptr;
    if (!parent)
        return nullptr;
    auto clone = std::make_unique<cSubrangeIO>(std::move(parent), firstBlock_, blockCount_);
    clone->cBaseIO::SetName(GetName());
    clone->cBaseIO::SetPath(GetPath());
    return clone;
}

bool cSubrangeIO::IsSameSource(const cBaseIO &other) const
{
    if (!parent_)
        return false;
    const auto *window = dynamic_cast<const cSubrangeIO *>(&other);
    if (!window)
        return parent_->IsSameSource(other);
    return window->parent_ && window->firstBlock_ == firstBlock_ && window->blockCount_ == blockCount_ &&
           parent_->IsSameSource(*window->parent_);
}

std::optional<cBaseIO::sMapping> cSubrangeIO::MapToUnderlying(uint64_t offset)
{
    if (!parent_)
        return {};
    return sMapping{offset + static_cast<uint64_t>(firstBlock_) * kBlockSize, parent_.get()};
}

bool cSubrangeIO::Open(const cBaseIoResource &resource, bool readOnly)
{
    if (!parent_ || !parent_->Open(resource, readOnly))
        return false;
    isReadOnly_ = readOnly;
    cBaseIO::SetName(Describe());
    return true;
}

bool cSubrangeIO::SetReadOnly(bool readOnly)
{
    if (!parent_ || !parent_->SetReadOnly(readOnly))
        return false;
    isReadOnly_ = readOnly;
    return true;
}

eResourceKind cSubrangeIO::GetResourceKind() const
{
    return parent_ ? parent_->GetResourceKind() : eResourceKind::None;
}

void cSubrangeIO::SetName(std::u16string_view name)
{
    cBaseIO::SetName(name);
    if (parent_)
        parent_->SetName(name);
}

void cSubrangeIO::SetPath(std::u16string_view path)
{
    cBaseIO::SetPath(path);
    if (parent_)
        parent_->SetPath(path);
}

_guardchar<char16_t> cSubrangeIO::GetSourceId() const
{
    return GetPath().empty() && parent_ ? parent_->GetSourceId() : GetPath();
}

_guardchar<char16_t> cSubrangeIO::Describe() const
{
    if (!parent_)
        return {};
    if (firstBlock_ == 0 && blockCount_ == parent_->GetBlockCount())
        return parent_->GetName();
    return FormatWideText(u"%lld-%lld on %s", firstBlock_, firstBlock_ + blockCount_, parent_->GetName());
}

uint32_t cSubrangeIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap)
{
    return parent_ ? parent_->ReadBlocksAt(firstBlock_ + first, buffer, count, readMap) : 0;
}

uint32_t cSubrangeIO::WriteRange(int64_t first, const uint8_t *data, uint32_t count)
{
    return parent_ ? parent_->WriteBlocks(firstBlock_ + first, data, count) : 0;
}

} // namespace tessaro
