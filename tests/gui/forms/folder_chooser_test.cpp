/*
 * Checks the folder chooser with keys and clicks on a temporary folder. Choose runs the dialog
 * together with the test's actions and gives the selected path below that folder. The tree is
 * filled in the background, so IsAt waits until the current item and its children are those
 * expected before the next key is sent. New folders have to pass the callback mayWrite, and the
 * last test moves on and selects while folders are still being listed.
 */
#include "gui/forms/folder_chooser.h"

#include "base/text/utf8.h"
#include "gui/controls/fields/edit_child.h"
#include "gui/controls/fields/popup_list.h"
#include "gui/forms/form_stage.h"
#include "gui/forms/new_folder_name_req_form.h"
#include "gui/views/tree/tree_view_child.h"
#include "support/temporary_folder.h"

namespace tessaro {
namespace {

class FolderChooser : public FormStage {
protected:
    FolderChooser()
    {
        for (const char *path : {"one/inner", "two", ".hidden/.deeper/shown"})
            std::filesystem::create_directories(folder / path);
        WriteContent(folder / "file", "");
    }

    // The chosen path below the folder, or "none".
    std::u16string Choose(std::u16string path, const std::function<void()> &act)
    {
        // The path goes in as the folder to open at and comes back as the selection, so it counts
        // only when ChooseFolder returns true.
        bool isChosen = false;
        InDialog([&] { isChosen = ChooseFolder(stage, u"Chooser", path, mayWrite); }, act);
        return isChosen ? path.substr(root.size()) : u"none";
    }

    // Waits until the current item has this text, and these children.
    void IsAt(std::u16string_view text, std::u16string_view children,
              std::source_location where = std::source_location::current())
    {
        Until(
            [&] {
                // Tree and item can be null before the dialog is ready; the wait then goes on.
                // Children are compared in the order of the tree, and an item without children
                // looks the same as one whose children are not listed yet.
                const auto *tree = Find<cTreeViewChild>();
                const auto *item = tree ? tree->GetCurrentItem() : nullptr;
                std::u16string names;
                for (auto *child = cTreeViewChild::GetFirstChild(item); child;
                     child = cTreeViewChild::GetNextSibling(child))
                    names += (names.empty() ? u"" : u" ") + child->text;
                return item && item->text == text && names == children;
            },
            where);
    }

    const cTemporaryFolder folder;
    const std::u16string root = HostToWideText(folder.Path());
    // The item of the root shows just the last part of the path, so /tmp/x is found as x.
    const std::u16string name = root.substr(root.rfind(u'/') + 1);
    cPathCheck mayWrite;
};

TEST_F(FolderChooser, OpensAtTheFolderOfAFileAndGrowsWithTheKeys)
{
    Run([&] {
        EXPECT_EQ(Choose(root + u"/file",
                         [&] {
                             IsAt(name, u"one two");
                             screen.Type("LFSH+TAB DOWN");
                             // The children of one have to be there first; without this wait the
                             // next Down could go to two instead of inner.
                             IsAt(u"one", u"inner");
                             screen.Type("DOWN RTRN");
                         }),
                  u"/one/inner");
        EXPECT_EQ(Choose(root,
                         [&] {
                             ClickOn(u"two");
                             ClickOn(u"Select");
                         }),
                  u"/two");
        EXPECT_EQ(Choose(root, [&] { screen.Type("ESC"); }), u"none");
    });
}

TEST_F(FolderChooser, ShowsATypedFolderBeforeItSelectsIt)
{
    Run([&] {
        EXPECT_EQ(Choose(u"",
                         [&] {
                             screen.Type("RTRN");
                             Write(folder / "missing");
                             screen.Type("RTRN");
                             Until([&] { return Find(u"Folder not found."); });
                             screen.Type("RTRN");
                             Until([&] { return !Find(u"Folder not found."); }); // or it gets the next key
                             // Selects the old text, so that the next path replaces it.
                             screen.Type("LCTL+AC01");
                             // The first Return only shows the folder, though it is hidden, and
                             // drops the slash at the end; the second one selects it.
                             Write(folder / ".hidden/.deeper/");
                             screen.Type("RTRN");
                             IsAt(root + u"/.hidden/.deeper", u"shown");
                             screen.Type("RTRN");
                         }),
                  u"/.hidden/.deeper");
    });
}

TEST_F(FolderChooser, MakesNewFoldersWhereItMay)
{
    std::vector<std::u16string> asked;
    mayWrite = [&](cChildElement &, std::u16string_view path) {
        asked.emplace_back(path.substr(root.size()));
        return !path.ends_with(u"refused");
    };
    const auto giveName = [&](std::string_view text) {
        // Becomes false once the form is gone, which a plain pointer could not tell.
        cElementRef form;
        Until([&] {
            form = Find<cNewFolderNameReqForm>();
            return bool(form);
        });
        Write(text);
        screen.Type("RTRN");
        Until([&] { return !form; }); // until then its window takes the clicks
    };
    Run([&] {
        EXPECT_EQ(Choose(root,
                         [&] {
                             IsAt(name, u"one two");
                             ClickOn(u"New folder");
                             // Exists, though the tree does not show it. The name is turned down
                             // without asking mayWrite, so it does not appear in the list compared
                             // below.
                             giveName(".hidden");
                             Until([&] { return Find(u"Folder already exists."); });
                             screen.Type("RTRN");
                             ClickOn(u"New folder");
                             giveName("refused");
                             // Button 3 opens the menu on two, and New folder then works inside
                             // it, unlike for the root before.
                             ClickOn(u"two", 3);
                             Until([&] { return Find<cPopupMaster>(); });
                             ClickOn(u"New folder");
                             giveName("new");
                             IsAt(u"two", u"new");
                             ClickOn(u"Select");
                         }),
                  u"/two");
    });
    EXPECT_EQ(asked, (std::vector<std::u16string>{u"/refused", u"/two/new"}));
    EXPECT_FALSE(std::filesystem::exists(folder / "refused"));
}

class ThreadsFolderChooser : public FolderChooser {};

TEST_F(ThreadsFolderChooser, IsSentElsewhereAndClosedWhileItLists)
{
    for (int i = 0; i < 500; ++i)
        std::filesystem::create_directory(folder / "two/" + std::to_string(i));
    Run([&] {
        for (int round = 0; round < 3; ++round) {
            EXPECT_EQ(Choose(root + u"/two",
                             [&] {
                                 for (const std::u16string &path :
                                      {root + u"/one", root + u"/two", root, root + u"/two/7"}) {
                                     // Each path is entered without waiting for the listing that
                                     // the one before started; only the last, two/7, may count.
                                     Call([&] {
                                         Find<cEditChild>()->SetText(path);
                                         Front()->KeyDown(platform::kKeyEnter, {});
                                     });
                                 }
                                 // Waits in the first round only; the others press Return with the
                                 // listing perhaps still running, and must select the same folder.
                                 if (round == 0)
                                     IsAt(u"7", u"");
                                 screen.Type("RTRN");
                             }),
                      u"/two/7");
        }
    });
}

} // namespace
} // namespace tessaro
