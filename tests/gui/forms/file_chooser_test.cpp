/*
 * Drives the file chooser with keys and clicks on a temporary folder and checks which path it
 * gives back. A test fills the request, and Choose opens the dialog, waits for the first listing
 * and then runs the test's actions. Folders are listed in the background, so the actions wait with
 * Shows or Until before they send keys that depend on the list. The request works in both
 * directions: the chosen path, further paths, the filter and the caller's options are read from it
 * after the dialog has closed.
 */
#include "gui/forms/file_chooser.h"

#include "base/text/utf8.h"
#include "gui/controls/fields/combo_box_child.h"
#include "gui/forms/form_stage.h"
#include "gui/forms/message_form.h"
#include "gui/forms/navigation_child.h"
#include "gui/forms/new_folder_name_req_form.h"
#include "gui/views/list_view_child.h"
#include "support/temporary_folder.h"

namespace tessaro {
namespace {

class FileChooser : public FormStage {
protected:
    FileChooser()
    {
        std::filesystem::create_directory(folder / "sub");
        for (const char *name : {"a.txt", "b.log", "c.txt", ".hidden", "sub/inner.txt"})
            WriteContent(folder / name, "content");
        request.initialFolder = root;
    }

    // The chosen path below the folder, or "none".
    std::u16string Choose(decltype(ChooseFileToOpen) choose, const std::function<void()> &act)
    {
        // Stays like this when the chooser returns false. Otherwise the root is cut off the front,
        // which leaves the slash: root/a.txt gives /a.txt.
        std::u16string chosen = u"none";
        InDialog(
            [&] {
                if (choose(stage, u"Chooser", request))
                    chosen = request.path.substr(root.size());
            },
            [&] {
                Until([&] { return IsIdle(); });
                act();
            });
        return chosen;
    }

    bool IsIdle() const
    {
        // Find gives null while no chooser is there, so this can be polled before it opens.
        const auto *bar = Find<cNavigationChild>();
        return bar && bar->GetState() == cNavigationChild::eState::Idle;
    }
    // Waits until it shows these names, with blanks between.
    void Shows(std::u16string_view names, std::source_location where = std::source_location::current())
    {
        Until(
            [&] {
                // Joins column 1 of all rows in their order, so the sorting is checked as well. An
                // empty folder gives an empty string, and IsIdle keeps a list that is not filled
                // yet from passing for one.
                std::u16string shown;
                const auto *list = Find<cListViewChild>();
                for (int row = 0; list && row < list->GetItemCount(); ++row)
                    shown.append(row > 0 ? u" " : u"").append(list->GetCellText(list->GetItemAt(row), 1));
                return IsIdle() && shown == names;
            },
            where);
    }
    // Into the field for the name, in place of what it has.
    void Enter(std::string_view name)
    {
        // Ctrl+A and Delete empty the field first, as the chooser puts the name of the current
        // file there.
        Call([&] { Find<cEditChild>()->RequestFocus(); });
        screen.Type("LCTL+AC01 DELE");
        Write(name);
        screen.Type("RTRN");
    }

