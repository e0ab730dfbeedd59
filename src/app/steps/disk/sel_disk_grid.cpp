#include "app/steps/disk/sel_disk_grid.h"

#include "app/steps/disk/storage_facts.h"
#include "gui/look/wizard_look.h"

namespace tessaro {
namespace {

// The drive says that it is larger than what the system lets through.
bool HidesCapacity(const cBaseIO &io)
{
    return static_cast<double>(io.GetReportedBlockCount()) > 1.05 * static_cast<double>(io.GetBlockCount());
}

} // namespace

void cSelDiskGrid::SetRows(std::span<sDiskRow> rows)
{
    rows_ = rows;
    ClearCursor();
    Relayout();
    ScrollTo({});
    PostAction(std::make_shared<cCellAction>(kCursorChanged, kNoCell));
}

void cSelDiskGrid::DrawCell(cCanvas &canvas, int index, bool isCursor)
{
    const sDiskRow &row = rows_[size_t(index)];
    if (isCursor)
        canvas.DrawRect(sRect::At({}, canvas.GetSize()), 0xF1EBE5, 0xE4CDC3);
    const cPictureRef picture = GetStoragePicture(row.picture);
    if (picture)
        canvas.DrawPictureBlended({10, (GetCellHeight() - picture->GetHeight()) / 2}, *picture);

    const int left = picture ? picture->GetWidth() + 35 : 20;
    const int top = row.fourthLine.empty() ? 17 : 9;
    const auto write = [&](int y, std::u16string_view text) {
        canvas.DrawTextInBox({left, top + y, GetCellWidth() - 5, top + y + 20}, text);
    };
    canvas.SelectFont(SetWizardLabelFont(true));
    canvas.SetTextColours(HidesCapacity(*row.storage) ? 0x1010C0 : palette::kSoftText);
    write(0, row.title);
    canvas.SelectFont(GetWizardSubtitleFont());
    canvas.SetTextColours(palette::kSoftText);
    write(27, row.secondLine);
    write(45, row.sizeText);
    write(63, row.fourthLine);
}

} // namespace tessaro
