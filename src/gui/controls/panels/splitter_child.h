// Panes side by side, in the order of their ids, with a bar behind each that people drag:
//
//   +--------+-+--------------+          +------+-+------+-+--------+
//   | pane 1 | |    pane 2    |          |pane 1| |pane 2| | filler |
//   +--------+-+--------------+          +------+-+------+-+--------+
//   proportional: the panes share        absolute: the panes have their widths,
//   the width of the splitter            and the splitter follows them
//
// F8 leads from inside it to each bar in turn, also to those of the splitters and lists in its panes. Left
// and Right move that bar; Enter, Escape and F8 on the last one give the focus back.

#pragma once

#include "gui/core/child_element.h"

#include <map>

namespace tessaro {

class cSplitterChild : public cChildElement {
public:
    static constexpr int kResizeRequested = 6; // cResizeRequestAction
    static constexpr int kPanesChanged = 7;    // one was set, or dragged

    // An absolute splitter has given itself another width.
    class cResizeRequestAction : public cChildAction {
    public:
        explicit cResizeRequestAction(int to) : cChildAction(kResizeRequested), width(to) {}

        const int width;
    };

    cSplitterChild();

    // In place of the pane with that id, if there is one. Null for a negative id. The size is in units; in a
    // proportional splitter only the ratio between the panes counts.
    template <class Child> Child *SetPane(int id, std::unique_ptr<Child> element, int size)
    {
        Child *pane = element.get();
        return AdoptPane(id, std::move(element), size) ? pane : nullptr;
    }
    bool SetPaneSize(int id, int size);
    // What was set, changed by drags and scaled with the splitter since. 0 for an unknown pane.
    int GetPaneSize(int id) const;

    void SetProportional(bool isProportional);
    // An absolute splitter is at least that wide; the filler covers what the panes leave.
    void SetFiller(int minimumWidth, std::unique_ptr<cChildElement> filler);
    void SetMinTotalWidth(int width);
    // At least 3.
    void SetBarWidth(int width);
    int GetBarWidth() const { return barWidth_; }
    void SetColours(uint32_t line, uint32_t bar);
    // How far the line in the middle of a bar stays away from the top and the bottom.
    void SetLineMargins(int top, int bottom);
    // The bars cannot be dragged.
    void SetLocked(bool isLocked);

    // After a pane was shown or hidden, or was given another minimum size.
    void Relayout();
    // Of the visible panes with their bars.
    int GetPanesWidth() const;

    bool KeyDown(int key, platform::sModifiers held) override;
    // For a parent that has the focus itself. True when the key was F8 and has moved the focus.
    bool FocusNextBarFor(int key, platform::sModifiers held);

protected:
    void OnPaint(cCanvas &canvas) override;
    void OnResized() override { Relayout(); }
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnMouseMove(sPoint at) override;
    bool OnKeyDown(int key, platform::sModifiers held) override;
    void OnFocusLost() override;

private:
    struct sPane {
        cChildElement *element = nullptr;
        int pixels = 0;
        std::optional<double> share; // of the splitter's width, as soon as it has one
    };
    struct sDrag {
        int pane; // left of the bar
        int grip; // where in the bar it was taken
    };

    struct sBar {
        cSplitterChild *splitter;
        int pane; // left of it
    };

    static std::vector<sBar> FindMovableBars(cChildElement &within);
    void SetKeyedBar(std::optional<int> pane);
    void MoveBar(int id, int width);

    bool AdoptPane(int id, std::unique_ptr<cChildElement> element, int size);
    std::vector<sPane *> GetVisiblePanes();
    void LayOutAbsolute();
    void LayOutProportional();
    void ShareWithNext(sPane &pane, int width);

    std::map<int, sPane> panes_;
    cChildElement *filler_ = nullptr;
    int minTotalWidth_ = 0;
    bool isProportional_ = true;
    bool isLocked_ = false;
    std::optional<sDrag> drag_;
    std::optional<int> keyedBar_; // the pane left of the bar that has the keys
    cElementRef focusedBefore_;

    int barWidth_;
    uint32_t lineColour_;
    int lineTop_ = 0;
    int lineBottom_ = 0;
};

} // namespace tessaro