    // Declared first, since root is built from its path, and therefore destroyed last.
    const cTemporaryFolder folder;
    const std::u16string root = HostToWideText(folder.Path());
    sFileChooseRequest request;
};

TEST_F(FileChooser, IsUsableWithKeysAlone)
{
    Run([&] {
        EXPECT_EQ(
            Choose(
                ChooseFileToOpen,
                [&] {
                    Shows(u"sub a.txt b.log c.txt");
                    screen.Type(
                        "END HOME RTRN"); // the name of the last file is in the field, and the folder opens
                    Shows(u"inner.txt");
                    // Written while the folder is on show, so F5 has to bring it in. Backspace
                    // does not lead to the folder above here, as the list is still that of sub.
                    WriteContent(folder / "sub/later", "");
                    screen.Type("BKSP FK05");
                    Shows(u"inner.txt later");
                    screen.Type("LFSH+TAB LEFT RTRN"); // to the folder above, in the navigation bar
                    Shows(u"sub a.txt b.log c.txt");
                    screen.Type("DOWN RTRN"); // from the folder that one came from
                }),
            u"/a.txt");
    });
}

TEST_F(FileChooser, FiltersAndFollowsWhatIsTyped)
{
    request.filters = {{u"No patterns", u""}, {u"Texts", u"*.txt"}, {u"Logs", u"*.log"}};
    request.selectedFilter = 2;
    request.qualifiesCustomPatterns = true;
    request.showsHidden = true;
    Run([&] {
        EXPECT_EQ(Choose(ChooseFileToOpen,
                         [&] {
                             // The selected filter 2 is Logs. Filters apply to files, so sub
                             // stays, and .hidden is absent because it does not match, although
                             // hidden files are allowed.
                             Shows(u"sub b.log");
                             screen.Type("TAB TAB UP");
                             Shows(u"sub a.txt c.txt");
                             // An empty name and one that does not exist leave the chooser open; a
                             // name with a wildcard becomes the filter.
                             Enter("");
                             Enter("missing");
                             Enter(".h*");
                             Shows(u"sub .hidden");
                             Until([&] { return Find(u"Texts (filter: .h*)"); });
                             // The name of a folder opens it. The pattern .h* still holds there,
                             // which hides inner.txt, and the next name is taken relative to sub
                             // and need not match the pattern.
                             Enter("sub");
                             Shows(u"");
                             Enter("../c.txt");
                         }),
                  u"/c.txt");
    });
    EXPECT_EQ(request.selectedFilter, 1U);
}

TEST_F(FileChooser, SortsByDateTypeAndSize)
{
    // Makes b.log larger than the 7 bytes of the others, and c.txt two days older, so size and
    // date each give another order than the name. With equal sizes, a.txt and c.txt stay in the
    // order of their names.
    WriteContent(folder / "b.log", std::string(5000, 'x'));
    std::filesystem::last_write_time(folder / "c.txt",
                                     std::filesystem::file_time_type::clock::now() - std::chrono::hours(48));
    Run([&] {
        EXPECT_EQ(Choose(ChooseFileToOpen,
                         [&] {
                             Shows(u"sub a.txt b.log c.txt");
                             screen.Type("LCTL+AE04"); // by size
                             Shows(u"sub a.txt c.txt b.log");
                             screen.Type("LCTL+AE01 LCTL+AE01"); // by name, backwards
                             Shows(u"sub c.txt b.log a.txt");
                             screen.Type("LCTL+AE02"); // by date
                             // Only the first row is checked, since the others were written at
                             // nearly the same time. By date the folder does not stay in front of
                             // an older file.
                             Until([&] {
                                 const auto &list = *Find<cListViewChild>();
                                 return list.GetCellText(list.GetItemAt(0), 1) == u"c.txt";
                             });
                             screen.Type("ESC ESC");
                         }),
                  u"none");
    });
}

TEST_F(FileChooser, OffersInAMenuWhatCanBeDone)
{
    // Waits for the menu before the click, because captions such as New folder are also on buttons
    // of the chooser itself.
    const auto choose = [&](std::u16string_view command) {
        screen.Type("COMP");
        Until([&] { return Find<cPopupMaster>(); });
        ClickOn(command);
    };
    Run([&] {
        EXPECT_EQ(Choose(ChooseFileToSave,
                         [&] {
                             Shows(u"sub a.txt b.log c.txt");
                             Call([&] { Find<cListViewChild>()->RequestFocus(); });
                             choose(u"New folder");
                             Until([&] { return Find<cNewFolderNameReqForm>(); });
                             screen.Type("ESC");
                             Until([&] { return IsIdle(); });
                             // The first row is sub, so Open in the menu leads into it; Save here
                             // then takes the name of the current file there, inner.txt.
                             screen.Type("HOME");
                             choose(u"Open");
                             Shows(u"inner.txt");
                             screen.Type("HOME");
                             choose(u"Save here");
                         }),
                  u"/sub/inner.txt");
    });
}

TEST_F(FileChooser, OpensSeveralFiles)
{
    request.allowsSeveralFiles = true;
    Run([&] {
        EXPECT_EQ(Choose(ChooseFileToOpen,
                         [&] {
                             // The range includes sub, but folders are left out of the result: the
                             // first file goes to path and the others to morePaths.
                             screen.Type("HOME LFSH+END");
                             ClickOn(u"Open");
                         }),
                  u"/a.txt");
        EXPECT_EQ(request.morePaths, (std::vector{root + u"/b.log", root + u"/c.txt"}));
        EXPECT_EQ(Choose(ChooseFileToOpen,
                         [&] {
                             // Selects c.txt and then b.log, but the result keeps the order of the
                             // list. morePaths is replaced, so nothing of the first call is left
                             // in it.
                             screen.Type("END LFSH+UP COMP");
                             Until([&] { return Find<cPopupMaster>(); });
                             ClickOn(u"Open");
                         }),
                  u"/b.log");
        EXPECT_EQ(request.morePaths, (std::vector{root + u"/c.txt"}));
    });
}

TEST_F(FileChooser, OpensAllSelectedFilesWhenTheCurrentEntryIsAFolder)
{
    request.allowsSeveralFiles = true;
    Run([&] {
        EXPECT_EQ(Choose(ChooseFileToOpen,
                         [&] {
                             screen.Type("END");
                             // The name in the field shows that End has taken effect; only then
                             // does Ctrl+A select all rows, sub among them.
                             Until([&] { return Find<cEditChild>(u"c.txt"); });
                             screen.Type("LCTL+AC01");
                             ClickOn(u"Open");
                         }),
                  u"/a.txt");
    });
    EXPECT_EQ(request.morePaths, (std::vector{root + u"/b.log", root + u"/c.txt"}));
}

TEST_F(FileChooser, SavesUnderTheNameThatIsTypedAtOnce)
{
    request.path = u"old.txt";
    Run([&] {
        EXPECT_EQ(Choose(ChooseFileToSave,
                         [&] {
                             // Typed without clearing the field, unlike in Enter: the proposed
                             // old.txt has to be selected at the start, so that typing replaces
                             // it.
                             Write("new.txt");
                             screen.Type("RTRN");
                         }),
                  u"/new.txt");
    });
}

TEST_F(FileChooser, SavesUnderTheExtensionOfTheFilter)
{
    request.filters = {{u"Pages", u"*.htm", u"htm"}};
    // The extension is added unless the name ends in it, whatever the case: report.txt gets a
    // second one, report.HTM stays.
    const std::pair<std::string, std::u16string> cases[] = {{"report", u"/report.htm"},
                                                            {"report.HTM", u"/report.HTM"},
                                                            {"report.txt", u"/report.txt.htm"},
                                                            {folder / "sub/new", u"/sub/new.htm"}};
    Run([&] {
        for (const auto &each : cases) {
            // The last round left its path here, and the chooser would start from it.
            request.path.clear();
            EXPECT_EQ(Choose(ChooseFileToSave,
                             [&] {
                                 // Each of these shows a message and leaves the chooser open, so
                                 // the good name can follow in the same dialog.
                                 for (const auto &refused :
                                      {std::pair{"missing/report", u"Folder not found."},
                                       {"/dev/null", u"Special object already exists."}}) {
                                     Enter(refused.first);
                                     Until([&] { return Find(refused.second); });
                                     screen.Type("ESC");
                                     Until([&] { return Find<cNavigationChild>(); });
                                 }
                                 Enter(each.first);
                             }),
                      each.second);
        }
        request.initialFolder.clear(); // so it opens where the last one was saved
        // The path of the last round still stands in the request, so Return takes its name again,
        // without adding a second extension.
        EXPECT_EQ(Choose(ChooseFileToSave, [&] { screen.Type("RTRN"); }), u"/sub/new.htm");
        EXPECT_EQ(Choose(ChooseFileToSave, [&] { screen.Type("ESC"); }), u"none");
    });
}

TEST_F(FileChooser, AsksTheCallersOptionsAndGivesThemBack)
{
    struct cOptions : cExtraPropsProvider {
        // Refuses the first name, which keeps the chooser open, and accepts the second.
        bool Validate() override { return ++asked > 1; }
        int GetPanelWidth() const override { return 600; }
        int GetPanelHeight() const override { return 40; }
        int asked = 0;
    };
    request.extraOptions = std::make_unique<cOptions>();
    Run([&] {
        EXPECT_EQ(Choose(ChooseFileToSave,
                         [&] {
                             Call([&] { EXPECT_EQ(Front()->GetSize(), (sSize{600, 390})); });
                             Enter("first");
                             Until([&] { return Find<cOptions>()->asked == 1; });
                             Enter("second");
                         }),
                  u"/second");
    });
    // The chooser used the options as one of its elements and must have given them back to the
    // request; the cast to a reference throws if they are of another type.
    EXPECT_EQ(dynamic_cast<cOptions &>(*request.extraOptions).asked, 2);
}

TEST_F(FileChooser, MakesNewFoldersOnlyInTheOneThatItShowsAndWhereItMay)
{
    request.initialFolder += u"/sub";
    // For this refusal the test expects no message, just the return to the chooser.
    request.mayWrite = [](cChildElement &, std::u16string_view path) { return !path.ends_with(u"refused"); };
    const auto create = [&](std::string_view name) {
        ClickOn(u"New folder");
        Until([&] { return Find<cNewFolderNameReqForm>(); });
        Write(name);
        screen.Type("RTRN");
    };
    Run([&] {
        EXPECT_EQ(Choose(ChooseFileToSave,
                         [&] {
                             // Names with .. would lead out of sub, and inner.txt is taken by a
                             // file; each must be refused with its message.
                             for (const auto &refused :
                                  {std::pair{"../outside", u"Unable to create directory."},
                                   {"..", u"Unable to create directory."},
                                   {"inner.txt", u"File already exists."}}) {
                                 create(refused.first);
                                 Until([&] { return Find(refused.second); });
                                 screen.Type("ESC");
                             }
                             create("refused");
                             Until([&] { return Find<cNavigationChild>(); });
                             // The new folder is opened at once, so the list is empty and the file
                             // goes into it.
                             create("new");
                             Shows(u"");
                             Enter("file");
                         }),
                  u"/sub/new/file");
    });
    EXPECT_FALSE(std::filesystem::exists(folder / "outside"));
    EXPECT_FALSE(std::filesystem::exists(folder / "sub/refused"));
}

TEST_F(FileChooser, TakesAPathInItsBarAndShowsThePlaces)
{
    Run([&] {
        EXPECT_EQ(
            Choose(ChooseFileToOpen,
                   [&] {
                       const auto edit = [&] {
                           // Space opens the path for editing; the combo box must hold the current
                           // path before anything is typed into it.
                           Call([&] { Find<cNavigationChild>()->FocusNextTabStop(true); });
                           screen.Type("SPCE");
                           Until([&] { return Find<cComboBoxChild>(Find<cNavigationChild>()->GetPath()); });
                       };
                       edit();
                       screen.Type("ESC"); // closes the field, and not the chooser
                       Until([&] { return IsIdle(); });
                       edit();
                       Write(folder / "sub");
                       screen.Type("RTRN");
                       Shows(u"inner.txt");
                       edit();
                       screen.Type("DOWN"); // to where it was before
                       Shows(u"sub a.txt b.log c.txt");
                       ClickOn(u"Places");
                       Until([&] {
                           return IsIdle() && Find<cListViewChild>()->GetCellText(0, 1) == u"Home folder";
                       });
                       Enter(folder / "b.log");
                   }),
            u"/b.log");
    });
}

// The same fixture under a second name, which makes a test suite of its own that a filter can pick
// by Threads.
class ThreadsFileChooser : public FileChooser {};

TEST_F(ThreadsFileChooser, IsRefreshedSentElsewhereAndClosedWhileItLists)
{
    constexpr int kMany = 5000; // more than the list takes at a time
    for (int i = 0; i < kMany; ++i)
        WriteContent(folder / std::to_string(i), "");
    Run([&] {
        for (int round = 0; round < 3; ++round) {
            // Goes without Choose, which would wait for the end of the listing; here the input has
            // to come while it is still running.
            InDialog([&] { EXPECT_FALSE(ChooseFileToOpen(stage, u"Chooser", request)); },
                     [&] {
                         screen.Type("FK05 FK05");
                         ClickOn(u"Places");
                         Until([&] { return Find<cNavigationChild>()->NavigateTo(root); });
                         screen.Type("FK05 TAB TAB DOWN");
                         // Navigation, a change in the combo box and the closing happen in one
                         // call, so the dialog ends right after a listing has begun.
                         Until([&] {
                             if (!Find<cNavigationChild>()->NavigateTo(root))
                                 return false;
                             Find<cComboBoxChild>()->SelectItem(0, true);
                             Front()->EndModal(0);
                             return true;
                         });
                     });
        }
        // The 4 are sub, a.txt, b.log and c.txt; .hidden is not listed. Digits sort before
        // letters, and folders before files, so row 0 is sub and row 5003 is c.txt.
        const auto isFilled = [&] {
            const auto &list = *Find<cListViewChild>();
            return list.GetItemCount() == 4 + kMany && list.GetCellText(list.GetItemAt(0), 1) == u"sub" &&
                   list.GetCellText(list.GetItemAt(kMany + 3), 1) == u"c.txt";
        };
        EXPECT_EQ(Choose(ChooseFileToOpen,
                         [&] {
                             Until(isFilled);
                             screen.Type("END RTRN");
                         }),
                  u"/c.txt");
    });
}

} // namespace
} // namespace tessaro
