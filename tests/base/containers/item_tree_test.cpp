/*
 * Builds trees of letters and reads them back in the order of the walk, parents before their
 * children. Each letter appends itself to a shared string when destroyed, which shows the order of
 * destruction and that moving an item destroys nothing.
 */
#include "base/containers/item_tree.h"

#include <gtest/gtest.h>

#include <string>

namespace tessaro {
namespace {

class cLetter : public cTreeItem<cLetter> {
public:
    cLetter(char letter, std::string &buried) : letter_(letter), buried_(buried) {}
    ~cLetter() { buried_ += letter_; }
    char Get() const { return letter_; }

private:
    char letter_;
    std::string &buried_;
};

class ItemTree : public testing::Test {
protected:
    cLetter &Add(cLetter *parent, char letter, const cLetter *after = nullptr)
    {
        return tree.InsertItem(parent, std::make_unique<cLetter>(letter, buried), after);
    }
    std::string Letters() const
    {
        std::string letters;
        tree.ForEachItem([&](const cLetter &item) { letters += item.Get(); });
        return letters;
    }

    // Declared before the tree and so destroyed after it: the letters still write here while the
    // tree goes down.
    std::string buried;
    cItemTree<cLetter> tree;
};

TEST_F(ItemTree, KeepsSiblingsInPlace)
{
    cLetter &a = Add(nullptr, 'a');
    cLetter &d = Add(nullptr, 'd');
    cLetter &b = Add(&a, 'b');
    Add(&a, 'c');
    Add(&a, 'x', &b);
    Add(nullptr, 'y', &a);
    Add(nullptr, 'z', &b); // no sibling: at the end
    EXPECT_EQ(Letters(), "abxcydz");
    EXPECT_EQ(b.GetParent(), &a);
    EXPECT_EQ(d.GetParent(), nullptr);
}

TEST_F(ItemTree, MovesAnItemWithAllBelowIt)
{
    cLetter &a = Add(nullptr, 'a');
    cLetter &b = Add(&a, 'b');
    Add(&b, 'c');
    cLetter &d = Add(nullptr, 'd');
    // The returned pointer owns the item and all below it, so b stays valid outside the tree.
    cItemPtr<cLetter> unlinked = tree.UnlinkItem(b);
    EXPECT_EQ(Letters(), "ad");
    EXPECT_EQ(tree.UnlinkItem(b), nullptr);
    tree.InsertItem(&d, std::move(unlinked));
    EXPECT_EQ(Letters(), "adbc");
    EXPECT_EQ(b.GetParent(), &d);
    EXPECT_EQ(buried, "");
}

TEST_F(ItemTree, BuriesChildrenBeforeTheirParents)
{
    cLetter &a = Add(nullptr, 'a');
    cLetter &b = Add(&a, 'b');
    Add(&b, 'c');
    Add(&a, 'd');
    a.DeleteChildren();
    // Last sibling first, and children before their parent: d, then c, then b.
    EXPECT_EQ(buried, "dcb");
    EXPECT_EQ(Letters(), "a");
    Add(&a, 'e');
    // The returned owner is dropped at once, which destroys e and then a.
    tree.UnlinkItem(a);
    EXPECT_EQ(buried, "dcbea");
}

TEST_F(ItemTree, MayBeAsDeepAsADamagedDiskMakesIt)
{
    cLetter *deepest = nullptr;
    // A chain this deep would risk the call stack if the walk or the clearing used recursion per
    // level.
    for (int depth = 0; depth < 200000; ++depth)
        deepest = &Add(deepest, 'a');
    EXPECT_EQ(Letters().size(), 200000u);
    tree.Clear();
    EXPECT_EQ(buried.size(), 200000u);
}

} // namespace
} // namespace tessaro
