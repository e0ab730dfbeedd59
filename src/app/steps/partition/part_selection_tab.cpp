/*
 * Lets the person choose a partition, or the whole storage, and hands its record to the wizard.
 * ShowStorage builds the list and fills the panels, unless a single partition can be opened right
 * away. HandleAction then leads presses to Select and Open. The bar's segment numbers serve as
 * indices into the records of partitions_, and selected_ points to one of these, so both depend on
 * that list staying as it is.
 */
#include "app/steps/partition/part_selection_tab.h"

#include "app/steps/disk/storage_facts.h"
#include "app/steps/partition/info_panels.h"
#include "app/widgets/wizard_message.h"
#include "base/text/format.h"

#include <algorithm>

namespace tessaro {
namespace {

enum eText {
    kSettings = 4,
    kStart = 6,
    kIgnore,
    kWrongSize,
    kTerabytes,
    kOpenComponent,
    kClose,
    kSkipScan,
    kOpenEncrypted
};

// Old USB bridges count sectors in 32 bits, and show a larger disk cut off or wrapped around.
bool IsCutBy32Bits(const cBaseIO &io)
{
    // The limit is 4294967296 sectors. A disk reporting 5860533168 that wraps around shows
    // 1565565872, and one cut off shows at most the limit itself; both are caught.
    constexpr int64_t kMost = int64_t{1} << 32;
    return io.GetReportedBlockCount() > kMost && io.GetBlockCount() <= kMost;
}

} // namespace

cPartSelectionTab::cPartSelectionTab(cWizard &wizard) : cSelectionStep(wizard, eStep::Partition) {}

// --- The layout

void cPartSelectionTab::OnInit()
{
    cSelectionStep::OnInit();
    storagePanel_ = &GetBody().AddChild(std::make_unique<cBasicDiskInfoChild>());
    bar_ = &GetBody().AddChild(std::make_unique<cPartsBarChild>());
    properties_ = &GetBody().AddChild(std::make_unique<cPartPropsVisTab>());
    AddSkipScanBox(LangText(kSkipScan), 40);
    AddSettings(LangText(kSettings));
    ignore_ = &AddFooterButton(eRoundPicture::Wand, LangText(kIgnore));
    AddCloseButton(LangText(kClose));
    start_ = &AddMainButton(LangText(kStart));
    // Stays disabled until Select finds a record.
    start_->Disable();
    // Earlier calls returned without placing anything while the panels did not exist.
    OnResized();
}

// On a low screen the free space between the panels goes first.
void cPartSelectionTab::OnResized()
{
    constexpr int kWantedHeight = 460;
    cSelectionStep::OnResized();
    // This panel is made last of the three, so once it exists the other two do as well.
    if (!properties_)
        return;
    int missing = std::max(kWantedHeight - GetBody().GetHeight(), 0);
    // Each call takes what it can from the missing height, so the order of the calls decides what
    // shrinks first. With a body of 420, 40 are missing: the storage panel without a warning drops
    // from 155 to 115 and covers it all, which puts the bar at 160 and the properties at 260.
    const auto shrunk = [&missing](int wanted, int least) {
        const int taken = std::min(missing, wanted - least);
        missing -= taken;
        return wanted - taken;
    };
    const int storage = shrunk(155, storagePanel_->HasWarning() ? 126 : 90);
    const int top = shrunk(40, 6);
    const int bar = top + storage + 5;
    const int properties = bar + 80 + shrunk(20, 0);
    storagePanel_->SetPlace({40, top, -370, storage});
    bar_->SetPlace({40, bar, -370, 80});
    properties_->SetPlace({40, properties, -370, -properties - 37});
}

// --- The storage

void cPartSelectionTab::BuildPartitionList(sDiskRow &row)
{
    cBaseIO &io = *row.storage;
    std::list<sStorage> &storages = GetWizard().GetStorageManager().GetStorages();
    // Found by the address of its device. A storage that the manager does not list gets a null
    // tree.
    const auto storage = std::ranges::find(storages, &io, [](const sStorage &one) { return one.io.get(); });
    partitions_.emplace(io, storage == storages.end() ? nullptr : &storage->tree);
    // The area that the ignore button scans, from block 0 to the last one, whichever partition is
    // selected.
    wholeStorage_ = sPartRecord(io, 0, static_cast<uint64_t>(io.GetBlockCount()));
    wholeStorage_.SetExtension(std::make_unique<cPartitionsWithin>(partitions_->GetRecords()));

    // The row belongs to the caller and may still hold the warning of an earlier visit.
    row.sizeWarning.clear();
    if (IsCutBy32Bits(io))
        row.sizeWarning = FormatWideText(
            LangText(kWrongSize), row.sizeText,
            FormatTerabytes(static_cast<uint64_t>(io.GetReportedBlockCount()), LangText(kTerabytes)));
}

bool cPartSelectionTab::ShowStorage(sDiskRow &row, bool skipsScan)
{
    BuildPartitionList(row);
    const std::vector<sPartRecord *> &records = partitions_->GetRecords();
    // With one partition that lies within the storage there is nothing to choose. The result is
    // false even if the person then declines to open it.
    if (records.size() == 1 && !partitions_->ReachesBeyondEnd()) {
        ConfirmAndOpenPartition(*records.front(), skipsScan);
        return false;
    }
    storagePanel_->SetRow(row);
    // Has to follow SetRow, because a warning raises the least height of the storage panel from 90
    // to 126.
    OnResized();
    bar_->SetPartitions(records);
    SetSkipsScan(skipsScan);
    ShowHelp();
    return true;
}

void cPartSelectionTab::DropState()
{
    // Comes first, so that selected_ does not outlive the records it points into.
    Select(cPartsBarChild::kNoSegment);
    bar_->SetPartitions({});
    storagePanel_->SetRow({});
    partitions_.reset();
    wholeStorage_ = {};
}

// --- Choosing a partition

sPartRecord *cPartSelectionTab::RecordOf(int segment) const
{
    // Checked against the bar, so its segments must match the records in number and order.
    const bool exists = segment >= 0 && segment < std::ssize(bar_->GetSegments());
    return exists ? partitions_->GetRecords()[size_t(segment)] : nullptr;
}

void cPartSelectionTab::Select(int segment)
{
    selected_ = RecordOf(segment);
    start_->Enable(selected_ != nullptr);
    if (selected_)
        properties_->SetSegment(bar_->GetSegments()[size_t(segment)], *selected_);
    else
        properties_->Clear();
}

void cPartSelectionTab::Open(sPartRecord *record)
{
    if (record)
        ConfirmAndOpenPartition(*record, SkipsScan());
}

void cPartSelectionTab::ConfirmAndOpenPartition(sPartRecord &record, bool skipsScan)
{
    // A partition that is both encrypted and part of an array brings up both questions, and one
    // refusal is enough to stop.
    const std::u16string_view encryption = GetEncryption(record);
    if (!encryption.empty() &&
        !AskWizardQuestion(*this, FormatWideText(LangText(kOpenEncrypted), encryption)))
        return;
    if (!IsArrayComponent(record) || AskWizardQuestion(*this, LangText(kOpenComponent)))
        GetWizard().OpenPartition(record, skipsScan);
}

void cPartSelectionTab::OnBack() { GetWizard().ReturnToDisks(); }

cChildElement *cPartSelectionTab::GetMainElement() const { return bar_; }

bool cPartSelectionTab::HandleAction(cChildElement &origin, cChildAction &action)
{
    // A second press may have waited behind one that led to another step, which uses the records now.
    const auto is = [&](const cChildElement *element, int kind) {
        return &origin == element && action.kind == kind && IsVisible();
    };
    // Called only after the kind has been matched, as the cast is valid for the bar's own actions
    // alone.
    const auto segment = [&] {
        return static_cast<const cPartsBarChild::cPartSelectAction &>(action).segment;
    };
    if (is(bar_, cPartsBarChild::kSelected))
        Select(segment());
    else if (is(bar_, cPartsBarChild::kActivated))
        Open(RecordOf(segment()));
    else if (is(start_, kPressed))
        Open(selected_);
    else if (is(ignore_, kPressed))
        GetWizard().ScanArea(wholeStorage_);
    else
        return cSelectionStep::HandleAction(origin, action);
    return true;
}

bool cPartSelectionTab::OnKeyDown(int key, platform::sModifiers held)
{
    // This is F4, as the function keys are numbered in sequence.
    if (key == platform::kKeyF1 + 3)
        bar_->RequestFocus();
    else if (key == platform::kKeyBackspace)
        GetBackButton()->PostAction();
    else
        return cSelectionStep::OnKeyDown(key, held);
    return true;
}

} // namespace tessaro
