// Asks for a position: so many bytes or blocks, forward or backward from one of four places.

#include "viewers/hex/forms/forms.h"
#include "viewers/hex/forms/hex_form.h"

namespace tessaro {
namespace {

enum eText { kPositionText = 3, kUnitText, kBytesText, kBlocksText, kFirstOriginText, kLastOriginText = 12 };
enum eUnit { kBytes = 1, kBlocks };
enum eOrigin { kFromStart = 1, kAfterCursor, kBeforeCursor, kFromEnd, kAfterFixed, kBeforeFixed };

constexpr int64_t kUsualBlockSize = 512;

struct cHistItem {
    _guardchar<char16_t> text; // as it was typed
    int64_t unit;
    std::optional<int64_t> fixed;
    int origin;

    friend bool operator==(const cHistItem &, const cHistItem &) = default;
};

std::vector<cHistItem> history; // the newest first

class cGotoPosForm : public cHexForm {
public:
    cGotoPosForm(int64_t cursor, int64_t size, std::optional<uint64_t> preset, sGoTo &result);

private:
    bool HasFixedOrigin() const { return origin_.GetSelectedId() >= kAfterFixed; }
    void ShowItem(const cHistItem &item);
    void ShowFields();
    void OnChanged(cChildElement &field) override;
    bool Accept() override;

    const int64_t cursor_;
    const int64_t size_;
    sGoTo &result_;
    cComboBoxChild &position_;
    cComboBoxChild &unit_;
    cEditChild &blockSize_;
    cComboBoxChild &origin_;
    cEditChild &fixed_;
};

cGotoPosForm::cGotoPosForm(int64_t cursor, int64_t size, std::optional<uint64_t> preset, sGoTo &result)
    : cHexForm("wyhex::hvgoto"), cursor_(cursor), size_(size), result_(result),
      position_(Add<cComboBoxChild>({110, 5, -115, kRowHeight})),
      unit_(AddChoice(kBytesText, kBlocksText, {110, 35, 120, kRowHeight})),
      blockSize_(Add<cEditChild>({240, 35, -245, kRowHeight})),
      origin_(AddChoice(kFirstOriginText, kLastOriginText, {5, 65, 225, kRowHeight})),
      fixed_(Add<cEditChild>({240, 65, -245, kRowHeight}))
{
    AddLabel(kPositionText, {5, 5, 104, kRowHeight});
    AddLabel(kUnitText, {5, 35, 104, kRowHeight});
    for (size_t i = 0; i < history.size(); ++i)
        position_.AddItem(int(i) + 1, history[i].text);
    position_.SelectItem(1);
    ShowItem(history.empty() ? cHistItem{u"", 1, std::nullopt, kFromStart} : history.front());
    if (preset || history.empty())
        position_.GetEdit().SetNumber(int64_t(preset.value_or(cursor)), true);
}

void cGotoPosForm::ShowItem(const cHistItem &item)
{
    unit_.SelectItem(item.unit == 1 ? kBytes : kBlocks);
    blockSize_.SetNumber(item.unit == 1 ? kUsualBlockSize : item.unit);
    origin_.SelectItem(item.origin);
    fixed_.SetNumber(item.fixed.value_or(cursor_), true);
    ShowFields();
}

void cGotoPosForm::ShowFields()
{
    blockSize_.Show(unit_.GetSelectedId() == kBlocks);
    fixed_.Show(HasFixedOrigin());
}

void cGotoPosForm::OnChanged(cChildElement &field)
{
    if (&field == &position_ && position_.GetSelectedId() > 0)
        ShowItem(history[size_t(position_.GetSelectedId() - 1)]);
    ShowFields();
    if (&field == &origin_) {
        if (HasFixedOrigin() && origin_.IsOnFocusPath())
            fixed_.RequestFocus();
    } else if (&field == &unit_ && blockSize_.IsVisible()) {
        if (NumberIn(blockSize_).value_or(0) == 0)
            blockSize_.SetNumber(kUsualBlockSize);
        blockSize_.RequestFocus();
    } else {
        position_.FocusSelfOrParent();
    }
}

bool cGotoPosForm::Accept()
{
    const bool isInBlocks = unit_.GetSelectedId() == kBlocks;
    const int64_t unit = isInBlocks ? NumberIn(blockSize_).value_or(0) : 1;
    if (isInBlocks && (unit < 1 || unit > size_ / 2 || unit > UINT32_MAX))
        return Refuse(blockSize_);
    const std::optional<int64_t> count = NumberIn(position_);
    if (!count || *count > size_)
        return Refuse(position_);
    const std::optional<int64_t> fixed = HasFixedOrigin() ? NumberIn(fixed_) : std::nullopt;
    if (HasFixedOrigin() && fixed.value_or(size_) >= size_)
        return Refuse(fixed_);

    const int origin = origin_.GetSelectedId();
    const bool isFromEdge = origin == kFromStart || origin == kFromEnd;
    const bool isForward = origin == kFromStart || origin == kAfterCursor || origin == kAfterFixed;
    const int64_t from = isFromEdge ? (isForward ? 0 : size_) : fixed.value_or(cursor_);
    const int64_t room = isForward ? size_ - 1 - from : std::min(from, size_ - 1);
    if (*count > room / unit) {
        position_.GetEdit().SetNumber((isFromEdge ? size_ : room) / unit);
        return Refuse(position_);
    }

    const cHistItem item{position_.GetText(), unit, fixed, origin};
    std::erase(history, item);
    history.insert(history.begin(), item);
    const int64_t step = isForward ? *count * unit : -*count * unit;
    result_ = {from + step, isFromEdge || fixed ? 0 : step};
    return End(1);
}

} // namespace

std::optional<sGoTo> RunGotoForm(cChildElement &owner, int64_t cursor, int64_t size,
                                 std::optional<uint64_t> preset)
{
    sGoTo result;
    auto form = std::make_unique<cGotoPosForm>(cursor, size, preset, result);
    return cHexForm::Run(owner, {360, 170}, std::move(form)) ? std::optional(result) : std::nullopt;
}

} // namespace tessaro
