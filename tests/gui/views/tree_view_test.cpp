/*
 * Exercises the tree view by keys, mouse and code, on a small planted tree and on very large ones.
 * cTree writes its actions as words: a bare name for a new current item, with "open", "toggle" or
 * "menu" before it for the rest. It also fills one item only on opening and gives some a higher
 * label. The stage tests play input and compare the words, while the last two need only a bare
 * tree.
 */
#include "gui/views/tree/tree_view_child.h"

#include "gui/controls/buttons/button_child.h"
#include "gui/controls/number_text.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"
#include "gui/views/view_stage.h"

namespace tessaro {
namespace {

using cItem = cTreeViewChild::cTreeViewItem;
using eState = cTreeViewControlElement::eState;

// An item named "lazy" gets its child when it is opened; one whose name begins with "tall" has a larger font.
class cTree : public cTreeViewChild {
public:
    cItem *Add(cItem *parent, std::u16string_view text, bool isCollapsed = false,
               const cItem *after = nullptr)
    {
        auto item = std::make_unique<cItem>(text);
        item->isCollapsed = isCollapsed;
        // The tree takes over the item, and the pointer returned here is good until that item is
        // deleted.
        return &InsertItem(parent, std::move(item), after);
    }
    std::string Describe(const cChildAction &action) const
    {
        // Casting to a reference throws on an action that is not about an item, so such an action
        // cannot pass unnoticed. The names are copied unit by unit, which suits plain ASCII only.
        const std::u16string &text = dynamic_cast<const cTreeItemAction &>(action).item.text;
        const std::string name(text.begin(), text.end());
        if (const auto *context = dynamic_cast<const cTreeItemCtxAction *>(&action))
            return "menu " + name + " " + std::to_string(context->at.x) + " " + std::to_string(context->at.y);
        return (action.kind == kItemActivated ? "open "
                : action.kind == kItemToggled ? "toggle "
                                              : "") +
               name;
    }

    int labelsMade = 0;

private:
    void OnLabelCreated(cItem &item, cTreeItemElement &label) override
    {
        ++labelsMade;
        if (item.text.starts_with(u"tall"))
            label.SetFont(GetFont(10, 30));
    }
    bool HasChildren(const cItem &item) const override
    {
        // Claims a child before there is one; otherwise the item would count as a leaf and could
        // not be opened.
        return item.text == u"lazy" || cTreeViewChild::HasChildren(item);
    }
    void OnExpanding(cItem &item, cChildElement * /*source*/) override
    {
        // The check for a first child keeps a second "late" from being added when the item is
        // opened again.
        if (item.text == u"lazy" && !GetFirstChild(&item))
            Add(&item, u"late");
    }
};

int RowHeight() { return CreateNormalFont()->Height() + 2; }
sPoint OnExpander(int row, int level)
{
    // Each level is indented by 16, and the expander is as wide: at level 2 its middle is at 1 +
    // 32 + 8 = 41.
    return {1 + 16 * level + 8, 1 + row * RowHeight() + RowHeight() / 2};
}
// In its margin, where there is no letter.
sPoint OnLabel(int row, int level) { return {1 + 16 * level + 17, OnExpander(row, level).y}; }

class TreeStage : public ViewStage<cTree> {
protected:
    //  a
    //      a1
    //          a11
    //      a2
    //  lazy
    //  c
    void Plant()
    {
        a = view.Add(nullptr, u"a");
        c = view.Add(nullptr, u"c");
        // Comes to stand between a and c, although c was there first.
        lazy = view.Add(nullptr, u"lazy", true, a);
        a1 = view.Add(a, u"a1");
        a11 = view.Add(a1, u"a11");
        view.Add(a, u"a2", false, c); // no sibling: at the end
    }

