/*
 * Paints single bytes for the two panes of the hex view and turns typed characters into writes to
 * the data source. The shared base picks the colours and fills the cell, then leaves the glyphs to
 * the derived cell's DrawContent. Typing goes the other way: a derived OnChar works out the new
 * byte, has Replace write it, and returns where the cursor should go, or nothing when the
 * character was not used. The digit cell also remembers which half of the byte comes next.
 */
#include "viewers/hex/grid/hex_cells.h"

#include "base/text/code_pages.h"
#include "base/text/letter_case.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"

namespace tessaro {
namespace {

constexpr uint32_t kWhite = 0xFFFFFF;
constexpr uint32_t kChangedText = 0x4020D0;
constexpr uint32_t kCursor = 0xB17F27;
constexpr uint32_t kCursorInSelection = 0x996E22;
constexpr uint32_t kInactiveCursor = 0xE8D6B6;

sSize MeasureCell(std::u16string_view sample, int margin)
{
    const sSize text = GetHexFont().Measure(sample);
    return {text.width + margin, text.height + 1};
}

} // namespace

const cFont &GetHexFont()
{
    static const cFont *const font = GetCachedFont({.face = u"Courier New", .height = 16, .width = 9});
    return font ? *font : *CreateNormalFont();
}

sByteColours cHexViewCell::GetColours(int64_t position, bool isChanged) const
{
    // The order of the tests sets the priority: cursor, then selection, then layers. A cursor in
    // the inactive pane looks the same whether or not it is selected.
    const bool isSelected = GetSelection().Contains(position);
    if (position == cursor_ && !isActive_)
        return {kInactiveCursor, kCursor};
    if (position == cursor_)
        return {isSelected ? kCursorInSelection : kCursor, kWhite};
    if (isSelected)
        return {GetUiTheme().GetColour(kSelectedEditFill), kWhite};
    // Without a layer the cell is black on white. A changed byte replaces only the text colour, so
    // a layer's background still shows.
    const sByteColours colours = layers_.GetColors(position).value_or(sByteColours{kWhite, 0});
    return {colours.back, isChanged ? kChangedText : colours.text};
}

void cHexViewCell::Draw(cCanvas &canvas, int64_t position, sPoint at)
{
    // The byte comes first: loading its block may lay structures over it.
    const auto [byte, isChanged, isKnown] =
        position < GetSize() ? GetSource()->GetByteMarked(position) : cRawGridDataProvider::sByte{};
    const sByteColours colours = GetColours(position, isChanged);
    if (colours.back != GetBackColour())
        canvas.Fill(sRect::At(at, size_), colours.back);
    // The fill comes before this test, so cursor, selection and layers show even where the byte is
    // not known.
    if (!isKnown)
        return;
    canvas.SelectFont(&GetHexFont());
    canvas.SetTextColours(colours.text);
    DrawContent(canvas, byte, at);
}

bool cHexViewCell::Replace(int64_t position, uint8_t byte) const
{
    return position < GetSize() && GetSource()->Write(position, {&byte, 1});
}

// --- Digits

cHexViewHexCell::cHexViewHexCell() : cHexViewCell(MeasureCell(u"WW", 8)) {}

void cHexViewHexCell::DrawContent(cCanvas &canvas, uint8_t byte, sPoint at) const
{
    const char16_t digits[] = {kHexDigits[byte / 16], kHexDigits[byte % 16]};
    canvas.DrawText({at.x + 3, at.y}, {digits, 2});
}

void cHexViewHexCell::OnCursorMoved(int64_t position)
{
    cHexViewCell::OnCursorMoved(position);
    // A new position begins with its high digit, even if the byte left behind had only one digit
    // typed.
    isAtSecondDigit_ = false;
}

std::optional<int64_t> cHexViewHexCell::OnChar(char16_t character, int64_t cursor)
{
    const size_t digit = kHexDigits.find(FoldCharUpper(character));
    if (digit == kHexDigits.npos || !GetSource())
        return std::nullopt;
    const auto [before, isChanged, isKnown] = GetSource()->GetByteMarked(cursor);
    // The first digit replaces the high half and the second the low half: on 0x3C, typing A gives
    // 0xAC, and then 5 gives 0xA5.
    const size_t byte = isAtSecondDigit_ ? (before & 0xF0) | digit : (before & 0x0F) | digit << 4;
    if (!isKnown || !Replace(cursor, uint8_t(byte)))
        return std::nullopt;
    // The half changes only after a successful write. The cursor stays put after the first digit
    // and moves on after the second, though not beyond the last byte.
    isAtSecondDigit_ = !isAtSecondDigit_;
    return isAtSecondDigit_ ? cursor : GetNext(cursor);
}

// --- Characters

cHexViewCharCell::cHexViewCharCell() : cHexViewCell(MeasureCell(u"W", 1)) {}

bool cHexViewCharCell::SetCodePage(int codePage)
{
    // A refused code page leaves the current one in place, because GetCharacter and OnChar index
    // the table by a single byte.
    if (codePage == kUserCodePage || !IsSingleByteCodePage(codePage))
        return false;
    codePage_ = codePage;
    return true;
}

char16_t cHexViewCharCell::GetCharacter(uint8_t byte) const
{
    constexpr char16_t kSoftHyphen = 0xAD;
    const char16_t character = SingleByteCodePageTable(codePage_)[byte];
    const bool isControl = character < 0x20 || (character >= 0x7F && character < 0xA0);
    return isControl || character == kSoftHyphen || character == 0xFF ? u'.' : character;
}

// One by one: a row as one text would be shaped, and in Hebrew and Arabic turned round.
void cHexViewCharCell::DrawContent(cCanvas &canvas, uint8_t byte, sPoint at) const
{
    const char16_t character = GetCharacter(byte);
    canvas.DrawText(at, {&character, 1});
}

std::optional<int64_t> cHexViewCharCell::OnChar(char16_t character, int64_t cursor)
{
    const auto table = SingleByteCodePageTable(codePage_);
    // The table is indexed by byte, so the place of the match is the byte to write. If a character
    // occurs twice, the lowest byte wins.
    const auto found = std::ranges::find(table, character);
    const bool isKey = character < 0x20; // Backspace, Escape and the like
    if (isKey || found == table.end() || !Replace(cursor, uint8_t(found - table.begin())))
        return std::nullopt;
    return GetNext(cursor);
}

} // namespace tessaro
