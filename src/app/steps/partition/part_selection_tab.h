// The second step: which part of the storage. Leads on with OpenPartition or ScanArea; the records that it
// hands over last until its state is dropped.

#pragma once

#include "app/steps/disk/selection_step.h"
#include "app/steps/partition/partition_list.h"

namespace tessaro {

class cBasicDiskInfoChild;
class cPartPropsVisTab;
class cPartsBarChild;

class cPartSelectionTab : public cSelectionStep {
public:
    explicit cPartSelectionTab(cWizard &wizard);

    // True when the step is to be shown. False when there is only one thing to choose: then it has called
    // OpenPartition, or the person has said no.
    bool ShowStorage(sDiskRow &row, bool skipsScan);
    // The person came back to it.
    void Reset() { ReloadSettings(); }
    void DropState() override;

    bool OnKeyDown(int key, platform::sModifiers held) override;

private:
    void OnInit() override;
    cChildElement *GetMainElement() const override;
    void OnResized() override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    void OnBack() override;

    void BuildPartitionList(sDiskRow &row);
    // Null when the bar has no such segment.
    sPartRecord *RecordOf(int segment) const;
    void Select(int segment);
    void Open(sPartRecord *record);
    void ConfirmAndOpenPartition(sPartRecord &record, bool skipsScan);

    std::optional<cPartitionList> partitions_;
    sPartRecord wholeStorage_;
    sPartRecord *selected_ = nullptr;

    cBasicDiskInfoChild *storagePanel_ = nullptr;
    cPartsBarChild *bar_ = nullptr;
    cPartPropsVisTab *properties_ = nullptr;
    cChildElement *ignore_ = nullptr;
    cChildElement *start_ = nullptr;
};

} // namespace tessaro
