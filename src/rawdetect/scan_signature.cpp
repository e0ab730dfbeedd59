#include "rawdetect/scan_signature.h"

#include <algorithm>

namespace tessaro {
namespace {

bool IsHeaderField(const cScanSignatureSizeRule &rule)
{
    return rule.kind == cScanSignatureSizeRule::kHeaderField;
}

} // namespace

std::optional<uint64_t> cScanSignatureSizeRule::Evaluate(cByteView data) const
{
    if (width < 1 || width > 8 || !data.Has(offset, width))
        return std::nullopt;
    uint64_t value = 0;
    for (uint64_t i = 0; i < width; ++i)
        value = value << 8 | data.U8(offset + (isBigEndian ? i : width - 1 - i));
    return value * factor + addend;
}

void cScanSignature::SetNames(std::u16string_view description, std::u16string_view extension)
{
    conditions.clear();
    sizeRules.clear();
    description_ = description;
    extension_ = extension;
}

eRawContent cScanSignature::GetContent() const
{
    const auto has = [this](int kind) {
        return std::ranges::any_of(conditions, [kind](const auto &one) { return one->GetKind() == kind; });
    };
    if (has(cScanSignatureCondition::kIsWideText))
        return eRawContent::WideText;
    return has(cScanSignatureCondition::kIsText) ? eRawContent::Text : eRawContent::Binary;
}

std::unique_ptr<cScanSignature> cScanSignature::CopyAs(uint32_t id) const
{
    auto copy = std::make_unique<cScanSignature>();
    copy->SetNames(description_, extension_);
    copy->id_ = id;
    copy->level = level;
    copy->needsAllConditions = needsAllConditions;
    copy->offsetFinder = offsetFinder;
    std::ranges::copy_if(sizeRules, std::back_inserter(copy->sizeRules), IsHeaderField);
    std::ranges::copy_if(conditions, std::back_inserter(copy->conditions), [this](const auto &condition) {
        const int kind = condition->GetKind();
        return GetParent() != nullptr ||
               (kind != cScanSignatureCondition::kIsText && kind != cScanSignatureCondition::kIsWideText);
    });
    return copy;
}

std::optional<uint64_t> cScanSignature::Match(cByteView data, size_t window, uint64_t offset)
{
    const auto isMet = [&](const auto &condition) {
        return condition->Match(data, std::min(window, data.Size()));
    };
    if (conditions.empty() || !(needsAllConditions ? std::ranges::all_of(conditions, isMet)
                                                   : std::ranges::any_of(conditions, isMet)))
        return std::nullopt;
    foundAt_ = offset;

    const auto rule = std::ranges::find_if(sizeRules, IsHeaderField);
    if (rule == sizeRules.end())
        return 0;
    const std::optional<uint64_t> size = rule->Evaluate(data);
    return needsAllConditions ? size : size.value_or(0);
}

sRawMatch MatchCustomSignatures(const std::vector<cItemPtr<cScanSignature>> &siblings, cByteView data,
                                size_t window, uint64_t offset)
{
    for (const auto &signature : siblings) {
        const size_t shift =
            signature->offsetFinder ? signature->offsetFinder->FindOffset(data).value_or(0) : 0;
        if (shift >= std::min(window, data.Size()))
            continue;
        const cByteView view = data.Sub(shift);
        if (signature->conditions.empty()) {
            const sRawMatch member =
                MatchCustomSignatures(signature->GetChildren(), view, window - shift, offset);
            if (member.type != 0)
                return member;
        } else if (const std::optional<uint64_t> size = signature->Match(view, window - shift, offset)) {
            const sRawMatch finer = MatchCustomSignatures(signature->GetChildren(), view, window, offset);
            return finer.type != 0 ? finer : sRawMatch{signature->GetId(), *size};
        }
    }
    return {};
}

} // namespace tessaro
