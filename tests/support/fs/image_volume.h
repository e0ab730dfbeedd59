// An image of tests/images that holds one volume, for tests that change some of its bytes and then mount it.

#pragma once

#include "fs/core/vfs.h"
#include "support/memory_io.h"

#include <string>
#include <vector>

namespace tessaro {

class cImageVolume {
public:
    explicit cImageVolume(const std::string &name);

    // Mounts the image as it is now; null when no reader takes it. The calls below mount it when needed.
    cVFS *Mount();
    cVFS &operator*() { return volume_ ? *volume_ : Remount(); }
    cVFS *operator->() { return &**this; }

    // These throw when there is no such object.
    cFSObject Find(std::u16string_view path);
    uint64_t RecordOf(std::u16string_view path);
    // What can be read of the file from its start on; nothing when it does not open.
    std::optional<std::string> Read(std::u16string_view path);
    eListing List(std::u16string_view path, std::vector<std::u16string> *names = nullptr);
    std::u16string GetLabel();

    // Where the text first stands in the image, from a place on; throws when it does not.
    uint64_t Search(std::string_view text, uint64_t from = 0) const;
    // Changing the image ends the mount.
    void Put(uint64_t at, std::string_view bytes);
    void Put(uint64_t at, uint64_t littleEndian, size_t width);
    cByteView Bytes() const { return disk->Span(); }

    std::unique_ptr<cMemoryIO> disk;
    sPartRecord record;

private:
    cVFS &Remount();

    std::unique_ptr<cVFS> volume_;
};

} // namespace tessaro
