// What stands in a step that has nothing to offer: a picture, a title in red, and what to do about it.

#pragma once

#include "gui/core/child_element.h"
#include "gui/draw/artwork.h"

namespace tessaro {

// Texts 0 and 1 of its section are the title and the explanation.
class cPlaceholderChild : public cChildElement {
public:
    _guardchar<char16_t> GetText() const override { return _guardchar<char16_t>(LangText(0)); }
    // Whether text 2 follows the explanation; not at first.
    void ShowMore(bool on) { Change(showsMore_, on); }

protected:
    // The gap is that between the explanation and the picture.
    cPlaceholderChild(eArt picture, std::string_view section, int gap);

private:
    std::string_view GetLangSectionName() const override { return section_; }
    void OnPaint(cCanvas &canvas) override;

    const eArt picture_;
    const std::string_view section_;
    const int gap_;
    bool showsMore_ = false;
};

class cNoDisksChild : public cPlaceholderChild {
public:
    cNoDisksChild() : cPlaceholderChild(eArt::NoDisks, "nvw::nodisk", 85) {}
};

class cClosedDisksChild : public cPlaceholderChild {
public:
    cClosedDisksChild() : cPlaceholderChild(eArt::NoDisks, "nvw::closed", 85) {}
};

class cUnopenedDisksChild : public cPlaceholderChild {
public:
    cUnopenedDisksChild() : cPlaceholderChild(eArt::NoDisks, "nvw::unopened", 85) {}
};

class cNoFilesChild : public cPlaceholderChild {
public:
    cNoFilesChild() : cPlaceholderChild(eArt::NoFiles, "nvw::nofile", 55) {}
};

class cNoDataChild : public cPlaceholderChild {
public:
    cNoDataChild() : cPlaceholderChild(eArt::NoData, "nvw::nodata", 65) {}
};

} // namespace tessaro
