// The file systems and their folders, as far as they have been listed. It shows the nodes of the check marks,
// which must outlive their items.

#pragma once

#include "app/steps/explorer/result_roots.h"
#include "copyout/selection/check_marks.h"
#include "gui/views/tree/tree_view_child.h"

namespace tessaro {

class cNVWExTree : public cTreeViewChild {
public:
    static constexpr int kItemChecked = 10; // cTreeItemAction: the person wants its tick changed

    cNVWExTree();

    void AddRoot(sNVWExNode &node, eRootPicture picture);
    // Last below its parent.
    void AddFolder(sNVWExNode &node, bool isLost);
    void RemoveBelow(const sNVWExNode &root);
    void RemoveAll();

    static sNVWExNode &NodeOf(const cTreeViewItem &item) { return *static_cast<sNVWExNode *>(item.data); }
    cTreeViewItem &ItemOf(const sNVWExNode &node) const { return *itemsByNode_.at(&node); }

private:
    void AddItem(sNVWExNode &node, int picture, uint32_t colour);

    std::unique_ptr<cTreeItemElement> CreateLabelElement(cTreeViewItem &item) override;
    void OnLabelCreated(cTreeViewItem &item, cTreeItemElement &label) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    cPictureMap rootPictures_;
    std::unordered_map<const sNVWExNode *, cTreeViewItem *> itemsByNode_;
};

} // namespace tessaro
