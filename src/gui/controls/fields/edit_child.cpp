#include "gui/controls/fields/edit_child.h"

#include "base/wipe.h"
#include "gui/controls/number_text.h"
#include "gui/draw/theme.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr size_t kUsualRoom = 256;
constexpr char16_t kBullet = u'\u2022';
constexpr int kIndent = 2; // of the text, from the inside of the frame

constexpr bool IsFirstHalf(char16_t unit) { return (unit & 0xFC00) == 0xD800; }
constexpr bool IsSecondHalf(char16_t unit) { return (unit & 0xFC00) == 0xDC00; }

// The caret never stands between the halves of a surrogate pair, and no text is cut there.
bool IsInsidePair(std::u16string_view text, size_t index)
{
    return index > 0 && index < text.size() && IsFirstHalf(text[index - 1]) && IsSecondHalf(text[index]);
}

size_t StepLeft(std::u16string_view text, size_t index)
{
    return index == 0 ? 0 : index - (IsInsidePair(text, index - 1) ? 2 : 1);
}

size_t StepRight(std::u16string_view text, size_t index)
{
    return std::min(index + (IsInsidePair(text, index + 1) ? 2 : 1), text.size());
}

std::u16string_view CutTo(std::u16string_view text, size_t length)
{
    return text.substr(0, IsInsidePair(text, length) ? length - 1 : length);
}

// The keys that neither type nor edit.
bool IsForOthers(int key)
{
    return key == platform::kKeyTab || key == platform::kKeyPageUp || key == platform::kKeyPageDown ||
           (key >= platform::kKeyF1 && key < platform::kKeyF1 + 12);
}

// A run is a word, or the blanks between two words. The start of the one before the index.
size_t RunStart(std::u16string_view text, size_t index)
{
    const bool isBlank = index > 0 && IsBlank(text[index - 1]);
    while (index > 0 && IsBlank(text[index - 1]) == isBlank)
        --index;
    return index;
}

// The end of the run behind the index.
size_t RunEnd(std::u16string_view text, size_t index)
{
    const bool isBlank = index < text.size() && IsBlank(text[index]);
    while (index < text.size() && IsBlank(text[index]) == isBlank)
        ++index;
    return index;
}

void WipeText(std::span<char16_t> text)
{
    Wipe({reinterpret_cast<uint8_t *>(text.data()), text.size_bytes()});
}

const cFont *FindFont(int width, int height, std::u16string_view face, sFontStyle style)
{
    const cFont *font = face.empty() ? nullptr
                                     : GetCachedFont({_guardchar<char16_t>(face), height, double(width),
                                                      style.isBold, style.isItalic, style.isUnderlined});
    return font ? font : GetFont(width, height, style);
}

} // namespace

cEditChild::cEditChild(std::u16string_view text)
    : buffer_(kUsualRoom), font_(CreateNormalFont()), cueFont_(GetFont(5, 13, {.isItalic = true}))
{
    const auto look = [](int number, int ofText) {
        const cWYTheme &theme = GetUiTheme();
        return sLook{theme.GetColour(kEditFill + number), theme.GetColour(ofText),
                     theme.GetColour(kEditFrame + number)};
    };
    looks_ = {look(0, kText), look(2, kText), look(1, kText), look(3, kDisabledText), look(4, kText)};
    SetWantsFocus(true);
    SetConsumesArrowKeys(true);
    SetRedrawsOnResize(true);
    SetCursorShape(platform::eCursor::Text);
    SetEditText(text);
}

cEditChild::~cEditChild() { WipeText(buffer_); }

// --- The text

void cEditChild::SetEditText(std::u16string_view text)
{
    text = UpToZero(text);
    // Into a new buffer, for the text may be a view of the old one.
    std::vector<char16_t> buffer(std::max(buffer_.size(), text.size()));
    std::ranges::copy(text, buffer.begin());
    ClearText();
    buffer_ = std::move(buffer);
    length_ = text.size();
    SetMasked(isMasked_);
}

