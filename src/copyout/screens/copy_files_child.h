// The panel that runs a copy and shows it.
//
//   Processing /home/anna/Found/letter.doc...        status
//   +------------------------------------------+
//   | failures, clashes of names, the summary  |     list
//   +------------------------------------------+
//   [=========                                 ]     meter
//   Save report  Abort  Pause  Hold  Skip file       tool bar
//
// It is the owner of its job. What the job tells becomes an action for the UI thread, and what it asks a sent
// one, whose wait a stop ends. The UI thread waits for the job only in StopCopying.

#pragma once

#include "copyout/job/copy_files_job.h"
#include "copyout/screens/copy_dialogs.h"
#include "gui/controls/panels/panel_child.h"

namespace tessaro {

class cCopyMeter;
class cSimpleListViewElement;
class cStaticElement;
class cToolBarChild;

class cBaseCopyFilesChild : public cPanelChild, private cCopyFilesJobOwner {
public:
    // What it posts.
    static constexpr int kStarted = 7;
    static constexpr int kCloseRequested = 8; // it has ended with nothing to read, or the person is done
    static constexpr int kFinished = 9;       // with lines in the list
    static constexpr int kQuestionFollows = 11;
    static constexpr int kPathComplete = 16; // cFileUserPathCompleteAction, after an end with nothing to read

    struct cFileUserPathCompleteAction : cChildAction {
        explicit cFileUserPathCompleteAction(_guardchar<char16_t> complete)
            : cChildAction(kPathComplete), path(std::move(complete))
        {
        }
        const _guardchar<char16_t> path;
    };

    enum eButton { kSaveReport = 1, kAbort, kPause, kHold, kSkipFile };
    enum class eLine { Success, Failure, Conflict }; // the picture of a line in the list

    cBaseCopyFilesChild();
    ~cBaseCopyFilesChild() override;

    // Once it is in a window. The settings decide on clashes of names, the total and the summary; but with
    // `quietReplace` and no options, files in the way are replaced without a word. False without sources or
    // target. The filter has to outlive the copy.
    bool StartCopy(std::vector<cFSObject> sources, std::u16string_view target, cFileCopyFilter *checkFilter,
                   bool quietReplace, uint32_t flags, const sCopyFilterOptions *options);
    // From the start until its end has been shown.
    bool IsCopying() const { return isCopying_; }
    // The end is shown and posted as any other.
    void Abort();
    // How the last one has ended, how many of its files are in the target, also from before, and whether all
    // of them hold what they should.
    eCopyEnd GetEnd() const { return end_; }
    uint64_t GetFilesThere() const;
    bool HasWholeData() const { return hasWholeData_; }
    // Waits for the job. Nothing more is heard of this copy.
    void StopCopying();
    void SkipCurrentFile() { job_.Control().SkipCurrentFile(); }

    // Aborts a copy that runs and answers false; otherwise posts kCloseRequested.
    bool CanCloseSelf() override;

    void SetCompletionPath(std::u16string_view path) { completionPath_ = path; }
    // For the targets that the person chooses on the way.
    void SetTargetCheck(cPathCheck check) { targetCheck_ = std::move(check); }

    // Answers its key in the list.
    int AddLine(eLine kind, std::u16string_view text);
    void ClearLines();
    int GetLineCount() const { return lineCount_; }
    // The keys of its lines count from 0.
    cSimpleListViewElement &GetList() const { return list_; }
    cToolBarChild &GetToolBar() const { return toolBar_; }

protected:
    // Leaves the list as it is, and the meter, which was started before.
    bool StartTask(sCopyTask task, bool addsSummary);

    // Gives status, list, meter and tool bar their places.
    virtual void Layout();
    cStaticElement &GetStatus() const { return status_; }
    cCopyMeter &GetMeter() const { return meter_; }
    const cPathCheck &GetTargetCheck() const { return targetCheck_; }

    // On the thread of the job; this class skips without a question. An override has the most derived class
    // call StopCopying in its destructor.
    eSaveFailedAnswer AskSaveFailed(_guardchar<char16_t> &target, _guardchar<char16_t> &name,
                                    std::u16string_view relativePath, eCopyResult result) override;
    // For such questions: has the UI thread fill in a copy of the record. Nothing when that did not happen.
    // The function may still run when the job has gone on, so it refers to nothing of the job's.
    template <class Record, class Function> std::optional<Record> Ask(Record record, Function function)
    {
        const auto shared = std::make_shared<Record>(std::move(record));
        return Send([shared, function] { function(*shared); }) ? std::optional(*shared) : std::nullopt;
    }

