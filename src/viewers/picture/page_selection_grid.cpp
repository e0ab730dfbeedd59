/*
 * Shows the pages of a document as a grid of thumbnails from two sources: a background job decodes
 * them in order, and TakePage shrinks pages that were already decoded elsewhere. Both end in
 * Store, which fills the shared thumbnails under the mutex and posts an action that makes the grid
 * repaint. DrawCell uses what is there and a placeholder for the rest. Clear belongs between two
 * documents, because SetDocument keeps the old thumbnails and the job skips pages that have one.
 */
#include "viewers/picture/page_selection_grid.h"

#include "base/text/format.h"
#include "gui/draw/artwork.h"
#include "viewers/picture/decoded.h"
#include "viewers/picture/viewer_sheet_child.h"

namespace tessaro {
namespace {

constexpr int kThumbnailStored = 8;
constexpr sSize kThumbnailBox{160, 160};
constexpr int kLabelHeight = 20;
constexpr uint32_t kCursorFill = 0xF1EBE5;
constexpr uint32_t kCursorFrame = 0xE4CDC3;

// In device pixels: at a scale of 1.5 the box of 160 by 160 becomes 240 by 240.
sPageSize ThumbnailBox() { return PageSizeOf(cCanvas::GetScale().ToPixels(kThumbnailBox)); }

} // namespace

cPageSelectionGrid::cPageSelectionGrid() { SetBackColour(cViewerSheetChild::kBackground); }

void cPageSelectionGrid::SetDocument(std::shared_ptr<cPictBase> document, int pageCount)
{
    pageCount_ = pageCount;
    Relayout();
    // The job shares ownership of the document but holds the grid by a bare pointer, so the grid
    // has to outlive it.
    job_.Request(
        [this, document = std::move(document), pageCount] { DecodeThumbnails(*document, pageCount); });
}

void cPageSelectionGrid::Clear(std::chrono::milliseconds timeout)
{
    // Comes first, since a job still running could put pages of the old document into the emptied
    // store.
    job_.Finish(timeout);
    pageCount_ = 0;
    Relayout();
    const std::lock_guard lock(mutex_);
    thumbnails_ = {};
}

void cPageSelectionGrid::DecodeThumbnails(cPictBase &document, int pageCount)
{
    constexpr std::chrono::milliseconds kPause{20}; // leaves the sheet its turn on the disk
    for (int page = 0; page < pageCount && !cJob::IsCurrentStopRequested(); ++page) {
        if (FindThumbnail(page))
            continue;
        cPictureRef thumbnail = PictureOf(document.DecodeScaled(page, ThumbnailBox()), cCanvas::GetScale());
        // Asked again because a stop may have been requested during the decoding. A page that
        // yields no pixels is not stored and keeps its placeholder.
        if (thumbnail && !cJob::IsCurrentStopRequested())
            Store(page, std::move(thumbnail));
        cSignal().WaitFor(kPause);
    }
}

void cPageSelectionGrid::TakePage(const cPicture &picture, int page)
{
    if (FindThumbnail(page))
        return;
    const sPageSize size = FitInto(PageSizeOf(picture.GetPixelSize()), ThumbnailBox());
    cPicture thumbnail = picture.ResampleTo(SizeOf(size));
    // The pixels are already sized for this scale, so the picture has to carry it, as those from
    // PictureOf do.
    thumbnail.SetScale(cCanvas::GetScale());
    Store(page, std::make_shared<cPicture>(std::move(thumbnail)));
}

// The caller gets a share in the picture, which therefore survives the end of the lock and a Clear
// in the meantime.
cPictureRef cPageSelectionGrid::FindThumbnail(int page) const
{
    const std::lock_guard lock(mutex_);
    return thumbnails_.Find(page);
}

void cPageSelectionGrid::Store(int page, cPictureRef thumbnail)
{
    const std::lock_guard lock(mutex_);
    thumbnails_.Set(page, std::move(thumbnail));
    // Store also runs on the job's thread, so the repaint is left to HandleAction.
    PostActionKind(kThumbnailStored);
}

bool cPageSelectionGrid::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin != this || action.kind != kThumbnailStored)
        return cSimpleGridChild::HandleAction(origin, action);
    Invalidate();
    return true;
}

void cPageSelectionGrid::DrawCell(cCanvas &canvas, int index, bool isCursor)
{
    const auto [width, height] = canvas.GetSize();
    if (isCursor)
        canvas.DrawRect({0, 0, width, height}, kCursorFill, kCursorFrame);
    cPictureRef picture = FindThumbnail(index);
    if (!picture)
        picture = GetArtwork(eArt::PagePlaceholder);
    // Centred in the space above the label: in a cell of 200 by 220 a picture of 160 by 120 lands
    // at 20, 40.
    canvas.DrawPictureBlended(
        {(width - picture->GetWidth()) / 2, (height - picture->GetHeight() - kLabelHeight) / 2}, *picture);
    // Pages count from 0 inside and from 1 in the label.
    const _guardchar<char16_t> label = FormatWideText(labelFormat_, index + 1);
    canvas.DrawText({(width - canvas.MeasureText(label).width) / 2, height - kLabelHeight}, label);
}

} // namespace tessaro
