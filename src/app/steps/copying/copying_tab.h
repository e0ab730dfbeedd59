// The last step: copies the datasets one after the other, and tells how that went.

#pragma once

#include "app/steps/common/wizard_step.h"
#include "copyout/job/copy_task.h"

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
    cChildElement *GetMainElement() const override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    void OnBack() override;
    bool CanCloseSelf() override;

    _guardchar<char16_t> FolderOf(size_t dataset) const;
    bool StartDataset(size_t index);
    void OnDatasetEnded();
    _guardchar<char16_t> MoveTo(std::u16string_view folder);
    void ShowEnd();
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
    sCopySeries series_;
    std::optional<int> whyIncomplete_; // the text of the title; nothing when all is there
    uint64_t filesThere_ = 0;
    bool hasWholeData_ = true;
    bool isRunning_ = false;
    size_t nextDataset_ = 0;
    int placeLine_ = 0; // tells where the current dataset goes
    eAfterwards afterwards_ = eAfterwards::NextDataset;
};

} // namespace tessaro
