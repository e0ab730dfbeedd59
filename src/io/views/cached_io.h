// A block cache in front of another device: file systems read their metadata in small pieces from all over
// the volume, and come back to the same ones.
//
// The device is read in units of a few blocks, of which the last used stay. Requests longer than a unit go
// straight to the device.
//
// A block that cannot be read stays known as such, so that a bad disk is not asked for it again and again. It
// ends a read as it does everywhere; only who probes for traces asks for a filler in its place. The fillers
// of an array go only to a caller whose read map tells them from data.

#pragma once

#include "base/containers/list_cache.h"
#include "io/base_io.h"

#include <cstdint>
#include <memory>

namespace tessaro {

class cCachedIO : public cNestedIO {
public:
    static constexpr uint8_t kFiller = 0xBA;
    // What a request of up to one unit makes of an unreadable block.
    enum class eUnreadable { EndsRead, IsFilled };

    explicit cCachedIO(std::unique_ptr<cBaseIO> parent, uint32_t unitBlocks = 8, uint32_t megabytes = 1,
                       eUnreadable unreadable = eUnreadable::EndsRead);

    // Forgets what it holds. Nothing changes when not one unit would fit.
    void SetCacheGeometry(uint32_t unitBlocks, uint32_t megabytes);

    // Goes on over a clone of the device of a cNestedIOResource, with an empty cache.
    bool Open(const cBaseIoResource &nested, bool readOnly) override;
    void Close() override;
    // Of the parent; nothing is ever written through the cache.
    bool SetReadOnly(bool readOnly) override { return parent_ && parent_->SetReadOnly(readOnly); }

    cXInterface *QueryInterface(eInterface kind) override;
    std::unique_ptr<cBaseIO> Clone() const override;
    bool IsSameSource(const cBaseIO &other) const override;

    eIOKind GetIOKind() const override { return eIOKind::Cached; }
    eResourceKind GetResourceKind() const override { return eResourceKind::NestedIO; }
    _guardchar<char16_t> GetSourceId() const override;
    _guardchar<char16_t> Describe() const override;

protected:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;

private:
    enum eState : uint8_t { NotRead, Data, Filler, Unreadable };
    // A unit as it lies in the cache: its blocks, then the state of each.
    struct sUnit {
        int64_t first;
        uint8_t *blocks;
        uint8_t *states;
    };

    void MakeEmptyCache();
    uint32_t ReadUnit(const sUnit &unit, uint32_t from, uint32_t count, bool takesFillers);
    void Load(const sUnit &unit, uint32_t from);

    uint32_t unitBlocks_;
    uint32_t megabytes_;
    eUnreadable unreadable_;
    cListCache cache_;
    cBitMap loaded_; // the read map of one unit
};

} // namespace tessaro
