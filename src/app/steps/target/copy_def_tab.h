// The fifth step: where the files are to go. Leads on with GoToCopying, and keeps the list that it hands over
// until its state is dropped.

#pragma once

#include "app/steps/common/wizard_step.h"

namespace tessaro {

class cEditChild;
class cNVWCopyEnumeratorChild;
class cScrollableElement;
class cSelTargetGrid;
class cStaticElement;

class cNVWCopyDefTab : public cWizardStep {
public:
    explicit cNVWCopyDefTab(cWizard &wizard);
    ~cNVWCopyDefTab() override;

    // Collects what is ticked in the background, and then offers the places that can take it.
    void Activate(cCopySelectionSource &selection);
    void DropState() override;

    bool OnKeyDown(int key, platform::sModifiers held) override;

private:
    enum class eState { Idle, Collecting, NoData, Choosing };

    void OnInit() override;
    cChildElement *GetMainElement() const override;
    void BuildSummary();
    void BuildTargetPanel();
    void OnResized() override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    void OnBack() override;
    bool CanCloseSelf() override;

    void SetState(eState state);
    void ShowSelectionSummary();
    void RefreshTargets();
    void SelectTarget();
    void AcceptTarget();
    void ChooseOtherPlace();
    bool MayUse(cChildElement &asker, std::u16string_view folder) const;
    bool AcceptsTarget(std::u16string_view folder);
    // Where only the administrator may write.
    void OfferOwnFolder(_guardchar<char16_t> folder);
    void GoToCopying(std::u16string_view folder);

    cNVWSelButton *buildingLabel_ = nullptr;
    cNVWCopyEnumeratorChild *collector_ = nullptr;
    cChildElement *noData_ = nullptr;
    cScrollableElement *summaryArea_ = nullptr;
    cStaticElement *fileCount_ = nullptr;
    cStaticElement *totalSize_ = nullptr;
    cEditChild *folderName_ = nullptr;
    cSelTargetGrid *grid_ = nullptr;
    cStaticElement *status_ = nullptr;
    cBottomCircButton *refresh_ = nullptr;
    cBottomCircButton *otherPlace_ = nullptr;
    cBottomCircButton *close_ = nullptr;
    cNVWBtButton *start_ = nullptr;

    eState state_ = eState::Idle;
    sCopySelectionSummary summary_;
    cCopySelectionList chosen_;
};

} // namespace tessaro
