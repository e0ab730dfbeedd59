// A block device: a disk, a volume, an image file, an array, or a view of another block device. Everything
// that reads a storage reads it through this class and does not know what is behind it.
//
// A block has 512 bytes, whatever the sectors of the device. A source device is opened read-only, always.
//
// The contract of ReadBlocks: it answers how many blocks it delivered before the first one that cannot be
// read, and the current block stands behind them. So the block at the current position is the unreadable one,
// and a caller that steps over it loses nothing else. IsGone tells a device that was unplugged, which no
// stepping over helps, from one with bad blocks; a long operation waits until it is back (cDiskWait).
//
// This class keeps the position and cuts every request at the device's ends; a device says in ReadRange how
// its blocks are read, and nothing more.
//
// An object serves one thread at a time; another thread takes a Clone, which is cheap: all clones of a source
// share one descriptor. Every read looks whether the job it runs in was asked to stop, and may leave by
// cJobAborted.

#pragma once

#include "base/bit_map.h"
#include "base/text/text.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace tessaro {

constexpr uint32_t kBlockSize = 512;

class cBaseIoResource;

// What an I/O object can do beside reading and writing. Parts of that object: they live as long as it does.
enum class eInterface { PhysicalDev = 2, DefectsProvider = 3, DefectsWriter = 4, StorageAdapter = 7 };
class cXInterface {
public:
    virtual ~cXInterface() = default;
};

// What an I/O object is, for people and for the log.
enum class eIOKind {
    Unknown = 0,
    NoDevice = 1,
    WindowsDisk = 2,
    DiskImage = 7,
    VirtualRaid = 8,
    Vmdk = 10,
    Vhd = 11,
    StorageComponent = 18,
    NamedDevice = 23,
    LogicalVolume = 24,
    ModifiedData = 26,
    Cached = 28,
    MappedStorage = 34,
    Vhdx = 37,
    Inaccessible = 51,
    SparseImage = 67,
};
std::u16string_view GetIOKindName(eIOKind kind);

enum class eResourceKind {
    None = 0,
    Placeholder = 1,
    NamedFile = 2,
    NumberedDevice = 3,
    NestedIO = 4,
    Members = 5
};

struct sGeometry {
    uint32_t bytesPerBlock = 512;
    uint32_t sectorsPerTrack = 63;
    uint32_t heads = 255;
    uint32_t bytesPerSector = 512; // of the device itself
};

class cBaseIO {
public:
    // Where a byte of a view really lies.
    struct sMapping {
        uint64_t offset = UINT64_MAX;
        cBaseIO *device = nullptr; // not owned; null when nothing lies there
        int32_t member = 0;
    };

    // A part of another device, in blocks.
    struct sPart {
        const cBaseIO *device;
        int64_t first;
        int64_t count;
    };

    virtual ~cBaseIO() = default;

    virtual cXInterface *QueryInterface(eInterface) { return nullptr; }
    // The same source once more, for another thread or owner; null on failure.
    virtual std::unique_ptr<cBaseIO> Clone() const = 0;
    virtual bool IsSameSource(const cBaseIO &other) const = 0;

    virtual bool IsRaidArray() const { return false; }
    // Nothing when the view cannot tell.
    virtual std::optional<sMapping> MapToUnderlying(uint64_t /*offset*/) { return {}; }
    // What a range of blocks is read from, or more than that; nothing for a source. Every view and array has
    // to say it, for nobody may write there while its files are recovered.
    virtual std::vector<sPart> GetPartsOf(int64_t /*first*/, int64_t /*count*/) const { return {}; }

    virtual bool Open(const cBaseIoResource &, bool /*readOnly*/) { return false; }
    virtual void Close() {}
    bool IsReadOnly() const { return isReadOnly_; }
    virtual bool SetReadOnly(bool readOnly) { return readOnly == isReadOnly_; }

