#include "io/images/image_writer.h"

#include "base/byte_pattern.h"
#include "base/host_files.h"
#include "io/flat_io.h"
#include "io/images/vhd_io.h"
#include "io/images/vhdx_io.h"
#include "io/images/vmdk_io.h"
#include "io/images/vym_sparse_io.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr size_t kLongestRun = 1 << 20; // in sectors

class cSPFWriterIO : public cFileIOTarget {
public:
    cSPFWriterIO(std::unique_ptr<cSparseIO> image, const cBytePattern &empty) : image_(std::move(image))
    {
        for (size_t i = 0; i < kBlockSize; ++i)
            emptySector_[i] = empty.ItemAt(i % empty.GetLength());
    }

    bool IsOpen() const override { return image_ != nullptr; }
    uint64_t GetSize() const override { return image_ ? static_cast<uint64_t>(image_->GetByteSize()) : 0; }
    size_t Read(std::span<uint8_t>) override { return 0; }
    bool SetSize(uint64_t size) override { return size == GetSize(); }

    size_t Write(cByteView data) override
    {
        const size_t count = std::min(data.Size() / kBlockSize, GetSectorCount() - position_);
        const auto isEmptyAt = [&](size_t sector) {
            return IsEmpty(data.Sub(sector * kBlockSize, kBlockSize));
        };
        size_t done = 0;
        while (done < count) {
            uint32_t run = 0;
            while (done + run < count && run < kLongestRun && !isEmptyAt(done + run))
                ++run;
            const uint32_t written = image_->WriteBlocks(static_cast<int64_t>(position_ + done),
                                                         data.Data() + done * kBlockSize, run);
            done += run == 0 ? 1 : written;
            if (written < run) {
                hasLostData_ = true;
                break;
            }
        }
        position_ += done;
        return done * kBlockSize;
    }

    bool Seek(uint64_t position) override
    {
        position_ = std::min(position / kBlockSize, GetSectorCount());
        return position_ == position / kBlockSize;
    }

    bool SeekFromEnd(uint64_t distance) override
    {
        return cFileIOTarget::SeekFromEnd(distance - distance % kBlockSize);
    }

    bool Close() override
    {
        image_.reset();
        position_ = 0;
        return !hasLostData_;
    }

private:
    uint64_t GetSectorCount() const { return GetSize() / kBlockSize; }

    bool IsEmpty(cByteView sector) const
    {
        return std::ranges::equal(sector, emptySector_, [](uint8_t byte, const cBytePattern::cItem &allowed) {
            return allowed[byte];
        });
    }

    std::unique_ptr<cSparseIO> image_;
    std::array<cBytePattern::cItem, kBlockSize> emptySector_;
    uint64_t position_ = 0; // a sector, never behind the end
    bool hasLostData_ = false;
};

std::unique_ptr<cSparseIO> MakeImage(eImageFormat format)
{
    switch (format) {
    case eImageFormat::Sparse:
        return std::make_unique<cVYMSparse3IO>();
    case eImageFormat::Vmdk:
        return std::make_unique<cVMWareIO>();
    case eImageFormat::Vhd:
        return std::make_unique<cMSVpcIO>();
    case eImageFormat::Vhdx:
        return std::make_unique<cVHDXIO>();
    }
    return nullptr;
}

} // namespace

std::unique_ptr<cFileIOTarget> CreateImageWriter(std::u16string_view path, uint64_t sectorCount,
                                                 eImageFormat format,
                                                 std::optional<std::u16string_view> emptyPattern)
{
    std::unique_ptr<cSparseIO> image = MakeImage(format);
    cBytePattern empty;
    std::error_code error;
    if (!image || !empty.Parse(emptyPattern.value_or(u"00")) ||
        !platform::cFile::CreateNew(HostPath(path), error).IsOpen())
        return nullptr;

    const cNestedIOResource file(std::make_unique<cFlatIO>());
    const int64_t size = file.parent->Open(cNamedFileResource(path), false)
                             ? image->CreateNew(file, static_cast<int64_t>(sectorCount), true)
                             : 0;
    if (size > 0 && static_cast<uint64_t>(size) >= sectorCount)
        return std::make_unique<cSPFWriterIO>(std::move(image), empty);
    platform::RemoveFile(HostPath(path));
    return nullptr;
}

} // namespace tessaro
