/*
 * Loads a disk image and mounts its volume on demand, so that a test can change bytes and look at
 * what is then read. Find, Read, List and the other queries of the volume go through operator*,
 * which mounts when nothing is mounted; Put drops the mount, so the next query detects the volume
 * anew.
 */
#include "support/fs/image_volume.h"

#include "fs/detection/detect_manager.h"
#include "support/images.h"

#include <algorithm>
#include <stdexcept>

namespace tessaro {

cImageVolume::cImageVolume(const std::string &name)
    : disk(OpenImage(name)), record(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()))
{
}

// Replaces the volume of an earlier call, so pointers to that one are no longer valid.
cVFS *cImageVolume::Mount()
{
    volume_ = cVFSDetectManager().Detect(record);
    return volume_.get();
}

cVFS &cImageVolume::Remount()
{
    if (!Mount())
        throw std::runtime_error("the image does not mount");
    return *volume_;
}

cFSObject cImageVolume::Find(std::u16string_view path)
{
    cVFS &volume = **this;
    // value() is what throws when the path leads nowhere.
    return volume.FindObjectByPath(path, volume.GetRootId()).value();
}

uint64_t cImageVolume::RecordOf(std::u16string_view path)
{
    return static_cast<uint64_t>((*this)->GetObjectRecordOffset(Find(path)));
}

std::optional<std::string> cImageVolume::Read(std::u16string_view path)
{
    const std::unique_ptr<cObjectHandle> handle = (*this)->OpenObject(Find(path));
    if (!handle)
        return std::nullopt;
    std::vector<uint8_t> data(handle->GetSize());
    // Cut to what was read, so a damaged file gives its readable beginning.
    data.resize(handle->ReadAt(0, data));
    return std::string(cByteView(data).Text());
}

eListing cImageVolume::List(std::u16string_view path, std::vector<std::u16string> *names)
{
    // Names are appended to what the vector already holds.
    return (*this)->EnumerateFolder(Find(path), [names](const cFSObject &object) {
        if (names)
            names->push_back(object.name);
        return true;
    });
}

std::u16string cImageVolume::GetLabel()
{
    const auto *label = (*this)->GetRecord().Find<cPartNameData>();
    return label ? label->name : u"";
}

uint64_t cImageVolume::Search(std::string_view text, uint64_t from) const
{
    const size_t at = Bytes().Text().find(text, from);
    if (at == std::string_view::npos)
        throw std::runtime_error("not in the image: " + std::string(text));
    return at;
}

void cImageVolume::Put(uint64_t at, std::string_view bytes)
{
    // Writing through disk directly would leave the old mount in place.
    volume_.reset();
    std::ranges::copy(bytes, disk->Span().subspan(at, bytes.size()).begin());
}

void cImageVolume::Put(uint64_t at, uint64_t littleEndian, size_t width)
{
    // Copies the number as it lies in memory, so on a little-endian host 0x1234 with width 2
    // becomes 34 12. The width may be at most 8.
    Put(at, {reinterpret_cast<const char *>(&littleEndian), width});
}

} // namespace tessaro
