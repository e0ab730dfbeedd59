#include "viewers/hex/forms/save_forms.h"

#include "base/byte_pattern.h"
#include "base/settings/keys.h"
#include "gui/controls/labels/radio_panel.h"
#include "gui/draw/theme.h"
#include "io/base_io.h"
#include "io/images/file_splitter.h"
#include "io/images/image_writer.h"
#include "io/streams/file_io.h"
#include "viewers/hex/forms/hex_form.h"
#include "viewers/hex/hex_basics.h"

namespace tessaro {
namespace {

using cRange = cGridCell::sSelection;

enum eViewerText { kAllFiles = 25, kSparseFiles, kVmdkFiles, kVhdFiles, kTitle, kCannotCreate = 31 };
enum ePanelText { kRangeText, kSelectionText, kAllText, kChunkText, kFirstUnitText, kPatternText = 9 };

// The selection or all, below the chooser's own fields. Derived panels have room right of that.
class cSaveRangeParamsProvider : public cExtraPropsProvider {
public:
    // Without a selection there is no choice.
    cSaveRangeParamsProvider(int64_t size, cRange selection)
        : size_(size), selection_(selection),
          choice_(AddAnchoredChild(std::make_unique<cRadioPanel>(), {0, 20, kLeft - 4, 40}))
    {
        SetTransparent(true);
        AddLabel(*this, LangText(kRangeText), {0, 0, kLeft - 4, 20});
        choice_.SetBackColour(GetUiTheme().GetColour(kFormFill));
        choice_.SetButtonTextColour(GetUiTheme().GetColour(kText));
        choice_.AddButton(kSelectionText, sPlace{10, 0, -11, 20}, LangText(kSelectionText));
        choice_.AddButton(kAllText, sPlace{10, 20, -11, 20}, LangText(kAllText));
        choice_.Select(selection.length > 0 ? kSelectionText : kAllText);
        choice_.Enable(selection.length > 0);
    }

    cRange GetRange() const { return choice_.GetSelected() == kAllText ? cRange{0, size_} : selection_; }

    bool Validate() override { return true; }
    int GetPanelWidth() const override { return 600; }
    int GetPanelHeight() const override { return 60; }

protected:
    static constexpr int kLeft = 260;

    // Answers where its field begins.
    int AddRightLabel(int text)
    {
        const int width = cStaticElement(LangText(text)).GetPreferredSize().width;
        return AddLabel(*this, LangText(text), {kLeft, 0, width, 20}).GetRect().right + 6;
    }
    std::string_view GetLangSectionName() const final { return "wyhex::saveext"; }

private:
    const int64_t size_;
    const cRange selection_;
    cRadioPanel &choice_;
};

class cSaveSplitParams : public cSaveRangeParamsProvider {
public:
    cSaveSplitParams(int64_t size, cRange selection)
        : cSaveRangeParamsProvider(size, selection), count_(AddChild(std::make_unique<cEditChild>())),
          unit_(AddChild(std::make_unique<cComboBoxChild>()))
    {
        constexpr int kLastUnit = 3;
        const int left = AddRightLabel(kChunkText);
        count_.SetPlace({left, 0, 80, 20});
        count_.ReserveText(40);
        unit_.SetPlace({left + 85, 0, -(left + 86), 20});
        unit_.SetEditable(false);
        for (int unit = 0; unit <= kLastUnit; ++unit)
            unit_.AddItem(unit, LangText(kFirstUnitText + unit));

        int64_t count = std::min(GetHexSettings().GetNumber(settings::kHexFragmentSize), GetRange().length);
        int unit = 0;
        for (; count % 1024 == 0 && unit < kLastUnit; ++unit)
            count /= 1024;
        count_.SetNumber(count);
        unit_.SelectItem(unit);
    }

    int64_t GetFragmentSize() const { return NumberIn(count_).value_or(0) << GetShift(); }

    bool Validate() override
    {
        const int64_t count = NumberIn(count_).value_or(0);
        if (count == 0 || count > GetRange().length >> GetShift()) {
            count_.RequestFocus();
            return false;
        }
        GetHexSettings().SetUInt64(settings::kHexFragmentSize, uint64_t(GetFragmentSize()));
        GetHexSettings().Save();
        return true;
    }

private:
    int GetShift() const { return 10 * unit_.GetSelectedId(); }

    cEditChild &count_;
    cComboBoxChild &unit_;
};

class cSaveSparseParams : public cSaveRangeParamsProvider {
public:
    cSaveSparseParams(int64_t size, cRange selection)
        : cSaveRangeParamsProvider(size, selection), pattern_(AddChild(std::make_unique<cEditChild>()))
    {
        const int left = AddRightLabel(kPatternText);
        pattern_.SetPlace({left, 0, -(left + 1), 20});
        pattern_.ReserveText(1200);
        pattern_.SetText(GetHexSettings().GetString(settings::kHexFillPattern).value_or(u"0"));
    }

    std::u16string_view GetPattern() const { return pattern_.GetTextView(); }

