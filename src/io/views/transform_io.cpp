#include "io/views/transform_io.h"

#include "base/text/format.h"
#include "base/wipe.h"

#include <algorithm>
#include <cstring>

namespace tessaro {

cIOTransformIO::cIOTransformIO(std::unique_ptr<cBaseIO> parent,
                               std::unique_ptr<cIOTransformationAlg> algorithm, uint32_t unitBlocks,
                               ePosition position, int64_t plainBlocks)
    : cNestedIO(std::move(parent)), position_(position), plainBlocks_(plainBlocks)
{
    SetAlgorithm(std::move(algorithm), unitBlocks);
}

cIOTransformIO::~cIOTransformIO() { Wipe(unit_); }

bool cIOTransformIO::SetAlgorithm(std::unique_ptr<cIOTransformationAlg> algorithm, uint32_t unitBlocks)
{
    if (!algorithm || unitBlocks == 0 || !parent_)
        return false;
    algorithm_ = std::move(algorithm);
    unitBlocks_ = unitBlocks;
    Wipe(unit_);
    unit_.resize(size_t{unitBlocks} * kBlockSize);
    unitMap_.Create(unitBlocks, false);
    heldUnit_ = failedUnit_ = kNone;
    SetName(FormatWideText(u"%s::%s", algorithm_->Describe(), parent_->GetName()));
    SetPath(GetName());
    return true;
}

void cIOTransformIO::Close()
{
    cNestedIO::Close();
    algorithm_.reset();
    Wipe(unit_);
    heldUnit_ = kNone;
}

std::unique_ptr<cBaseIO> cIOTransformIO::Clone() const
{
    std::unique_ptr<cBaseIO> parent = parent_ ? parent_->Clone() : nullptr;
    std::unique_ptr<cIOTransformationAlg> algorithm = algorithm_ ? algorithm_->Derive() : nullptr;
    if (!parent || !algorithm)
        return nullptr;
    return std::make_unique<cIOTransformIO>(std::move(parent), std::move(algorithm), unitBlocks_, position_,
                                            plainBlocks_);
}

bool cIOTransformIO::IsSameSource(const cBaseIO &other) const
{
    const auto *view = dynamic_cast<const cIOTransformIO *>(&other);
    return view && parent_ && algorithm_ && view->parent_ && view->algorithm_ &&
           view->unitBlocks_ == unitBlocks_ && view->position_ == position_ &&
           view->plainBlocks_ == plainBlocks_ && view->algorithm_->IsSame(*algorithm_) &&
           view->parent_->IsSameSource(*parent_);
}

std::optional<cBaseIO::sMapping> cIOTransformIO::MapToUnderlying(uint64_t offset)
{
    if (!parent_)
        return {};
    return sMapping{offset, parent_.get()};
}

uint32_t cIOTransformIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap)
{
    if (!parent_ || !algorithm_)
        return 0;
    cBitMap ownMap;
    if (!readMap) {
        ownMap.Create(count, true);
        readMap = &ownMap;
    }

    uint32_t done = 0;
    while (done < count) {
        const int64_t at = first + done;
        const uint32_t left = count - done;
        const auto into = static_cast<uint32_t>(at % unitBlocks_);
        uint8_t *target = buffer + size_t{done} * kBlockSize;
        cSubBitMap map(*readMap, done);
        uint32_t wanted = 0;
        uint32_t got = 0;
        if (at < plainBlocks_) {
            wanted = static_cast<uint32_t>(std::min<int64_t>(left, plainBlocks_ - at));
            got = parent_->ReadBlocksAt(at, target, wanted, &map);
        } else if (into == 0 && left >= unitBlocks_) {
            wanted = left - left % unitBlocks_;
            got = ReadWholeUnits(at, target, wanted, map);
        } else {
            wanted = std::min(left, unitBlocks_ - into);
            got = ReadPartOfUnit(at, target, wanted, map);
        }
        done += got;
        if (got != wanted)
            break;
    }
    return done;
}

// Straight into the caller's buffer.
uint32_t cIOTransformIO::ReadWholeUnits(int64_t first, uint8_t *buffer, uint32_t count, cBitMap &readMap)
{
    const uint32_t got = parent_->ReadBlocksAt(first, buffer, count, &readMap);
    uint32_t done = 0;
    while (done + unitBlocks_ <= got &&
           TransformUnit(first + done, {buffer + size_t{done} * kBlockSize, unit_.size()}, readMap, done))
        done += unitBlocks_;
    failedUnit_ = done == count ? kNone : first + done;
    return done;
}

uint32_t cIOTransformIO::ReadPartOfUnit(int64_t first, uint8_t *buffer, uint32_t count, cBitMap &readMap)
{
    const auto into = static_cast<uint32_t>(first % unitBlocks_);
    const int64_t unit = first - into;
    // A caller that steps over a bad unit does so block by block; only its first block tries it again.
    const bool hasJustFailed = into != 0 && unit == failedUnit_ && unit != heldUnit_;
    if (hasJustFailed || !HoldUnit(unit))
        return 0;
    std::memcpy(buffer, unit_.data() + size_t{into} * kBlockSize, size_t{count} * kBlockSize);
    for (uint32_t i = 0; i < count; ++i)
        readMap.SetBit(i, unitMap_.TestBit(into + i));
    return count;
}

// Has the unit in unit_, transformed.
bool cIOTransformIO::HoldUnit(int64_t first)
{
    if (first == heldUnit_)
        return true;
    heldUnit_ = failedUnit_ = kNone;
    if (parent_->ReadBlocksAt(first, unit_.data(), unitBlocks_, &unitMap_) != unitBlocks_ ||
        !TransformUnit(first, unit_, unitMap_, 0)) {
        failedUnit_ = first;
        return false;
    }
    heldUnit_ = first;
    return true;
}

bool cIOTransformIO::TransformUnit(int64_t first, std::span<uint8_t> unit, const cBitMap &readMap,
                                   uint32_t mapAt)
{
    const auto position =
        static_cast<uint64_t>(position_ == ePosition::UnitNumber ? first / unitBlocks_ : first);
    if (readMap.CountSetRun(mapAt, mapAt + unitBlocks_) == unitBlocks_)
        return algorithm_->Transform(unit, position);

    const std::vector<uint8_t> before(unit.begin(), unit.end());
    if (!algorithm_->Transform(unit, position))
        return false;
    for (uint32_t i = 0; i < unitBlocks_; ++i) {
        const size_t block = size_t{i} * kBlockSize;
        if (!readMap.TestBit(mapAt + i))
            std::memcpy(unit.data() + block, before.data() + block, kBlockSize);
    }
    return true;
}

} // namespace tessaro
