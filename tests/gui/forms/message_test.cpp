#include "gui/controls/buttons/button_child.h"
#include "gui/controls/fields/edit_child.h"
#include "gui/draw/fonts.h"
#include "gui/forms/form_stage.h"
#include "gui/forms/message_form.h"
#include "gui/forms/new_folder_name_req_form.h"
#include "gui/forms/simple_choice_form.h"

namespace tessaro {
namespace {

class Messages : public FormStage {};

TEST_F(Messages, AnswerWhatThePersonMeans)
{
    const std::pair<std::function<void()>, bool> cases[] = {
        {[&] { screen.Type("RTRN"); }, true},
        {[&] { screen.Type("TAB RTRN"); }, false},
        {[&] { screen.Type("RGHT SPCE"); }, false},
        {[&] { screen.Type("ESC"); }, false},
        {[&] { screen.AskToClose("Confirm"); }, false},
        {[&] { ClickOn(u"Yes"); }, true},
        {[&] { ClickOn(u"No"); }, false},
    };
    Run([&] {
        for (const auto &each : cases)
            InDialog(
                [&] { EXPECT_EQ(cCustomForm::AskConfirm(stage, u"Sure?"), each.second) << &each - cases; },
                each.first);
    });
}

TEST_F(Messages, CanTakeEnterForNo)
{
    const auto ask = [&] {
        EXPECT_EQ(cMessageForm::ShowMessage(stage, u"Sure?", {}, cMessageForm::eTitle::Confirm,
                                            cMessageForm::eIcon::Warning,
                                            cMessageForm::eButtons::YesNoWithNoFocused),
                  0);
    };
    Run([&] { InDialog(ask, [&] { screen.Press("RTRN"); }); });
}

TEST_F(Messages, KeepTheirButtonsOnTheScreen)
{
    const _guardchar<char16_t> text =
        _guardchar<char16_t>(5000, u'w') + _guardchar<char16_t>(500, u'\n') + u"end";
    Run([&] {
        InDialog([&] { cCustomForm::ShowError(stage, text); },
                 [&] {
                     Call([&] {
                         const sRect window = Front()->GetWindow()->GetHost().ClientArea();
                         EXPECT_EQ(window.Intersected({0, 0, 1280, 1024}), window);
                         EXPECT_TRUE(Find(u"...") && !Find(u"end"));
                     });
                     ClickOn(u"Ok");
                 });
    });
}

TEST(Message, IsAsHighAsItsLines)
{
    const auto height = [](std::u16string_view text) {
        return cMessageForm(text, cMessageForm::eIcon::Error, cMessageForm::eButtons::Ok)
            .FitInto({800, 600})
            .height;
    };
    EXPECT_EQ(height(u""), 105);
    EXPECT_EQ(height(u"One"), 115);
    EXPECT_EQ(height(u"One\n"), 115);
    EXPECT_EQ(height(u"One\n\nThree"), 115 + 39);
}

TEST_F(Messages, OfferChoicesOnlyWhereThereAreSome)
{
    struct cChoice : cSimpleChoiceForm {
        explicit cChoice(int choices) : count(choices) {}
        int GetChoiceCount() const override { return count; }
        std::string_view GetLangSectionName() const override { return "qrnl::holdc"; }
        const int count;
    };
    const auto choose = [&](int count) {
        return cSimpleChoiceForm::RunChoice(stage, std::make_unique<cChoice>(count));
    };
    Run([&] {
        Call([&] {
            EXPECT_EQ(choose(0), 0);
            EXPECT_EQ(choose(1), 1);
        });
        InDialog([&] { EXPECT_EQ(choose(3), 2); }, [&] { screen.Type("DOWN RTRN"); });
        InDialog([&] { EXPECT_EQ(choose(3), 3); }, [&] { ClickOn(u"Stop copying"); });
        InDialog([&] { EXPECT_EQ(choose(3), 0); }, [&] { screen.Type("ESC"); });
    });
}

TEST_F(Messages, LeaveAChoiceRoomForItsQuestion)
{
    const std::u16string question(60, u'n');
    Run([&] {
        InDialog(
            [&] { cSimpleChoiceForm::RunChoice(stage, std::make_unique<cSimpleChoiceForm>(), question); },
            [&] {
                Call([&] { EXPECT_GT(Front()->GetWidth(), CreateBoldFont()->Measure(question).width); });
                screen.Type("ESC");
            });
    });
}

TEST_F(Messages, InsistOnANameForANewFolder)
{
    _guardchar<char16_t> name = u"old";
    Run([&] {
        InDialog([&] { EXPECT_TRUE(cNewFolderNameReqForm::AskNewFolderName(stage, name)); },
                 [&] {
                     screen.Type("DELE RTRN");
                     Write("new");
                     screen.Type("RTRN");
                 });
    });
    EXPECT_EQ(name, u"new");
}

TEST_F(Messages, LeaveEnterToTheFieldWhenTheFormDoesNotTakeIt)
{
    struct cForm : cCustomForm {
        cForm()
        {
            SetHeaderHeight(200);
            SetFooterHeight(10);
        }
        bool OnFormReady() override
        {
            EXPECT_EQ(GetBody().GetRect(), (sRect{5, 100, 295, 300 - 16}));
            GetBody().AddAnchoredChild(std::make_unique<cEditChild>(), {0, 0, 50, 20}).RequestFocus();
            return true;
        }
        bool Accept() override { return ++refusals < 0; }
        bool HandleAction(cChildElement &origin, cChildAction &action) override
        {
            if (&origin != this && action.kind == cEditChild::kEntered && ++entered == 2)
                return End(refusals);
            return cCustomForm::HandleAction(origin, action);
        }
        int refusals = 0;
        int entered = 0;
    };
    Run([&] {
        InDialog(
            [&] {
                EXPECT_EQ(stage.RunModalForm(u"Form", {300, 300}, std::make_unique<cForm>()), 1);
            },
            [&] { screen.Type("LFSH+RTRN RTRN"); });
    });
}

} // namespace
} // namespace tessaro
