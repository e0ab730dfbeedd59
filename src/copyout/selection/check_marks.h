// What a person has ticked. The explorer only shows this, and the copy takes exactly this.
//
// There is a node for each folder that has been listed or seen in a listing. Its state counts for everything
// in the folder, except files that were set one by one and folders that have a node of their own. A ticked
// folder stays ticked when something in it is left out; an unticked one with ticks below it is Partly.

#pragma once

#include "base/containers/item_tree.h"
#include "copyout/selection/check_filter.h"
#include "copyout/selection/copy_selection.h"

namespace tessaro {

enum class eCheckState { Unchecked, Checked, Partly };

class sNVWExNode : public cTreeItem<sNVWExNode> {
public:
    // Of a root it has no more than the id, the file system and the name that people see.
    const cFSObject &GetFolder() const { return folder_; }
    eCheckState GetState() const { return state_; }
    // Of an entry of this folder. A folder that is ticked in part is not.
    bool IsChecked(const sEntryKey &entry) const;
    // Null for an entry that has no node.
    sNVWExNode *FindChild(const sEntryKey &entry) const;

private:
    friend class cCheckMarks;

    cFSObject folder_;
    eCheckState state_ = eCheckState::Unchecked;
    std::unordered_map<sEntryKey, bool, sEntryKey::sHash> overrides_; // files
    std::unordered_map<sEntryKey, sNVWExNode *, sEntryKey::sHash> childrenByKey_;
    size_t markedBelow_ = 0; // ticked overrides, and children that are not Unchecked
};

class cCheckMarks : public cCopySelectionSource {
public:
    // What is out of view is not copied, ticked or not.
    cDelObjInfoProvider view;

    // --- The nodes

    // The file system must outlive the node.
    sNVWExNode &AddRoot(cVFS &fileSystem, std::u16string_view name);
    // For a folder as its parent lists it; ticked when the parent is.
    sNVWExNode &AddFolder(sNVWExNode &parent, const cFSObject &folder);
    // For a file system whose names have changed: only a tick of the whole stays.
    void ForgetBelowRoot(sNVWExNode &root);
    void Clear() { nodes_.Clear(); }
    const std::vector<cItemPtr<sNVWExNode>> &GetRoots() const { return nodes_.GetItems(); }

    // --- The ticks

    // With all below it. Only the folder's own files that were set one by one keep that when it is ticked.
    void SetTreeCheck(sNVWExNode &node, bool isChecked);
    // A file or a folder in the node's listing. Nothing changes when it shows that state already.
    void SetEntryCheck(sNVWExNode &node, const sEntryKey &entry, bool isChecked);
    void SetAllChecks(bool isChecked);
    bool IsAnythingChecked() const;

    void Collect(cCopySelectionList &list, sCopySelectionSummary &summary) override;

private:
    static void SetState(sNVWExNode &node, eCheckState state);
    static void UpdatePartialUpwards(sNVWExNode *node);
    static cCheckStateMap MakeStateMap(const sNVWExNode &root);

    cItemTree<sNVWExNode> nodes_;
};

} // namespace tessaro
