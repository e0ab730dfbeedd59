// The bytes that the hex viewer shows. Nothing in it reads a file or a device but through one of these.
//
//   GetByte  -> pending changes -> 16 cached blocks -> ReadSource      for painting
//   Read     -> pending changes --------------------> ReadSource      for all else; spares the cache
//
// Changes are only ever kept in memory, and only by a source that calls itself editable; none over a disk or
// a recovered file does. A source belongs to one thread. Jobs take a Clone, which shares the changes.
//
// The window does not wait for a disk that hangs. A source with a filter, which can hear of it, reads on
// threads aside and soon goes on without the bytes; the disk's answer is kept for the next time that someone
// asks. A Clone waits, but only until its job is asked to stop.

#pragma once

#include "base/byte_view.h"
#include "base/containers/list_cache.h"
#include "base/guards/aside.h"
#include "fs/core/reading/aside_reader.h"
#include "gui/views/grid/grid_cell.h"

#include <map>
#include <memory>
#include <span>
#include <vector>

namespace tessaro {

class cBaseIO;
class cFSObject;

class cRawDataCacheFilter {
public:
    virtual ~cRawDataCacheFilter() = default;
    // In the middle of GetByte, so it may use Read but not that.
    virtual void OnBlockLoaded(int64_t start, cByteView bytes) = 0;
    // The disk did not give them in time. It is worth asking again in a while.
    virtual void OnBytesLate() {}
};

class cRawGridDataProvider : public cGridDataProvider {
public:
    static constexpr int kCachedBlockSize = 4096;

    enum class eKind { Unknown = 0, Storage = 2, VirtualFile = 3 };
    struct sByte {
        uint8_t value = 0;
        bool isChanged = false; // or beyond the end of the source
        bool isKnown = true;
    };
    // What a Write replaced.
    struct cUndoItem {
        int64_t position;
        std::vector<uint8_t> bytes;
    };

    cRawGridDataProvider();

    // Empties the cache and asks the source for its size. The changes stay.
    void Reset();
    void DropCache();
    void DiscardChanges();
    // Null when the source has no second view to give.
    std::unique_ptr<cRawGridDataProvider> Clone() const;

    int64_t GetSize() const override { return size_; }
    virtual eKind GetProviderKind() const { return eKind::Unknown; }
    virtual bool IsDirectlyMapped() const { return false; }
    virtual bool IsSameSource(const cRawGridDataProvider & /*other*/) const { return false; }

    // How many bytes came: fewer only at the end of the data, in a job that is asked to stop, and for a
    // window while the disk hangs. Each sector that cannot be read is full of kBadSectorMarker.
    size_t Read(int64_t position, std::span<uint8_t> buffer);
    // For what leaves the viewer: false unless every byte is there, and true to the source.
    bool ReadStrictly(int64_t position, std::span<uint8_t> buffer);
    // As Read does it; 0 beyond the end, and for a byte that is not known.
    uint8_t GetByte(int64_t position) { return GetByteMarked(position).value; }
    sByte GetByteMarked(int64_t position);
    // Borrowed; null for none.
    void SetCacheFilter(cRawDataCacheFilter *filter) { filter_ = filter; }

    // False, and nothing changes, when the source is not editable, would have to grow and cannot, or does not
    // give the bytes that are replaced.
    bool Write(int64_t position, cByteView bytes);
    // The oldest first.
    std::span<const cUndoItem> GetUndoItems() const { return undo_; }

protected:
    virtual std::unique_ptr<cRawGridDataProvider> CloneSource() const = 0;
    virtual uint64_t GetSourceSize() const = 0;
    // Never asked for more than there is. Short before what cannot be read.
    virtual size_t ReadSource(uint64_t position, std::span<uint8_t> buffer) = 0;

private:
    class cPendingDataBuf;
    struct sLoad {
        int64_t position;
        cAsideCall<std::vector<uint8_t>> read;
    };

    void ReadSizes();
    std::span<uint8_t> PartInSource(int64_t position, std::span<uint8_t> buffer) const;
    size_t ReadPiece(uint64_t position, std::span<uint8_t> buffer);
    bool ReadWithMarkers(int64_t position, std::span<uint8_t> buffer);
    bool LoadInTime(int64_t position, std::span<uint8_t> buffer);
    std::vector<uint8_t> TakeLoaded();
    void KeepLateBytes();
    std::optional<uint8_t> GetCachedByte(int64_t position);

    std::optional<cAsideReader> aside_;                 // of a Clone
    std::shared_ptr<cRawGridDataProvider> reader_;      // for the window; made when it is first needed
    std::optional<sLoad> load_;                         // that did not come in time
    std::map<int64_t, std::vector<uint8_t>> lateBytes_; // that came since, by position
    cListCache cache_;
    int64_t size_ = 0; // with what was written behind the end
    int64_t sourceSize_ = 0;
    cRawDataCacheFilter *filter_ = nullptr;
    std::vector<cUndoItem> undo_;
    std::shared_ptr<cPendingDataBuf> pending_;
};

// A file of a file system.
class cRawVFSGridDataProvider : public cRawGridDataProvider {
public:
    cRawVFSGridDataProvider();
    ~cRawVFSGridDataProvider() override;

    // In place of what it had. False for null, and for an object that does not open; it is empty then.
    bool AttachHandle(std::unique_ptr<cObjectHandle> handle);
    bool OpenObject(const cFSObject *object);

    eKind GetProviderKind() const override { return eKind::VirtualFile; }
    bool IsDirectlyMapped() const override;
    bool IsSameSource(const cRawGridDataProvider &other) const override;

private:
    std::unique_ptr<cRawGridDataProvider> CloneSource() const override;
    uint64_t GetSourceSize() const override;
    size_t ReadSource(uint64_t position, std::span<uint8_t> buffer) override;

    std::unique_ptr<cObjectHandle> handle_;
};

// A whole disk, or an image of one.
class cRawIOGridDataProvider : public cRawGridDataProvider {
public:
    explicit cRawIOGridDataProvider(std::unique_ptr<cBaseIO> storage);
    ~cRawIOGridDataProvider() override;

    const cBaseIO &GetStorage() const { return *storage_; }
    eKind GetProviderKind() const override { return eKind::Storage; }

private:
    std::unique_ptr<cRawGridDataProvider> CloneSource() const override;
    uint64_t GetSourceSize() const override;
    size_t ReadSource(uint64_t position, std::span<uint8_t> buffer) override;

    const std::unique_ptr<cBaseIO> storage_;
};

} // namespace tessaro
