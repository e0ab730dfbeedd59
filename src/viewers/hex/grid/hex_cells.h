// How the two panes of the hex view paint a byte, and what typing does there.

#pragma once

#include "viewers/hex/data/colour_layers.h"
#include "viewers/hex/data/data_source.h"

namespace tessaro {

constexpr std::u16string_view kHexDigits = u"0123456789ABCDEF";

// Of the cells, and of the addresses around them.
const cFont &GetHexFont();

class cHexViewCell : public cGridCell {
public:
    // Borrowed; null for none.
    void SetSource(cRawGridDataProvider *source) { SetDataProvider(source); }
    // The cursor of the pane that gets the keys is the darker one.
    void SetActive(bool isActive) { isActive_ = isActive; }
    cHexViewLayers &GetLayers() { return layers_; }

    // The layers, and over them a change, the selection and the cursor.
    sByteColours GetColours(int64_t position, bool isChanged) const;
    sSize Measure() const override { return size_; }
    void Draw(cCanvas &canvas, int64_t position, sPoint at) override;
    void OnCursorMoved(int64_t position) override { cursor_ = position; }

protected:
    explicit cHexViewCell(sSize size) : size_(size) {}

    virtual void DrawContent(cCanvas &canvas, uint8_t byte, sPoint at) const = 0;
    cRawGridDataProvider *GetSource() const { return static_cast<cRawGridDataProvider *>(GetDataProvider()); }
    // False also for a source that is not editable.
    bool Replace(int64_t position, uint8_t byte) const;
    int64_t GetNext(int64_t position) const { return std::min(position + 1, GetSize() - 1); }

private:
    const sSize size_;
    cHexViewLayers layers_;
    int64_t cursor_ = 0;
    bool isActive_ = false;
};

class cHexViewHexCell : public cHexViewCell {
public:
    cHexViewHexCell();

    void OnCursorMoved(int64_t position) override;
    std::optional<int64_t> OnChar(char16_t character, int64_t cursor) override;

private:
    void DrawContent(cCanvas &canvas, uint8_t byte, sPoint at) const override;

    bool isAtSecondDigit_ = false;
};

class cHexViewCharCell : public cHexViewCell {
public:
    cHexViewCharCell();

    // False for one that has not one character for each byte.
    bool SetCodePage(int codePage);
    int GetCodePage() const { return codePage_; }
    // A point for what has no shape.
    char16_t GetCharacter(uint8_t byte) const;

    std::optional<int64_t> OnChar(char16_t character, int64_t cursor) override;

private:
    void DrawContent(cCanvas &canvas, uint8_t byte, sPoint at) const override;

    int codePage_ = 1250;
};

} // namespace tessaro
