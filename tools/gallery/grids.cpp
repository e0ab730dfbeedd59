// Cells to choose from, and the bytes of a disk.

#include "base/text/format.h"
#include "gallery/page.h"
#include "gui/draw/artwork.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"
#include "gui/views/grid/grid_child.h"
#include "gui/views/grid/simple_grid_child.h"

#include <map>

namespace tessaro::gallery {
namespace {

constexpr int kMargin = cCard::kMargin;

class cDiskGrid : public cSimpleGridChild {
    int GetCellWidth() const override { return 230; }
    int GetCellHeight() const override { return 100; }
    // Counts the drawings from DiskUnknown to ArrayOther, both included. DrawCell adds the index
    // to DiskUnknown, so the values between the two must have no holes.
    int GetCellCount() const override { return int(eArt::ArrayOther) - int(eArt::DiskUnknown) + 1; }
    int GetMaxGap() const override { return 12; }

    void DrawCell(cCanvas &canvas, int index, bool isCursor) override
    {
        constexpr int kTextLeft = 108;
        const cWYTheme &theme = GetUiTheme();
        // Drawn first, as the picture and the texts go on top of it. Other cells leave the
        // background as it is.
        if (isCursor)
            canvas.DrawRect(sRect::At({}, canvas.GetSize()), theme.GetColour(kUnfocusedSelectionFill),
                            theme.GetColour(kUnfocusedSelectionFrame));
        const cPictureRef picture = GetArtwork(eArt(int(eArt::DiskUnknown) + index));
        // Centred in the strip to the left of the text: a picture 48 wide starts at (108 - 48) / 2
        // = 30.
        canvas.DrawPictureBlended(
            {(kTextLeft - picture->GetWidth()) / 2, (GetCellHeight() - picture->GetHeight()) / 2}, *picture);
        canvas.SetTextColours(theme.GetColour(kText));
        // The remainder is taken before the shift, so the sizes go 128, 256, 512, 1024 and start
        // again. This line is drawn before the bold font is selected, although it stands below the
        // name.
        canvas.DrawText({kTextLeft, 54}, FormatWideText(Say(u"%d GB", u"%d ГБ"), 128 << index % 4));
        canvas.SelectFont(GetFont(7, 16, {.isBold = true}));
        canvas.DrawText({kTextLeft, 32}, FormatWideText(Say(u"Storage %d", u"Хранилище %d"), index + 1));
    }
};

// A terabyte of noise, in which digits can be typed.
class cByteCell : public cGridCell {
    int64_t GetSize() const override { return int64_t{1} << 40; }
    sSize Measure() const override { return {26, 19}; }
    // Kept here because Draw() is told only the index of its cell and has to find out whether the
    // cursor is on it.
    void OnCursorMoved(int64_t index) override { cursor_ = index; }

    void Draw(cCanvas &canvas, int64_t index, sPoint at) override
    {
        const cWYTheme &theme = GetUiTheme();
        const sRect cell = sRect::At(at, Measure());
        const uint32_t back =
            GetSelection().Contains(index) ? theme.GetColour(kUnfocusedSelectionFill) : GetBackColour();
        // Away from the cursor the frame has the colour of the background and can't be seen.
        canvas.DrawRect(cell, back, index == cursor_ ? theme.GetColour(kLinkText) : back);
        canvas.SelectFont(font_);
        canvas.SetTextColours(theme.GetColour(typed_.contains(index) ? kLinkText : kText));
        canvas.DrawTextInBox(cell, FormatWideText(u"%02X", ByteAt(index)), eAlign::Centre);
    }
    // A digit replaces the whole byte, so typing 7 shows 07, and the cursor moves on by one. For
    // other characters nothing is stored and no new place is returned.
    std::optional<int64_t> OnChar(char16_t character, int64_t cursor) override
    {
        if (character < u'0' || character > u'9')
            return std::nullopt;
        typed_[cursor] = character - u'0';
        return cursor + 1;
    }
    int ByteAt(int64_t index) const
    {
        const auto found = typed_.find(index);
        // Typed bytes come first. The rest is computed from the index, so nothing is stored and a
        // cell looks the same each time it is drawn. The product wraps at 32 bits and its top 8
        // are kept: index 0 gives 00, index 1 gives 9E.
        return found != typed_.end() ? found->second : int(uint32_t(index) * 2654435761U >> 24);
    }

    const cFont *font_ = GetCachedFont({.face = u"Courier New", .height = 16, .width = 8});
    std::map<int64_t, int> typed_;
    int64_t cursor_ = 0;
};

class cByteCard : public cCard {
public:
    cByteCard() : cCard(Say(u"A terabyte in blocks of 120 bytes", u"Терабайт блоками по 120 байт"))
    {
        cGridChild &grid = AddAnchoredChild(std::make_unique<cGridChild>(),
                                            {kMargin, kTop, -2 * kMargin - 1, -kTop - kMargin - 1});
        grid.SetCellModel(&cell_, 16);
        // The size isn't a multiple of 120: dividing 2 to the power of 40 by it leaves 16 bytes
        // over for the end.
        grid.SetBlockSize(120);
        grid.SetFocusable(true);
    }

private:
    cByteCell cell_;
};

} // namespace

// The bytes keep a fixed width at the right edge, and the cells to choose from get what remains,
// less a gap of kMargin. Both cards take the full height.
std::unique_ptr<cChildElement> MakeGridPage()
{
    constexpr int kBytes = 450;
    auto page = std::make_unique<cChildElement>();
    // AddAnchoredChild returns the card it has just added, so the second call in the chain puts
    // the grid into the card and not into the page.
    page->AddAnchoredChild(std::make_unique<cCard>(Say(u"Cells to choose from", u"Ячейки для выбора")),
                           {0, 0, -kBytes - kMargin - 1, -1})
        .AddAnchoredChild(std::make_unique<cDiskGrid>(),
                          {kMargin, cCard::kTop, -2 * kMargin - 1, -cCard::kTop - kMargin - 1});
    page->AddAnchoredChild(std::make_unique<cByteCard>(), {-kBytes - 1, 0, kBytes, -1});
    return page;
}

} // namespace tessaro::gallery
