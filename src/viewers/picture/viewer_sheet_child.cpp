#include "viewers/picture/viewer_sheet_child.h"

#include "gui/controls/focus_outline.h"
#include "viewers/picture/decoded.h"

namespace tessaro {
namespace {

enum eText { kLoading, kInternalError = 2, kBadFile };

const cScale &Scale() { return cCanvas::GetScale(); }

constexpr uint32_t kBackgroundPixel = 0xFF000000 | WithRedAndBlueSwapped(cViewerSheetChild::kBackground);

// What cannot be decoded is grey, and is not asked for again.
std::vector<sSheetTile> DecodeTiles(cPictBase &document, int page, const sRect &part,
                                    std::span<const sRect> places)
{
    const sPageSize size = PageSizeOf(part.Size());
    const cPictureRef all = PictureOf(document.Decode(page, [&](const sPageInfo &) {
        return sPageCut{part.left, part.top, size, size, kBackgroundPixel};
    }));
    std::vector<sSheetTile> tiles;
    for (const sRect &place : places) {
        if (place.Intersected(part) != place)
            continue;
        const sRect inAll = sRect::At({place.left - part.left, place.top - part.top}, place.Size());
        tiles.push_back({place, std::make_shared<cPicture>(all ? all->Cut(inAll)
                                                               : cPicture(place.Size(), kMissingPixel))});
    }
    return cJob::IsCurrentStopRequested() ? std::vector<sSheetTile>() : tiles;
}

} // namespace

class cViewerSheetChild::cResultAction : public cChildAction {
public:
    static constexpr int kKind = 6;

    cResultAction(unsigned ofShowing, cApply result)
        : cChildAction(kKind), showing(ofShowing), apply(std::move(result))
    {
    }

    const unsigned showing;
    const cApply apply;
};

cViewerSheetChild::cViewerSheetChild()
{
    SetBackColour(kBackground);
    SetRedrawsOnResize(true);
    SetFocusable(true);
}

// --- The jobs

void cViewerSheetChild::Ask(cLatestTaskJob &job, std::function<cApply()> work)
{
    job.Request([this, showing = showing_, work = std::move(work)] {
        PostDirectAction(std::make_shared<cResultAction>(showing, work()));
    });
}

bool cViewerSheetChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    const auto *result = dynamic_cast<cResultAction *>(&action);
    if (!result)
        return cChildElement::HandleAction(origin, action);
    if (result->showing == showing_)
        result->apply();
    return true;
}

void cViewerSheetChild::Clear()
{
    ++showing_;
    isDecoding_ = false;
    view_ = {};
    view_.geometry.Resize(Scale().ToPixels(GetSize()));
    requestedTiles_ = {};
    shown_ = nullptr;
    Invalidate();
    PostActionKind(kZoomChanged);
}

void cViewerSheetChild::StopAll(std::chrono::milliseconds timeout)
{
    for (cLatestTaskJob *job : {&pageJob_, &tileJob_, &viewJob_})
        job->Finish(timeout);
    Clear();
    document_ = nullptr;
    pageCount_ = 0;
    currentPage_ = -1;
}

void cViewerSheetChild::Load(std::shared_ptr<cPictBase> document, cBuildPageNotifyTarget *notify)
{
    StopAll(cJob::kPatience);
    document_ = document;
    notify_ = notify;
    isDecoding_ = true;
    Ask(pageJob_, [this, document] {
        return [this, count = document->GetPageCount()] {
            pageCount_ = count;
            Clear();
            ShowPage(0);
            PostActionKind(kLoaded);
        };
    });
}

bool cViewerSheetChild::ShowPage(int page)
{
    if (page < 0 || page >= pageCount_)
        return false;
    if (page != currentPage_) {
        tileJob_.Request(nullptr);
        Clear();
        currentPage_ = page;
        DecodePage();
    }
    return true;
}

void cViewerSheetChild::DecodePage()
{
    isDecoding_ = true;
    Ask(pageJob_,
        [this, document = document_, page = currentPage_, notify = notify_, workArea = GetWorkAreaSize()] {
            sSize size;
            sDecodePlan plan;
            const cPictureRef picture = PictureOf(document->Decode(page, [&](const sPageInfo &info) {
                size = SizeOf(info.size);
                plan = PlanDecode(size, info.isStandardFormat, Scale().ToPixels(workArea));
                return sPageCut{0, 0, info.size, PageSizeOf(plan.size), kBackgroundPixel};
            }));
            if (picture && notify && plan.size == size)
                notify->OnPageBuilt(*picture, page);
            return [this, picture, size, plan] {
                isDecoding_ = false;
                Invalidate();
                if (!picture)
                    return;
                view_.page = picture;
                view_.tileSize = plan.tile;
                view_.geometry.SetPage(size, plan.size);
                RequestView();
            };
        });
}

void cViewerSheetChild::RequestView()
{
    if (!view_.page)
        return;
    Ask(viewJob_, [this, view = view_] {
        const auto picture = std::make_shared<cPicture>(view.Compose());
        picture->SetScale(Scale());
        return [this, picture] { Change(shown_, cPictureRef(picture)); };
    });
    RequestTiles();
}

