#include "viewers/templates/fields.h"

#include "viewers/templates/struct_data.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint32_t kBlack = 0;
constexpr uint32_t kWhite = 0xFFFFFF;

bool LiesInData(const cRawDataStructField &field, const cStructData &data, int64_t position)
{
    return field.GetSize() <= data.GetSize() - position;
}

// 0 for a member that is left out.
uint64_t CountOf(const sStructMember &member, const sPlacedStruct &soFar)
{
    if (!AllHold(member.conditions, soFar))
        return 0;
    const uint64_t count = member.repeat ? member.repeat->Evaluate(soFar) : 1;
    return count == UINT64_MAX ? 0 : count;
}

} // namespace

// --- A single value

const cRawDataStructFieldArray *cRawDataStructField::AsArray() const
{
    return dynamic_cast<const cRawDataStructFieldArray *>(this);
}

const cRawDataStructFieldStruct *cRawDataStructField::AsStruct() const
{
    return dynamic_cast<const cRawDataStructFieldStruct *>(this);
}

std::shared_ptr<cRawDataStructField> cRawDataStructField::Clone() const
{
    return std::make_shared<cRawDataStructField>(*this);
}

cFieldPtr cRawDataStructField::Instantiate(sInstantiation &over, int64_t position) const
{
    return LiesInData(*this, over.data, position) ? shared_from_this() : nullptr;
}

std::vector<sByteColours> cRawDataStructField::GetColorMap() const
{
    std::vector<sByteColours> map(static_cast<size_t>(GetSize()), {.back = kWhite, .text = kBlack});
    Paint(map);
    return map;
}

void cRawDataStructField::Paint(std::span<sByteColours> map) const
{
    if (colours.IsAnySet())
        std::ranges::fill(
            map, sByteColours{.back = colours.back == sFieldColours::kNotSet ? kWhite : colours.back,
                              .text = colours.text == sFieldColours::kNotSet ? kBlack : colours.text});
}

// --- An array

std::shared_ptr<cRawDataStructFieldArray> cRawDataStructFieldArray::Make(cFieldPtr element, uint64_t count)
{
    if (count > static_cast<uint64_t>(kMostStructBytes / std::max<int64_t>(element->GetSize(), 1)))
        return nullptr;
    return std::make_shared<cRawDataStructFieldArray>(std::move(element), static_cast<int64_t>(count));
}

cRawDataStructFieldArray::cRawDataStructFieldArray(cFieldPtr element, int64_t count)
    : cRawDataStructField(eStructType::Array), element_(std::move(element)), count_(count)
{
}

std::shared_ptr<cRawDataStructField> cRawDataStructFieldArray::Clone() const
{
    return std::make_shared<cRawDataStructFieldArray>(*this);
}

cFieldPtr cRawDataStructFieldArray::Instantiate(sInstantiation &over, int64_t position) const
{
    const cFieldPtr first = element_->Instantiate(over, position);
    const auto array = first ? Make(first, static_cast<uint64_t>(count_)) : nullptr;
    if (!array || !LiesInData(*array, over.data, position))
        return nullptr;
    array->description = description;
    array->colours = colours;
    return array;
}

void cRawDataStructFieldArray::Paint(std::span<sByteColours> map) const
{
    const std::span<sByteColours> first = map.first(static_cast<size_t>(element_->GetSize()));
    if (colours.text != sFieldColours::kNotSet && colours.back != sFieldColours::kNotSet)
        cRawDataStructField::Paint(first);
    element_->Paint(first);
    for (size_t at = first.size(); at < map.size(); ++at)
        map[at] = map[at - first.size()];
}

// --- A structure

bool cRawDataStructFieldStruct::AddMember(sStructMember member)
{
    const cRawDataStructField &field = *member.field;
    const int64_t memberCount = memberCount_ + 1 + field.CountMembers();
    if (field.GetSize() == 0 || size_ + field.GetSize() > kMostStructBytes ||
        memberCount > kMostStructMembers || field.GetDepth() >= kMostStructDepth ||
        !byName_.emplace(member.name, members_.size()).second)
        return false;

    member.offset = size_;
    size_ += field.GetSize();
    memberCount_ = memberCount;
    depth_ = std::max(depth_, field.GetDepth() + 1);
    members_.push_back(std::move(member));
    return true;
}

const sStructMember *cRawDataStructFieldStruct::FindMember(std::string_view memberName) const
{
    const auto found = byName_.find(memberName);
    return found == byName_.end() ? nullptr : &members_[found->second];
}

void cRawDataStructFieldStruct::AddPattern(sStructPattern pattern)
{
    if (!pattern.position)
        patterns_.erase(pattern);
    patterns_.insert(std::move(pattern));
}

// Members are entered one by one, so the expressions of each see the values of those before it.
cStructPtr cRawDataStructFieldStruct::InstantiateStruct(sInstantiation &over, int64_t position) const
{
    const auto instance = std::make_shared<cRawDataStructFieldStruct>();
    instance->name = name;
    instance->description = description;
    instance->colours = colours;
    for (const sStructMember &member : members_) {
        over.data.AddSteps(1);
        const uint64_t count = CountOf(member, {*instance, over.data, position});
        if (over.data.IsSpent())
            return nullptr;
        over.counts.push_back(static_cast<uint32_t>(count));
        if (count == 0)
            continue;

        const int64_t at = position + instance->size_;
        cFieldPtr field = member.field->Instantiate(over, at);
        if (field && field->GetSize() == 0)
            continue;
        if (field && count > 1)
            field = cRawDataStructFieldArray::Make(field, count);
        if (!field || !LiesInData(*field, over.data, at) || !instance->AddMember({member.name, field}))
            return nullptr;
    }
    return instance;
}

std::shared_ptr<cRawDataStructField> cRawDataStructFieldStruct::Clone() const
{
    return std::make_shared<cRawDataStructFieldStruct>(*this);
}

cFieldPtr cRawDataStructFieldStruct::Instantiate(sInstantiation &over, int64_t position) const
{
    return InstantiateStruct(over, position);
}

void cRawDataStructFieldStruct::Paint(std::span<sByteColours> map) const
{
    cRawDataStructField::Paint(map);
    for (const sStructMember &member : members_)
        member.field->Paint(
            map.subspan(static_cast<size_t>(member.offset), static_cast<size_t>(member.field->GetSize())));
}

} // namespace tessaro
