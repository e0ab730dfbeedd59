// Stands in place of a list that would be empty: a red heading, what can be done, and a picture beside them.

#pragma once

#include "gui/core/child_element.h"
#include "gui/draw/artwork.h"

namespace tessaro {

class cNoticePanel : public cChildElement {
public:
    // Text 0 of the section is the heading, text 1 the advice.
    cNoticePanel(std::string_view section, eArt picture);

    // In the middle of what the help leaves of a step's body.
    void PlaceInBody(int bodyWidth, int top);
    _guardchar<char16_t> GetText() const override { return _guardchar<char16_t>(LangText(0)); }

private:
    std::string_view GetLangSectionName() const override { return section_; }
    void OnPaint(cCanvas &canvas) override;

    const std::string_view section_;
    const eArt picture_;
};

} // namespace tessaro
