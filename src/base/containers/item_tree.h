// Trees of items that own what hangs below them: the partitions of a disk, the rows of a tree view.
//
//   class cPartTreeItem : public cTreeItem<cPartTreeItem> { ... };
//   cItemTree<cPartTreeItem> tree;
//
// An item is destroyed after everything below it, so it may lend what it owns to its children. That is done
// by loop: a tree may be as deep as a damaged disk makes it.

#pragma once

#include <algorithm>
#include <memory>
#include <type_traits>
#include <vector>

namespace tessaro {

// What std::make_unique gives turns into a cItemPtr by itself.
template <class Item> struct sDeleteItem {
    sDeleteItem() = default;
    template <class Derived> sDeleteItem(std::default_delete<Derived>)
    {
        static_assert(std::is_same_v<Derived, Item> || std::has_virtual_destructor_v<Item>);
    }

    void operator()(Item *item) const
    {
        item->DeleteChildren();
        std::default_delete<Item>()(item);
    }
};
template <class Item> using cItemPtr = std::unique_ptr<Item, sDeleteItem<Item>>;

template <class Item> class cTreeItem {
public:
    cTreeItem() = default;
    cTreeItem(const cTreeItem &) = delete;
    cTreeItem &operator=(const cTreeItem &) = delete;

    // Null for an item at the top.
    Item *GetParent() const { return parent_; }
    const std::vector<cItemPtr<Item>> &GetChildren() const { return children_; }

    void DeleteChildren()
    {
        cTreeItem *at = this;
        while (!children_.empty()) {
            while (!at->children_.empty())
                at = at->children_.back().get();
            at = at->parent_;
            at->children_.pop_back();
        }
    }

private:
    template <class> friend class cItemTree;

    Item *parent_ = nullptr;
    std::vector<cItemPtr<Item>> children_;
};

// The owner of the items at the top.
template <class Item> class cItemTree {
public:
    const std::vector<cItemPtr<Item>> &GetItems() const { return items_; }

    // Hangs an item, with all that is below it, under the parent, or at the top when that is null: right
    // after the given sibling, or at the end.
    Item &InsertItem(Item *parent, cItemPtr<Item> item, const Item *after = nullptr)
    {
        auto &siblings = SiblingsUnder(parent);
        const auto found = Find(siblings, after);
        item->parent_ = parent;
        return **siblings.insert(found == siblings.end() ? found : found + 1, std::move(item));
    }

    // Takes an item out of the tree, with all that is below it.
    cItemPtr<Item> UnlinkItem(Item &item)
    {
        auto &siblings = SiblingsUnder(item.parent_);
        const auto found = Find(siblings, &item);
        if (found == siblings.end())
            return nullptr;
        cItemPtr<Item> unlinked = std::move(*found);
        siblings.erase(found);
        unlinked->parent_ = nullptr;
        return unlinked;
    }

    void Clear() { items_.clear(); }

    // Shows every item to the visitor, which may hang new ones under the item that it sees: they come next.
    template <class Visit> void ForEachItem(Visit visit) const
    {
        std::vector<Item *> ahead;
        const auto add = [&ahead](const std::vector<cItemPtr<Item>> &items) {
            for (auto item = items.rbegin(); item != items.rend(); ++item)
                ahead.push_back(item->get());
        };
        add(items_);
        while (!ahead.empty()) {
            Item *item = ahead.back();
            ahead.pop_back();
            visit(*item);
            add(item->GetChildren());
        }
    }

private:
    using cItems = std::vector<cItemPtr<Item>>;

    cItems &SiblingsUnder(Item *parent) { return parent ? parent->children_ : items_; }

    // Trees grow at their ends, where nothing is searched.
    static typename cItems::iterator Find(cItems &items, const Item *item)
    {
        if (!item || items.empty())
            return items.end();
        if (items.back().get() == item)
            return items.end() - 1;
        return std::find_if(items.begin(), items.end(),
                            [item](const auto &one) { return one.get() == item; });
    }

    cItems items_;
};

} // namespace tessaro
