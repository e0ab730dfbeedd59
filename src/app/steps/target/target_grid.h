// The places to copy to, each with a bar that shows how full it is, in the colour of how well it fits. The
// last cell stands for all other places.

#pragma once

#include "app/steps/target/target_places.h"
#include "gui/views/grid/simple_grid_child.h"

namespace tessaro {

class cSelTargetGrid : public cSimpleGridChild {
public:
    static constexpr int kRowsBuilt = 8; // for its parent; nothing is selected then

    cSelTargetGrid();
    ~cSelTargetGrid() override { job_.Stop(); }

    // Looks for the places in the background. The source has to stay until kRowsBuilt, or Clear.
    void BuildRows(const sCopySelectionSummary &summary);
    // No kRowsBuilt follows.
    void Clear();

    const std::vector<sCopyTargetRow> &GetRows() const { return rows_; }
    // Null also for the other places.
    const sCopyTargetRow *GetSelectedRow() const;

private:
    struct cRowsJob : cJob {
        explicit cRowsJob(cSelTargetGrid &owner) : grid(owner) {}
        ~cRowsJob() override { Stop(); }
        int Run() override;

        cSelTargetGrid &grid;
        sCopySelectionSummary summary;
        unsigned number = 0; // of the run
    };

    void DrawCell(cCanvas &canvas, int index, bool isCursor) override;
    int GetCellWidth() const override { return 245; }
    int GetCellHeight() const override { return 80; }
    int GetCellCount() const override { return int(rows_.size()) + 1; }
    int GetMaxGap() const override { return 20; }
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const override { return "nvw::targetbar"; }

    void DrawPlace(cCanvas &canvas, const sCopyTargetRow &row) const;
    void DrawOtherPlaces(cCanvas &canvas) const;

    std::vector<sCopyTargetRow> rows_;
    cRowsJob job_{*this};
};

} // namespace tessaro
