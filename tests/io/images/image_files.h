// Images in a folder of their own, and qemu-img as the second opinion on them.

#pragma once

#include "base/text/utf8.h"
#include "io/flat_io.h"
#include "io/images/image_writer.h"
#include "io/images/vhd_io.h"
#include "io/images/vhdx_io.h"
#include "io/images/vmdk_io.h"
#include "io/images/vym_sparse_io.h"
#include "support/failing_io.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

namespace tessaro {

using cNumbers = std::vector<int64_t>;

inline std::unique_ptr<cSparseIO> MakeImage(eImageFormat format)
{
    if (format == eImageFormat::Vmdk)
        return std::make_unique<cVMWareIO>();
    if (format == eImageFormat::Vhd)
        return std::make_unique<cMSVpcIO>();
    if (format == eImageFormat::Vhdx)
        return std::make_unique<cVHDXIO>();
    return std::make_unique<cVYMSparse3IO>();
}

// Sectors that hold the numbers from `first` on.
inline std::vector<uint8_t> Numbered(int64_t first, size_t count = 1)
{
    std::vector<uint8_t> bytes(count * kBlockSize);
    for (size_t i = 0; i < count; ++i)
        FillNumberedBlock(&bytes[i * kBlockSize], first + int64_t(i));
    return bytes;
}

inline bool WriteNumbered(cBaseIO &io, int64_t sector, int64_t firstNumber, uint32_t count = 1)
{
    return io.WriteBlocks(sector, Numbered(firstNumber, count).data(), count) == count;
}

// 0 for a sector of zeros.
inline cNumbers NumbersAt(cBaseIO &io, int64_t first, uint32_t count, cBitMap *readMap = nullptr)
{
    std::vector<uint8_t> bytes(size_t{count} * kBlockSize, 0xEE);
    cNumbers numbers(io.ReadBlocksAt(first, bytes.data(), count, readMap));
    for (size_t i = 0; i < numbers.size(); ++i) {
        const cByteView sector = cByteView(bytes).Sub(i * kBlockSize, kBlockSize);
        numbers[i] = sector.Text().find_first_not_of('\0') == std::string::npos ? 0 : NumberOfBlock(sector);
    }
    return numbers;
}

class ImageFiles : public testing::Test {
protected:
    std::u16string Wide(const std::string &name) const { return HostToWideText(folder / name); }
    uint64_t SizeOf(const std::string &name) const { return std::filesystem::file_size(folder / name); }

    cNestedIOResource File(const std::string &name = "image", bool readOnly = false) const
    {
        cNestedIOResource file(std::make_unique<cFlatIO>());
        std::ofstream(folder / name, std::ios::app);
        EXPECT_TRUE(file.parent->Open(cNamedFileResource(Wide(name)), readOnly));
        return file;
    }

    std::unique_ptr<cSparseIO> Create(eImageFormat format, int64_t sectors) const
    {
        std::unique_ptr<cSparseIO> image = MakeImage(format);
        EXPECT_GE(image->CreateNew(File(), sectors, true), sectors);
        return image;
    }

    // Null when it is refused.
    std::unique_ptr<cSparseIO> Open(eImageFormat format, bool readOnly = true) const
    {
        std::unique_ptr<cSparseIO> image = MakeImage(format);
        return image->Open(File("image", readOnly), readOnly) ? std::move(image) : nullptr;
    }

    void Patch(uint64_t offset, cByteView bytes, const std::string &name = "image") const
    {
        std::ofstream(folder / name, std::ios::app);
        std::fstream(folder / name).seekp(std::streamoff(offset)) << bytes.Text();
    }

    bool Qemu(const std::string &arguments) const
    {
        return std::system(("cd " + folder.Path() + " && qemu-img " + arguments + " >/dev/null").c_str()) ==
               0;
    }

    const cTemporaryFolder folder{FolderInMemory()};
};

} // namespace tessaro