void cEditChild::ClearText()
{
    WipeText(buffer_);
    length_ = anchor_ = caret_ = 0;
    scroll_ = 0;
    if (drag_)
        drag_ = sDrag{};
    Invalidate();
}

void cEditChild::ReserveText(size_t count)
{
    ClearText();
    buffer_.assign(count, 0);
    SetMasked(isMasked_);
}

void cEditChild::SetNumber(int64_t value, bool isHex, char16_t separator)
{
    SetEditText(NumberText(value, isHex, separator));
}

int64_t cEditChild::GetNumber() const { return NumberOfText(GetTextView()); }

void cEditChild::SetMasked(bool on)
{
    isMasked_ = on;
    bullets_.assign(on ? buffer_.size() : 0, kBullet);
    ShowCaret();
}

std::u16string_view cEditChild::GetSelectedText() const
{
    return GetTextView().substr(SelectionStart(), std::max(anchor_, caret_) - SelectionStart());
}

// --- Editing

void cEditChild::Select(size_t anchor, size_t caret)
{
    anchor_ = std::min(anchor, length_);
    caret_ = std::min(caret, length_);
    ShowCaret();
}

// At the caret. What stood behind it is pushed out where the room ends.
void cEditChild::Insert(std::u16string_view text)
{
    text = CutTo(text, buffer_.size() - caret_);
    const size_t end = caret_ + text.size();
    const std::u16string_view rest = CutTo(GetTextView().substr(caret_), buffer_.size() - end);
    std::char_traits<char16_t>::move(buffer_.data() + end, rest.data(), rest.size());
    std::ranges::copy(text, buffer_.data() + caret_);
    length_ = end + rest.size();
    WipeText(std::span(buffer_).subspan(length_));
    Select(end, end);
}

bool cEditChild::DeleteSelection()
{
    if (isReadOnly_ || anchor_ == caret_)
        return false;
    const size_t start = SelectionStart();
    const size_t count = GetSelectedText().size();
    std::copy(buffer_.data() + start + count, buffer_.data() + length_, buffer_.data() + start);
    length_ -= count;
    WipeText(std::span(buffer_).subspan(length_, count));
    Select(start, start);
    return true;
}

// The selection, or else what lies between the caret and the index.
void cEditChild::DeleteUpTo(size_t index)
{
    if (isReadOnly_ || DeleteSelection())
        return;
    anchor_ = index;
    DeleteSelection();
}

void cEditChild::CopySelection()
{
    if (!isMasked_ && anchor_ != caret_)
        CopyTextToClipboard(GetSelectedText());
}

// Only the first line: a line break that nobody sees would end up in a file name.
void cEditChild::PasteClipboard()
{
    std::optional<_guardchar<char16_t>> pasted = isReadOnly_ ? std::nullopt : PasteClipboardText();
    if (!pasted)
        return;
    DeleteSelection();
    const std::u16string_view text = UpToZero(*pasted);
    Insert(text.substr(0, text.find_first_of(u"\r\n")));
    WipeText(*pasted);
}

// --- Keys

void cEditChild::OnChar(char16_t character, platform::sModifiers /*held*/)
{
    if (isReadOnly_)
        return;
    DeleteSelection();
    // A pair comes half by half, and is taken whole or not at all.
    const bool isOrphan = IsSecondHalf(character) && (caret_ == 0 || !IsFirstHalf(buffer_[caret_ - 1]));
    if (!isOrphan && length_ + (IsFirstHalf(character) ? 2 : 1) <= buffer_.size())
        Insert({&character, 1});
}

