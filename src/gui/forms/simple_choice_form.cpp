#include "gui/forms/simple_choice_form.h"

#include "gui/controls/buttons/button_child.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr int kStep = 40; // from one button to the next
// The question stands only in the title bar, which cuts what is too long. Its font and its buttons are the
// window manager's, so their sizes are a guess.
constexpr int kBesideTitle = 110;

} // namespace

int cSimpleChoiceForm::RunChoice(cChildElement &owner, std::unique_ptr<cSimpleChoiceForm> form,
                                 std::u16string_view title)
{
    const int count = form->GetChoiceCount();
    if (count <= 1)
        return std::max(count, 0);
    if (title.empty())
        title = form->LangTextOf(owner, 0);
    const int titleWidth = std::min(GetFont(7, 16, {.isBold = true})->Measure(title).width + kBesideTitle,
                                    owner.GetMaxClientSize().width);
    const sSize size{std::max(form->GetFormWidth(), titleWidth), kStep * count + 90};
    return std::max(owner.RunModalForm(title, size, std::move(form)), 0);
}

void cSimpleChoiceForm::OnInit()
{
    cCustomForm::OnInit();
    for (int i = 0; i < GetChoiceCount(); ++i) {
        cButtonChild &button = GetBody().AddAnchoredChild(std::make_unique<cButtonChild>(GetChoiceCaption(i)),
                                                          {10, kStep * i, -21, 30});
        button.SetHint(GetChoiceHint(i));
        button.SetFrameStyle(cButtonChild::eFrame::Simple);
        button.SetBackColour(GetBody().GetBackColour());
        button.SetPicture(GetUiTheme().GetPicture(kChoicePicture));
        if (i == 0)
            button.RequestFocus();
        buttons_.push_back(&button);
    }
}

bool cSimpleChoiceForm::HandleAction(cChildElement &origin, cChildAction &action)
{
    const auto chosen = std::ranges::find(buttons_, &origin);
    if (chosen == buttons_.end() || action.kind != kPressed)
        return cCustomForm::HandleAction(origin, action);
    return End(int(chosen - buttons_.begin()) + 1);
}

} // namespace tessaro
