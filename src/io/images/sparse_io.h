// What the formats of disk images have in common: a disk of a fixed size in a file that holds only the blocks
// that were written to, and tables that say where those lie.
//
//   image    |      | 1111 |      | 3333 |      a format says where a sector lies (Locate)
//   parent   | aaaa | bbbb | cccc | dddd |      and makes room for one (Allocate)
//   read     | aaaa | 1111 | cccc | 3333 |
//
// Without a parent, what is not stored reads as zeros; but it cannot be read at all in an image that says
// that it has one. Any number of objects on one file may be used side by side, each by one thread.

#pragma once

#include "base/rounding.h"
#include "io/images/image_tables.h"
#include "io/io_resource.h"

#include <array>

namespace tessaro {

class cSparseIO : public cNestedIO {
public:
    // Both take a cNestedIOResource, and work on a clone of its device. Nothing is open after a failure.
    bool Open(const cBaseIoResource &resource, bool readOnly) override;
    // Replaces all that the device holds. Answers the size of the image, which its format may have changed,
    // or 0.
    int64_t CreateNew(const cBaseIoResource &resource, int64_t sectorCount, bool keepOpen);
    // The parent stays.
    void Close() override;
    bool SetReadOnly(bool readOnly) override;

    // In place of the last; null for none.
    void AttachParent(std::unique_ptr<cBaseIO> parent) { parentImage_ = std::move(parent); }
    // False, and nothing changes, when it has no clone.
    bool AttachCloneOfParent(const cBaseIO &parent);
    bool NeedsParent() const { return layout_.needsParent; }

    // For an image that was found without its end: how long its file is by its tables, or 0 when they do not
    // tell; and where one of its own records was seen. Nothing when a part of it is missing.
    struct sFileEnd {
        uint64_t size = 0;
        uint64_t seen = 0;
    };
    virtual std::optional<sFileEnd> FindFileEnd() { return sFileEnd(); }

    bool IsSameSource(const cBaseIO &other) const override;
    std::optional<sMapping> MapToUnderlying(uint64_t offset) override;
    std::vector<sPart> GetPartsOf(int64_t first, int64_t count) const override;
    int64_t GetBlockCount() const override { return static_cast<int64_t>(layout_.sectorCount); }
    sGeometry GetGeometry() const override { return layout_.geometry; }
    eResourceKind GetResourceKind() const override { return eResourceKind::NestedIO; }
    _guardchar<char16_t> Describe() const override { return GetPath(); }

protected:
    // Of an image and of its file, so that offsets in bytes can be added to.
    static constexpr uint64_t kMostSectors = uint64_t{1} << 53;

    struct sLayout {
        uint64_t sectorCount = 0;
        std::string identity{}; // tells it from another image that stood at its path
        sGeometry geometry{};
        bool needsParent = false;
        bool canBeWritten = true;
    };

    // Sectors that follow one another in the image, and in the file if they are there.
    enum class ePlace { Stored, Compressed, Zeros, Absent };
    struct sRun {
        ePlace place;
        uint64_t count;
        uint64_t fileSector = 0;
        bool isData = true; // for read maps
    };

    cSparseIO() : cNestedIO(nullptr) {}
    cSparseIO(const cSparseIO &other);
    template <class Image> static std::unique_ptr<cBaseIO> CloneOf(const Image &image)
    {
        auto clone = std::make_unique<Image>(image);
        return clone->GetNestedIO() && clone->HasParent() == image.HasParent() ? std::move(clone) : nullptr;
    }

    // Into an empty file. Answers as CreateNew does.
    virtual uint64_t WriteEmptyImage(cBaseIO &file, uint64_t sectorCount) const = 0;
    // Nothing when the file is no such image, or none that can be opened in that mode.
    virtual std::optional<sLayout> ReadLayout(cBaseIO &file, bool readOnly) = 0;

    // These three are called under the lock, for sectors of the image. A run has at least one sector; it may
    // have more than are wanted. Nothing when the tables cannot be read or written, or are wrong.
    virtual std::optional<sRun> Locate(uint64_t sector, uint64_t wanted) = 0;
    virtual std::optional<sRun> Allocate(uint64_t sector) = 0;
    virtual bool MarkWritten(uint64_t /*first*/, uint32_t /*count*/) { return true; }
    // Answers how many sectors came.
    virtual uint32_t ReadCompressed(uint64_t /*sector*/, const sRun &, uint8_t * /*buffer*/) { return 0; }

    bool IsOpen() const { return tables_ != nullptr; }
    bool HasParent() const { return parentImage_ != nullptr; }
    // Whether anything but zeros may lie below it.
    bool IsOverlay() const { return HasParent() || NeedsParent(); }
    cBaseIO &GetFile() const { return *GetNestedIO(); }
    cImageTables &GetTables() const { return *tables_; }

    // Makes the file longer by so many sectors of zeros, and answers the first of them.
    std::optional<uint64_t> Append(uint64_t count, uint64_t alignment = 1);
    // Writes what the image shows there now into the file, before a block begins to hide its parent.
    bool CopyIntoFile(uint64_t first, uint64_t count, uint64_t fileSector);

    // Empty unless all of them came.
    static std::vector<uint8_t> ReadExactly(cBaseIO &file, uint64_t offset, uint32_t length);
    // Zeros stand for the sectors that cannot be read. Nothing when these are very many.
    static std::vector<uint8_t> ReadWhatComes(cBaseIO &file, uint64_t offset, uint32_t length);
    static bool WriteExactly(cBaseIO &file, uint64_t offset, cByteView bytes);
    static bool LiesInFile(const cBaseIO &file, uint64_t firstSector, uint64_t count);
    static std::array<uint8_t, 16> MakeRandomId();

private:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;
    uint32_t WriteRange(int64_t first, const uint8_t *data, uint32_t count) override;
    std::optional<sRun> FindRun(uint64_t sector, uint64_t most);
    uint32_t ReadRun(uint64_t sector, const sRun &run, uint8_t *buffer, cBitMap *readMap);

    std::unique_ptr<cBaseIO> parentImage_;
    std::shared_ptr<cImageTables> tables_;
    sLayout layout_;
};

} // namespace tessaro
