// A field for one line of text. It has room for 256 characters unless more is reserved, and refuses or cuts
// what does not fit. It may hold a password: what it held is wiped before the memory is given back.

#pragma once

#include "gui/core/child_element.h"
#include "gui/draw/fonts.h"

#include <array>

namespace tessaro {

class cEditChild : public cChildElement {
public:
    // What it posts.
    static constexpr int kEntered = 6;
    static constexpr int kEscaped = 7; // only without a selection, which Escape takes away first
    static constexpr int kFocusLost = 8;

    // Spare is kept for the owner; the field never shows it.
    enum class eState { Normal, Focused, Hovered, Disabled, Spare };

    explicit cEditChild(std::u16string_view text = {});
    ~cEditChild() override;

    // Makes room for a longer text. The caret is at the start afterwards.
    void SetEditText(std::u16string_view text);
    void SetText(std::u16string_view text) override { SetEditText(text); }
    _guardchar<char16_t> GetText() const override { return _guardchar<char16_t>(GetTextView()); }
    // For passwords: leaves no copy behind. Valid until the text changes.
    std::u16string_view GetTextView() const { return {buffer_.data(), length_}; }
    void ClearText();
    // Room for exactly so many characters. The text is lost.
    void ReserveText(size_t count);
    // Stands in the field while that is empty and does not have the focus.
    void SetCueText(std::u16string_view text) { Change(cue_, _guardchar<char16_t>(text)); }

    // See NumberText.
    void SetNumber(int64_t value, bool isHex = false, char16_t separator = 0);
    // Decimal, or hexadecimal after "0x"; -1 when the text is no number.
    int64_t GetNumber() const;

    void SetReadOnly(bool on) { Change(isReadOnly_, on); }
    bool IsReadOnly() const { return isReadOnly_; }
    // Whether it has a caret and a selection while it is read-only; it does at first.
    void SetReadOnlySelectable(bool on) { Change(isReadOnlySelectable_, on); }
    // Shows a bullet for each character, and copies nothing to the clipboard.
    void SetMasked(bool on);
    // On at first.
    void SetSelectAllOnFocus(bool on) { selectsAllOnFocus_ = on; }
    std::u16string_view GetSelectedText() const;

    void SetAllColours(uint32_t back, uint32_t text, uint32_t frame);
    void SetStateColours(eState state, uint32_t back, uint32_t text);
    void SetStateFrameColour(eState state, uint32_t frame) { Change(looks_[size_t(state)].frame, frame); }
    uint32_t GetStateBackColour(eState state) const { return looks_[size_t(state)].back; }
    uint32_t GetStateFrameColour(eState state) const { return looks_[size_t(state)].frame; }

    // Null for the common font.
    void SetFont(const cFont *font);
    // An empty face is that of the interface.
    void SetFontSpec(int width, int height, std::u16string_view face = {}, sFontStyle style = {});
    void SetCueFontSpec(int width, int height, std::u16string_view face = {}, sFontStyle style = {});

protected:
    void OnPaint(cCanvas &canvas) override;
    void OnResized() override { ShowCaret(); }
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnMouseMove(sPoint at) override;
    void OnMouseEnter() override { Change(isHovered_, true); }
    void OnMouseLeave() override { Change(isHovered_, false); }
    void OnDoubleClick(sPoint at) override;
    void OnChar(char16_t character, platform::sModifiers held) override;
    bool OnKeyDown(int key, platform::sModifiers held) override;
    void OnFocusChanged(eFocusReason reason, platform::sModifiers held) override;
    void OnFocusLost() override;

private:
    struct sLook {
        uint32_t back;
        uint32_t text;
        uint32_t frame;
    };
    struct sDrag {
        size_t from;
        size_t to;
    };

    bool IsSelectable() const { return !isReadOnly_ || isReadOnlySelectable_; }
    size_t SelectionStart() const { return std::min(anchor_, caret_); }
    void Select(size_t anchor, size_t caret);
    void ExtendSelection(size_t caret) { Select(IsSelectable() ? anchor_ : caret, caret); }
    std::optional<size_t> CaretAfterKey(int key, bool byWords) const;

    void Insert(std::u16string_view text);
    bool DeleteSelection();
    void DeleteUpTo(size_t index);
    void CopySelection();
    void PasteClipboard();

    // The text, or its bullets.
    std::u16string_view GetShownText() const;
    int WidthUpTo(size_t index) const;
    size_t CharIndexAtX(int x) const;
    void ShowCaret();
    void PaintText(cCanvas &inside, uint32_t colour) const;

    std::vector<char16_t> buffer_; // as long as there is room; zeros behind the text
    size_t length_ = 0;
    _guardchar<char16_t> bullets_; // as many as the buffer holds, while it is masked
    _guardchar<char16_t> cue_;

    // Places between characters. What lies between the two is selected.
    size_t anchor_ = 0;
    size_t caret_ = 0;
    int scroll_ = 0; // how much of the text lies before the left edge
    std::optional<sDrag> drag_;

    std::array<sLook, 5> looks_;
    const cFont *font_;
    const cFont *cueFont_;
    bool isHovered_ = false;
    bool isReadOnly_ = false;
    bool isReadOnlySelectable_ = true;
    bool isMasked_ = false;
    bool selectsAllOnFocus_ = true;
};

} // namespace tessaro
