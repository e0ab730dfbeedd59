// Items in indented rows, whose branches open and close.
//
// A row is two elements, an expander and a label. They are made when the item first comes into sight, and are
// children of the tree only while it is in sight or the current one: a tree of any size paints a screenful.
// So a derived tree keeps its state in the items, and sets up a label from them in OnLabelCreated.
//
// The label of the current item has the focus while the tree does, and is highlighted otherwise.

#pragma once

#include "base/containers/item_tree.h"
#include "gui/controls/panels/scrollable_element.h"
#include "gui/views/row_layout.h"
#include "gui/views/tree/tree_view_elements.h"

#include <functional>

namespace tessaro {

class cTreeViewChild : public cScrollableElement {
public:
    static constexpr int kItemActivated = 6; // cTreeItemAction: a double click, Enter or Space
    static constexpr int kItemSelected = 7;  // cTreeItemAction: the person chose it, perhaps once more
    static constexpr int kItemContext = 8;   // cTreeItemCtxAction
    static constexpr int kItemToggled = 9;   // cTreeItemAction: the person expanded or collapsed it

    // Whoever changes an item that is in a tree calls Relayout.
    class cTreeViewItem : public cTreeItem<cTreeViewItem> {
    public:
        explicit cTreeViewItem(std::u16string_view name = {}, int picture = -1)
            : text(name), pictureIndex(picture)
        {
        }
        virtual ~cTreeViewItem() = default;

        // Null until it has been in sight, or current.
        cTreeItemElement *GetLabel() const { return label_; }
        cTreeViewControlElement *GetExpander() const { return expander_; }

        _guardchar<char16_t> text;
        int pictureIndex; // negative for none
        std::optional<uint32_t> textColour;
        bool isCollapsed = false;
        void *data = nullptr; // the owner's

    private:
        friend class cTreeViewChild;

        cTreeViewItem *previous_ = nullptr;
        cTreeViewItem *next_ = nullptr;
        int level_ = 0;
        int row_ = 0; // when it last had one
        sSize size_;  // of the label, when it was last in sight
        cTreeItemElement *label_ = nullptr;
        cTreeViewControlElement *expander_ = nullptr;
        // The same two, owned here while they are no children of the tree.
        std::unique_ptr<cChildElement> detachedLabel_;
        std::unique_ptr<cChildElement> detachedExpander_;
    };

    // The tree drops one whose item is deleted before it is delivered.
    class cTreeItemAction : public cChildAction {
    public:
        cTreeItemAction(int what, cTreeViewItem &which)
            : cChildAction(what), item(which), label_(which.label_)
        {
        }

        cTreeViewItem &item; // one that has a label

    private:
        friend class cTreeViewChild;
        const cElementRef label_;
    };
    class cTreeItemCtxAction : public cTreeItemAction {
    public:
        cTreeItemCtxAction(cTreeViewItem &which, sPoint where)
            : cTreeItemAction(kItemContext, which), at(where)
        {
        }

        const sPoint at; // in the tree
    };

    cTreeViewChild();

    // Under the parent, or at the top when that is null: after the given sibling, or at the end.
    cTreeViewItem &InsertItem(cTreeViewItem *parent, cItemPtr<cTreeViewItem> item,
                              const cTreeViewItem *after = nullptr);
    // Null for all.
    void DeleteChildItems(cTreeViewItem *item);
    // False when there were none.
    bool ClearItems();
    // Each change walks all rows; between these two, only the end does. They do not nest.
    void BeginUpdate() { isUpdating_ = true; }
    void EndUpdate();
    void Relayout();

    // Makes it the current one, opens the branches above it and scrolls to it. With the focus that is as if
    // the person had chosen it, and kItemSelected is posted. False for null.
    bool SelectItem(cTreeViewItem *item, bool focus);
    cTreeViewItem *GetCurrentItem() const { return current_; }

