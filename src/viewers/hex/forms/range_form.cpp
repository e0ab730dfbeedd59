// Asks for a range: its first byte, and its last one or their number.

#include "viewers/hex/forms/forms.h"
#include "viewers/hex/forms/hex_form.h"

namespace tessaro {
namespace {

enum eText { kFromText = 3, kToText, kCountText, kCursorText, kEndText };
enum eMode { kToPosition = 1, kCount };
enum eOffer { kCursor = 1, kEnd };

struct {
    int mode = kToPosition;
    int64_t first = 0;
    int64_t last = 0;
} remembered;

// In place of the name of what was chosen.
void ShowNumber(cComboBoxChild &field, int64_t number)
{
    field.SelectItem(-1);
    field.GetEdit().SetNumber(number);
}

class cSelectionRangeForm : public cHexForm {
public:
    cSelectionRangeForm(int64_t cursor, int64_t size, cGridCell::sSelection &result);

private:
    void ShowRange(int64_t first, int64_t last);
    void OnChanged(cChildElement &field) override;
    bool Accept() override;

    const int64_t cursor_;
    const int64_t size_;
    cGridCell::sSelection &result_;
    int mode_ = remembered.mode; // that the second field is written in
    cComboBoxChild &first_;
    cComboBoxChild &modes_;
    cComboBoxChild &second_;
};

cSelectionRangeForm::cSelectionRangeForm(int64_t cursor, int64_t size, cGridCell::sSelection &result)
    : cHexForm("wyhex::hvselr"), cursor_(cursor), size_(size), result_(result),
      first_(Add<cComboBoxChild>({-161, 5, 150, kRowHeight})),
      modes_(AddChoice(kToText, kCountText, {10, 35, -176, kRowHeight})),
      second_(Add<cComboBoxChild>({-161, 35, 150, kRowHeight}))
{
    AddLabel(kFromText, {10, 5, -176, kRowHeight});
    first_.AddItem(kCursor, LangText(kCursorText));
    second_.AddItem(kCursor, LangText(kCursorText));
    second_.AddItem(kEnd, LangText(kEndText));
    modes_.SelectItem(mode_);
    ShowRange(remembered.first, remembered.last);
}

void cSelectionRangeForm::ShowRange(int64_t first, int64_t last)
{
    ShowNumber(first_, first);
    ShowNumber(second_, mode_ == kCount ? last - first + 1 : last);
}

void cSelectionRangeForm::OnChanged(cChildElement &field)
{
    if (static_cast<cComboBoxChild &>(field).GetSelectedId() < 0)
        return;
    const int64_t first = std::min(&field == &first_ ? cursor_ : NumberIn(first_).value_or(0), size_ - 1);
    if (&field == &second_) {
        const int64_t last = second_.GetSelectedId() == kCursor ? cursor_ : size_ - 1;
        ShowRange(std::min(first, last), last);
    } else if (&field == &first_ || modes_.GetSelectedId() != mode_) {
        const int64_t second = std::min(NumberIn(second_).value_or(0), size_);
        const int64_t last = mode_ == kCount ? first + second - 1 : std::max(second, first + 1);
        mode_ = modes_.GetSelectedId();
        ShowRange(first, std::min(last, size_ - 1));
    }
}

bool cSelectionRangeForm::Accept()
{
    const int64_t first = NumberIn(first_).value_or(size_);
    if (first >= size_)
        return Refuse(first_);
    const std::optional<int64_t> second = NumberIn(second_);
    if (!second || (mode_ == kCount ? *second > size_ - first : *second < first || *second >= size_))
        return Refuse(second_);
    remembered = {mode_, first, mode_ == kCount ? first + *second - 1 : *second};
    result_ = {first, remembered.last - first + 1};
    return End(1);
}

} // namespace

std::optional<cGridCell::sSelection> RunSelectionRangeForm(cChildElement &owner, int64_t cursor, int64_t size)
{
    cGridCell::sSelection result;
    auto form = std::make_unique<cSelectionRangeForm>(cursor, size, result);
    return cHexForm::Run(owner, {320, 150}, std::move(form)) ? std::optional(result) : std::nullopt;
}

} // namespace tessaro
