// A file as plain text, to read only. For 8-bit text of an unknown encoding there is a choice of code pages.

#pragma once

#include "gui/controls/panels/reading_pane.h"
#include "viewers/text/text_lines.h"

namespace tessaro {

class cComboBoxChild;

const cFont &GetPlainTextFont();

class cSiTextViewerPanel : public cReadingPane {
public:
    cSiTextViewerPanel();

    void SetWideText(std::u16string_view text);
    // Kept, and decoded again for each code page.
    void Set8BitText(std::string_view bytes, int codePage);
    void SetCodePage(int codePage);

    void SetTextColour(uint32_t colour) { Change(textColour_, colour); }
    // Around the text, and between its lines.
    void SetSpacing(int margin, int lineSpacing = 0);

    const cTextLines &GetLines() const { return lines_; }

private:
    void OnResized() override;
    void DrawContent(cCanvas &canvas) override;

    void BuildWords(_guardchar<char16_t> text);
    void Relayout();
    int GetLineHeight() const { return GetPlainTextFont().Height() + lineSpacing_; }

    _guardchar<char> bytes_;
    int codePage_ = 0;
    cTextLines lines_;
    uint32_t textColour_ = 0;
    int margin_ = 0;
    int lineSpacing_ = 0;
};

class cSiTextViewer : public cChildElement {
public:
    cSiTextViewer();

    void SetWideText(std::u16string_view text);
    // As UTF-8 at first; with a signature, for good.
    void Set8BitText(std::string_view bytes, bool hasUtf8Signature);

    cSiTextViewerPanel &GetPanel() const { return panel_; }

    void FocusSelfOrParent() override { panel_.FocusSelfOrParent(); }

private:
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    void OfferCodePages(bool offers);

    cSiTextViewerPanel &panel_;
    cComboBoxChild &codePages_;
};

} // namespace tessaro
