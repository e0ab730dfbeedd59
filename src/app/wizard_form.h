// The root of the wizard's window: holds the six steps, shows one at a time, and hands over between them.
//
// A step is shown and has asked for the focus before it is handed its work, so it may ask for the focus for
// one of its children. Only the partition step is handed its storage first, and says whether it is to be
// shown.

#pragma once

#include "app/steps/common/wizard_step.h"

namespace tessaro {

class cDiskSelectionTab;
class cPartSelectionTab;
class cNWVVolScanTab;
class cNVWExplorerTab;
class cNVWCopyDefTab;
class cNVWCopyingTab;

// Its scan looks for every kind of file system.
class cNVWizardForm : public cChildElement, public cWizard {
public:
    cNVWizardForm();
    ~cNVWizardForm() override;

    // Shows an error when the window has opened.
    void TellAtStart(std::u16string_view error) { error_ = error; }

    eStep GetCurrentStep() const { return current_; }
    // Once it is in a window.
    cWizardStep &GetStep(eStep step) const { return *steps_[size_t(step)]; }

    cQRNLStorageManager &GetStorageManager() const override { return *storages_; }
    std::u16string_view GetProductName() const override;
    bool IsForAllDisks() const override { return true; }
    std::u16string_view GetTitle() const;
    bool HasScanResults() const override;
    void DropStateAfter(eStep step) override;

    void ChooseStorage(sDiskRow &row, bool skipsScan) override;
    void OpenPartition(sPartRecord &record, bool skipsScan) override;
    void ScanArea(sPartRecord &area) override;
    void ShowScanResults() override;
    void GoToCopyDefinition() override;
    void GoToCopying(std::u16string_view targetFolder, cCopySelectionList &chosen) override;

    void ReturnToDisks() override;
    void ReturnToSelection() override;
    void ReturnToExplorer() override;

protected:
    virtual std::unique_ptr<cDiskSelectionTab> CreateDiskSelectionStep();
    virtual std::unique_ptr<cPartSelectionTab> CreatePartitionSelectionStep();
    virtual std::unique_ptr<cNWVVolScanTab> CreateScanStep();
    virtual std::unique_ptr<cNVWExplorerTab> CreateExplorerStep();
    virtual std::unique_ptr<cNVWCopyDefTab> CreateCopyDefinitionStep();
    virtual std::unique_ptr<cNVWCopyingTab> CreateCopyingStep();
    virtual void ActivateFirstStep();

private:
    friend int LaunchWizard(cQRNLStorageManager &storages, std::unique_ptr<cNVWizardForm> form);

    static constexpr int kHasError = 6; // to itself

    void OnInit() override { BuildChildren(); }
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    void BuildChildren();
    template <class Step> Step *AddStep(std::unique_ptr<Step> step);
    void ShowStep(eStep step);

    cQRNLStorageManager *storages_ = nullptr;
    _guardchar<char16_t> error_;
    std::vector<cWizardStep *> steps_;
    cDiskSelectionTab *disk_ = nullptr;
    cPartSelectionTab *partition_ = nullptr;
    cNWVVolScanTab *scan_ = nullptr;
    cNVWExplorerTab *explorer_ = nullptr;
    cNVWCopyDefTab *target_ = nullptr;
    cNVWCopyingTab *copying_ = nullptr;

    eStep current_ = eStep::Disk;
    bool isPartitionStepUsed_ = false;
    sPartRecord *area_ = nullptr; // that is scanned; belongs to the partition step or to a storage
};

// That of the program: its scan looks for the file systems of Windows.
class cTEWizardForm : public cNVWizardForm {
public:
    bool IsForAllDisks() const override { return false; }

private:
    std::unique_ptr<cNWVVolScanTab> CreateScanStep() override;
};

// Runs the form, or a cNVWizardForm, until its window closes. Answers 0, or cWizard::kLanguageChanged.
int LaunchWizard(cQRNLStorageManager &storages, std::unique_ptr<cNVWizardForm> form = nullptr);

} // namespace tessaro
