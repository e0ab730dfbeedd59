/*
 * Opens stored data through the code of the file system or deduplication that wrote it.
 * OpenTransformed looks for the transform in kTransforms and calls the function beside it, which
 * passes on just those stored fields that its format needs. The registry behind
 * GetCommonTransformers is separate: OpenTransformed does not look there, so a caller that wants
 * registered transformers to go first has to ask them itself.
 */
#include "scan/store/transforms.h"

#include "fs/apfs/encryption.h"
#include "fs/btrfs/btrfs_handle.h"
#include "fs/dedup/dedup_obj.h"
#include "fs/ntfs/ntfs_obj.h"
#include "fs/zfs/zfs_handle.h"

namespace tessaro {
namespace {

struct sTransform {
    eVRFSTransform id;
    std::unique_ptr<cObjectHandle> (*open)(const sVRFSStoredData &stored);
};

std::unique_ptr<cObjectHandle> OpenNtfsCompressed(const sVRFSStoredData &stored)
{
    return RestoreNtfsObjHandle(stored.volume, stored.runs, stored.size, stored.parameter);
}

std::unique_ptr<cObjectHandle> OpenApfsEncrypted(const sVRFSStoredData &stored)
{
    return apfs::OpenEncryptedFile(stored.volume, stored.runs, stored.data, stored.size, stored.volumeKeys,
                                   stored.parameter);
}

std::unique_ptr<cObjectHandle> OpenDeduplicated(const sVRFSStoredData &stored)
{
    return RestoreDedupObjHandle(stored.volume, stored.runs, stored.size);
}

std::unique_ptr<cObjectHandle> OpenZfsData(const sVRFSStoredData &stored)
{
    return RestoreZfsHandle(stored.volume, stored.runs, stored.size, stored.parameter);
}

std::unique_ptr<cObjectHandle> OpenBtrfsData(const sVRFSStoredData &stored)
{
    return RestoreBtrfsHandle(stored.volume, stored.runs, stored.size,
                              static_cast<uint32_t>(stored.parameter));
}

// An id without a line here, such as Undecodable, makes OpenTransformed answer null.
constexpr sTransform kTransforms[] = {
    {eVRFSTransform::ApfsEncrypted, OpenApfsEncrypted},
    {eVRFSTransform::NtfsCompressed, OpenNtfsCompressed},
    {eVRFSTransform::WindowsDedup, OpenDeduplicated},
    {eVRFSTransform::Zfs, OpenZfsData},
    {eVRFSTransform::Btrfs, OpenBtrfsData},
};

} // namespace

std::unique_ptr<cObjectHandle> OpenTransformed(eVRFSTransform transform, const sVRFSStoredData &stored)
{
    for (const sTransform &known : kTransforms) {
        if (known.id == transform)
            return known.open(stored);
    }
    return nullptr;
}

cVTransformers &GetCommonTransformers()
{
    // Built by the first call, and just once even when several threads arrive together. The map
    // has no lock of its own, so it has to be filled before threads search it.
    static cVTransformers transformers;
    return transformers;
}

} // namespace tessaro
