// The line below the hex view: the cursor, the selection and its length, each to be clicked, and the code
// page.

#pragma once

#include "gui/controls/fields/combo_box_child.h"
#include "gui/controls/labels/static_element.h"
#include "gui/controls/panels/panel_child.h"
#include "viewers/hex/grid/hex_view_child.h"

namespace tessaro {

// What the status strip and the list of properties ask of the control.
enum eHexRequest : int { kGoToWanted = 20, kRangeWanted, kCodePageChosen };

struct cCodePageAction : cChildAction {
    explicit cCodePageAction(int item) : cChildAction(kCodePageChosen), index(item) {}
    const int index; // in CodePageTable
};

// The code pages with one character for each byte, by their index there.
std::map<int, std::u16string_view> GetOfferedCodePages();

// "0x0000ABCD" or "43981", as the addresses of the view are.
_guardchar<char16_t> FormatPosition(const cHexViewChild &view, int64_t position);

class cPanStatusChild : public cPanelChild {
public:
    explicit cPanStatusChild(int height);

    void ShowStatus(const cHexViewChild &view);

private:
    class cStatusBarItem;

    void OnPaint(cCanvas &canvas) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    const int lineY_;
    cStaticElement *position_;
    cStaticElement *range_;
    cStaticElement *length_;
    cComboBoxChild *codePage_;
};

} // namespace tessaro
