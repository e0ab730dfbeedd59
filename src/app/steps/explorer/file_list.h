// What a folder holds, a row for each. Ticks are set as in a file manager:
//
//   Space, Insert, Control+click    flip one         Control+A, keypad +   tick all
//   Shift+click                     a range          keypad -              tick none
//   Shift and a key that moves      flip those left  keypad *              flip all
//
// Each change is posted as kItemChecked. The id of an item is the number of its row as it was added.

#pragma once

#include "app/steps/explorer/listing_job.h"
#include "gui/views/list_view_child.h"

namespace tessaro {

class cNVWFileListView : public cListViewChild {
public:
    enum eColumn { kNameColumn = 1, kForecastColumn, kDateColumn, kTypeColumn, kSizeColumn };

    cNVWFileListView();

    // Between BeginUpdate and EndUpdate. The row's file system must stay until RemoveRows.
    void AddRow(sFileRow row, bool isChecked);
    void RemoveRows();
    // Null for an unknown item.
    const cFSObject *FindObject(int item) const;
    void ShowChecks(const sNVWExNode &folder);
    // Leaves the disk alone until the list is painted again.
    void StopForecasts() { forecasts_.Reset(); }

private:
    void AddColumns();
    void FitColumns();
    void ShowSortMark(int sorted);
    void ShowForecast(int item);

    void ToggleRowCheck(int item);
    void ChangeChecks(int first, int last, const std::function<bool(bool)> &change);
    bool ToggleAndMove(int key);

    void OnInit() override;
    void OnResized() override;
    void DrawRows(cCanvas &canvas) override;
    void OnItemClick(int item, platform::sModifiers held, platform::eMouseButton button) override;
    bool OnKeyDown(int key, platform::sModifiers held) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    cPictureMap pictures_;
    std::deque<sFileRow> rows_;
    int fittedWidth_ = 0;
    cForecastJob forecasts_;
};

} // namespace tessaro
