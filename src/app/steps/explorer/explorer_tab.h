// The fourth step: what was found, to be looked at and ticked. Leads on with GoToCopyDefinition, while none
// of its jobs runs: the later steps use its ticks and file systems until it is shown again.
//
//   [Lost] [Available] [All]
//   +--------+--------------------+  +---------+
//   | tree   | list               |  | help or |
//   |        | [search        ] Q |  | preview |
//   +--------+--------------------+  +---------+
//   < path > of > the > folder
//
// It never reads the disk on the UI thread. A file system serves one thread at a time, so from the start of a
// listing or a search until its result is taken the explorer is busy, and ignores all that would begin
// something else. The window can be closed all the same.

#pragma once

#include "app/steps/common/scan_results.h"
#include "app/steps/common/wizard_step.h"
#include "app/steps/explorer/listing_job.h"
#include "scan/search/search_job.h"

namespace tessaro {

class cCtxPreviewWindow;
class cEditChild;
class cLinkElement;
class cNoFilesChild;
class cNVWExTree;
class cNVWFileListView;
class cNVWNaviBar;
class cSplitterChild;
class cStaticElement;

class cNVWExplorerTab : public cWizardStep {
public:
    explicit cNVWExplorerTab(cWizard &wizard);

    // The area's own file system, if it has one, and those that were found: none when there was no scan.
    void ShowResults(cScanResultList &results, sPartRecord &area);
    // The ticks, for the job that collects them.
    cCopySelectionSource &GetSelection() { return marks_; }
    bool IsBusy() const { return work_ != eWork::None; }

    void DropState() override;
    bool OnKeyDown(int key, platform::sModifiers held) override;

private:
    enum class eWork { None, Listing, Filling, Searching };

    // --- explorer_layout.cpp
    void OnInit() override;
    cChildElement *GetMainElement() const override;
    void OnResized() override;
    void BuildFileArea();
    void BuildSearchField(cChildElement &panel);
    void ShowFileArea(bool isShown);
    void ShowModeButtons(bool hasLostFiles, bool hasAvailableFiles);
    void ShowSelectAllButton(bool selects);
    void ShowWork();

    // --- explorer_tab.cpp
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    bool HandleButton(const cChildElement &button);
    void HandleTreeAction(const cChildAction &action);
    void HandleListAction(const cChildAction &action);
    bool CanAct() const { return IsVisible() && !IsBusy(); }
    void OnBack() override;
    bool CanCloseSelf() override;

    void ShowInPreview(const cFSObject *file);

    void ForgetTree();
    void RebuildTree(bool areNew);
    void ChooseFileNameEncoding();

    void SetWork(eWork work);
    void CarryOnWork();
    void StartListing(sNVWExNode &node);
    void OnListingFinished();
    void SayWhenListingTakesLong();
    std::optional<int> FindNote() const;
    bool LacksLastFiles() const;
    bool IsForOtherProgram() const;
    bool IsFoundByContent() const;
    void FillList();
    std::vector<sNVWExNode *> GetPath() const;
    void GoBack();

    void StartSearchFromQueryText();
    void OnSearchProgress();
    void OnSearchFinished();

    void OnListRowChecked(int item);
    void SetAllChecks(bool isChecked);
    bool MayForgetTicks();
    void ShowChecks(bool alsoInList);

    std::array<cNVWSelButton *, 3> modeButtons_{}; // by eViewMode
    cNoFilesChild *noFiles_ = nullptr;
    cSplitterChild *splitter_ = nullptr;
    cNVWExTree *tree_ = nullptr;
    cNVWFileListView *list_ = nullptr;
    cStaticElement *info_ = nullptr; // in place of a list without rows, or below one that may lack some
    cEditChild *searchField_ = nullptr;
    cLinkElement *searchLink_ = nullptr;
    cLinkElement *backLink_ = nullptr;
    cNVWNaviBar *naviBar_ = nullptr;
    cCtxPreviewWindow *preview_ = nullptr;
    cBottomCircButton *deselectAll_ = nullptr;
    cBottomCircButton *selectAll_ = nullptr;
    cBottomCircButton *encoding_ = nullptr;
    cBottomCircButton *close_ = nullptr;
    cNVWBtButton *next_ = nullptr;

    cScanResultList *results_ = nullptr;
    sPartRecord *area_ = nullptr;
    std::vector<std::unique_ptr<cVSearchRFS>> searchViews_;
    cCheckMarks marks_;
    sNVWExNode *listed_ = nullptr;
    std::deque<sNVWExNode *> history_; // the listed folder last

    eWork work_ = eWork::None;
    std::vector<sFileRow> comingRows_; // while the list is filled
    cAsyncLSJob listing_;
    std::chrono::steady_clock::time_point listingSince_{};
    cChildUpdaterJob ticker_; // while it lists
    cAsyncSearchJob search_;
};

} // namespace tessaro
