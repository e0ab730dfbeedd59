/*
 * Shows the state of a hex grid as rows of properties and turns what people do in them into
 * changes of the grid, stored settings or posted actions. ShowSource sets up the blocks and the
 * rows for a new source; ShowStatus brings the rows that depend on the cursor and the selection up
 * to date. Input arrives in HandleAction, which passes it to OnChoice or OnActivated, and most
 * choices end in ShowStatus again. blockSize_ outlives a switch to no blocks, and fields_ links
 * the field rows to positions in the data.
 */
#include "viewers/hex/panels/hex_property_sheet.h"

#include "base/settings/keys.h"
#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "gui/controls/number_text.h"
#include "viewers/hex/forms/forms.h"
#include "viewers/hex/hex_basics.h"
#include "viewers/hex/panels/data_inspector.h"
#include "viewers/hex/panels/status_strip.h"

namespace tessaro {
namespace {

// These are the numbers that HexText takes. A name without a value counts on from the one before,
// so kHideText is 61, and a name put in between would shift those after it up to the next explicit
// number.
enum eText {
    kSourceTitle = 37,
    kSourceTypeText,
    kVirtualFileText,
    kSourceSizeText,
    kBlockSizeText,
    kBlockCountText,
    kStatusTitle,
    kPositionText,
    kBlockText,
    kSelectionStartText,
    kSelectedBytesText,
    kPercentageText,
    kSectorText,
    kConfigurationTitle,
    kEncodingText,
    kSeparationText,
    kDisabledText,
    kGlobalText,
    kInternalText,
    kInspectorText,
    kStructuresText,
    kInspectorTitle,
    kStructureTitle,
    kShowText,
    kHideText,
    kFieldsTitle = 65,
    kTypeNameText,
    kBasePositionText,
    kConfigureText,
    kAssignsText = 70,
    kYesText,
    kNoText,
    kStorageText = 76,
};

// The items of the choices.
enum eSwitch { kOn, kOff, kConfigure };
// The values are item indexes, so they must keep the order in which AddConfiguration lists the
// texts of the separation row.
enum eSeparation { kNoBlocks, kGlobalAddresses, kInternalAddresses };

_guardchar<char16_t> Grouped(int64_t number) { return NumberText(number, false, u' '); }

// The value is worked out before the call, even if it is not shown. Callers must therefore keep
// the expression valid in both cases, which is why those that divide by the block size use at
// least 1.
std::optional<_guardchar<char16_t>> If(bool isShown, _guardchar<char16_t> value)
{
    return isShown ? std::optional(std::move(value)) : std::nullopt;
}

} // namespace

cHexPropertySheet::cHexPropertySheet(cHexViewChild &view, const cStructBinder &binder)
    : view_(view), binder_(binder), showsInspector_(GetHexSettings().GetFlag(settings::kHexShowInspector)),
      inspectorTypes_(uint64_t(GetHexSettings().GetNumber(settings::kHexInspectorTypes))),
      showsStructures_(GetHexSettings().GetFlag({settings::kHexShowStructures, true})),
      assigns_(GetHexSettings().GetFlag({settings::kHexAutoStructures, false}))
{
    ShowRowHints(true);
    BeginUpdate();
    SetSectionTitle(kStatus, HexText(kStatusTitle));
    SetSectionTitle(kSource, HexText(kSourceTitle));
    AddConfiguration();
    EndUpdate();
    // Comes after AddConfiguration, because it selects an item in the separation row that is added
    // there.
    ShowSource(0);
}

void cHexPropertySheet::AddConfiguration()
{
    const auto addChoice = [this](int row, int label, std::initializer_list<int> texts, int chosen) {
        AddRow(kConfiguration, row, HexText(label), HexText(label), {}, eRowType::Combo);
        for (int item = 0; const int text : texts) {
            AddComboRowItem(kConfiguration, row, item, 0, HexText(text), item == chosen);
            ++item;
        }
    };
    SetSectionTitle(kConfiguration, HexText(kConfigurationTitle));
    addChoice(kEncoding, kEncodingText, {}, 0);
    // No item is chosen here; ShowStatus selects the one that belongs to the code page of the
    // grid.
    for (const auto &[index, name] : GetOfferedCodePages())
        AddComboRowItem(kConfiguration, kEncoding, index, 0, name);
    addChoice(kSeparation, kSeparationText, {kDisabledText, kGlobalText, kInternalText}, kNoBlocks);
    addChoice(kShowsInspector, kInspectorText, {kShowText, kHideText, kConfigureText},
              showsInspector_ ? kOn : kOff);
    addChoice(kShowsStructures, kStructuresText, {kShowText, kHideText}, showsStructures_ ? kOn : kOff);
    addChoice(kAssigns, kAssignsText, {kYesText, kNoText}, assigns_ ? kOn : kOff);
}

// --- What it shows

void cHexPropertySheet::ShowRow(int section, int row, std::u16string_view label,
                                std::optional<_guardchar<char16_t>> value, eRowType type)
{
    // No value means no row, so callers can describe a row unconditionally and let it come and go.
    // The label and the type count only when the row is added; later calls change just the value.
    if (!value)
        RemoveRow(section, row);
    else if (!HasRow(section, row))
        AddRow(section, row, label, label, *value, type); // the pane is narrow, and cuts labels
    else
        SetRowValueText(section, row, *value);
}

_guardchar<char16_t> cHexPropertySheet::FormatNumber(int64_t number) const
{
    return view_.HasHexAddresses() ? NumberText(number, true) : Grouped(number);
}

void cHexPropertySheet::ShowSource(int64_t blockSize)
{
    const cRawGridDataProvider *source = view_.GetSource();
    const auto kind = source ? source->GetProviderKind() : cRawGridDataProvider::eKind::Unknown;
    // A new source with blocks gets the kind of addresses that ChooseSeparation stored last.
    const bool isRelative = GetHexSettings().GetFlag(settings::kHexBlockAddresses);
    if (blockSize > 0)
        view_.SetBlockSize(blockSize, isRelative);
    else
        view_.ClearBlockSize();

    BeginUpdate();
    ShowRow(kSource, kSourceType, HexText(kSourceTypeText),
            If(kind != cRawGridDataProvider::eKind::Unknown,
               _guardchar<char16_t>(
                   HexText(kind == cRawGridDataProvider::eKind::Storage ? kStorageText : kVirtualFileText))));
    ShowRow(kSource, kSourceSize, HexText(kSourceSizeText), Grouped(view_.GetDataSize()));
    ShowBlockSize(blockSize);
    SelectComboRowItem(kConfiguration, kSeparation,
                       blockSize == 0 ? kNoBlocks
                       : isRelative   ? kInternalAddresses
                                      : kGlobalAddresses);
    EndUpdate();
    ForgetValues();
}

void cHexPropertySheet::ShowBlockSize(int64_t size)
{
    blockSize_ = size;
    // A size of 0 removes both rows.
    ShowRow(kSource, kBlockSize, HexText(kBlockSizeText), If(size > 0, Grouped(size)),
            eRowType::StaticWithButton);
    ShowRow(kSource, kBlockCount, HexText(kBlockCountText),
            If(size > 0, Grouped(view_.GetDataSize() / std::max<int64_t>(size, 1))));
}

void cHexPropertySheet::ShowStatus()
{
    BeginUpdate();
    ShowPosition();
    ShowInspector();
    ShowStructure();
    SelectComboRowItem(kConfiguration, kEncoding, FindCodePageIndex(view_.GetCodePage()));
    EndUpdate();
}

void cHexPropertySheet::ShowPosition()
{
    const int64_t size = view_.GetDataSize();
    const int64_t cursor = view_.GetCursor();
    const auto [start, length] = view_.GetSelection();
    // Hundredths of a percent, rounded down: cursor 1 of 2000 bytes gives 5, shown as 0.05%. The
    // product is taken in 128 bits because cursor x 10000 would overflow 64 bits from about 922 TB
    // on. A size of 0 is raised to 1 for the division, and the row is then left out.
    const auto hundredths = int(__int128_t{cursor} * 10000 / std::max<int64_t>(size, 1));
    ShowRow(kStatus, kPosition, HexText(kPositionText), size > 0 ? FormatNumber(cursor) : u"0",
            eRowType::StaticWithButton);
    // Blocks count from 0: with a size of 512, cursor 1300 is in block 2.
    ShowRow(kStatus, kBlock, HexText(kBlockText),
            If(size > 0 && blockSize_ > 0, FormatNumber(cursor / std::max<int64_t>(blockSize_, 1))));
    ShowRow(kStatus, kSelectionStart, HexText(kSelectionStartText), If(length > 0, FormatNumber(start)),
            eRowType::StaticWithButton);
    ShowRow(kStatus, kSelectedBytes, HexText(kSelectedBytesText), If(length > 0, FormatNumber(length)));
    ShowRow(kStatus, kPercentage, HexText(kPercentageText),
            If(size > 0, FormatWideText(u"%d.%02d%%", hundredths / 100, hundredths % 100)));
    ShowRow(kStatus, kSector, HexText(kSectorText), If(size > 0, FormatPosition(view_, cursor / 512)));
}

void cHexPropertySheet::ShowInspector()
{
    if (!showsInspector_ || view_.GetDataSize() == 0) {
        RemoveSection(kInspector);
        return;
    }
    // The rows keep their last values until the grid is enabled again. The test above comes first,
    // so the section can still be hidden meanwhile.
    if (!view_.IsEnabled()) // a job has the disk
        return;
    SetSectionTitle(kInspector, HexText(kInspectorTitle));
    const std::vector<uint8_t> bytes =
        ReadInspectedBytes(*view_.GetSource(), view_.GetSelection(), view_.GetCursor());
    // Goes through the types that are not chosen too, for their missing value makes ShowRow remove
    // a row left from before. The bit serves as row number as well: a mask of 5 allows rows 0 and
    // 2.
    for (const sInspectorType &type : GetInspectorTypes()) {
        ShowRow(kInspector, type.bit, type.name,
                inspectorTypes_ >> type.bit & 1 ? type.Format(bytes) : std::nullopt, eRowType::ReadOnlyEdit);
    }
}

// From one record to the next of the same layout the rows stay, and only their values change.
void cHexPropertySheet::ShowStructure()
{
    const std::optional<sBoundStruct> bound =
        showsStructures_ ? binder_.FindStructureAt(view_.GetCursor()) : std::nullopt;
    // The exchange stands first so that the stale mark is cleared on each pass, whether or not the
    // structure is another one. Without the mark, a cursor that moves within the same structure
    // costs no new reading of its fields.
    if (!std::exchange(areValuesStale_, false) && bound == shown_)
        return;
    if (!bound || !shown_ || bound->instance != shown_->instance) {
        RemoveSection(kStructure);
        RemoveSection(kFields);
    }
    shown_ = bound;
    fields_ = bound ? binder_.ListStructureRows(*bound) : std::vector<sStructRow>{};
    if (!bound)
        return;

    SetSectionTitle(kStructure, HexText(kStructureTitle));
    ShowRow(kStructure, kTypeName, HexText(kTypeNameText), bound->GetName());
    ShowRow(kStructure, kBasePosition, HexText(kBasePositionText), FormatNumber(bound->start));
    SetSectionTitle(kFields, HexText(kFieldsTitle));
    // Rows count from 1, so row n belongs to fields_[n - 1]; OnActivated and HandleAction rely on
    // that. Where setting the value fails, the row does not exist yet and is added.
    for (int row = 1; const sStructRow &field : fields_) {
        if (!SetRowValueText(kFields, row, field.value))
            AddRow(kFields, row, field.label, field.hint, field.value, eRowType::ReadOnlyEdit);
        ++row;
    }
}

// --- What people do

void cHexPropertySheet::ChooseSeparation(int item)
{
    // Blocks need a size, so it is asked for when there is none, with 512 as the proposal. If the
    // person cancels, the size stays 0 and the branch below puts the choice back to no blocks.
    // Choosing no blocks leaves blockSize_ alone, and a later choice of blocks uses it without
    // asking.
    if (item != kNoBlocks && blockSize_ == 0)
        ShowBlockSize(AskBlockSize(*this, 512).value_or(0));
    if (item == kNoBlocks || blockSize_ == 0) {
        SelectComboRowItem(kConfiguration, kSeparation, kNoBlocks);
        view_.ClearBlockSize();
    } else {
        view_.SetBlockSize(blockSize_, item == kInternalAddresses);
        StoreHexFlag(settings::kHexBlockAddresses, item == kInternalAddresses);
    }
    view_.GoToPosition(view_.GetCursor());
}

void cHexPropertySheet::ChangeBlockSize()
{
    // Cancelling keeps the old size.
    ShowBlockSize(AskBlockSize(*this, blockSize_).value_or(blockSize_));
    // While the grid shows no blocks, the new size is just remembered for the next choice of a
    // separation.
    if (view_.HasBlocks()) {
        view_.SetBlockSize(blockSize_, view_.HasRelativeAddresses());
        view_.GoToPosition(view_.GetCursor());
    }
    ShowStatus();
}

void cHexPropertySheet::ConfigureInspectorTypes()
{
    // Configuring is a command and not a state, so the row goes back to show or hide before the
    // form opens.
    SelectComboRowItem(kConfiguration, kShowsInspector, showsInspector_ ? kOn : kOff);
    if (const std::optional<uint64_t> types = RunInspectorTypesForm(*this, inspectorTypes_)) {
        inspectorTypes_ = *types;
        GetHexSettings().SetUInt64(settings::kHexInspectorTypes, *types);
        GetHexSettings().Save();
    }
}

void cHexPropertySheet::OnChoice(int row, int item)
{
    const auto store = [item](bool &flag, std::string_view key) {
        flag = item == kOn;
        StoreHexFlag(key, flag);
    };
    // The sheet does not set the code page itself but posts the index of the item, and it leaves
    // without ShowStatus, which would select the grid's present code page.
    if (row == kEncoding) {
        PostAction(std::make_shared<cCodePageAction>(item));
        return;
    }
    if (row == kSeparation) {
        ChooseSeparation(item);
    } else if (row == kShowsInspector && item == kConfigure) {
        ConfigureInspectorTypes();
    } else if (row == kShowsInspector) {
        store(showsInspector_, settings::kHexShowInspector);
    } else if (row == kShowsStructures) {
        store(showsStructures_, settings::kHexShowStructures);
    } else {
        // Reached by whatever row has no branch above, which is kAssigns among the present
        // choices; another choice row needs a branch of its own. Switching off leaves the cache as
        // it is and just redraws.
        store(assigns_, settings::kHexAutoStructures);
        if (assigns_ && view_.GetSource())
            view_.GetSource()->DropCache(); // blocks are looked at when they are loaded
        view_.Invalidate();
    }
    ShowStatus();
}

void cHexPropertySheet::OnActivated(int section, int row)
{
    if (section == kStatus && row == kPosition) {
        PostActionKind(kGoToWanted);
    } else if (section == kStatus && row == kSelectionStart) {
        PostActionKind(kRangeWanted);
    } else if (section == kSource && row == kBlockSize) {
        ChangeBlockSize();
    } else if (section == kFields && row <= std::ssize(fields_)) {
        // The test against the size of fields_ must come before this, as the row number is used as
        // an index. Activating a field selects all of its bytes and moves the focus to the grid.
        const sStructRow &field = fields_[size_t(row - 1)];
        view_.SelectRange(field.position, field.size);
        view_.RequestFocus();
    }
}

bool cHexPropertySheet::HandleAction(cChildElement &origin, cChildAction &action)
{
    // Actions of other elements, or of another type, go to the base class.
    const auto *ofRow = &origin == this ? dynamic_cast<cPropSheetAction *>(&action) : nullptr;
    if (!ofRow)
        return cPropSheetChild::HandleAction(origin, action);
    const int row = ofRow->row;
    // The section can be fixed here, because combo rows are added in the configuration section
    // alone.
    if (action.kind == kComboChanged)
        OnChoice(row, GetComboRowSelection(kConfiguration, row));
    else if (action.kind == kRowActivated || action.kind == kChangePressed)
        OnActivated(ofRow->section, row);
    else if (action.kind == kRowSelected && ofRow->section == kFields && row <= std::ssize(fields_))
        view_.MoveToPosition(fields_[size_t(row - 1)].position);
    // Its own row actions count as handled even when none of the branches took them.
    return true;
}

} // namespace tessaro
