#include "app/splash_form.h"

#include "app/main_window.h"
#include "app/widgets/error_fader.h"
#include "app/widgets/layout_child.h"
#include "base/text/format.h"
#include "gui/controls/buttons/lang_switch.h"
#include "gui/controls/labels/check_box_child.h"
#include "gui/language/language.h"
#include "gui/look/wizard_buttons.h"
#include "viewers/docs/doc_loader.h"
#include "viewers/docs/doc_viewer.h"

namespace tessaro {
namespace {

class cNVWizardSplashFrom : public cNVWLayoutChild {
public:
    cNVWizardSplashFrom(std::u16string_view productName, const cSiDocLoader &pages)
        : productName_(productName), pages_(pages),
          viewer_(GetBody().AddAnchoredChild(std::make_unique<cSiDocViewer>(), {0, 0, -1, -1})),
          understood_(AddCheckBox()), neverAgain_(AddCheckBox()),
          begin_(GetFooter().AddChild(std::make_unique<cNVWBtButton>()))
    {
        if (cLangSwitchCtl::HasChoice())
            language_ = &GetHeader().AddAnchoredChild(std::make_unique<cLangSwitchCtl>(),
                                                      {-91, 0, 70, cNVWHeaderChild::kHeight - 1});
    }
    ~cNVWizardSplashFrom() override { StopErrorFade(understood_); }

private:
    enum eText { kTitle, kSubtitle, kUnderstood, kNeverAgain, kBegin };

    std::string_view GetLangSectionName() const override { return "nvw::splash"; }

    cCheckBoxChild &AddCheckBox()
    {
        cCheckBoxChild &box = GetFooter().AddChild(std::make_unique<cCheckBoxChild>());
        box.SetColours(palette::kLight, palette::kAccent, palette::kAccent);
        return box;
    }

    void OnInit() override
    {
        cNVWLayoutChild::OnInit();
        ShowTexts();
        understood_.RequestFocus();
    }

    void ShowTexts()
    {
        GetHeader().SetHeader(40, 95, FormatWideText(LangText(kTitle), productName_), LangText(kSubtitle), 0);
        viewer_.SetDocument(pages_.FindDocument(GetUiLanguage()), palette::kBody);
        for (const auto &[box, text, y] :
             {std::tuple(&understood_, kUnderstood, 15), {&neverAgain_, kNeverAgain, 38}}) {
            box->SetText(LangText(text));
            box->SetFont(GetWizardButtonFont());
            box->SetPlace({40, y, 600, 22});
        }
        if (language_)
            language_->SetFont(GetWizardButtonFont());
        begin_.SetText(LangText(kBegin));
        const int width = begin_.GetPreferredWidth();
        begin_.SetPlace({-width - 21, 17, width, cNVWBtButton::kHeight});
    }

    void Confirm()
    {
        if (!understood_.IsChecked())
            StartErrorFade(understood_, palette::kLight);
        else
            EndModal(int(neverAgain_.IsChecked() ? eSplashResult::ContinueAndNeverAgain
                                                 : eSplashResult::Continue));
    }

    bool OnKeyDown(int key, platform::sModifiers held) override
    {
        if (key == platform::kKeyEnter)
            Confirm();
        else if (key == platform::kKeyPageUp || key == platform::kKeyPageDown) // a small screen shows a part
            viewer_.ScrollTo(
                {0, viewer_.GetScrollY() + (key == platform::kKeyPageUp ? -1 : 1) * viewer_.GetHeight()});
        else
            return cNVWLayoutChild::OnKeyDown(key, held);
        return true;
    }

    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        if (&origin == &begin_ && action.kind == kPressed)
            Confirm();
        else if (&origin == language_ && action.kind == cLangSwitchCtl::kLanguageChanged)
            ShowTexts();
        else if (&origin == &understood_ && action.kind == cErrFadeAction::kKind)
            understood_.SetTextColourValue(static_cast<cErrFadeAction &>(action).colour);
        else
            return cNVWLayoutChild::HandleAction(origin, action);
        return true;
    }

    const _guardchar<char16_t> productName_;
    const cSiDocLoader &pages_;
    cSiDocViewer &viewer_;
    cCheckBoxChild &understood_;
    cCheckBoxChild &neverAgain_;
    cNVWBtButton &begin_;
    cLangSwitchCtl *language_ = nullptr;
};

} // namespace

eSplashResult ShowSplashDocument(std::u16string_view title, std::u16string_view productName,
                                 const cSiDocLoader &pages)
{
    if (!pages.FindDocument(GetUiLanguage()))
        return eSplashResult::Continue;
    const int result =
        RunInMainWindow(title, std::make_unique<cNVWizardSplashFrom>(productName, pages), false);
    return result > 0 ? eSplashResult(result) : eSplashResult::Closed;
}

} // namespace tessaro
