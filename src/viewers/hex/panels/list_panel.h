// A list of places in the data below a bar of small round buttons, for the side pane of the hex viewer.

#pragma once

#include "gui/controls/bars/app_bar_child.h"
#include "gui/controls/panels/panel_child.h"
#include "gui/draw/artwork.h"
#include "gui/views/list_view_child.h"

namespace tessaro {

// For bars whose picture numbers are those of eArt.
void DressHexBar(cAppBarChild &bar, double scale);

class cHexListPanel : public cPanelChild {
public:
    static constexpr int kGoTo = 6; // cGoToAction

    struct cGoToAction : cChildAction {
        explicit cGoToAction(int64_t to) : cChildAction(kGoTo), position(to) {}
        const int64_t position;
    };

protected:
    // Its hint is a text of the section.
    struct sButton {
        int id;
        int hint;
        eArt art;
    };

    cHexListPanel(std::string_view section, std::initializer_list<sButton> buttons);

    // What the first column of the first selected row carries.
    std::optional<uint64_t> GetSelectedData() const;
    void PostGoTo(int64_t position) { PostAction(std::make_shared<cGoToAction>(position)); }

    virtual void OnButton(int id) = 0;
    virtual void OnActivated(uint64_t data) = 0;
    virtual void OnSelectionChanged() = 0;

    void OnInit() override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const final { return section_; }

    cAppBarChild &GetBar() const { return bar_; }
    cListViewChild &GetList() const { return list_; }

private:
    const std::string_view section_;
    cAppBarChild &bar_;
    cListViewChild &list_;
};

} // namespace tessaro