// Nothing for a key that does not move it.
std::optional<size_t> cEditChild::CaretAfterKey(int key, bool byWords) const
{
    const std::u16string_view text = GetTextView();
    switch (key) {
    case platform::kKeyHome:
    case platform::kKeyUp:
        return 0;
    case platform::kKeyEnd:
    case platform::kKeyDown:
        return length_;
    case platform::kKeyLeft:
        return byWords ? RunStart(text, caret_) : StepLeft(text, caret_);
    case platform::kKeyRight:
        return byWords ? RunEnd(text, caret_) : StepRight(text, caret_);
    default:
        return std::nullopt;
    }
}

bool cEditChild::OnKeyDown(int key, platform::sModifiers held)
{
    if (const std::optional<size_t> caret = CaretAfterKey(key, held.control)) {
        if (held.shift)
            ExtendSelection(*caret);
        else
            Select(*caret, *caret);
    } else if (held.control && key == 'A') {
        Select(0, length_);
    } else if (held.control && (key == 'C' || key == platform::kKeyInsert)) {
        CopySelection();
    } else if ((held.control && key == 'V') || (held.shift && key == platform::kKeyInsert)) {
        PasteClipboard();
    } else if ((held.control && key == 'X') || (held.shift && key == platform::kKeyDelete)) {
        CopySelection();
        DeleteSelection();
    } else if (key == platform::kKeyBackspace) {
        DeleteUpTo(StepLeft(GetTextView(), caret_));
    } else if (key == platform::kKeyDelete) {
        DeleteUpTo(StepRight(GetTextView(), caret_));
    } else if (key == platform::kKeyEnter) {
        PostActionKind(kEntered);
    } else if (key == platform::kKeyEscape) {
        if (anchor_ == caret_)
            PostActionKind(kEscaped);
        Select(caret_, caret_);
    } else {
        return !IsForOthers(key);
    }
    return true;
}

// --- The mouse and the focus

void cEditChild::OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                               platform::sModifiers /*held*/)
{
    if (button != platform::eMouseButton::Left)
        return;
    if (!isDown) {
        drag_.reset();
        ReleaseMouseCapture();
        return;
    }
    const size_t index = CharIndexAtX(at.x);
    drag_ = sDrag{index, index};
    Select(index, index);
    StartMouseCapture();
}

// As long as the mouse stays on one character, what the click has selected stays too: a word, or all.
void cEditChild::OnMouseMove(sPoint at)
{
    if (!drag_)
        return;
    const size_t index = CharIndexAtX(at.x);
    if (std::exchange(drag_->to, index) == index)
        return;
    anchor_ = drag_->from;
    ExtendSelection(index);
}

void cEditChild::OnDoubleClick(sPoint at)
{
    if (length_ == 0)
        return;
    const std::vector<int> ends = font_->GetCharExtents(GetShownText());
    const auto under = std::ranges::upper_bound(ends, at.x - 1 - kIndent + scroll_) - ends.begin();
    const size_t index = std::min(size_t(under), length_ - 1);
    Select(RunStart(GetTextView(), index + 1), RunEnd(GetTextView(), index));
}

void cEditChild::OnFocusChanged(eFocusReason /*reason*/, platform::sModifiers /*held*/)
{
    if (selectsAllOnFocus_ && !isReadOnly_)
        Select(0, length_);
    Invalidate();
}

void cEditChild::OnFocusLost()
{
    anchor_ = caret_;
    Invalidate();
    PostActionKind(kFocusLost);
}

// --- The looks

void cEditChild::SetAllColours(uint32_t back, uint32_t text, uint32_t frame)
{
    looks_.fill({back, text, frame});
    Invalidate();
}

void cEditChild::SetStateColours(eState state, uint32_t back, uint32_t text)
{
    Change(looks_[size_t(state)].back, back);
    Change(looks_[size_t(state)].text, text);
}

void cEditChild::SetFont(const cFont *font)
{
    font_ = font ? font : CreateNormalFont();
    ShowCaret();
}

void cEditChild::SetFontSpec(int width, int height, std::u16string_view face, sFontStyle style)
{
    SetFont(FindFont(width, height, face, style));
}