void cViewerSheetChild::RequestTiles()
{
    const sRect missing = view_.GetMissingTiles();
    if (missing.IsEmpty() || missing == requestedTiles_)
        return;
    requestedTiles_ = missing;
    Ask(tileJob_,
        [this, document = document_, page = currentPage_, missing, places = view_.GetWantedTiles()] {
            return [this, missing, tiles = DecodeTiles(*document, page, missing, places)] {
                if (tiles.empty())
                    return;
                if (requestedTiles_ == missing)
                    requestedTiles_ = {};
                view_.AddTiles(tiles);
                RequestView();
            };
        });
}

// --- Zooming and turning

void cViewerSheetChild::ChangeGeometry(const std::function<void(cSheetGeometry &)> &change)
{
    const cSheetGeometry before = view_.geometry;
    change(view_.geometry);
    if (view_.geometry == before)
        return;
    if (view_.geometry.IsFitted() != before.IsFitted() || view_.geometry.GetZoom() != before.GetZoom())
        PostActionKind(kZoomChanged);
    RequestView();
}

void cViewerSheetChild::FitToWindow() { ChangeGeometry(&cSheetGeometry::FitToWindow); }

void cViewerSheetChild::ActualSize()
{
    if (view_.page)
        ChangeGeometry(&cSheetGeometry::ActualSize);
}

void cViewerSheetChild::Rotate(int degrees)
{
    ChangeGeometry([&](cSheetGeometry &geometry) { geometry.Rotate(degrees); });
}

void cViewerSheetChild::Zoom(bool isIn, int steps, sPoint anchor)
{
    ChangeGeometry([&](cSheetGeometry &geometry) {
        isIn ? geometry.ZoomIn(steps, Scale().ToPixels(anchor)) : geometry.ZoomOut(steps);
    });
}

bool cViewerSheetChild::Scroll(int key)
{
    const sPoint before = view_.geometry.GetScroll();
    const int step = Scale().ToPixels(GetHeight() / 8);
    const int across = key == platform::kKeyRight ? step : key == platform::kKeyLeft ? -step : 0;
    const int up = key == platform::kKeyUp ? step : key == platform::kKeyDown ? -step : 0;
    ChangeGeometry([&](cSheetGeometry &geometry) { geometry.ScrollTo({before.x + across, before.y + up}); });
    return view_.geometry.GetScroll() != before;
}

void cViewerSheetChild::OnResized()
{
    ChangeGeometry([&](cSheetGeometry &geometry) { geometry.Resize(Scale().ToPixels(GetSize())); });
}

bool cViewerSheetChild::OnKeyDown(int key, platform::sModifiers held)
{
    if (key == '1' || (key == '0' && held.control))
        ActualSize();
    else if (key == '0' || key == 'F' || key == platform::kKeyEquals)
        FitToWindow();
    else if (key == platform::kKeyPadAdd || key == platform::kKeyPadSubtract || key == platform::kKeyMinus)
        Zoom(key == platform::kKeyPadAdd, 1, {GetWidth() / 2, GetHeight() / 2});
    else if (key == platform::kKeyComma && held.control)
        RotateLeft();
    else if (key == platform::kKeyPeriod && held.control)
        RotateRight();
    else
        return false;
    return true;
}

bool cViewerSheetChild::OnMouseWheel(sPoint at, bool isUp, int notches, platform::sModifiers held)
{
    if (held.control) {
        Zoom(isUp, notches, at);
        return true;
    }
    const sPoint scroll = view_.geometry.GetScroll();
    const int distance = Scale().ToPixels((isUp ? 10 : -10) * notches * notches);
    ChangeGeometry([&](cSheetGeometry &geometry) { geometry.ScrollTo({scroll.x, scroll.y + distance}); });
    return true;
}

void cViewerSheetChild::OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                                      platform::sModifiers)
{
    if (button != platform::eMouseButton::Left)
        return;
    if (isDown) {
        drag_ = {Scale().ToPixels(at), view_.geometry.GetScroll()};
        StartMouseCapture();
    } else if (drag_) {
        OnMouseMove(at);
        drag_.reset();
        ReleaseMouseCapture();
    }
}

void cViewerSheetChild::OnMouseMove(sPoint at)
{
    if (!drag_)
        return;
    const sPoint now = Scale().ToPixels(at);
    const sPoint scroll{drag_->scroll.x + drag_->start.x - now.x, drag_->scroll.y + now.y - drag_->start.y};
    ChangeGeometry([&](cSheetGeometry &geometry) { geometry.ScrollTo(scroll); });
}

// --- Painting

_guardchar<char16_t> cViewerSheetChild::GetText() const
{
    if (shown_)
        return {};
    const bool isOutOfOrder = document_ && document_->IsOutOfOrder();
    return _guardchar<char16_t>(LangText(isDecoding_ || view_.page ? kLoading
                                         : isOutOfOrder            ? kInternalError
                                                                   : kBadFile));
}

void cViewerSheetChild::OnPaint(cCanvas &canvas)
{
    cChildElement::OnPaint(canvas);
    if (shown_)
        canvas.DrawPicture({std::max(GetWidth() - shown_->GetWidth(), 0) / 2,
                            std::max(GetHeight() - shown_->GetHeight(), 0) / 2},
                           *shown_);
    else
        canvas.DrawTextInBox(sRect::At({}, GetSize()), GetText(), eAlign::Centre);
    if (HasFocus())
        DrawFocusOutline(canvas, sRect::At({}, GetSize()));
}

} // namespace tessaro