    void OnInit() override;
    void OnResized() override { Layout(); }
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const override { return "qrnl::copyfiles"; }

private:
    struct sTally {
        uint64_t count = 0;
        uint64_t bytes = 0;

        void Add(uint64_t size) { *this = {count + 1, bytes + size}; }
        void TakeBack(uint64_t size) { *this = {count - 1, bytes - size}; }
        sTally operator+(const sTally &other) const { return {count + other.count, bytes + other.bytes}; }
    };
    // Every file counts in one of them.
    struct sTallies {
        sTally whole;
        sTally flawed; // saved, but something of it is missing
        sTally overwritten;
        sTally blank;
        sTally missing;
        sTally kept;                // files that were there, in place of others
        uint64_t brokenFolders = 0; // and links

        sTally &Of(eCopyResult result);
        sTally GetProcessed() const { return whole + flawed + overwritten + blank + missing; }
        uint64_t GetBytes() const { return GetProcessed().bytes + kept.bytes; }
    };
    using cSummary = std::vector<std::pair<eLine, _guardchar<char16_t>>>;

    // On the thread of the job.
    void OnSizePassStarted() override;
    void OnTotalSize(uint64_t bytes) override;
    void OnProgress(double percent) override;
    void OnObjectStarted(std::u16string_view path, uint64_t size) override;
    void OnObjectResult(eCopyResult result, std::u16string_view path, uint64_t size, bool isFile) override;
    void OnObjectLost(eCopyResult result, uint64_t size) override;
    void OnConflictResolved(std::u16string_view path, eResolved how) override;
    void OnPaused() override;
    void OnResumed() override;
    void OnWaitingForSource(bool isWaiting) override;
    void OnCopyFinished(eCopyEnd end) override;
    sOverwriteAnswer AskOverwrite(std::u16string_view path, uint64_t newSize, uint32_t newTime) override;
    eHoldAnswer AskOnHold(_guardchar<char16_t> &target) override;
    // Have the UI thread run it, unless StopCopying comes first.
    void Post(std::function<void()> function);
    bool Send(std::function<void()> function);
    void ShowStatus(std::u16string_view text);
    void PostLine(eLine kind, _guardchar<char16_t> text);

    void OnButton(int button);
    void ShowButtons(bool isPaused);
    eHoldAnswer RunHoldDialogs(_guardchar<char16_t> &target);
    void ShowEnd(eCopyEnd end);
    bool IsAllWell() const;
    cSummary FormatSummary() const;
    _guardchar<char16_t> FormatReport() const;
    void SaveCopyReport();

    cStaticElement &status_;
    cSimpleListViewElement &list_;
    cCopyMeter &meter_;
    cToolBarChild &toolBar_;
    int lineCount_ = 0;
    int summaryLine_ = 0; // where the summary begins

    _guardchar<char16_t> completionPath_;
    cPathCheck targetCheck_;

    bool isCopying_ = false;
    unsigned run_ = 0; // changes only while there is no job
    eCopyEnd end_ = eCopyEnd::Complete;
    bool addsSummary_ = false;
    std::vector<cFSObject> sources_; // for the report
    _guardchar<char16_t> target_;

    // Written by the job.
    uint64_t currentSize_ = 0;
    _guardchar<char16_t> processing_; // the status of the current object
    mutable std::mutex tallyMutex_;   // for the report of a copy that has not ended
    sTallies tally_;
    bool hasWholeData_ = true;

    cCopyFilesJob job_;
};

// Copies before the parent's window, and replaces what is in the way. True when all went well: then the
// window closes by itself. When the copy does not react to Abort and the person insists, `givesUp` is asked
// whether the window is to close all the same; this function then still waits for the copy.
bool ShowCopyFilesDialog(cChildElement &parent, std::vector<cFSObject> sources, std::u16string_view target,
                         cPathCheck check = {}, std::function<bool(cChildElement &asker)> givesUp = {});

} // namespace tessaro
