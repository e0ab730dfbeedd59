// The hex viewer, as a window embeds it. It reads its data source and never writes to it.
//
//   +--------------------------------------------+
//   | (o) (o) (o) (o) ...                        |   the commands: see the table in hex_commands.cpp
//   +-----------------------------+--------------+
//   | cHexViewChild               | properties,  |
//   |                             | marks or     |
//   | [ progress, while busy    ] | segments     |
//   +-----------------------------+--------------+
//   | position  selection  length  code page     |
//   +--------------------------------------------+
//
// Searching and saving run in jobs on clones of the source. Meanwhile it is busy, and Escape stops them.

#pragma once

#include "viewers/hex/forms/save_forms.h"
#include "viewers/hex/hex_clipboard.h"
#include "viewers/hex/jobs/pattern_search.h"
#include "viewers/hex/jobs/update_status_job.h"
#include "viewers/hex/panels/segment_panel.h"
#include "viewers/templates/struct_binder.h"

namespace tessaro {

class cHexPropertySheet;
class cPanStatusChild;
class cPosManagerPanel;
class cSplitterChild;

struct sHexViewOptions {
    bool showModifyCommand = false;
    bool showSidePane = true; // at first
    bool showSaveCommands = true;
    bool showGoToParent = false;
    bool showGoToResult = false;
    int bottomBandHeight = 42; // an empty band in colour
    double toolbarScale = 1;
    double statusScale = 1;
};

class cHexViewROCtl : public cChildElement, private cRawDataCacheFilter {
public:
    // What it posts, for a host that has a use for it.
    static constexpr int kSearchEnded = 6;
    static constexpr int kModifyWanted = 7;
    static constexpr int kParentWanted = 12;
    static constexpr int kSaveSegmentsWanted = 13; // cSaveFragsRequest
    static constexpr int kResultWanted = 14;
    using cSaveFragsRequest = cRangeManagerPanel::cSaveRequest;

    explicit cHexViewROCtl(const sHexViewOptions &options = {});

    // In place of the one that it had; false for null. It is divided into blocks unless their size is 0.
    bool SetDataSource(std::unique_ptr<cRawGridDataProvider> source, int64_t blockSize = 0);
    // What the data is read from, so that nothing is saved there unawares. Borrowed.
    void SetSourcePartition(const sPartRecord *source);
    // In the side pane.
    void ShowSegments(cHexSegments segments, std::shared_ptr<cSegmentListObject> list = {});

    bool IsBusy() const { return finder_->IsVisible() || saver_->IsVisible(); }
    cHexViewChild &GetGrid() const { return *grid_; }

    bool KeyDown(int key, platform::sModifiers held) override;

protected:
    void OnInit() override;
    void OnFocusChanged(eFocusReason, platform::sModifiers) override { FocusGrid(); }
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const override { return "wyhex::hv"; }

private:
    static constexpr int kStructuresAssigned = 8; // this and the next to itself
    static constexpr int kStatusDue = 9;

    enum class eNeed;
    struct sCommand;
    static std::span<const sCommand> GetCommands();

    void OnBlockLoaded(int64_t start, cByteView bytes) override;
    void OnBytesLate() override;
    bool HandleGridAction(const cChildAction &action);
    bool HandlePanelAction(const cChildElement &origin, const cChildAction &action);
    void ChooseCodePage(int index);
    void ShowSegment(sHexSegment segment);
    void UpdateStatus();
    // After structures came or went, or the bytes may be other ones.
    void UpdateAll();
    void ShowInSidePane(cChildElement &view, bool keepsOpen);
    void OpenSidePane(bool isOpen);
    void ShowProgress(cChildElement &progress);
    void HideProgress(cChildElement &progress);

    void AddButtons();
    void UpdateCommands();
    bool IsPresent(const sCommand &command) const;
    bool Has(eNeed need) const;
    void Run(const sCommand &command);
    void RunButton(const cAppBarChild::cAppBarAction &pressed);
    void RunRequest(int request);

    void FocusGrid();
    void Refresh();
    void ToggleInspector();
    void ShowPositions(bool keepsOpen);
    void GoToLocation(int step);
    void GoTo(std::optional<uint64_t> preset = {});
    void FollowLink(bool isBigEndian);
    std::optional<int64_t> FindStepTarget(int direction) const;
    void SelectRange();
    void ChooseStructure();
    void BindCurrentStructure();
    void UnbindStructureAtCursor();
    void Find();
    void FindNext();
    void StartSearch(int64_t first, int64_t end);
    void OnSearchEnded(const cFindPatternChild::cFoundPatAction &found);
    void Save(std::optional<sSaveOrder> (*ask)(cChildElement &, const sSavedData &));
    void OnSaveEnded();

    const sHexViewOptions options_;
    cAppBarChild *toolbar_;
    cSplitterChild *splitter_;
    cHexViewChild *grid_;
    cFindPatternChild *finder_;
    cBoundDataSaver *saver_;
    cHexPropertySheet *sheet_;
    cPosManagerPanel *marks_;
    cRangeManagerPanel *segments_;
    cPanStatusChild *status_;

    const sPartRecord *sourcePartition_ = nullptr;
    bool areBytesLate_ = false;
    int64_t step_ = 0; // of the last go-to, if that counted from the cursor
    sHexSearchRecord search_;
    std::optional<cStructBinder> binder_; // as soon as there is a grid
    cStructPtr currentStructure_;
    cUpdateStatusJob statusJob_{*this, kStatusDue};
};

} // namespace tessaro
