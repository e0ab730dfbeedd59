#include "copyout/selection/check_marks.h"

#include "copyout/selection/selection_summary.h"
#include "fs/core/vfs.h"

namespace tessaro {
namespace {

using enum eCheckState;
using eChosen = cFileCopyFilter::eChosen;

// The node itself, then all below it.
template <class Node> std::vector<Node *> SubtreeOf(Node &top)
{
    std::vector<Node *> nodes{&top};
    for (size_t i = 0; i < nodes.size(); ++i) {
        for (const auto &child : nodes[i]->GetChildren())
            nodes.push_back(child.get());
    }
    return nodes;
}

eChosen ChoiceOf(eCheckState state)
{
    return state == Checked ? eChosen::Whole : state == Partly ? eChosen::OneByOne : eChosen::No;
}

} // namespace

bool sNVWExNode::IsChecked(const sEntryKey &entry) const
{
    if (const sNVWExNode *child = FindChild(entry))
        return child->state_ == Checked;
    const auto own = overrides_.find(entry);
    return own != overrides_.end() ? own->second : state_ == Checked;
}

sNVWExNode *sNVWExNode::FindChild(const sEntryKey &entry) const
{
    const auto found = childrenByKey_.find(entry);
    return found == childrenByKey_.end() ? nullptr : found->second;
}

// --- The nodes

sNVWExNode &cCheckMarks::AddRoot(cVFS &fileSystem, std::u16string_view name)
{
    sNVWExNode &root = nodes_.InsertItem(nullptr, std::make_unique<sNVWExNode>());
    root.folder_.kind = eFsObject::Folder;
    root.folder_.id = fileSystem.GetRootId();
    root.folder_.name = name;
    root.folder_.fileSystem = &fileSystem;
    return root;
}

sNVWExNode &cCheckMarks::AddFolder(sNVWExNode &parent, const cFSObject &folder)
{
    sNVWExNode &node = nodes_.InsertItem(&parent, std::make_unique<sNVWExNode>());
    node.folder_ = folder;
    parent.childrenByKey_[sEntryKey(folder)] = &node;
    SetState(node, parent.state_ == Checked ? Checked : Unchecked);
    return node;
}

void cCheckMarks::ForgetBelowRoot(sNVWExNode &root)
{
    root.DeleteChildren();
    root.childrenByKey_.clear();
    root.overrides_.clear();
    root.markedBelow_ = 0;
    UpdatePartialUpwards(&root);
}

// --- The ticks

void cCheckMarks::SetState(sNVWExNode &node, eCheckState state)
{
    if (sNVWExNode *parent = node.GetParent())
        parent->markedBelow_ += size_t{state != Unchecked} - size_t{node.state_ != Unchecked};
    node.state_ = state;
}

void cCheckMarks::UpdatePartialUpwards(sNVWExNode *node)
{
    for (; node && node->state_ != Checked; node = node->GetParent())
        SetState(*node, node->markedBelow_ > 0 ? Partly : Unchecked);
}

void cCheckMarks::SetTreeCheck(sNVWExNode &node, bool isChecked)
{
    for (sNVWExNode *below : SubtreeOf(node)) {
        SetState(*below, isChecked ? Checked : Unchecked);
        if (below == &node && isChecked)
            continue;
        for (const auto &[file, isFileChecked] : std::exchange(below->overrides_, {}))
            below->markedBelow_ -= isFileChecked;
    }
    UpdatePartialUpwards(node.GetParent());
}

void cCheckMarks::SetEntryCheck(sNVWExNode &node, const sEntryKey &entry, bool isChecked)
{
    if (node.IsChecked(entry) == isChecked)
        return;
    if (sNVWExNode *child = node.FindChild(entry))
        return SetTreeCheck(*child, isChecked);
    bool &own = node.overrides_[entry];
    node.markedBelow_ += size_t{isChecked} - size_t{own};
    own = isChecked;
    UpdatePartialUpwards(&node);
}

void cCheckMarks::SetAllChecks(bool isChecked)
{
    for (const auto &root : GetRoots()) {
        SetTreeCheck(*root, false);
        SetTreeCheck(*root, isChecked);
    }
}

bool cCheckMarks::IsAnythingChecked() const
{
    return std::ranges::any_of(GetRoots(), [](const auto &root) { return root->state_ != Unchecked; });
}

// --- For the copy

// A folder that stands in two places, by a link or by damage, has a node in each, but the copy cannot tell
// them apart. What is ticked in either is copied.
cCheckStateMap cCheckMarks::MakeStateMap(const sNVWExNode &root)
{
    std::unordered_map<uint64_t, std::vector<const sNVWExNode *>> nodesById;
    for (const sNVWExNode *node : SubtreeOf(root))
        nodesById[node->folder_.id].push_back(node);

    cCheckStateMap states;
    for (const auto &[id, twins] : nodesById) {
        eChosen chosen = eChosen::No;
        for (const sNVWExNode *node : twins)
            chosen = std::max(chosen, ChoiceOf(node->state_));
        for (const sNVWExNode *node : twins) {
            states[sEntryKey(node->folder_)] = chosen;
            for (const auto &[file, unused] : node->overrides_) {
                const auto hasIt = [&](const sNVWExNode *twin) { return twin->IsChecked(file); };
                states[file] = std::ranges::any_of(twins, hasIt) ? eChosen::Whole : eChosen::No;
            }
        }
    }
    return states;
}

void cCheckMarks::Collect(cCopySelectionList &list, sCopySelectionSummary &summary)
{
    for (const auto &root : GetRoots()) {
        if (root->state_ == Unchecked || cJob::IsCurrentStopRequested())
            continue;
        sCopyDataset dataset{root->folder_.fileSystem, root->folder_.name,
                             std::make_unique<cCBDFileCopyFilter>(MakeStateMap(*root), view)};
        AddToSummary(dataset, summary);
        if (dataset.fileCount > 0)
            list.push_back(std::move(dataset));
    }
}

} // namespace tessaro