    // Null leads to null.
    cTreeViewItem *GetFirstItem() const;
    static cTreeViewItem *GetFirstChild(const cTreeViewItem *item);
    static cTreeViewItem *GetNextSibling(const cTreeViewItem *item) { return item ? item->next_ : nullptr; }
    static cTreeViewItem *GetParentItem(const cTreeViewItem *item)
    {
        return item ? item->GetParent() : nullptr;
    }
    // Of a label that is a child of the tree, as the origin of an action is. Otherwise null.
    cTreeViewItem *FindItemOfLabel(const cChildElement &element) const;

    // What the picture numbers of the items mean. The map has to outlive the tree.
    void SetPictureList(const cPictureMap *pictures);
    // Without one of them the label keeps its own.
    void SetHighlightColours(std::optional<uint32_t> text, std::optional<uint32_t> back);
    struct sMetrics {
        int indent = 16;     // for each level
        int itemSpacing = 0; // below each row
        int itemPadding = 0; // added to the width and the height of a label
        int expanderWidth = 16;
    };
    void SetMetrics(const sMetrics &metrics);
    // The content is as wide as the widest row that has been in sight. Otherwise its width is the owner's.
    void SetAutoWidth(bool isOn) { hasAutoWidth_ = isOn; }

    bool KeyDown(int key, platform::sModifiers held) override;
    // Tab stops once in the tree.
    bool FocusNextTabStop(bool isForward) override;

protected:
    virtual std::unique_ptr<cTreeItemElement> CreateLabelElement(cTreeViewItem &item);
    virtual std::unique_ptr<cTreeViewControlElement> CreateExpanderElement(cTreeViewItem &item);
    // Once for an item, when both of its elements exist.
    virtual void OnLabelCreated(cTreeViewItem & /*item*/, cTreeItemElement & /*label*/) {}
    // A tree that fills its branches when they are opened overrides these two. The source is the label or
    // the expander that asked, or null for an arrow key; the expander asks before it collapses, too.
    virtual bool HasChildren(const cTreeViewItem &item) const { return !item.GetChildren().empty(); }
    virtual void OnExpanding(cTreeViewItem & /*item*/, cChildElement * /*source*/) {}

    void OnResized() override;
    void OnScrolled() override { PlaceRows(); }
    void OnFocusChanged(eFocusReason reason, platform::sModifiers held) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

private:
    void ListRows();
    void LayOutRows();
    void PlaceRows();
    // False when a row is not as high as it was taken to be.
    bool UpdateRowsInSight();
    bool HasRow(const cTreeViewItem &item) const;
    int GetLabelLeft(const cTreeViewItem &item) const;
    void MakeElements(cTreeViewItem &item);
    // Makes the item's label and expander if need be, gives them its text and looks, and measures the label.
    void UpdateElements(cTreeViewItem &item);
    // Makes the two children of the tree, and takes them out again.
    void Attach(cTreeViewItem &item);
    void DetachIf(const std::function<bool(const cTreeViewItem &)> &isLeaving);
    void RemoveHighlight();
    void UpdateHighlight();

    void ShowCurrent();
    void FocusCurrent();
    bool HoldsFocus() const;
    cTreeViewItem *FindItemForKey(int key, bool isAmongSiblings) const;
    void SetCollapsed(cTreeViewItem &item, bool isCollapsed, cChildElement *source);
    void ToggleByExpander(cTreeViewItem &item);
    bool HandleLabelAction(cTreeViewItem &item, const cChildAction &action);

    cItemTree<cTreeViewItem> items_;
    std::vector<cTreeViewItem *> rowItems_; // those below no collapsed one, from the top down
    cRowLayout rows_;
    std::vector<cTreeViewItem *> attached_; // whose elements are children
    bool isUpdating_ = false;
    bool isStale_ = false;
    bool isPlacing_ = false;

    cTreeViewItem *current_ = nullptr;
    cTreeViewItem *highlighted_ = nullptr;
    cTreeItemElement::sColours lookBeforeHighlight_{};

    sMetrics metrics_;
    bool hasAutoWidth_ = true;
    const cPictureMap *pictures_ = nullptr;
    std::optional<uint32_t> highlightText_;
    std::optional<uint32_t> highlightBack_;
};

} // namespace tessaro
