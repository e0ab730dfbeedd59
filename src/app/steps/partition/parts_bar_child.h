// The partitions and gaps of a storage side by side, as wide as they are large, in the colours of their
// systems. One that is longer than its device has a torn end. The keys begin with the first one, which is
// framed until one is selected.

#pragma once

#include "gui/controls/panels/scrollable_element.h"

namespace tessaro {

class sPartRecord;

class cPartsBarChild : public cScrollableElement {
public:
    static constexpr int kSelected = 6;  // by a click or the keys
    static constexpr int kActivated = 7; // a double click, Enter or Space
    static constexpr int kNoSegment = -1;

    class cPartSelectAction : public cChildAction {
    public:
        cPartSelectAction(int what, int index) : cChildAction(what), segment(index) {}

        const int segment;
    };

    // All that is shown of a partition: the bar never looks at a record again.
    struct sSegment {
        _guardchar<char16_t> label;
        _guardchar<char16_t> sizeText;
        _guardchar<char16_t> startText;
        uint64_t sectors = 0;
        uint32_t colour = 0;
        bool isPastEnd = false;
        int x = 0; // in the content
        int width = 0;
    };

    cPartsBarChild();

    // A segment for each, in this order. Posts that none is selected.
    void SetPartitions(std::span<sPartRecord *const> records);
    const std::vector<sSegment> &GetSegments() const { return segments_; }

private:
    std::string_view GetLangSectionName() const override { return "nvw::partbar"; }
    void OnResized() override;
    void DrawContent(cCanvas &canvas) override;
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnDoubleClick(sPoint at) override;
    bool OnKeyDown(int key, platform::sModifiers held) override;
    void OnFocusChanged(eFocusReason, platform::sModifiers) override { Invalidate(); }
    void OnFocusLost() override { Invalidate(); }

    int SegmentAt(sPoint at) const;
    // Nothing happens for one that does not exist.
    void Select(int index);
    void Tell(int kind, int index);

    std::vector<sSegment> segments_;
    int selected_ = kNoSegment;
};

} // namespace tessaro
