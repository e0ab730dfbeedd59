// What a help document is made of: words and pictures, and containers that set them in lines.
//
// A box does not keep its place or size. Both follow from the context that its container hands down, so one
// document serves any width.

#pragma once

#include "gui/draw/canvas.h"

#include <vector>

namespace tessaro {

// What a link opens. Links are told apart by the address of this text, which the document's loader owns.
using cSiDocLinkText = const _guardchar<char16_t> *;

class cSiDocFontProvider {
public:
    virtual ~cSiDocFontProvider() = default;
    // Null for a style that it does not know.
    virtual const cFont *GetFont(int style) const = 0;
};

// Learns where links were painted.
class cSiDocActiveTarget {
public:
    virtual ~cSiDocActiveTarget() = default;
    virtual void ClearAreas() = 0;
    virtual void AddArea(cSiDocLinkText link, const sRect &area) = 0;
};

struct sSiDocContext {
    static constexpr int kNoLimit = 1 << 28;

    const cFont *font;
    uint32_t background;
    uint32_t textColour = 0;
    sPoint at = {};
    int right = kNoLimit;
    int bottom = kNoLimit;
    cSiDocActiveTarget *links = nullptr;
};

// What is not set is taken from the container.
struct sSiDocTextLook {
    const cSiDocFontProvider *fonts = nullptr;
    int style = 0;
    std::optional<uint32_t> colour;

    friend bool operator==(const sSiDocTextLook &, const sSiDocTextLook &) = default;
};

class cSiDocBox {
public:
    virtual ~cSiDocBox() = default;

    // Without its margins. Nothing for a box that cannot be shown.
    virtual std::optional<sSize> Measure(const sSiDocContext &context) const = 0;
    // False when nothing was painted.
    virtual bool Paint(cCanvas &canvas, const sSiDocContext &context) const = 0;
    // Between two words stands a blank.
    virtual bool IsWord() const { return false; }

    sRect margins; // how wide each is
    std::optional<int> width;
    std::optional<int> height;
    std::optional<uint32_t> background;
    bool startsLine = false;

protected:
    sSize FixedOr(sSize natural) const;
    // Where it stands, as far as the context has room.
    sRect AreaIn(const sSiDocContext &context) const;
    sSiDocContext WithOwnLook(sSiDocContext context, const sSiDocTextLook &look) const;
};

class cSiDocText : public cSiDocBox {
public:
    std::optional<sSize> Measure(const sSiDocContext &context) const override;
    bool Paint(cCanvas &canvas, const sSiDocContext &context) const override;
    bool IsWord() const override { return !text.empty(); }

    sSiDocTextLook look;
    _guardchar<char16_t> text;
};

class cSiDocImage : public cSiDocBox {
public:
    std::optional<sSize> Measure(const sSiDocContext &context) const override;
    bool Paint(cCanvas &canvas, const sSiDocContext &context) const override;

    const cPicture *picture = nullptr;
};

template <class Box> class cSiDocLinked : public Box {
public:
    bool Paint(cCanvas &canvas, const sSiDocContext &context) const override
    {
        if (!Box::Paint(canvas, context))
            return false;
        if (link && context.links)
            context.links->AddArea(link, this->AreaIn(context));
        return true;
    }

    cSiDocLinkText link = nullptr;
};
using cSiDocLink = cSiDocLinked<cSiDocText>;
using cSiDocImageLink = cSiDocLinked<cSiDocImage>;

class cSiDocContainer : public cSiDocBox {
public:
    enum class eLines : uint8_t { Left, Right, Centred, Justified }; // with any other it cannot be shown

    std::optional<sSize> Measure(const sSiDocContext &context) const override;
    bool Paint(cCanvas &canvas, const sSiDocContext &context) const override;

    sSiDocTextLook look;
    eLines alignment = eLines::Left;
    std::vector<std::unique_ptr<cSiDocBox>> children;

private:
    struct sPlaced;
    struct sLine;
    struct sLayout;

    std::optional<sLayout> LayOut(const sSiDocContext &context) const;
    sLine BreakLine(size_t first, const sSiDocContext &inner) const;
    void Align(sLine &line, int right) const;
    void PaintLine(cCanvas &canvas, const sLine &line) const;
};

} // namespace tessaro
