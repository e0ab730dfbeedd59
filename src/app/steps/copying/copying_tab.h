// The last step: copies the datasets one after the other, and tells how that went.

#pragma once

#include "app/steps/common/wizard_step.h"
#include "platform/folders.h"

namespace tessaro {

class cNVWCopyChild;

class cNVWCopyingTab : public cWizardStep {
public:
    explicit cNVWCopyingTab(cWizard &wizard);

    // Into the folder, or into a numbered one inside it for each dataset when there are several.
    void StartCopying(std::u16string_view targetFolder, cCopySelectionList &chosen);
    void DropState() override;

private:
    // What follows the dataset that is being copied.
    enum class eAfterwards { NextDataset, End, Back };

    void OnInit() override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    void OnBack() override;
    bool CanCloseSelf() override;

    bool StartDataset(size_t index);
    void GoOn();
    void SetRunning(bool isRunning);
    bool AskToStop(int question, eAfterwards afterwards);
    bool MayWrite(cChildElement &asker, std::u16string_view path) const;
    void SaveHtmlLog();

    cNVWCopyChild *copy_ = nullptr;
    cBottomCircButton *saveLog_ = nullptr;
    cBottomCircButton *goToData_ = nullptr;
    cNVWBtButton *finish_ = nullptr;

    const cCopySelectionList *chosen_ = nullptr;
    _guardchar<char16_t> targetFolder_;
    platform::cFolder heldFolder_; // while the datasets are copied
    bool isRunning_ = false;
    size_t nextDataset_ = 0;
    eAfterwards afterwards_ = eAfterwards::NextDataset;
};

} // namespace tessaro
