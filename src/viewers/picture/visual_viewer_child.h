// A picture document: the current page, the column of all pages when there are several, and buttons.
//
//   +-------+-----------------+
//   | pages |      sheet      |
//   +-------+-----------------+
//   |           o o o o o     |
//   +-------------------------+

#pragma once

#include "viewers/picture/viewer_sheet_child.h"

namespace tessaro {

class cAppBarChild;
class cPageSelectionGrid;

class cVisualViewerChild : public cChildElement, private cBuildPageNotifyTarget {
public:
    cVisualViewerChild();
    ~cVisualViewerChild() override;

    // In a window. The document is read in the background; one that cannot be read shows a message.
    void OpenDocument(std::shared_ptr<cPictBase> document);
    // Closes the document.
    void StopJobs(std::chrono::milliseconds timeout);

    void PreviousPage() { GoToPage(sheet_.GetCurrentPage() - 1); }
    void NextPage() { GoToPage(sheet_.GetCurrentPage() + 1); }

    void FocusSelfOrParent() override { sheet_.RequestFocus(); }
    bool KeyDown(int key, platform::sModifiers held) override;

private:
    void OnInit() override;
    void OnResized() override { LayOut(); }
    void OnFocusChanged(eFocusReason, platform::sModifiers) override { sheet_.RequestFocus(); }
    void PaintOwnBackground(cCanvas &canvas) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const override { return "viewer::ctl"; }
    void OnPageBuilt(const cPicture &picture, int page) override;

    void OnLoaded();
    void OnButton(int button);
    void GoToPage(int page);
    void LayOut();
    void UpdateToolbar();

    std::shared_ptr<cPictBase> document_;
    std::atomic<bool> hasSeveralPages_ = false;
    cViewerSheetChild &sheet_;
    cPageSelectionGrid &grid_;
    cAppBarChild &toolbar_;
};

} // namespace tessaro
