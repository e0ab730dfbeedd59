// Shows the controls of the toolkit in one window, to look at them and to try them out.
//
//   gallery [en] [FILE]     in English, otherwise in Russian; with a file or a device it begins with the hex
//                           viewer over that

#include "gallery/page.h"
#include "gui/controls/buttons/button_child.h"
#include "gui/controls/buttons/lang_switch.h"
#include "gui/controls/labels/static_element.h"
#include "gui/core/window_maker.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"
#include "gui/language/language.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace tessaro::gallery {
namespace {

constexpr int kMargin = 16;
constexpr int kHeader = 56;
constexpr int kFooter = 28;

// Buttons of which one is down.
class cSwitch {
public:
    void Add(cChildElement &parent, std::u16string_view caption, const sPlace &place)
    {
        auto button = std::make_unique<cButtonChild>(caption);
        button->SetFrameStyle(cButtonChild::eFrame::Hidden);
        button->SetCaptionAlignment(eAlign::Centre);
        button->SetBackColour(parent.GetBackColour());
        buttons_.push_back(&parent.AddAnchoredChild(std::move(button), place));
    }
    std::optional<size_t> Find(const cChildElement &button) const
    {
        const auto found = std::ranges::find(buttons_, &button);
        return found == buttons_.end() ? std::nullopt : std::optional(size_t(found - buttons_.begin()));
    }
    void Choose(size_t number)
    {
        for (size_t i = 0; i < buttons_.size(); ++i)
            buttons_[i]->SetToggle(i == number);
    }

private:
    std::vector<cButtonChild *> buttons_;
};

// Pages and languages to choose from at the top, and at the bottom what was pressed last.
class cGallery : public cChildElement {
public:
    explicit cGallery(size_t pageNumber) : pageNumber_(pageNumber)
    {
        SetBackColour(GetUiTheme().GetColour(kFormFill));
        SetMinSize({1280, 720});
        Build();
    }

private:
    void Build();
    void ShowPage(size_t number);
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    cSwitch pages_;
    cLangSwitchCtl *language_ = nullptr;
    cStaticElement *status_ = nullptr;
    cChildElement *page_ = nullptr;
    size_t pageNumber_;
};

void cGallery::Build()
{
    while (!GetChildren().empty())
        RemoveChild(*GetChildren().back());
    page_ = nullptr;

    const cWYTheme &theme = GetUiTheme();
    cChildElement &header = AddAnchoredChild(std::make_unique<cChildElement>(), {0, 0, -1, kHeader});
    header.SetBackColour(theme.GetColour(kFormHeaderFill));
    auto title = std::make_unique<cStaticElement>(Say(u"Controls", u"Элементы управления"));
    title->SetFont(GetFont(10, 24));
    title->SetTextColourValue(theme.GetColour(kMessageHeading));
    title->SetTransparent(true);
    header.AddAnchoredChild(std::move(title), {kMargin - 3, 0, 280, kHeader});

    constexpr int kTop = 12;
    constexpr int kHeight = kHeader - 2 * kTop;
    pages_ = {};
    int x = 300;
    for (const sPage &page : Pages()) {
        const _guardchar<char16_t> name = Say(page.english, page.russian);
        const int width = CreateNormalFont()->Measure(name).width + 24;
        pages_.Add(header, name, {x, kTop, width, kHeight});
        x += width + 4;
    }
    language_ =
        &header.AddAnchoredChild(std::make_unique<cLangSwitchCtl>(), {-kMargin - 41, kTop, 40, kHeight});

    auto status = std::make_unique<cStaticElement>();
    const uint32_t fill = theme.GetColour(kFormFooterFill);
    status->SetColours(theme.GetColour(kMessageHeading), fill, fill);
    status->SetPadding(kMargin - 3);
    status_ = &AddAnchoredChild(std::move(status), {0, -kFooter - 1, -1, kFooter});
    ShowPage(pageNumber_);
}

void cGallery::ShowPage(size_t number)
{
    if (page_)
        RemoveChild(*page_);
    pageNumber_ = number;
    page_ = &AddAnchoredChild(Pages()[number].make(), {kMargin, kHeader + kMargin, -2 * kMargin - 1,
                                                       -kHeader - kFooter - 2 * kMargin - 1});
    page_->SetTransparent(true);
    pages_.Choose(number);
}

bool cGallery::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (cChildElement::HandleAction(origin, action))
        return true;
    if (&origin == language_ && action.kind == cLangSwitchCtl::kLanguageChanged) {
        Build();
        language_->RequestFocus(); // where the person was
        return true;
    }
    if (action.kind != kPressed)
        return false;
    if (const std::optional<size_t> page = pages_.Find(origin))
        ShowPage(*page);
    else
        status_->SetText(Say(u"Pressed: ", u"Нажато: ") + origin.GetText());
    return true;
}

int Run(int language, size_t pageNumber)
{
    CreateModuleLanguages();
    SwitchUiLanguage(language);
    ChooseUiFontForLanguage();
    SetUiTheme(GetWizardTheme());
    const std::unique_ptr<cWindowMaker> maker = cWindowMaker::Make();
    if (!maker)
        return 1;
    return maker->RunMainWindow(u"Tessaro", {1280, 800}, std::make_unique<cGallery>(pageNumber));
}

} // namespace
} // namespace tessaro::gallery

int main(int count, char **arguments)
{
    const bool isEnglish = count > 1 && std::strcmp(arguments[1], "en") == 0;
    const char *path = count > (isEnglish ? 2 : 1) ? arguments[count - 1] : nullptr;
    if (path && !tessaro::gallery::OpenHexSource(path)) {
        std::fprintf(stderr, "gallery: cannot open %s\n", path);
        return 1;
    }
    return tessaro::gallery::Run(isEnglish ? tessaro::kEnglish : tessaro::kRussian,
                                 path ? tessaro::gallery::Pages().size() - 1 : 0);
}
