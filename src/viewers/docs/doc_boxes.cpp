#include "viewers/docs/doc_boxes.h"

#include "gui/draw/fonts.h"

#include <algorithm>
#include <cmath>
#include <typeinfo>

namespace tessaro {

sSize cSiDocBox::FixedOr(sSize natural) const
{
    return {width.value_or(natural.width), height.value_or(natural.height)};
}

sRect cSiDocBox::AreaIn(const sSiDocContext &context) const
{
    return sRect::At(context.at, Measure(context).value_or(sSize{}))
        .Intersected({context.at.x, context.at.y, context.right, context.bottom});
}

sSiDocContext cSiDocBox::WithOwnLook(sSiDocContext context, const sSiDocTextLook &look) const
{
    if (const cFont *font = look.fonts ? look.fonts->GetFont(look.style) : nullptr)
        context.font = font;
    context.textColour = look.colour.value_or(context.textColour);
    context.background = background.value_or(context.background);
    return context;
}

// --- Words and pictures

std::optional<sSize> cSiDocText::Measure(const sSiDocContext &context) const
{
    const cFont &font = *WithOwnLook(context, look).font;
    return FixedOr({font.Measure(text).width, int(std::lround(font.Height() * GetUiLineSpacing()))});
}

bool cSiDocText::Paint(cCanvas &canvas, const sSiDocContext &context) const
{
    const sRect area = AreaIn(context);
    if (text.empty() || area.IsEmpty())
        return false;
    const sSiDocContext own = WithOwnLook(context, look);
    canvas.Fill(area, own.background);
    if (std::optional<cCanvas> box = canvas.CreateSubCanvas(area)) {
        box->SelectFont(own.font);
        box->SetTextColours(own.textColour);
        box->DrawText({}, text);
    }
    return true;
}

std::optional<sSize> cSiDocImage::Measure(const sSiDocContext & /*context*/) const
{
    if (!picture && !(width && height))
        return std::nullopt;
    return FixedOr(picture ? picture->GetSize() : sSize{});
}

bool cSiDocImage::Paint(cCanvas &canvas, const sSiDocContext &context) const
{
    const sRect area = AreaIn(context);
    if (!picture || area.IsEmpty())
        return false;
    canvas.Fill(area, background.value_or(context.background));
    if (std::optional<cCanvas> box = canvas.CreateSubCanvas(area))
        box->DrawPictureBlended({}, *picture);
    return true;
}

// --- Containers

// The box as the text that it is; null for a box that is more than plain text.
static const cSiDocText *AsPlainText(const cSiDocBox &box)
{
    const bool isPlain = typeid(box) == typeid(cSiDocText) && box.margins == sRect{} && !box.width &&
                         !box.height && !box.background;
    return isPlain ? static_cast<const cSiDocText *>(&box) : nullptr;
}

struct cSiDocContainer::sPlaced {
    const cSiDocBox *box;
    sSiDocContext context; // says where it stands
    sSize size;
    bool followsGap;

    sRect WithMargins() const
    {
        const sRect area = sRect::At(context.at, size);
        const sRect &own = box->margins;
        return {area.left - own.left, area.top - own.top, area.right + own.right, area.bottom + own.bottom};
    }
};

struct cSiDocContainer::sLine {
    std::vector<sPlaced> boxes;
    bool isFull = false; // it ends because the next box has no room

