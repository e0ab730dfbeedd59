// The column of a document's pages. Their thumbnails are decoded one after the other.

#pragma once

#include "base/latest_task_job.h"
#include "gui/views/grid/simple_grid_child.h"
#include "pictures/pict_base.h"

namespace tessaro {

class cPageSelectionGrid : public cSimpleGridChild {
public:
    cPageSelectionGrid();

    // With %d for the page's number.
    void SetLabelFormat(std::u16string_view format) { labelFormat_ = format; }
    void SetDocument(std::shared_ptr<cPictBase> document, int pageCount);
    // Also stops the job.
    void Clear(std::chrono::milliseconds timeout = cJob::kPatience);

    // Any thread, both. A page that is decoded already saves the job its work.
    void TakePage(const cPicture &picture, int page);
    cPictureRef FindThumbnail(int page) const;

private:
    void DrawCell(cCanvas &canvas, int index, bool isCursor) override;
    int GetCellWidth() const override { return 175; }
    int GetCellHeight() const override { return 220; }
    int GetCellCount() const override { return pageCount_; }
    int GetSpacing() const override { return 6; }
    int GetMaxGap() const override { return 6; }
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    void DecodeThumbnails(cPictBase &document, int pageCount);
    void Store(int page, cPictureRef thumbnail);

    _guardchar<char16_t> labelFormat_;
    int pageCount_ = 0;
    mutable std::mutex mutex_;
    cPictureMap thumbnails_;
    cLatestTaskJob job_;
};

} // namespace tessaro
