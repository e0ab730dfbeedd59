// What a cGridChild shows: the cell model paints the units and takes what is typed; the provider has the
// data.

#pragma once

#include "gui/draw/canvas.h"
#include "platform/desktop.h"

#include <algorithm>

namespace tessaro {

class cGridChild;

class cGridDataProvider {
public:
    virtual ~cGridDataProvider() = default;

    virtual bool CanGrow() const { return false; }
    virtual bool IsEditable() const { return false; }
    // In units.
    virtual int64_t GetSize() const { return 0; }
};

class cGridCell {
public:
    struct sSelection {
        int64_t start = -1; // for none
        int64_t length = 0;

        bool Contains(int64_t index) const { return index >= start && index - start < length; }
        friend bool operator==(const sSelection &, const sSelection &) = default;
    };

    virtual ~cGridCell() = default;

    // It has to outlive its use here.
    void SetDataProvider(cGridDataProvider *provider) { provider_ = provider; }
    cGridDataProvider *GetDataProvider() const { return provider_; }
    virtual int64_t GetSize() const { return provider_ ? provider_->GetSize() : 0; }

    // The width of a cell and the height of a row.
    virtual sSize Measure() const = 0;
    // The background is there already.
    virtual void Draw(cCanvas &canvas, int64_t index, sPoint at) = 0;
    virtual uint32_t GetBackColour() const { return 0xFFFFFF; }

    // Cut to the data.
    virtual void SetSelection(int64_t start, int64_t length)
    {
        start = std::min(start, GetSize());
        selection_ =
            start < 0 ? sSelection{} : sSelection{start, std::clamp<int64_t>(length, 0, GetSize() - start)};
    }
    const sSelection &GetSelection() const { return selection_; }
    virtual void OnCursorMoved(int64_t /*index*/) {}

    // Where the cursor is to stand afterwards; nothing when the model has no use for it.
    virtual std::optional<int64_t> OnChar(char16_t /*character*/, int64_t /*cursor*/) { return std::nullopt; }
    virtual std::optional<int64_t> OnKey(int /*key*/, platform::sModifiers /*held*/, int64_t /*cursor*/)
    {
        return std::nullopt;
    }
    // True when the cell has to be painted again.
    virtual bool OnContextMenu(cGridChild & /*grid*/, int64_t /*index*/, sPoint /*onScreen*/)
    {
        return false;
    }
    virtual bool OnDoubleClick(cGridChild & /*grid*/, int64_t /*index*/) { return false; }

private:
    cGridDataProvider *provider_ = nullptr;
    sSelection selection_;
};

} // namespace tessaro