void cEditChild::SetCueFontSpec(int width, int height, std::u16string_view face, sFontStyle style)
{
    Change(cueFont_, FindFont(width, height, face, style));
}

std::u16string_view cEditChild::GetShownText() const
{
    return isMasked_ ? std::u16string_view(bullets_).substr(0, length_) : GetTextView();
}

int cEditChild::WidthUpTo(size_t index) const
{
    return index == 0 ? 0 : font_->GetCharExtents(GetShownText())[index - 1];
}

// The place between two characters that is nearest.
size_t cEditChild::CharIndexAtX(int x) const
{
    const std::vector<int> ends = font_->GetCharExtents(GetShownText());
    const int inText = x - 1 - kIndent + scroll_;
    size_t index = size_t(std::ranges::upper_bound(ends, inText) - ends.begin());
    if (index < length_ && ends[index] - inText < inText - (index > 0 ? ends[index - 1] : 0))
        ++index;
    return IsInsidePair(GetTextView(), index) ? index + 1 : index;
}

// Scrolls as little as possible to the right, but to the left by a quarter of the field: whoever deletes
// backwards sees what is next.
void cEditChild::ShowCaret()
{
    const int room = std::max(GetWidth() - 2 * (1 + kIndent), 0);
    const int caret = WidthUpTo(caret_);
    if (caret - scroll_ < room / 8)
        scroll_ = caret - room / 4;
    scroll_ = std::max({std::min(scroll_, WidthUpTo(length_) - room), caret - room, 0});
    Invalidate();
}

void cEditChild::OnPaint(cCanvas &canvas)
{
    const eState state = !IsEnabledInTree() ? eState::Disabled
                         : HasFocus()       ? eState::Focused
                         : isHovered_       ? eState::Hovered
                                            : eState::Normal;
    const sLook &look = looks_[size_t(state)];
    const uint32_t frame =
        state == eState::Focused && isHovered_ ? GetStateFrameColour(eState::Hovered) : look.frame;
    canvas.DrawRect({0, 0, GetWidth(), GetHeight()}, look.back, frame);

    std::optional<cCanvas> inside = canvas.CreateSubCanvas({1, 1, GetWidth() - 1, GetHeight() - 1});
    if (!inside)
        return;
    if (length_ > 0 || HasFocus()) {
        PaintText(*inside, look.text);
        return;
    }
    inside->SelectFont(cueFont_);
    inside->SetTextColours(GetUiTheme().GetColour(kCueText));
    inside->DrawText({kIndent, (inside->GetHeight() - cueFont_->Height()) / 2}, cue_);
}

void cEditChild::PaintText(cCanvas &inside, uint32_t colour) const
{
    const sPoint at{kIndent - scroll_, (inside.GetHeight() - font_->Height()) / 2};
    const int bottom = at.y + font_->Height();
    inside.SelectFont(font_);
    inside.SetTextColours(colour);
    inside.DrawText(at, GetShownText());

    // All of the text once more, seen through the selection: letters that are joined stay so.
    const int caret = at.x + WidthUpTo(caret_);
    const int anchor = at.x + WidthUpTo(anchor_);
    const sRect selection{std::min(caret, anchor), at.y, std::max(caret, anchor), bottom};
    if (std::optional<cCanvas> selected = inside.CreateSubCanvas(selection)) {
        const cWYTheme &theme = GetUiTheme();
        selected->SelectFont(font_);
        selected->SetTextColours(theme.GetColour(kSelectedEditText),
                                 theme.GetColour(HasFocus() ? kSelectedEditFill : kUnfocusedSelectionFill));
        selected->DrawText({at.x - selection.left, 0}, GetShownText());
    }
    if (HasFocus() && IsEnabledInTree() && IsSelectable())
        inside.DrawLine({caret, at.y}, {caret, bottom}, colour);
}

} // namespace tessaro
