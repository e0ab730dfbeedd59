/*
 * Shows text in a font with fixed widths, wrapped to its pane, with a choice of code pages when
 * the encoding of the bytes is not certain. The viewer decides whether the choice is offered and
 * hands the text to the panel, which decodes it into words, wraps them into lines and draws those
 * in view. Bytes are kept so that another code page can decode them anew. New text, new spacing
 * and a new size all end in Relayout.
 */
#include "viewers/text/text_viewer.h"

#include "base/text/code_pages.h"
#include "gui/controls/fields/combo_box_child.h"
#include "gui/draw/fonts.h"

namespace tessaro {
namespace {

constexpr uint32_t kPaper = 0xFFFFFF;
constexpr sSize kChoiceSize{200, 19};

} // namespace

const cFont &GetPlainTextFont()
{
    // Looked up at the first call. Measuring, line height and drawing all use this one font, so
    // words land where they were measured.
    static const cFont *const font = GetCachedFont({.face = u"Courier New", .height = 15, .width = 7});
    return *font;
}

cSiTextViewerPanel::cSiTextViewerPanel()
{
    SetBackColour(kPaper);
    SetFrameColour(kPaper);
    SetContentWidth(200);
}

void cSiTextViewerPanel::SetWideText(std::u16string_view text)
{
    // Without bytes a later SetCodePage just remembers its number and leaves this text alone.
    bytes_ = {};
    BuildWords(_guardchar<char16_t>(text));
}

void cSiTextViewerPanel::Set8BitText(std::string_view bytes, int codePage)
{
    bytes_ = bytes;
    codePage_ = codePage;
    BuildWords(MultiByteToWideText(bytes_, codePage_));
}

void cSiTextViewerPanel::SetCodePage(int codePage)
{
    // The new page is stored in any case, so the comparison is with the one before it.
    if (std::exchange(codePage_, codePage) != codePage && !bytes_.empty())
        BuildWords(MultiByteToWideText(bytes_, codePage_));
}

void cSiTextViewerPanel::SetSpacing(int margin, int lineSpacing)
{
    margin_ = margin;
    lineSpacing_ = lineSpacing;
    Relayout();
}

void cSiTextViewerPanel::BuildWords(_guardchar<char16_t> text)
{
    lines_.SetText(std::move(text), GetPlainTextFont());
    Relayout();
}

void cSiTextViewerPanel::OnResized()
{
    cReadingPane::OnResized();
    Relayout();
}

void cSiTextViewerPanel::Relayout()
{
    // Once more when the scroll bar came or went with the new height.
    for (int tries = 0, width = -1; tries < 2 && width != GetClientSize().width; ++tries) {
        // The -1 lets the first pass run. A second follows if the new height changed the client
        // width, and there is no third, so a scroll bar that comes and goes cannot keep this
        // running.
        width = GetClientSize().width;
        lines_.Wrap(width - 2 * margin_ - 6);
        // The 2 and both margins match the inset of margin_ + 1 that DrawContent leaves at the
        // top.
        SetContentHeight(int(lines_.GetLineCount()) * GetLineHeight() + 2 * margin_ + 2);
    }
    SetLineSteps(GetPlainTextFont().Measure(u" ").width, GetLineHeight());
    Invalidate();
}

// The view always begins with a whole line.
void cSiTextViewerPanel::DrawContent(cCanvas &canvas)
{
    const int inset = margin_ + 1;
    const int height = GetLineHeight();
    canvas.SelectFont(&GetPlainTextFont());
    canvas.SetTextColours(textColour_);
    auto line = size_t((GetScrollY() + height - 1) / height);
    for (int y = inset; y < GetHeight() && line < lines_.GetLineCount(); y += height) {
        for (const cTextLines::sPiece &piece : lines_.GetLine(line++))
            canvas.DrawText({inset + piece.x, GetScrollY() + y}, piece.text);
    }
}

cSiTextViewer::cSiTextViewer()
    : panel_(AddAnchoredChild(std::make_unique<cSiTextViewerPanel>(), {0, 0, -1, -1})),
      codePages_(AddAnchoredChild(
          std::make_unique<cComboBoxChild>(),
          {-kChoiceSize.width - 1, -kChoiceSize.height - 1, kChoiceSize.width, kChoiceSize.height}))
{
    SetBackColour(kPaper);
    codePages_.SetEditable(false);
    int id = 0;
    // The ids are places in the table, as FindCodePageIndex and CodePageAtIndex use them, not code
    // page numbers.
    for (const sCodePageName &entry : CodePageTable())
        codePages_.AddItem(id++, entry.name);
    OfferCodePages(false);
}

void cSiTextViewer::SetWideText(std::u16string_view text)
{
    OfferCodePages(false);
    panel_.SetWideText(text);
}

void cSiTextViewer::Set8BitText(std::string_view bytes, bool hasUtf8Signature)
{
    OfferCodePages(!hasUtf8Signature);
    codePages_.SelectItem(FindCodePageIndex(kUtf8CodePage));
    panel_.Set8BitText(bytes, kUtf8CodePage);
}

void cSiTextViewer::OfferCodePages(bool offers)
{
    codePages_.Show(offers);
    // With the choice, 19 + 3 = 22 pixels at the bottom are left to the combo box.
    panel_.SetPlace({0, 0, -1, offers ? -kChoiceSize.height - 3 : -1});
}

bool cSiTextViewer::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin != &codePages_ || action.kind != cComboBoxChild::kChanged)
        return cChildElement::HandleAction(origin, action);
    if (const std::optional<int> codePage = CodePageAtIndex(codePages_.GetSelectedId()))
        panel_.SetCodePage(*codePage);
    return true;
}

} // namespace tessaro
