#include "app/steps/explorer/folder_tree.h"

#include "app/steps/explorer/explorer_look.h"
#include "gui/look/wizard_look.h"

namespace tessaro {
namespace {

// In the order of eRootPicture.
constexpr std::pair<eArt, uint32_t> kRootLooks[] = {
    {eArt::RootOwn, 0x817369},      {eArt::RootGood, 0x0A8015}, {eArt::RootFair, 0x30A2C4},
    {eArt::RootDoubtful, 0x288DEC}, {eArt::RootPoor, 0x5956CF}, {eArt::RootRaw, 0x860C89},
    {eArt::RootSearch, 0x5A6971},
};

// A folder with its box. Ticking it does not open it, so that it costs the disk nothing.
class cNVWExTreeItemElement : public cTreeItemElement {
public:
    explicit cNVWExTreeItemElement(const sNVWExNode &node) : node_(node) {}

    void FocusAtPoint(sPoint at, platform::sModifiers held) override
    {
        if (!IsOnBox(at))
            cTreeItemElement::FocusAtPoint(at, held);
    }

private:
    bool IsOnBox(sPoint at) const { return at.x < GetPicture()->GetWidth() + 5; }

    cPictureRef GetPicture() const override
    {
        constexpr eArt kBoxes[] = {eArt::TickEmpty, eArt::Tick, eArt::TickPartly};
        return GetArtwork(kBoxes[size_t(node_.GetState())]);
    }

    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown, platform::sModifiers) override
    {
        if (button == platform::eMouseButton::Left && isDown && IsOnBox(at))
            PostActionKind(cNVWExTree::kItemChecked);
    }

    void OnDoubleClick(sPoint at) override
    {
        if (!IsOnBox(at))
            cTreeItemElement::OnDoubleClick(at);
    }

    bool OnKeyDown(int key, platform::sModifiers held) override
    {
        if (key != platform::kKeySpace)
            return cTreeItemElement::OnKeyDown(key, held);
        return PostActionKind(cNVWExTree::kItemChecked);
    }

    const sNVWExNode &node_;
};

} // namespace

cNVWExTree::cNVWExTree()
{
    for (int i = 0; i < std::ssize(kRootLooks); ++i)
        rootPictures_.Set(i, GetArtwork(kRootLooks[i].first));
    SetPictureList(&rootPictures_);
    SetBackColour(palette::kBody);
    SetFrameColour(palette::kBody);
    SetMetrics({.indent = 8, .itemSpacing = 2, .itemPadding = 4, .expanderWidth = 14});
    SetHighlightColours(std::nullopt, palette::kSelectedRow);
}

void cNVWExTree::AddRoot(sNVWExNode &node, eRootPicture picture)
{
    AddItem(node, int(picture), kRootLooks[size_t(picture)].second);
}

void cNVWExTree::AddFolder(sNVWExNode &node, bool isLost)
{
    AddItem(node, -1, isLost ? palette::kLostName : palette::kName);
}

void cNVWExTree::AddItem(sNVWExNode &node, int picture, uint32_t colour)
{
    auto item = std::make_unique<cTreeViewItem>(node.GetFolder().name, picture);
    item->textColour = colour;
    item->data = &node;
    itemsByNode_[&node] =
        &InsertItem(node.GetParent() ? &ItemOf(*node.GetParent()) : nullptr, std::move(item));
}

void cNVWExTree::RemoveBelow(const sNVWExNode &root)
{
    DeleteChildItems(&ItemOf(root));
    std::erase_if(itemsByNode_, [&root](const auto &entry) {
        const sNVWExNode &node = *entry.first;
        return &node != &root && node.GetFolder().fileSystem == root.GetFolder().fileSystem;
    });
}

void cNVWExTree::RemoveAll()
{
    ClearItems();
    itemsByNode_.clear();
}

std::unique_ptr<cTreeItemElement> cNVWExTree::CreateLabelElement(cTreeViewItem &item)
{
    if (item.GetParent())
        return std::make_unique<cNVWExTreeItemElement>(NodeOf(item));
    return cTreeViewChild::CreateLabelElement(item);
}

void cNVWExTree::OnLabelCreated(cTreeViewItem &item, cTreeItemElement &label)
{
    label.SetFont(item.GetParent() ? GetWizardSmallFont() : GetWizardSmallBoldFont());
    label.SetHoverColours({palette::kName, palette::kHoveredRow, palette::kHoveredRow});
    label.SetSelectedColours({palette::kName, palette::kSelectedRow, palette::kSelectedRow});
}

bool cNVWExTree::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (cTreeViewItem *item = action.kind == kItemChecked ? FindItemOfLabel(origin) : nullptr)
        return PostAction(std::make_shared<cTreeItemAction>(kItemChecked, *item));
    return cTreeViewChild::HandleAction(origin, action);
}

} // namespace tessaro