    cItem *a = nullptr, *a1 = nullptr, *a11 = nullptr, *lazy = nullptr, *c = nullptr;
};

TEST_F(TreeStage, ObeysTheKeys)
{
    Plant();
    Run([&] {
        // The focus alone makes the first item current. Left does not close an item without a
        // parent, and plus does nothing to one that is open.
        Play({{"TAB", "a"},
              {"UP LEFT LCTL+UP LFSH+DOWN KPAD", ""},
              {"DOWN DOWN RGHT DOWN DOWN DOWN DOWN", "a1, a11, a2, lazy, c"},
              {"LCTL+UP UP UP LEFT LCTL+DOWN LCTL+DOWN", "lazy, a2, a11, a1, a2"},
              {"LEFT KPSU", "a, toggle a"},
              {"AE11 DOWN", "lazy"},
              {"RGHT", "toggle lazy, late"},
              {"RTRN SPCE", "open late, open late"},
              {"UP UP LFSH+AE12", "lazy, a, toggle a"},
              {"RGHT", "a1"},
              {"COMP", "menu a1 33 " + std::to_string(1 + RowHeight())}});
    });
}

TEST_F(TreeStage, GoesToItsEndsAndByPages)
{
    view.BeginUpdate();
    // The hidden children must not count as rows, or the pages below would end elsewhere.
    for (int i = 0; i < 100; ++i)
        view.Add(view.Add(nullptr, NumberText(i), true), u"hidden");
    view.EndUpdate();
    const int page = (kSize.height - 2) / RowHeight() - 1;
    Run([&] {
        Play({{"TAB END END PGDN", "0, 99"},
              {"PGUP", std::to_string(99 - page)},
              {"LCTL+HOME PGUP", "0"},
              {"PGDN PGDN", std::to_string(page) + ", " + std::to_string(2 * page)}});
    });
}

TEST_F(TreeStage, ObeysTheMouse)
{
    Plant();
    Run([&] {
        const auto state = [&](cItem *item) { return Ask([&] { return item->GetExpander()->GetState(); }); };
        EXPECT_EQ(state(a), eState::Expanded);
        EXPECT_EQ(state(lazy), eState::Collapsed);
        EXPECT_EQ(state(c), eState::LastLeaf);

        // Row 2 is the leaf a11. A click where its expander would be does not even make it
        // current.
        ClickAt(OnExpander(2, 2));
        EXPECT_EQ(TakeReports(), "");
        ClickAt(OnExpander(4, 0));
        EXPECT_EQ(TakeReports(), "lazy, toggle lazy");
        DoubleClickAt(OnLabel(5, 1));
        EXPECT_EQ(TakeReports(), "late, open late");
        ClickAt(OnExpander(0, 0));
        EXPECT_EQ(TakeReports(), "a, toggle a");
        // With a closed the rows are a, lazy, late and c. The third button reports the place of
        // the click and does not make c current.
        ClickAt(OnLabel(3, 0), 3);
        EXPECT_EQ(TakeReports(), "menu c 18 " + std::to_string(OnLabel(3, 0).y));
    });
}

TEST_F(TreeStage, KeepsTheCurrentItemMarkedWhileTheFocusIsElsewhere)
{
    Plant();
    view.SetHighlightColours(std::nullopt, 0x00FFFF);
    // Makes room for the button, so that the focus has somewhere else to go.
    view.GetParent()->SetPlace({0, 0, 200, 200});
    auto &button = stage.AddAnchoredChild(std::make_unique<cButtonChild>(), {300, 0, 50, 20});
    // A branch closed by its field needs Relayout to take effect. Selecting a11 opens the branch
    // again, as it is then found in row 2.
    a->isCollapsed = true;
    view.Relayout();
    Run([&] {
        Call([&] { view.SelectItem(a11, false); });
        EXPECT_TRUE(Shows(OnLabel(2, 2), 0x00FFFF));
        Play({{"TAB", ""}, {"UP", "a1"}});
        EXPECT_TRUE(Shows(OnLabel(1, 1), GetUiTheme().GetColour(kSelectedFill)));
        EXPECT_TRUE(Shows(OnLabel(2, 2), view.GetBackColour()));
        // Leaves the tree for the button once forwards and once backwards.
        for (const char *keys : {"TAB", "LFSH+TAB LFSH+TAB"}) {
            screen.Type(keys);
            EXPECT_TRUE(Ask([&] { return button.HasFocus(); }));
            EXPECT_TRUE(Shows(OnLabel(1, 1), 0x00FFFF));
        }
    });
}

TEST_F(TreeStage, ReportsNothingOfDeletedItems)
{
    Plant();
    Run([&] {
        Call([&] {
            // The report of a11 is asked for but still outstanding when a11 is deleted, and so
            // must be dropped. Down then begins at the first item.
            view.SelectItem(a11, true);
            view.DeleteChildItems(a);
        });
        EXPECT_EQ(TakeReports(), "");
        Play({{"DOWN DOWN RGHT", "a, lazy, toggle lazy, late"}});

        Call([&] { // the current item does not stay in a closed branch
            // The current item is late, inside lazy. Closing the branch makes lazy current, which
            // is reported before Down leads on to c.
            lazy->isCollapsed = true;
            view.Relayout();
            view.DeleteChildItems(a);
        });
        Play({{"DOWN", "lazy, c"}});
        EXPECT_TRUE(Ask([&] { return view.ClearItems(); }));
        EXPECT_FALSE(Ask([&] { return view.ClearItems(); }));
        Play({{"DOWN RTRN", ""}});
    });
}

TEST_F(TreeStage, MakesElementsOnlyForWhatComesIntoSight)
{
    view.BeginUpdate();
    cItem *last = nullptr;
    // Every fifth item, from 3 on, has a higher label, and 99998 is among them.
    for (int i = 0; i < 100'000; ++i)
        last = view.Add(nullptr, (i % 5 == 3 ? u"tall " : u"") + NumberText(i));
    view.EndUpdate();
    Run([&] {
        Play({{"TAB", "0"}});
        ClickAt({kSize.width - 8, 200}); // a page down, which leaves the current item behind
        EXPECT_EQ(TakeReports(), "");
        EXPECT_GT(Ask([&] { return view.GetScrollY(); }), 200);
        Play({{"DOWN", "1"}});
        EXPECT_LE(Ask([&] { return view.GetScrollY(); }), RowHeight());

        Call([&] { view.SelectItem(last, true); });
        EXPECT_EQ(TakeReports(), "99999");
        EXPECT_TRUE(Shows({18, kSize.height - 3}, GetUiTheme().GetColour(kSelectedFill)));
        // This point is 25 pixels above the lower edge of the row before the last, and still
        // within it only because its font is 30 high.
        ClickAt({20, kSize.height - 3 - RowHeight() - 25});
        EXPECT_EQ(TakeReports(), "tall 99998");
        // Bounds on the labels ever made and on the children now held, both far below the number
        // of items.
        EXPECT_LT(Ask([&] { return view.labelsMade; }), 100);
        EXPECT_LT(Ask([&] { return view.GetChildren().size(); }), 50U);
    });
}

TEST(TreeView, TakesAnyDepth)
{
    cTree tree;
    tree.SetRect({0, 0, 300, 200});
    tree.BeginUpdate();
    cItem *deepest = nullptr;
    // Each item is the only child of the one before, and all are closed. Selecting the deepest
    // must open the whole chain, which a recursion for each level could hardly do without
    // exhausting the stack.
    for (int level = 0; level < 100'000; ++level)
        deepest = tree.Add(deepest, u"loop", true);
    tree.EndUpdate();
    tree.SelectItem(deepest, false);
    EXPECT_EQ(tree.GetContentHeight(), 2 + 100'000 * RowHeight());
    EXPECT_EQ(tree.FindItemOfLabel(*deepest->GetLabel()), deepest);
    tree.DeleteChildItems(tree.GetFirstItem());
    EXPECT_EQ(tree.GetContentHeight(), 2 + RowHeight());
}

TEST(TreeView, IsAsWideAsItsRowsUnlessItsOwnerDecides)
{
    cTree tree;
    tree.SetRect({0, 0, 100, 100});
    tree.Add(nullptr, std::u16string(100, u'w'));
    const int width = tree.GetContentWidth();
    // The width follows the text, far beyond the 100 pixels of the view.
    EXPECT_GT(width, 500);
    tree.SetAutoWidth(false);
    tree.SetContentWidth(50);
    tree.Add(nullptr, std::u16string(200, u'w'));
    // Once the owner sets the width, even a longer row does not change it.
    EXPECT_EQ(tree.GetContentWidth(), 50);
}

} // namespace
} // namespace tessaro
