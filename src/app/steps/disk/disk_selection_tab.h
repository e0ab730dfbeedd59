// The first step: which storage held the files. Leads on with ChooseStorage, and keeps the row that it hands
// over until the next refresh.

#pragma once

#include "app/steps/disk/selection_step.h"

#include <array>
#include <chrono>

namespace tessaro {

class cDisksListRefreshChild;
class cSelDiskGrid;
class cStaticElement;

class cDiskSelectionTab : public cSelectionStep {
public:
    explicit cDiskSelectionTab(cWizard &wizard);

    // Looks for storages, after DropStateAfter(eStep::Disk). Called when the wizard starts, which has asked
    // for the rights to read them.
    void Activate(bool mayAskForRights = false);
    // The person came back to it.
    void Reset();
    void DropState() override;
    // See cAnimatedJobChild::StartWork.
    void SetLeastRefreshTime(std::chrono::milliseconds time) { leastRefreshTime_ = time; }

    bool OnKeyDown(int key, platform::sModifiers held) override;

private:
    struct sGroup {
        cNVWSelButton *tab = nullptr;
        std::vector<sDiskRow> rows; // the tab is shown when there are any
    };

    void OnInit() override;
    cChildElement *GetMainElement() const override;
    void OnResized() override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    void BuildHeader();
    void BuildBody();
    void LayOutTabs();

    void SayWait(std::u16string_view text);
    void ShowBusy(bool isBusy);
    void RebuildDiskLists();
    void ShowGroup(sGroup &group);
    void ShowNextGroup(bool isForward);
    void SelectDisk();
    bool MayWrite(cChildElement &asker, std::u16string_view path) const;

    std::chrono::milliseconds leastRefreshTime_{2600};
    std::array<sGroup, 4> groups_; // by eDiskGroup
    cNVWSelButton *waitLabel_ = nullptr;
    cDisksListRefreshChild *refresh_ = nullptr;
    std::array<cChildElement *, 3> whyEmpty_{}; // by eWhyEmpty
    cStaticElement *closedHint_ = nullptr;
    cSelDiskGrid *grid_ = nullptr;
    cChildElement *language_ = nullptr; // null without a choice
    cChildElement *refreshButton_ = nullptr;
    cChildElement *continue_ = nullptr;
};

} // namespace tessaro
