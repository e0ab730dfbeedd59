// Virtual disks that grow. Their readers know where the last block is kept; what lies in the blocks may look
// like anything.

#include "rawdetect/metadata/file_length.h"

#include "io/images/vhd_io.h"
#include "io/images/vhdx_io.h"
#include "io/images/vmdk_io.h"

namespace tessaro {
namespace {

// The stream as the readers want it.
class cFoundImage : public cBaseIO {
public:
    explicit cFoundImage(cFileIOTarget &stream) : stream_(stream) {}
    std::unique_ptr<cBaseIO> Clone() const override { return std::make_unique<cFoundImage>(stream_); }
    bool IsSameSource(const cBaseIO &) const override { return false; }
    int64_t GetBlockCount() const override { return static_cast<int64_t>(stream_.GetSize() / kBlockSize); }
    eIOKind GetIOKind() const override { return eIOKind::DiskImage; }

private:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/) override
    {
        const bool isThere = stream_.Seek(static_cast<uint64_t>(first) * kBlockSize);
        const size_t came = isThere ? stream_.Read({buffer, size_t{count} * kBlockSize}) : 0;
        return static_cast<uint32_t>(came / kBlockSize);
    }

    cFileIOTarget &stream_;
};

// Nothing when the reader refuses it.
template <class Image> std::optional<sFileLength> LengthOf(cFileIOTarget &stream)
{
    Image image;
    if (!image.Open(cNestedIOResource(std::make_unique<cFoundImage>(stream)), true))
        return {};
    const std::optional<cSparseIO::sFileEnd> end = image.FindFileEnd();
    return end ? sFileLength{end->size, end->seen} : sFileLength{sFileLength::kEndIsMissing};
}

} // namespace

// A compressed one is opened by its end, which is not known here.
sFileLength VmdkLength(cFileIOTarget &stream) { return LengthOf<cVMWareIO>(stream).value_or(sFileLength()); }

// The footer of one that does not grow looks like the beginning of another.
sFileLength VhdLength(cFileIOTarget &stream) { return LengthOf<cMSVpcIO>(stream).value_or(sFileLength()); }

sFileLength VhdxLength(cFileIOTarget &stream)
{
    return LengthOf<cVHDXIO>(stream).value_or(sFileLength{sFileLength::kEndIsMissing});
}

} // namespace tessaro
