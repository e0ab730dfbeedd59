// Lines to read, each a text behind a picture if wanted: the files that were copied. Nothing can be selected.
// Adding at the end costs the same however many there are, and only those in sight are painted.

#pragma once

#include "gui/controls/panels/scrollable_element.h"
#include "gui/views/row_layout.h"

namespace tessaro {

class cSimpleListViewElement : public cScrollableElement {
public:
    struct sLine {
        int key = 0; // the lines stand in this order
        _guardchar<char16_t> text;
        void *data = nullptr; // the owner's
        int picture = -1;
    };

    // Its text, see SetText, is shown while it has no lines.
    cSimpleListViewElement();

    // Answers the key; a negative one stands for that after the last. A line that exists keeps the data and
    // the picture where none are given. Without a text the line is removed, and the answer is -1.
    int AddItem(std::optional<std::u16string_view> text, int key = -1, void *data = nullptr,
                int picture = -1);
    bool RemoveItem(int key);
    void Clear();
    // Null for an unknown key. Valid until the lines change.
    const sLine *GetItem(int key) const;
    // The same under a point of the element.
    const sLine *GetItemAt(sPoint at) const;
    void *GetItemData(int key) const;
    bool EnsureItemVisible(int key);

    void SetColours(uint32_t text, uint32_t back, uint32_t frame);
    // What the picture numbers of the lines mean. The map has to outlive the list.
    void SetPictureList(const cPictureMap *pictures);
    void SetLineSpacing(int spacing);
    void SetPictureGap(int gap);
    // Null for the common font.
    void SetFont(const cFont *font);

protected:
    // On the canvas of DrawContent.
    virtual void DrawLines(cCanvas &canvas);

    void DrawContent(cCanvas &canvas) override;
    void OnFocusChanged(eFocusReason, platform::sModifiers) override { Invalidate(); }
    void OnFocusLost() override { Invalidate(); }

private:
    int FindRow(int key) const;
    cPictureRef FindPicture(const sLine &line) const;
    int GetTextLeft(const sLine &line) const;
    sSize Measure(const sLine &line) const;
    void RelayoutFrom(int row);

    std::vector<sLine> lines_;
    cRowLayout rows_;

    const cPictureMap *pictures_ = nullptr;
    const cFont *font_;
    uint32_t textColour_;
    int pictureGap_ = 0;
    int lineSpacing_ = 0;
};

} // namespace tessaro
