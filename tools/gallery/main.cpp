// Shows the controls of the toolkit in one window, to look at them and to try them out.
//
//   gallery [en|ru]

#include "gallery/page.h"
#include "gui/controls/button_child.h"
#include "gui/controls/static_element.h"
#include "gui/core/window_maker.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"
#include "gui/language/language.h"

#include <cstdio>
#include <cstring>

namespace tessaro::gallery {
namespace {

constexpr int kHeader = 64;
constexpr int kSide = 200;
constexpr int kFooter = 28;

// Pages on the left, the languages at the upper right, and below what the controls tell.
class cGallery : public cChildElement {
public:
    cGallery()
    {
        SetBackColour(GetUiTheme().GetColour(kFormFill));
        SetMinSize({1000, 700});
        Build();
    }

private:
    void Build();
    void ShowPage(size_t number);
    cButtonChild &AddSwitch(std::u16string_view caption, const sPlace &place);
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    std::vector<cButtonChild *> pageButtons_;
    std::vector<std::pair<cButtonChild *, int>> languageButtons_;
    cStaticElement *status_ = nullptr;
    cChildElement *page_ = nullptr;
    size_t pageNumber_ = 0;
};

void cGallery::Build()
{
    while (!GetChildren().empty())
        RemoveChild(*GetChildren().back());
    pageButtons_.clear();
    languageButtons_.clear();
    page_ = nullptr;

    const cWYTheme &theme = GetUiTheme();
    const uint32_t headerFill = theme.GetColour(kFormHeaderFill);
    auto title =
        std::make_unique<cStaticElement>(Say(u"Controls of Tessaro", u"Элементы управления Tessaro"));
    title->SetFont(GetUiFont(10, 24));
    title->SetColours(theme.GetColour(kMessageHeading), headerFill, headerFill);
    title->SetPadding(21);
    AddChild(std::move(title), {0, 0, -1, kHeader});

    const sPlace first{0, kHeader + 16, kSide, 32};
    for (const sPage &page : Pages()) {
        sPlace place = first;
        place.y += int(pageButtons_.size()) * place.height;
        pageButtons_.push_back(&AddSwitch(Say(page.english, page.russian), place));
    }

    auto status = std::make_unique<cStaticElement>();
    status->SetColours(theme.GetColour(kDisabledText), theme.GetColour(kFormFooterFill),
                       theme.GetColour(kFormFooterFill));
    status->SetPadding(21);
    status_ = &AddChild(std::move(status), {0, -kFooter - 1, -1, kFooter});
    ShowPage(pageNumber_);
}

cButtonChild &cGallery::AddSwitch(std::u16string_view caption, const sPlace &place)
{
    auto button = std::make_unique<cButtonChild>(caption);
    button->SetFrameStyle(cButtonChild::eFrame::Hidden);
    button->SetBackColour(GetBackColour());
    return AddChild(std::move(button), place);
}

void cGallery::ShowPage(size_t number)
{
    if (page_)
        RemoveChild(*page_);
    pageNumber_ = number;
    page_ = &AddChild(Pages()[number].make(), {kSide, kHeader, -kSide - 1, -kHeader - kFooter - 1});
    for (size_t i = 0; i < pageButtons_.size(); ++i)
        pageButtons_[i]->SetToggle(i == number);
}

bool cGallery::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (cChildElement::HandleAction(origin, action))
        return true;
    if (action.kind != kPressed)
        return false;
    for (size_t i = 0; i < pageButtons_.size(); ++i) {
        if (&origin == pageButtons_[i]) {
            ShowPage(i);
            return true;
        }
    }
    status_->SetText(origin.GetText());
    return true;
}

int Run(int language)
{
    CreateModuleLanguages();
    SwitchUiLanguage(language);
    ChooseUiFontForLanguage();
    SetUiTheme(GetWizardTheme());
    const std::unique_ptr<cWindowMaker> maker = cWindowMaker::Make();
    if (!maker) {
        std::fputs("gallery: there is no display\n", stderr);
        return 1;
    }
    return maker->RunMainWindow(u"Tessaro", {1280, 800}, std::make_unique<cGallery>());
}

} // namespace
} // namespace tessaro::gallery

int main(int count, char **arguments)
{
    const bool isEnglish = count > 1 && std::strcmp(arguments[1], "en") == 0;
    return tessaro::gallery::Run(isEnglish ? tessaro::kEnglish : tessaro::kRussian);
}
