// The chunk stores of a deduplicated volume, and what NTFS and ReFS 3 have in common to read from them.

#pragma once

#include "fs/core/vfs.h"
#include "fs/dedup/descriptor.h"
#include "storage/part_marks.h"

#include <memory>
#include <optional>

namespace tessaro {

// Whether the volume has the folder of at least one chunk store.
bool HasDedupChunkStore(cVFS &volume);

// The open containers of one volume's chunk stores. It finds them when the first file is opened. Copies share
// them, and may be used by several threads at once.
class cMSDeduplication : public cPartFact<cMSDeduplication, eExtension::Deduplication> {
public:
    cMSDeduplication();

    // The volume is the calling thread's, and `view` is what its handles read through. Null unless every
    // chunk of the file is found.
    std::unique_ptr<cObjectHandle> OpenDedupObject(const cVFS &volume, std::shared_ptr<cBaseIO> view,
                                                   const sDedupDescriptor &file) const;

private:
    struct cSharedGroups;
    std::shared_ptr<cSharedGroups> groups_;
};

// The second base of the file systems that may hold deduplicated files; a cVFS is asked for it by
// dynamic_cast. Without a store such files are listed and do not open.
class cVFSwithMSDedup {
public:
    virtual ~cVFSwithMSDedup() = default;

    bool HasChunkStore() const { return hasChunkStore_; }
    // Keeps a copy, which clones of the volume share.
    void SetDedupStore(const cMSDeduplication *store);
    const cMSDeduplication *GetDedupStore() const { return store_ ? &*store_ : nullptr; }

protected:
    bool hasChunkStore_ = false; // set by the mount

private:
    std::optional<cMSDeduplication> store_;
};

// Gives a mounted volume that has a chunk store, and its partition record, what it takes to read from it.
void AttachDedupStore(cVFS &volume);

} // namespace tessaro
