// A plain file as a block device: the image of a disk, read-only unless asked otherwise. What the file has
// behind its last whole block can be read as bytes.
//
// What ddrescue could not read of the disk cannot be read from its image either, as long as its map lies
// beside it.

#pragma once

#include "io/base_io.h"
#include "io/careful_reader.h"
#include "io/io_resource.h"
#include "io/rescue_map.h"
#include "platform/files.h"

#include <atomic>
#include <memory>

namespace tessaro {

class cFlatIO : public cBaseIO {
public:
    ~cFlatIO() override { reader_.LeaveBadArea(*this); }

    bool Open(const cBaseIoResource &file, bool readOnly) override;
    // Makes a file of that many blocks, or a new one in place of the old, and opens it for writing.
    bool CreateNew(const cNamedFileResource &file, int64_t blockCount);
    void Close() override;

    std::unique_ptr<cBaseIO> Clone() const override;
    bool IsSameSource(const cBaseIO &other) const override;
    bool SetReadOnly(bool readOnly) override;
    bool Resize(int64_t blockCount) override;
    bool IsGone() const override { return source_ && source_->isGone; }
    uint32_t ReadBytes(uint8_t *buffer, uint64_t offset, uint32_t length) override;
    // The file never grows by it.
    bool WriteBytes(const uint8_t *data, uint64_t offset, uint32_t length) override;

    int64_t GetBlockCount() const override { return GetByteSize() / kBlockSize; }
    int64_t GetByteSize() const override;
    eIOKind GetIOKind() const override { return eIOKind::DiskImage; }
    eResourceKind GetResourceKind() const override { return eResourceKind::NamedFile; }
    _guardchar<char16_t> Describe() const override { return GetPath(); }

protected:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;
    uint32_t WriteRange(int64_t first, const uint8_t *data, uint32_t count) override;

private:
    // What all clones share.
    struct sSource {
        platform::cFile file;
        int64_t modified = 0;
        std::atomic<bool> isGone = false;
        std::vector<sUnreadPlace> unread; // of a file that is only read
    };

    void ReadMap();
    // The first place among these bytes that ddrescue could not read; null when there is none.
    const sUnreadPlace *FindUnread(uint64_t offset, uint64_t length) const;
    bool ComeBack();
    platform::sTransfer ReadFile(uint8_t *buffer, uint64_t offset, size_t length);

    cNamedFileResource resource_;
    std::shared_ptr<sSource> source_;
    int64_t byteSize_ = 0;           // of a file that is only read
    uint64_t lastLook_ = 0;          // whether a file that has gone is back
    uint64_t toldEnd_ = 0;           // of the unread place that the log heard of last
    cCarefulReader reader_{1, 2048}; // the system names the place of a failure in a long request too
};

} // namespace tessaro
