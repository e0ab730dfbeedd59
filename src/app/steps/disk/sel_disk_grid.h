// The storages of one group, each with its picture and a few lines.

#pragma once

#include "app/steps/common/wizard.h"
#include "gui/views/grid/simple_grid_child.h"

namespace tessaro {

class cSelDiskGrid : public cSimpleGridChild {
public:
    // Borrowed until the next call. Posts that none of them is chosen.
    void SetRows(std::span<sDiskRow> rows);
    std::span<sDiskRow> GetRows() const { return rows_; }

private:
    void DrawCell(cCanvas &canvas, int index, bool isCursor) override;
    int GetCellWidth() const override { return 320; }
    int GetCellHeight() const override { return 100; }
    int GetCellCount() const override { return static_cast<int>(rows_.size()); }
    int GetMaxGap() const override { return 20; }

    std::span<sDiskRow> rows_;
};

} // namespace tessaro