    bool Validate() override
    {
        if (!cBytePattern().Parse(GetPattern())) {
            pattern_.RequestFocus();
            return false;
        }
        GetHexSettings().SetString(settings::kHexFillPattern, GetPattern());
        GetHexSettings().Save();
        return true;
    }

private:
    cEditChild &pattern_;
};

// None when all is selected.
cRange GetPartSelected(const sSavedData &data)
{
    return data.selection.length < data.size ? data.selection : cRange{};
}

// Lives as long as the request.
template <class Panel> const Panel &AddPanel(sFileChooseRequest &request, int64_t size, cRange selection)
{
    request.extraOptions = std::make_unique<Panel>(size, selection);
    return static_cast<const Panel &>(*request.extraOptions);
}

sFileChooseFilter MakeFilter(std::u16string_view name, const _guardchar<char16_t> &extension = {})
{
    return {_guardchar<char16_t>(name), extension.empty() ? u"*" : u"*." + extension, extension};
}

bool ChooseTarget(cChildElement &owner, sFileChooseRequest &request, const sPartRecord *source)
{
    request.mayWrite = MakePathCheck(source);
    return ChooseInStoredFolder(ChooseFileToSave, owner, HexText(kTitle), request, settings::kHexSaveFolder);
}

std::optional<sSaveOrder> MakeOrder(cChildElement &owner, std::unique_ptr<cFileIOTarget> target, cRange range)
{
    if (target && target->IsOpen())
        return sSaveOrder{std::move(target), range.start, range.length};
    cCustomForm::ShowError(owner, HexText(kCannotCreate));
    return std::nullopt;
}

// Only the first ones: checking whether millions of files exist would stall the window.
std::vector<_guardchar<char16_t>> ListFragments(std::u16string_view path, int64_t count)
{
    constexpr int64_t kMostLookedFor = 100'000;
    std::vector<_guardchar<char16_t>> paths;
    for (int64_t i = 0; i < std::min(count, kMostLookedFor); ++i)
        paths.push_back(GetFragmentPath(path, uint64_t(i)).value_or(u""));
    return paths;
}

} // namespace

std::optional<sSaveOrder> AskSaveAsFile(cChildElement &owner, const sSavedData &data)
{
    sFileChooseRequest request{.filters = {MakeFilter(HexText(kAllFiles))}};
    const cRange part = GetPartSelected(data);
    const auto *panel =
        part.length > 0 ? &AddPanel<cSaveRangeParamsProvider>(request, data.size, part) : nullptr;
    if (!ChooseTarget(owner, request, data.source) || !ConfirmTargets(owner, {&request.path, 1}, data.source))
        return std::nullopt;
    auto file = std::make_unique<cFileIO>();
    file->Create(request.path);
    return MakeOrder(owner, std::move(file), panel ? panel->GetRange() : cRange{0, data.size});
}

std::optional<sSaveOrder> AskSaveAsFragments(cChildElement &owner, const sSavedData &data)
{
    sFileChooseRequest request{.filters = {MakeFilter(HexText(kAllFiles))}};
    const auto &panel = AddPanel<cSaveSplitParams>(request, data.size, data.selection);
    if (!ChooseTarget(owner, request, data.source))
        return std::nullopt;
    const int64_t size = panel.GetFragmentSize();
    const cRange range = panel.GetRange();
    if (!ConfirmTargets(owner, ListFragments(request.path, (range.length + size - 1) / size), data.source))
        return std::nullopt;
    return MakeOrder(owner, CreateFileSplitter(request.path, uint64_t(size)), range);
}

std::optional<sSaveOrder> AskSaveAsImage(cChildElement &owner, const sSavedData &data)
{
    // In the order of eImageFormat.
    sFileChooseRequest request{
        .filters = {MakeFilter(HexText(kSparseFiles), u"vymsp"), MakeFilter(HexText(kVmdkFiles), u"vmdk"),
                    MakeFilter(HexText(kVhdFiles), u"vhd"), MakeFilter(u"Hyper-V VHDX", u"vhdx")}};
    const auto &panel = AddPanel<cSaveSparseParams>(request, data.size, GetPartSelected(data));
    if (!ChooseTarget(owner, request, data.source))
        return std::nullopt;
    // The image writers refuse a file that exists, so only a new one needs confirming.
    if (GetPathKind(request.path) == ePathKind::Missing &&
        !ConfirmTargets(owner, {&request.path, 1}, data.source))
        return std::nullopt;

    const cRange chosen = panel.GetRange();
    const int64_t first = chosen.start / kBlockSize;
    const int64_t count =
        std::min((chosen.start + chosen.length) / kBlockSize + 1, data.size / kBlockSize) - first;
    return MakeOrder(owner,
                     CreateImageWriter(request.path, uint64_t(count), eImageFormat(request.selectedFilter),
                                       panel.GetPattern()),
                     {first * kBlockSize, count * kBlockSize});
}

} // namespace tessaro
