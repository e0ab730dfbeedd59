// Dialogs, and work that takes a while.

#include "gallery/page.h"
#include "gui/controls/bars/std_basic_progress_child.h"
#include "gui/controls/buttons/button_child.h"
#include "gui/controls/labels/check_box_child.h"
#include "gui/forms/file_chooser.h"
#include "gui/forms/folder_chooser.h"
#include "gui/forms/simple_choice_form.h"

#include <functional>

namespace tessaro::gallery {
namespace {

using cText = _guardchar<char16_t>;

constexpr int kMargin = cCard::kMargin;

// A row of buttons, and below them what the last one answered.
class cTrials : public cCard {
public:
    // The line for the answer exists from the start and stays empty until a button is pressed. It
    // begins 10 below the buttons, which are 28 high.
    explicit cTrials(std::u16string_view heading)
        : cCard(heading), answer_(AddAnchoredChild(std::make_unique<cStaticElement>(),
                                                   {kMargin - 3, kTop + 38, -2 * kMargin, 20}))
    {
    }

    // run is called at each press with the card as the owner for its dialogs. The text it returns
    // replaces the last answer, so an empty one clears the line.
    void Add(std::u16string_view caption, std::function<cText(cChildElement &)> run)
    {
        auto button = std::make_unique<cButtonChild>(caption);
        button->SetCaptionAlignment(eAlign::Centre);
        // Taken from the count before the new entry goes in: the first button stands at kMargin,
        // the third at kMargin + 312. There is no second row.
        const int x = kMargin + 156 * int(trials_.size());
        trials_[&AddAnchoredChild(std::move(button), {x, kTop, 140, 28})] = std::move(run);
    }

private:
    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        // The test with contains() must come first. For an unknown origin, operator[] below would
        // add an empty function, and calling that throws.
        if (action.kind != kPressed || !trials_.contains(&origin))
            return cCard::HandleAction(origin, action);
        // Calls the stored function itself and not a copy, so what a function keeps from one press
        // to the next, such as the path in MakeChoosers, isn't lost. The answer appears only when
        // the dialog has closed.
        answer_.SetText(trials_[&origin](*this));
        return true;
    }

    cStaticElement &answer_;
    std::map<const cChildElement *, std::function<cText(cChildElement &)>> trials_;
};

class cHeldCopy : public cSimpleChoiceForm {
    int GetChoiceCount() const override { return 3; }
    std::string_view GetLangSectionName() const override { return "qrnl::holdc"; }
};

std::unique_ptr<cChildElement> MakeMessages()
{
    auto card = std::make_unique<cTrials>(Say(u"Messages", u"Сообщения"));
    // For dialogs that have nothing to answer. The inner function copies show and text, because it
    // runs long after this call has ended and references would be dangling by then.
    const auto add = [&](const cText &caption, auto show, const cText &text) {
        card->Add(caption, [=](cChildElement &owner) {
            show(owner, text, {});
            return cText();
        });
    };
    add(Say(u"Information", u"Информация"), cCustomForm::ShowInformation,
        Say(u"All files were copied.", u"Все файлы скопированы."));
    add(Say(u"Warning", u"Предупреждение"), cCustomForm::ShowWarning,
        Say(u"The disk is nearly full.\nThere is room for 2 GB more.\nSome files may not fit.",
            u"Диск почти заполнен.\nСвободно ещё 2 ГБ.\nЧасть файлов может не поместиться."));
    // A name of 5000 letters without a space, to see how the dialog copes with text that has no
    // place to break.
    add(Say(u"A very long name", u"Очень длинное имя"), cCustomForm::ShowError,
        Say(u"The file cannot be read.\n", u"Не удаётся прочитать файл.\n") + cText(5000, u'w'));
    card->Add(Say(u"Question", u"Вопрос"), [](cChildElement &owner) {
        const cText question =
            Say(u"Replace this file?\nIt exists already.", u"Заменить этот файл?\nОн уже существует.");
        return cCustomForm::AskConfirm(owner, question) ? Say(u"Yes", u"Да") : Say(u"No", u"Нет");
    });
    card->Add(Say(u"Choice", u"Выбор"), [](cChildElement &owner) {
        // Turns the result into a single digit, so 2 is shown as "2". This works for results from
        // 0 to 9.
        return cText(1, char16_t(u'0' + cSimpleChoiceForm::RunChoice(owner, std::make_unique<cHeldCopy>())));
    });
    return card;
}

// An extra row for the save dialog. The check box ends at 77 + 300 = 377, within the panel width
// of 400, and takes up its whole height of 20.
class cSaveOptions : public cExtraPropsProvider {
public:
    cSaveOptions()
    {
        AddAnchoredChild(
            std::make_unique<cCheckBoxChild>(Say(u"Open it afterwards", u"Открыть после сохранения")),
            {77, 0, 300, 20})
            .SetTransparent(true);
    }

