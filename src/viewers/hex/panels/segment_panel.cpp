/*
 * Lists segments by logical start and leads from them to physical positions in the data.
 * SetSegments replaces map and rows together, and a row carries its logical start as the key to
 * its segment. A new selection is posted with its segment, the buttons lead to the segment's first
 * or last byte, and GoToLogicalOffset translates an offset that the person enters.
 */
#include "viewers/hex/panels/segment_panel.h"

#include "base/text/format.h"
#include "gui/forms/custom_form.h"
#include "viewers/hex/forms/forms.h"
#include "viewers/hex/hex_basics.h"

namespace tessaro {
namespace {

enum eText { kFirstColumn = 3, kNotDefined = 6, kNotAllocated, kSaveHint };
enum eButton { kToStart = 10, kToEnd = 20, kToLogical = 30, kSave = 40 };

constexpr int kNotAvailable = 74; // of the viewer's own texts

} // namespace

cRangeManagerPanel::cRangeManagerPanel()
    : cHexListPanel(
          "wyhex::hvrngm",
          {{kToStart, 0, eArt::SegmentStart}, {kToEnd, 1, eArt::SegmentEnd}, {kToLogical, 2, eArt::GoTo}})
{
    for (int column = 0; column < 3; ++column)
        GetList().AddColumn(column, LangText(kFirstColumn + column), 90);
}

void cRangeManagerPanel::SetSegments(cHexSegments segments, std::shared_ptr<cSegmentListObject> list)
{
    segments_ = std::move(segments);
    listObject_ = std::move(list);
    const auto hex = [](int64_t number) { return FormatWideText(u"0x%08llX", number); };
    cListViewChild &rows = GetList();
    rows.BeginUpdate();
    rows.ClearAll();
    for (const auto &[logical, segment] : segments_) {
        const int item = rows.AddItem(0, hex(logical), -1, uint64_t(logical));
        rows.SetItem(item, 1, segment.physical < 0 ? HexText(kNotAvailable) : hex(segment.physical));
        rows.SetItem(item, 2, hex(segment.size));
    }
    rows.EndUpdate();
    // The constructor makes no save button; it comes with the first list object. A later call
    // without one only disables it.
    if (listObject_)
        GetBar().SetButton(kSave, LangText(kSaveHint), int(eArt::Floppy));
    else
        GetBar().EnableButton(kSave, false);
    GetBar().EnableButton(kToLogical, !segments_.empty());
    // Called directly so that the buttons and the owner of the panel follow the new rows at once.
    OnSelectionChanged();
}

sHexSegment cRangeManagerPanel::GetSelectedSegment() const
{
    const std::optional<uint64_t> logical = GetSelectedData();
    // Rows and map have to agree here, since at() throws for a key that is missing.
    return logical ? segments_.at(int64_t(*logical)) : sHexSegment{};
}

void cRangeManagerPanel::OnSelectionChanged()
{
    // Without a selection this is the default segment with physical -1, so both buttons go off
    // just as for a segment that lies nowhere.
    const sHexSegment segment = GetSelectedSegment();
    GetBar().EnableButton(kToStart, segment.physical >= 0);
    GetBar().EnableButton(kToEnd, segment.physical >= 0);
    PostAction(std::make_shared<cSelRangeAction>(segment));
}

void cRangeManagerPanel::OnActivated(uint64_t logical)
{
    if (const auto found = segments_.find(int64_t(logical)); found != segments_.end())
        PostGoTo(found->second.physical);
}

void cRangeManagerPanel::OnButton(int id)
{
    const sHexSegment segment = GetSelectedSegment();
    if (id == kToLogical && !segments_.empty())
        GoToLogicalOffset();
    else if (id == kSave)
        PostAction(std::make_shared<cSaveRequest>(kSaveRequested, listObject_));
    else if (segment.physical >= 0)
        PostGoTo(segment.physical + (id == kToEnd ? segment.size - 1 : 0));
}

void cRangeManagerPanel::GoToLogicalOffset()
{
    // Needs at least one segment, which OnButton checks before the call.
    const int64_t last = segments_.rbegin()->first + segments_.rbegin()->second.size - 1;
    const std::optional<int64_t> offset = RunGetVOffsForm(*this, last);
    if (!offset)
        return;
    // Reversing upper_bound yields the last segment that starts at or before the offset, or rend()
    // if there is none. With segments at 0 and 4096 of 1024 bytes each, offset 5000 finds the
    // second and lies 904 bytes into it. Offset 2000 finds the first but lies past its end, so it
    // is not defined.
    const auto found = std::make_reverse_iterator(segments_.upper_bound(*offset));
    if (found == segments_.rend() || *offset - found->first >= found->second.size)
        cCustomForm::ShowWarning(*this, LangText(kNotDefined));
    else if (found->second.physical < 0)
        cCustomForm::ShowWarning(*this, LangText(kNotAllocated));
    else
        PostGoTo(found->second.physical + (*offset - found->first));
}

} // namespace tessaro
