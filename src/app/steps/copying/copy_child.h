// The copy panel as the wizard shows it: without its tool bar, with the status below the list, and with one
// list for all datasets. It asks the person when the target does not take something.

#pragma once

#include "copyout/screens/copy_files_child.h"
#include "copyout/selection/copy_selection.h"

namespace tessaro {

class cNVWCopyChild : public cBaseCopyFilesChild {
public:
    cNVWCopyChild();
    ~cNVWCopyChild() override { StopCopying(); }

    // Told, on the UI thread, that the person wants what is left in another folder, it answers where exactly.
    using cNewPlace = std::function<_guardchar<char16_t>(std::u16string_view chosen)>;
    void SetNewPlace(cNewPlace newPlace) { newPlace_ = std::move(newPlace); }

    // Before the first of several datasets: the meter shows how far all of them are.
    void Begin(const cCopySelectionList &datasets);
    // False when the file system has no root, or there is no thread to be had; then no end is posted.
    bool StartCopy(const sCopyDataset &dataset, std::u16string_view targetFolder, sCopySeries &series);

private:
    void Layout() override;
    eSaveFailedAnswer AskSaveFailed(_guardchar<char16_t> &target, _guardchar<char16_t> &name,
                                    std::u16string_view relativePath, eCopyResult result) override;
    // The step decides whether the wizard may close during a copy.
    bool CanCloseSelf() override { return true; }

    cNewPlace newPlace_;
    uint64_t bytesBefore_ = 0; // of the datasets before the next one
};

} // namespace tessaro