    bool Validate() override { return true; }
    int GetPanelWidth() const override { return 400; }
    int GetPanelHeight() const override { return 20; }
};

std::unique_ptr<cChildElement> MakeChoosers()
{
    auto card = std::make_unique<cTrials>(Say(u"Files and folders", u"Файлы и папки"));
    card->Add(Say(u"Open...", u"Открыть..."), [](cChildElement &owner) {
        sFileChooseRequest request{.allowsSeveralFiles = true};
        ChooseFileToOpen(owner, Say(u"Open", u"Открыть"), request);
        // Joins all that was chosen into one line: "a" with "b" and "c" in morePaths becomes "a,
        // b, c".
        for (const cText &more : request.morePaths)
            request.path += u", " + more;
        return request.path;
    });
    card->Add(Say(u"Save as...", u"Сохранить как..."), [](cChildElement &owner) {
        // Made anew at each press, so the dialog starts with the name "report" and a fresh panel
        // of options. The request owns the panel. The answer is empty if nothing was chosen.
        sFileChooseRequest request{
            .path = u"report",
            .filters = {{Say(u"Texts", u"Тексты"), u"*.txt", u"txt"}, {u"HTML", u"*.htm;*.html", u"htm"}},
            .extraOptions = std::make_unique<cSaveOptions>()};
        return ChooseFileToSave(owner, Say(u"Save as", u"Сохранить как"), request) ? request.path : u"";
    });
    // path lives in the function itself, which is why it is mutable. The next press hands the
    // folder chosen last to the dialog again.
    card->Add(Say(u"Folder...", u"Папка..."), [path = cText()](cChildElement &owner) mutable {
        ChooseFolder(owner, Say(u"Choose a folder", u"Выберите папку"), path);
        return path;
    });
    return card;
}

class cSlowWork : public cStdBasicProgressChild {
public:
    // Run() is part of this class, so the work has to end before this part of the object is
    // destroyed. In the destructor of the base it would be too late.
    ~cSlowWork() override { Stop(); }

private:
    int Run() override
    {
        // Nobody sets this signal, so each wait simply lasts its 80 ms. A hundred steps make about
        // 8 seconds, and the loop ends early as soon as ReportPercent() returns false.
        cSignal never;
        for (int percent = 1; percent <= 100 && ReportPercent(percent); ++percent)
            never.WaitFor(std::chrono::milliseconds(80));
        return 0;
    }
    bool CanCloseSelf() override { return true; }
};

std::unique_ptr<cChildElement> MakeProgress()
{
    auto card = std::make_unique<cTrials>(Say(u"Progress", u"Ход работы"));
    // Takes the place of the second to fifth buttons, 4 * 156 - 16 = 608 wide. Another trial added
    // to this card would land on top of it.
    cSlowWork &work =
        card->AddAnchoredChild(std::make_unique<cSlowWork>(), {kMargin + 156, cCard::kTop, 608, 38});
    work.SetTransparent(true);
    // The reference is good for as long as the function can be called, since the card owns both
    // the button and the work.
    card->Add(Say(u"Start", u"Начать"), [&work](cChildElement &) {
        work.Start(Say(u"Search", u"Поиск"));
        return cText();
    });
    return card;
}

} // namespace

// Three cards over the full width, each 116 high and 16 apart.
std::unique_ptr<cChildElement> MakeFormPage()
{
    auto page = std::make_unique<cChildElement>();
    page->AddAnchoredChild(MakeMessages(), {0, 0, -1, 116});
    page->AddAnchoredChild(MakeChoosers(), {0, 132, -1, 116});
    page->AddAnchoredChild(MakeProgress(), {0, 264, -1, 116});
    return page;
}

} // namespace tessaro::gallery
