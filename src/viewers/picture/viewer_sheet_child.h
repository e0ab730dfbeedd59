// One page of a picture document, to zoom, drag and turn. At its actual size each of its pixels is one of the
// screen's, so the geometry counts in those.
//
// Three jobs decode the page, decode its tiles and compose the view. They work on values of their own and
// post finished pictures; the state is the UI thread's alone.

#pragma once

#include "base/latest_task_job.h"
#include "gui/core/child_element.h"
#include "pictures/pict_base.h"
#include "viewers/picture/sheet_view.h"

namespace tessaro {

class cBuildPageNotifyTarget {
public:
    virtual ~cBuildPageNotifyTarget() = default;
    // On a job's thread, for each page that was decoded at its full size.
    virtual void OnPageBuilt(const cPicture &picture, int page) = 0;
};

class cViewerSheetChild : public cChildElement {
public:
    static constexpr uint32_t kBackground = 0xF7F3EF;

    // What it posts.
    static constexpr int kLoaded = 8; // the pages are counted
    static constexpr int kZoomChanged = 9;

    cViewerSheetChild();

    // Shows the first page. The target, which may be null, has to last until StopAll.
    void Load(std::shared_ptr<cPictBase> document, cBuildPageNotifyTarget *notify);
    // False while another one is decoded, and for a page that does not exist. One that cannot be read becomes
    // the current one all the same, and shows a message.
    bool ShowPage(int page);
    // Forgets the document.
    void StopAll(std::chrono::milliseconds timeout);

    int GetPageCount() const { return pageCount_; }
    int GetCurrentPage() const { return currentPage_; } // -1 for none
    bool HasPicture() const { return shown_ != nullptr; }
    const cSheetGeometry &GetGeometry() const { return view_.geometry; }
    // What stands in place of a picture.
    _guardchar<char16_t> GetText() const override;

    void FitToWindow();
    void ActualSize();
    void RotateLeft() { Rotate(-90); }
    void RotateRight() { Rotate(90); }
    void Zoom(bool isIn, int steps, sPoint anchor);
    // By an arrow key. False when all there is in that direction shows already.
    bool Scroll(int key);

private:
    class cResultAction;
    struct sDrag {
        sPoint start; // in pixels, both
        sPoint scroll;
    };

    void OnPaint(cCanvas &canvas) override;
    void OnResized() override;
    void OnFocusChanged(eFocusReason, platform::sModifiers) override { Invalidate(); }
    void OnFocusLost() override { Invalidate(); }
    bool OnKeyDown(int key, platform::sModifiers held) override;
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnMouseMove(sPoint at) override;
    bool OnMouseWheel(sPoint at, bool isUp, int notches, platform::sModifiers held) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const override { return "viewer::sheet"; }

    // The work runs in the job, and answers what the UI thread is to do with its result. That is dropped when
    // another page has come meanwhile.
    using cApply = std::function<void()>;
    void Ask(cLatestTaskJob &job, std::function<cApply()> work);

    void Clear();
    void DecodePage();
    void Rotate(int degrees);
    void ChangeGeometry(const std::function<void(cSheetGeometry &)> &change);
    void RequestView();
    void RequestTiles();

    std::shared_ptr<cPictBase> document_;
    cBuildPageNotifyTarget *notify_ = nullptr;
    int pageCount_ = 0;
    int currentPage_ = -1;
    unsigned showing_ = 0; // counts the pages that were asked for
    bool isDecoding_ = false;
    sSheetView view_;
    sRect requestedTiles_;
    cPictureRef shown_;
    std::optional<sDrag> drag_;

    cLatestTaskJob pageJob_;
    cLatestTaskJob tileJob_;
    cLatestTaskJob viewJob_;
};

} // namespace tessaro
