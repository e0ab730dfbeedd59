#include "app/steps/target/target_grid.h"

#include "app/steps/common/step_look.h"
#include "gui/draw/fonts.h"
#include "gui/look/wizard_look.h"

namespace tessaro {
namespace {

constexpr int kFreeSpaceTexts = 0;
constexpr int kOtherPlaces = 6;

constexpr uint32_t kBarColours[] = {0xB0B0B0, 0xB0B0B0, 0xC49FA6, 0xC59577, 0xC68317}; // by eFitness

struct cRowsAction : cChildAction {
    cRowsAction(unsigned ofRun, std::vector<sCopyTargetRow> found)
        : cChildAction(cSelTargetGrid::kRowsBuilt), run(ofRun), rows(std::move(found))
    {
    }
    const unsigned run;
    std::vector<sCopyTargetRow> rows;
};

} // namespace

cSelTargetGrid::cSelTargetGrid() { SetBackColour(palette::kBody); }

int cSelTargetGrid::cRowsJob::Run()
{
    grid.PostAction(
        std::make_shared<cRowsAction>(number, RankTargetPlaces(ListTargetPlaces(summary.source), summary)));
    return 0;
}

void cSelTargetGrid::BuildRows(const sCopySelectionSummary &summary)
{
    Clear();
    job_.summary = summary;
    if (!job_.Start())
        PostAction(std::make_shared<cRowsAction>(job_.number, rows_));
}

void cSelTargetGrid::Clear()
{
    job_.Stop();
    ++job_.number;
    rows_.clear();
    Relayout();
}

const sCopyTargetRow *cSelTargetGrid::GetSelectedRow() const
{
    return size_t(GetCursor()) < rows_.size() ? &rows_[size_t(GetCursor())] : nullptr;
}

bool cSelTargetGrid::HandleAction(cChildElement &origin, cChildAction &action)
{
    auto *built = dynamic_cast<cRowsAction *>(&action);
    if (!built)
        return cSimpleGridChild::HandleAction(origin, action);
    if (built->run != job_.number)
        return true;
    rows_ = std::move(built->rows);
    Relayout();
    return false;
}

void cSelTargetGrid::DrawCell(cCanvas &canvas, int index, bool isCursor)
{
    if (isCursor)
        canvas.DrawRect(sRect::At({}, canvas.GetSize()), 0xF1EBE5, 0xE4CDC3);
    if (size_t(index) < rows_.size())
        DrawPlace(canvas, rows_[size_t(index)]);
    else
        DrawOtherPlaces(canvas);
}

void cSelTargetGrid::DrawPlace(cCanvas &canvas, const sCopyTargetRow &row) const
{
    const int right = GetCellWidth() - 10;
    canvas.SelectFont(GetFont(6, 17, {.isBold = true}));
    canvas.SetTextColours(palette::kText);
    canvas.DrawTextInBox({10, 5, right, 25}, row.name);
    canvas.SelectFont(GetWizardSubtitleFont());
    canvas.SetTextColours(palette::kSoftText);
    canvas.DrawTextInBox({10, GetCellHeight() - 25, right, GetCellHeight() - 3},
                         FormatCopySize(row.volume.free, GetLangSectionName(), kFreeSpaceTexts));

    const sRect bar{10, 30, right, 55};
    canvas.DrawRect(bar, palette::kBody, 0xC0C0C0);
    const auto usedPercent = int(double(row.volume.size - row.volume.free) * 100 / double(row.volume.size));
    if (const int used = (bar.Width() - 2) * usedPercent / 100; used > 0)
        canvas.DrawPicture({bar.left + 1, bar.top + 1},
                           Tinted(eArt::BarShade, kBarColours[size_t(row.fitness)]),
                           {used, bar.Height() - 2});
}

void cSelTargetGrid::DrawOtherPlaces(cCanvas &canvas) const
{
    const cPictureRef picture = GetArtwork(eArt::OtherPlaces);
    canvas.DrawPictureBlended({20, (GetCellHeight() - picture->GetHeight()) / 2}, *picture);
    canvas.SelectFont(GetWizardSubtitleFont());
    canvas.SetTextColours(palette::kSoftText);
    canvas.DrawTextInBox({picture->GetWidth() + 35, 0, GetCellWidth() - 20, GetCellHeight()},
                         LangText(kOtherPlaces));
}

} // namespace tessaro
