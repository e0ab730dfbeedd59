// The two panels of the partition step. Both keep copies of what they show; their text is all their lines.

#pragma once

#include "app/steps/common/wizard.h"
#include "app/steps/partition/parts_bar_child.h"

namespace tessaro {

// The storage, as the first step listed it.
class cBasicDiskInfoChild : public cChildElement {
public:
    cBasicDiskInfoChild();

    void SetRow(const sDiskRow &row);
    bool HasWarning() const { return !row_.sizeWarning.empty(); }
    _guardchar<char16_t> GetText() const override;

private:
    void OnPaint(cCanvas &canvas) override;

    sDiskRow row_;
};

// What is known of the selected partition.
class cPartPropsVisTab : public cChildElement {
public:
    cPartPropsVisTab();

    void SetSegment(const cPartsBarChild::sSegment &segment, const sPartRecord &record);
    void Clear();
    _guardchar<char16_t> GetText() const override;

private:
    struct sTexts {
        _guardchar<char16_t> title, size, start, state, rangeWarning;
        bool isStateBad = false;
    };

    std::string_view GetLangSectionName() const override { return "nvw::partprop"; }
    void OnPaint(cCanvas &canvas) override;
    void DescribeState(const sPartRecord &record);

    sTexts texts_;
};

} // namespace tessaro