    // The current block becomes `block`, or the end of the device that is nearest to it. Answers it.
    int64_t SeekBlock(int64_t block);
    // Reads at the current block and advances it; see the contract above. A map, when given, gets a bit for
    // each block of the request: set when that block holds data of the source, clear when it holds a filler
    // or did not come.
    uint32_t ReadBlocks(uint8_t *buffer, uint32_t count, cBitMap *readMap = nullptr);
    // The same at any block; the current block stays where it is.
    uint32_t ReadBlocksAt(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap = nullptr);

    // How many blocks were written. A read-only object writes none, and none is written behind the end.
    uint32_t WriteBlocks(int64_t first, const uint8_t *data, uint32_t count);
    // Writes only the blocks whose bit is set; answers the first block of the run that failed, else `count`.
    uint32_t WriteBlocksMasked(int64_t first, const uint8_t *data, uint32_t count, const cBitMap *mask);
    virtual bool Resize(int64_t /*blockCount*/) { return false; }

    // The source itself is no longer there. Nothing more is read until it is back.
    virtual bool IsGone() const { return false; }

    // Bytes at any offset; the answer is how many came before the first that could not be read.
    virtual uint32_t ReadBytes(uint8_t *buffer, uint64_t offset, uint32_t length);
    bool ReadBytesExact(uint8_t *buffer, uint64_t offset, uint32_t length)
    {
        return ReadBytes(buffer, offset, length) == length;
    }
    virtual bool WriteBytes(const uint8_t *data, uint64_t offset, uint32_t length);

    // Only the placeholder of a missing member has no end of its own.
    static constexpr int64_t kEndless = -1;
    virtual int64_t GetBlockCount() const = 0;
    // What the device says of itself, which may be more than the system lets through.
    virtual int64_t GetReportedBlockCount() const { return GetBlockCount(); }
    virtual int64_t GetByteSize() const { return GetBlockCount() * kBlockSize; }
    virtual sGeometry GetGeometry() const { return {}; }

    virtual eIOKind GetIOKind() const = 0;
    virtual eResourceKind GetResourceKind() const { return eResourceKind::None; }

    // The name that people see, and the name by which the source was opened.
    const _guardchar<char16_t> &GetName() const { return name_; }
    const _guardchar<char16_t> &GetPath() const { return path_; }
    virtual void SetName(std::u16string_view name) { name_ = name; }
    virtual void SetPath(std::u16string_view path) { path_ = path; }
    // The serial number or another identity of the source.
    virtual _guardchar<char16_t> GetSourceId() const { return path_; }
    // One line for people; empty when there is nothing to describe.
    virtual _guardchar<char16_t> Describe() const { return u"Basic IO"; }

protected:
    cBaseIO() = default;
    cBaseIO(const cBaseIO &) = default;

    // The request lies inside the device and is not empty. Answers how many blocks came before the first that
    // cannot be read. The bits of the map are set; those of fillers have to be cleared.
    virtual uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) = 0;
    // The same for a writable object; answers how many blocks were written.
    virtual uint32_t WriteRange(int64_t /*first*/, const uint8_t * /*data*/, uint32_t /*count*/) { return 0; }

    bool isReadOnly_ = true;

private:
    uint32_t CountInside(int64_t first, uint32_t count) const;

    int64_t currentBlock_ = 0;
    _guardchar<char16_t> name_;
    _guardchar<char16_t> path_;
};

// A view over one other device, its parent, which it owns. Without a parent there is nothing to read.
class cNestedIO : public cBaseIO {
public:
    cBaseIO *GetNestedIO() const { return parent_.get(); }

    void Close() override { parent_.reset(); }
    bool IsRaidArray() const override { return parent_ && parent_->IsRaidArray(); }
    std::vector<sPart> GetPartsOf(int64_t first, int64_t count) const override
    {
        return {{parent_.get(), first, count}};
    }
    bool IsGone() const override { return parent_ && parent_->IsGone(); }
    int64_t GetBlockCount() const override { return parent_ ? parent_->GetBlockCount() : 0; }
    sGeometry GetGeometry() const override { return parent_ ? parent_->GetGeometry() : sGeometry(); }

protected:
    explicit cNestedIO(std::unique_ptr<cBaseIO> parent) : parent_(std::move(parent)) {}

    std::unique_ptr<cBaseIO> parent_;
};

} // namespace tessaro
