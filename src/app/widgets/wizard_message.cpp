/*
 * Shows the wizard's modal messages and turns their end into a bool. ShowWizardMessage and
 * ShowWizardWait both make a cNVWMessageForm and pass it to Show, which asks for its size, runs it
 * and answers true for an end code of 1. cNVWDialog places the buttons and leads a press to Accept
 * or Cancel. While something is waited for, ticks ask isOver_ and end the form with 1, whereas the
 * button ends it with 0.
 */
#include "app/widgets/wizard_message.h"

#include "gui/controls/labels/static_element.h"
#include "gui/draw/text_layout.h"
#include "gui/draw/theme.h"

#include <algorithm>

namespace tessaro {
namespace {

class cNVWMessageForm : public cNVWDialog {
public:
    // With something to wait for, its one button gives that up.
    cNVWMessageForm(std::u16string_view text, eMessageIcon icon, eMessageButtons buttons,
                    std::function<bool()> isOver = {})
        : lines_(SplitIntoLines(text)), icon_(icon), buttons_(buttons), isOver_(std::move(isOver))
    {
    }
    // The ticker was given this form, so it is stopped while the members that a tick uses are
    // still there.
    ~cNVWMessageForm() override { ticker_.Stop(); }

    // Asked by Show before OnInit, so both must reckon with the same fonts and rows. Three lines
    // of height 20 give 175 + 13 * 20 * 2 / 10 = 227.
    sSize GetWantedSize() const
    {
        constexpr int kIconRoom = 37;
        int widest = 0;
        for (size_t i = 0; i < lines_.size(); ++i)
            widest = std::max(widest, FontOf(i)->Measure(lines_[i]).width + (i == 0 ? kIconRoom : 0));
        return {widest + 60, lines_.empty() ? 155 : 175 + 13 * GetLineHeight() * int(lines_.size() - 1) / 10};
    }

private:
    static constexpr int kGiveUp = 8;

    static const cFont *FontOf(size_t line)
    {
        return line == 0 ? SetWizardLabelFont(true) : GetWizardTextFont();
    }
    static int GetLineHeight() { return std::max(FontOf(0)->Height(), FontOf(1)->Height()); }

    std::string_view GetLangSectionName() const override { return "wyom::messages"; }

    void OnInit() override
    {
        cNVWDialog::OnInit();
        SetFooterHeight(53);
        const int height = GetLineHeight();
        for (size_t i = 0; i < lines_.size(); ++i) {
            // The heading is centred in the 29 of the picture's height, and the other lines follow
            // from 52 on, 1.3 line heights apart: with a height of 20, the tops are 4, 52 and 78.
            const sPlace place = i == 0 ? sPlace{62, std::max(29 - height, 0) / 2, -63, height + 2}
                                        : sPlace{20, 52 + int(i - 1) * (13 * height / 10), -21, height + 2};
            cStaticElement &line = AddLabel(place);
            line.SetText(lines_[i]);
            line.SetFont(FontOf(i));
            line.SetTextColourValue(i == 0 ? 0xA08886 : 0x3B3232);
        }
        // The pictures have to lie in the order of eMessageIcon.
        AddLabel({20, 0, 33, 29}).SetPicture(GetUiTheme().GetPicture(kInformationPicture + int(icon_)));

        const bool isQuestion = buttons_ != eMessageButtons::Ok;
        const int accept = isQuestion ? 1 : 0;
        AddButtons(LangText(isOver_ ? kGiveUp : accept), isQuestion ? LangText(2) : u"",
                   {.margin = 20, .above = 47, .height = cNVWBtButton::kHeight});
        // cancel_ exists only after AddButtons, and only with a caption for it.
        if (buttons_ == eMessageButtons::YesNoWithNoFocused)
            FocusCancel();
        if (isOver_)
            ticker_.StartTicking(*this);
    }

    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        // isOver_ comes last in the condition, so it is asked only on a tick of this form's own.
        if (isOver_ && &origin == this && action.kind == kTick && isOver_())
            return End(1);
        return cNVWDialog::HandleAction(origin, action);
    }
    bool Accept() override { return End(isOver_ ? 0 : 1); }

    cStaticElement &AddLabel(const sPlace &place)
    {
        cStaticElement &label = GetBody().AddAnchoredChild(std::make_unique<cStaticElement>(), place);
        label.SetColours(0, palette::kBody, palette::kBody);
        return label;
    }

    const std::vector<_guardchar<char16_t>> lines_;
    const eMessageIcon icon_;
    const eMessageButtons buttons_;
    const std::function<bool()> isOver_;
    cChildUpdaterJob ticker_;
};

bool Show(cChildElement &element, eMessageTitle title, std::unique_ptr<cNVWMessageForm> form)
{
    // Caption and size are asked first, because the call takes the form away and the order in
    // which arguments are evaluated is not fixed.
    const std::u16string_view caption = form->LangTextOf(element, int(title));
    const sSize size = form->GetWantedSize();
    return element.RunModalForm(caption, size, std::move(form)) == 1;
}

} // namespace

void cNVWDialog::AddButtons(std::u16string_view accept, std::u16string_view cancel, const sButtonRow &row)
{
    const auto add = [&](std::u16string_view caption) {
        cNVWBtButton &button = AddChild(std::make_unique<cNVWBtButton>(caption));
        button.SetFramed(false);
        return &button;
    };
    accept_ = add(accept);
    cancel_ = cancel.empty() ? nullptr : add(cancel);
    int x = -1;
    // From right to left, so cancel stands at the edge. In a form 400 wide with a margin of 20 and
    // buttons of 80, cancel begins at 300 and accept at 200.
    for (cNVWBtButton *button : {cancel_, accept_}) {
        if (!button)
            continue;
        x -= button->GetPreferredWidth() + row.margin;
        button->SetPlace({x, -row.above - 1, button->GetPreferredWidth(), row.height});
    }
}

void cNVWDialog::OnInit()
{
    cCustomForm::OnInit();
    GetBody().SetBackColour(palette::kBody);
    GetBody().SetBorderColour(palette::kBody);
}

void cNVWDialog::PaintFrame(cCanvas &canvas)
{
    const int band = GetHeight() - GetFooterHeight();
    canvas.Fill({0, 0, GetWidth(), band}, palette::kBody);
    canvas.Fill({0, band, GetWidth(), GetHeight()}, palette::kAccent);
}

bool cNVWDialog::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (action.kind != kPressed || (&origin != accept_ && &origin != cancel_))
        return cCustomForm::HandleAction(origin, action);
    return &origin == accept_ ? Accept() : Cancel();
}

bool ShowWizardMessage(cChildElement &element, std::u16string_view text, eMessageTitle title,
                       eMessageIcon icon, eMessageButtons buttons)
{
    if (!text.data()) // a text that the language lacks
        return false;
    return Show(element, title, std::make_unique<cNVWMessageForm>(text, icon, buttons));
}

// isOver must hold a function: with an empty one the form is a plain message, and its button
// answers true.
bool ShowWizardWait(cChildElement &element, std::u16string_view text, std::function<bool()> isOver)
{
    return Show(element, eMessageTitle::Information,
                std::make_unique<cNVWMessageForm>(text, eMessageIcon::Information, eMessageButtons::Ok,
                                                  std::move(isOver)));
}

} // namespace tessaro
