/*
 * Builds the frame around a step from child elements and paints its header, stage bar and footer.
 * The constructor of cNVWLayoutChild adds header, body and footer; OnInit then adds the bar, if
 * there is a stage, and gives the body what is left between them. In a place, a negative number
 * counts back from the far edge, with -1 as the edge itself.
 */
#include "app/widgets/layout_child.h"

#include "base/text/format.h"
#include "gui/language/language.h"
#include "gui/look/wizard_look.h"

namespace tessaro {
namespace {

class cNVWStageVisualizationChild : public cChildElement {
public:
    static constexpr int kStages = 5;
    static constexpr int kHeight = 5;

    explicit cNVWStageVisualizationChild(int current) : current_(current) { SetRedrawsOnResize(true); }

private:
    void OnPaint(cCanvas &canvas) override
    {
        constexpr int kSeparator = 5;
        const int segment = (GetWidth() - (kStages - 1) * kSeparator) / kStages;
        for (int i = 0; i < kStages; ++i) {
            const int left = i * (segment + kSeparator);
            // Filled to the right edge, and the next stage paints over it, so the last one takes
            // what the division leaves: at a width of 803 a segment is 156, and the last is 159
            // wide.
            canvas.Fill({left, 0, GetWidth(), kHeight},
                        i <= current_ ? palette::kReachedStage : palette::kLaterStage);
            const eArt separator = i < current_    ? eArt::StageDone
                                   : i == current_ ? eArt::StageCurrent
                                                   : eArt::StageLater;
            if (i < kStages - 1)
                canvas.DrawPicture({left + segment, 0}, *GetArtwork(separator), {kSeparator, kHeight});
        }
    }

    const int current_;
};

class cNVWFooterChild : public cChildElement {
public:
    cNVWFooterChild()
    {
        SetBackColour(palette::kAccent);
        SetRedrawsOnResize(true);
    }

private:
    void PaintOwnBackground(cCanvas &canvas) override
    {
        canvas.DrawRect(sRect::At({}, GetSize()), palette::kAccent, palette::kFooterFrame);
    }
};

} // namespace

cNVWHeaderChild::cNVWHeaderChild()
{
    SetBackColour(palette::kHeader);
    SetRedrawsOnResize(true);
}

void cNVWHeaderChild::SetHeader(int leftMargin, int rightMargin, std::u16string_view title,
                                std::u16string_view subtitle, int stepNumber)
{
    const cLangStringTable *texts = FindLangSection("nvw::gen");
    // Without the section, or with a step number below 1, the label is empty and OnPaint puts the
    // title at the margin.
    label_ = texts && stepNumber >= 1 ? FormatWideText(texts->GetString(0), stepNumber) : u"";
    title_ = title;
    subtitle_ = OptionalText(subtitle);
    leftMargin_ = leftMargin;
    rightMargin_ = rightMargin;
    Invalidate();
}

void cNVWHeaderChild::PaintOwnBackground(cCanvas &canvas)
{
    canvas.Fill(sRect::At({}, GetSize()), palette::kHeader);
    canvas.DrawLine({0, GetHeight() - 1}, {GetWidth(), GetHeight() - 1}, palette::kHeaderLine);
}

void cNVWHeaderChild::OnPaint(cCanvas &canvas)
{
    constexpr int kTop = 27;
    cChildElement::OnPaint(canvas);
    canvas.SetTextColours(palette::kHeaderText);
    // Answers the width of what it drew, which places the title: a label 70 wide at a margin of 20
    // puts it at 100.
    const auto write = [&](std::u16string_view text, const cFont *font, int x, int y) {
        canvas.SelectFont(font);
        return canvas.DrawTextInBox({x, y, GetWidth() - rightMargin_, y + font->Height()}, text).Width();
    };
    const int label = label_.empty() ? 0 : write(label_, GetWizardHeaderFont(true), leftMargin_, kTop) + 10;
    write(title_, GetWizardHeaderFont(false), leftMargin_ + label, kTop);
    write(subtitle_, GetWizardSubtitleFont(), leftMargin_, kTop + 30);
}

cNVWLayoutChild::cNVWLayoutChild()
    : header_(AddAnchoredChild(std::make_unique<cNVWHeaderChild>(), {0, 0, -1, cNVWHeaderChild::kHeight})),
      body_(AddChild(std::make_unique<cChildElement>())),
      footer_(
          AddAnchoredChild(std::make_unique<cNVWFooterChild>(), {0, -kFooterHeight - 1, -1, kFooterHeight}))
{
    body_.SetBackColour(palette::kBody);
}

void cNVWLayoutChild::OnInit()
{
    using cBar = cNVWStageVisualizationChild;
    // Not done in the constructor, where GetStageIndex would not reach an override.
    int top = cNVWHeaderChild::kHeight;
    if (const int stage = GetStageIndex(); stage >= 0 && stage < cBar::kStages) {
        AddAnchoredChild(std::make_unique<cBar>(stage), {0, top, -1, cBar::kHeight});
        top += cBar::kHeight;
    }
    // In a height of 600 with the bar, the body begins at 96 and is 428 high, down to the footer
    // at 524.
    body_.SetPlace({0, top, -1, -top - kFooterHeight - 1});
}

} // namespace tessaro