    int GetRight() const { return boxes.back().WithMargins().right; }
    // The margin below a box that has a line for itself does not count.
    int GetBottom() const
    {
        int bottom = 0;
        for (const sPlaced &placed : boxes)
            bottom = std::max(bottom, placed.WithMargins().bottom);
        return boxes.size() == 1 ? bottom - boxes.front().box->margins.bottom : bottom;
    }
};

struct cSiDocContainer::sLayout {
    std::vector<sLine> lines;
    sSize size;
};

cSiDocContainer::sLine cSiDocContainer::BreakLine(size_t first, const sSiDocContext &inner) const
{
    const int blank = inner.font->Measure(u" ").width;
    // Words that are written as one text stand as that measures: the rounding of each would add up.
    std::u16string words;
    const cSiDocText *before = nullptr;
    int start = inner.at.x;
    sLine line;
    for (size_t i = first; i < children.size() && (i == first || !children[i]->startsLine); ++i) {
        const cSiDocBox &box = *children[i];
        const bool followsGap = i > first && box.IsWord() && children[i - 1]->IsWord();
        const cSiDocText *word = AsPlainText(box);
        int left = i == first ? inner.at.x : line.GetRight() + (followsGap ? blank : 0);
        if (followsGap && word && before && word->look == before->look) {
            words += u' ';
            left = start + WithOwnLook(inner, word->look).font->Measure(words).width;
        } else {
            words.clear();
            start = left;
        }
        if (word)
            words += word->text;
        before = word;
        sSiDocContext own = inner;
        own.at = {left + box.margins.left, inner.at.y + box.margins.top};
        own.right -= box.margins.right;
        const sPlaced placed{&box, own, box.Measure(own).value_or(sSize{}), followsGap};
        line.isFull = i > first && placed.WithMargins().right > inner.right;
        if (line.isFull)
            break;
        line.boxes.push_back(placed);
    }

    // A box by itself may reach to the end of the line.
    if (sPlaced &only = line.boxes.front(); line.boxes.size() == 1 && only.context.right != inner.right) {
        only.context.right = inner.right;
        only.size = only.box->Measure(only.context).value_or(sSize{});
    }
    return line;
}

void cSiDocContainer::Align(sLine &line, int right) const
{
    const int spare = right - line.GetRight();
    if (spare <= 0 || right > sSiDocContext::kNoLimit / 2)
        return;
    const int gaps = int(std::ranges::count_if(line.boxes, &sPlaced::followsGap));
    int passed = 0;
    for (sPlaced &placed : line.boxes) {
        passed += placed.followsGap;
        if (alignment == eLines::Right)
            placed.context.at.x += spare;
        else if (alignment == eLines::Centred)
            placed.context.at.x += spare / 2;
        else if (alignment == eLines::Justified && line.isFull && gaps > 0)
            placed.context.at.x += spare * passed / gaps;
    }
}

std::optional<cSiDocContainer::sLayout> cSiDocContainer::LayOut(const sSiDocContext &context) const
{
    if (alignment > eLines::Justified)
        return std::nullopt;
    const auto limit = [](int outer, int start, std::optional<int> length) {
        return length ? std::min(outer, start + *length) : outer;
    };
    sSiDocContext inner = WithOwnLook(context, look);
    inner.right = limit(context.right, context.at.x, width) - margins.right;
    inner.bottom = limit(context.bottom, context.at.y, height) - margins.bottom;

    sLayout layout;
    int widest = 0;
    for (size_t next = 0; next < children.size(); next += layout.lines.back().boxes.size()) {
        sLine &line = layout.lines.emplace_back(BreakLine(next, inner));
        Align(line, inner.right);
        widest = std::max(widest, line.GetRight() - context.at.x);
        inner.at.y = line.GetBottom();
    }
    layout.size = FixedOr({widest, inner.at.y - context.at.y});
    return layout;
}

std::optional<sSize> cSiDocContainer::Measure(const sSiDocContext &context) const
{
    if (width && height)
        return sSize{*width, *height};
    const std::optional<sLayout> layout = LayOut(context);
    return layout ? std::optional(layout->size) : std::nullopt;
}

bool cSiDocContainer::Paint(cCanvas &canvas, const sSiDocContext &context) const
{
    const std::optional<sLayout> layout = LayOut(context);
    if (!layout)
        return false;
    if (background)
        canvas.Fill(AreaIn(context), *background);
    for (const sLine &line : layout->lines)
        PaintLine(canvas, line);
    return true;
}

// Words with nothing but a blank between them are written as one text. Each by itself would begin at a whole
// unit, and on a screen of 120 dpi no blank would be as wide as the next.
void cSiDocContainer::PaintLine(cCanvas &canvas, const sLine &line) const
{
    for (auto next = line.boxes.begin(); next != line.boxes.end();) {
        const sPlaced &first = *next++;
        const cSiDocText *word = AsPlainText(*first.box);
        if (!word) {
            first.box->Paint(canvas, first.context);
            continue;
        }
        cSiDocText words;
        words.look = word->look;
        words.text = word->text;
        const cFont &font = *WithOwnLook(first.context, word->look).font;
        for (; next != line.boxes.end(); ++next) {
            const cSiDocText *follower = AsPlainText(*next->box);
            if (!follower || follower->look != word->look ||
                next->context.at.x != first.context.at.x + font.Measure(words.text + u' ').width)
                break;
            words.text += u' ' + follower->text;
        }
        words.Paint(canvas, first.context);
    }
}

} // namespace tessaro
