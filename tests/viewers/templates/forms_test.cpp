/*
 * Runs the manager of structure definitions as a real dialog inside a small application and
 * operates it by captions, keys and list rows. The fixture starts the application, opens the
 * dialog on a store and hands control to the steps of the test. The steps wait for lists and
 * details to appear; after the dialog has closed, the test checks the choice it returned and what
 * is left in the store.
 */
#include "base/settings/keys.h"
#include "base/settings/wy_app_config.h"
#include "base/text/utf8.h"
#include "gui/controls/fields/edit_child.h"
#include "gui/core/application.h"
#include "gui/forms/form_stage.h"
#include "gui/forms/navigation_child.h"
#include "gui/views/list_view_child.h"
#include "gui/views/sheet/prop_sheet_child.h"
#include "support/temporary_folder.h"
#include "viewers/templates/manager_form.h"
#include "viewers/templates/parser.h"

namespace tessaro {
namespace {

class StructManager : public FormStage {
protected:
    // With the settings in the folder of the test.
    void Manage(const std::function<void()> &act)
    {
        struct cProgram : cWYApplication {
            std::optional<int> Init(std::span<const _guardchar<char16_t>>) override
            {
                // The whole test runs within the start of the application, when the configuration
                // that it changes is already there.
                run();
                return 0;
            }
            std::function<void()> run;
        };
        auto program = std::make_unique<cProgram>();
        program->run = [&] {
            // The steps find buttons and messages by their English captions, so the language is
            // set before the dialog opens.
            SwitchUiLanguage(kEnglish);
            GetApplication()->GetConfig().SetString(settings::kHexStructuresFolder,
                                                    HostToWideText(folder.Path()));
            // The choice is assigned when the dialog returns, so tests look at it after Manage and
            // not within the steps.
            Run([&] { InDialog([&] { choice = RunStructManager(stage, store); }, act); });
        };
        RunApplication(std::move(program), std::make_unique<cWYAppFullConfig>(),
                       HostToWideText(folder.Path()));
    }

    void Lists(std::u16string_view names, std::source_location where = std::source_location::current())
    {
        Until(
            [&] {
                std::u16string shown;
                // The button is looked for first, so that a list in another dialog is not taken
                // for that of the manager. Name and description are joined with a space after each
                // row: "A B! " means A without a description and B with "!".
                const auto *list = Find(u"Apply structure") ? Find<cListViewChild>() : nullptr;
                for (int row = 0; list && row < list->GetItemCount(); ++row)
                    shown.append(list->GetCellText(row, 1)).append(list->GetCellText(row, 2)).append(u" ");
                return list && shown == names;
            },
            where);
    }

    void Import(std::string_view name)
    {
        // The name is typed only when the folder view has come to rest; before that, the dialog
        // may not be ready for it.
        Until([&] {
            return Find<cNavigationChild>() &&
                   Find<cNavigationChild>()->GetState() == cNavigationChild::eState::Idle;
        });
        Call([&] { Find<cEditChild>()->RequestFocus(); });
        Write(name);
        screen.Type("RTRN");
    }

    void Select(int row, platform::sModifiers held = {})
    {
        Call([&] { Find<cListViewChild>()->SelectItem(row, row, held); });
    }

    void ShowsDetails(int section, int row, std::u16string_view text)
    {
        Until([&] {
            return Find<cPropSheetChild>() && Find<cPropSheetChild>()->GetRowText(section, row) == text;
        });
    }

    const cTemporaryFolder folder;
    cStructDefinitionStore store;
    sStructChoice choice;
};

TEST_F(StructManager, ImportsFilesAndAppliesOneTemplate)
{
    WriteContent(folder / "good.txt", "struct B descr \"!\"\nend\n");
    WriteContent(folder / "bad.txt", "struct A\nfield x type Missing\nend\n");
    Manage([&] {
        Lists(u"");
        ClickOn(u"Import");
        Import("good.txt");
        ClickOn(u"Ok");
        Lists(u"B! ");
        screen.Press("LCTL+AD09");
        Import("bad.txt");
        Until([&] { return Find(u"Error reason: Requested type is undefined (code 9)") != nullptr; });
        ClickOn(u"Ok");
        // The failed import still leaves A in the list, sorted before B although it came later. B
        // is therefore row 1 below.
        Lists(u"A B! ");
        // No row is selected yet, so there is nothing to apply.
        Call([&] { EXPECT_FALSE(Find(u"Apply structure")->IsEnabled()); });
        Select(1);
        ClickOn(u"Apply structure");
    });
    EXPECT_TRUE(choice.hasImported);
    EXPECT_EQ(choice.applied, store.Find("B"));
}

TEST_F(StructManager, ShowsDetailsAndDeletes)
{
    ASSERT_FALSE(ParseStructDefinitions(
        "struct Gone\nfield x type byte\nend\nstruct In\nfield x type chs [3]\nend\n"
        "struct Out descr \"\"\nfield a type In [2]\nfield b type Gone\nautodetect (00)\nend",
        store));
    Manage([&] {
        Lists(u"Gone In Out ");
        sPoint corner;
        Call([&] { corner = Find<cListViewChild>()->GetScreenPos(); });
        // This point lies on the first row, so the menu opened there deletes Gone.
        screen.MoveMouse(corner.x + 20, corner.y + 30);
        screen.Click(3);
        // The list is out of reach while the menu is open, which tells that the menu has come up.
        Until([&] { return !Find<cListViewChild>(); });
        ClickOn(u"Delete");
        ClickOn(u"Yes");
        Lists(u"In Out ");

        Select(1);
        ClickOn(u"View details");
        ShowsDetails(1, 2, u"Yes");
        ClickOn(u"In[2]");
        ShowsDetails(2, 1, u"Cylinder/Head/Sector[3]");
        ClickOn(u"Close");
        // Out still names the deleted type, so a click on it brings up a message instead of
        // details, and the details of Out stay.
        ClickOn(u"Gone");
        ClickOn(u"Ok");
        ShowsDetails(1, 1, u"Out");
        ClickOn(u"Close");

        Lists(u"In Out ");
        // With Control held, row 0 joins row 1, which is still selected. Details need a single
        // row, but deleting takes both.
        Select(0, {.control = true});
        Until([&] { return !Find(u"View details")->IsEnabled(); });
        ClickOn(u"Delete");
        ClickOn(u"Yes");
        Lists(u"");
        ClickOn(u"Close");
    });
    // The definitions were parsed straight into the store, so nothing counts as imported.
    EXPECT_FALSE(choice.applied || choice.hasImported);
    EXPECT_TRUE(store.Enumerate().empty());
}

} // namespace
} // namespace tessaro
