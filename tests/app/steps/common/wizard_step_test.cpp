/*
 * Puts a step with a crowded footer and an open side panel into the wizard, and checks how its
 * buttons share the width and how the help takes the place of the panel. AddStep hides the disk
 * step first and lays the new one over the whole form. Sizes and states are read inside Call,
 * after the form has been resized or clicked.
 */
#include "support/app/wizard_fixture.h"
#include "viewers/docs/help_window.h"

namespace tessaro {
namespace {

// With as many buttons as any step has, and captions as long.
class cCrowdedStep : public cWizardStep {
public:
    explicit cCrowdedStep(cWizard &wizard) : cWizardStep(wizard, eStep::Explorer) {}

    using cWizardStep::LayOutFooter;
    // From left to right, with the main button last. The test compares neighbours, so the order
    // must stay.
    std::vector<cChildElement *> footer;
    cChildElement *panel = nullptr;
    cSimpleCircButton *panelButton = nullptr;

private:
    void OnInit() override
    {
        cWizardStep::OnInit();
        footer = {&AddFooterButton(eRoundPicture::SelectAll, u"Выбрать всё"),
                  &AddFooterButton(eRoundPicture::Encoding, u"Изменить кодировку имён файлов"),
                  &AddFooterButton(eRoundPicture::Close, u"Закрыть Помощник"),
                  &AddMainButton(u"Восстановить выбранное")};
        panelButton = &AddHeaderButton(eRoundPicture::Settings, u"Settings");
        panel = &GetBody().AddAnchoredChild(std::make_unique<cChildElement>(), GetSidePanelPlace());
        // Open from the start, so that the help has something to replace.
        ShowSidePanel(*panel, panelButton);
    }
};

class Step : public Wizard {
protected:
    Step() { refreshesAtStart = false; }

    cCrowdedStep &AddStep()
    {
        return *Call([&] {
            GetForm().GetStep(eStep::Disk).Hide();
            return &GetForm().AddAnchoredChild(std::make_unique<cCrowdedStep>(GetForm()), {0, 0, -1, -1});
        });
    }
};

TEST_F(Step, GivesUpCaptionsRatherThanLetItsButtonsOverlap)
{
    Run([&] {
        cCrowdedStep &step = AddStep();
        // Wide again at the end, to see that captions given up at 800 come back.
        for (const int width : {1154, 800, 1154}) {
            Resize({width, 600});
            Screenshot("footer-" + std::to_string(width));
            Call([&] {
                for (size_t i = 1; i < step.footer.size(); ++i)
                    EXPECT_LT(step.footer[i - 1]->GetRect().right, step.footer[i]->GetRect().left) << width;
                // The main button keeps 20 pixels from the right edge: at a width of 800 it ends
                // at 780.
                EXPECT_EQ(step.footer.back()->GetRect().right, width - 20);
                // A button that lost its caption tells it in its hint instead, so the hint is
                // empty just at the full width.
                EXPECT_EQ(step.footer[2]->GetHintText().empty(), width == 1154);
            });
        }
        Call([&] {
            step.footer[0]->Hide();
            step.LayOutFooter();
            // A hidden button leaves no gap: the second one moves to the start of the row.
            EXPECT_EQ(step.footer[1]->GetRect().left, 40);
        });
    });
}

TEST_F(Step, ShowsItsHelpAgainInPlaceOfAnotherPanel)
{
    Run([&] {
        cCrowdedStep &step = AddStep();
        EXPECT_FALSE(Shows<cCtxHexpWindow>());
        Click(step.GetHelpButton());
        Find<cCtxHexpWindow>();
        Call([&] {
            EXPECT_TRUE(step.GetHelpButton().IsToggled());
            // The panel and its button belong together: when the help comes, one is hidden and the
            // other is released.
            EXPECT_FALSE(step.panel->IsVisible() || step.panelButton->IsToggled());
        });
    });
}

} // namespace
} // namespace tessaro
