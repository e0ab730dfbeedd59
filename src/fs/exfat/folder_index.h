// Where the folders lie whose entries have been seen. An object's id says in which cluster its folder begins;
// this index finds the folder from there. All clones of a file system share one, on their own threads.

#pragma once

#include "fs/exfat/entry_set.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <unordered_map>

namespace tessaro {

class cVExFATIndex {
public:
    struct sFolder {
        uint64_t id = 0;
        sExFatData data;
    };

    // A cluster belongs to the first folder that came with it.
    void Add(const sFolder &folder)
    {
        const std::lock_guard lock(mutex_);
        folders_.try_emplace(folder.data.firstCluster, folder);
    }
    std::optional<sFolder> Find(uint32_t firstCluster) const
    {
        const std::lock_guard lock(mutex_);
        const auto found = folders_.find(firstCluster);
        return found == folders_.end() ? std::nullopt : std::optional(found->second);
    }

private:
    mutable std::mutex mutex_;
    std::unordered_map<uint32_t, sFolder> folders_;
};

} // namespace tessaro
