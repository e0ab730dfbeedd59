// What a copy has done with each object so far, for a walk that has to begin once more.
//
// A file that was written is in the memory of this machine at first. When the target's disk is taken away
// before it has the file, the file is gone, or stands there empty, and has to be copied again.

#pragma once

#include "base/text/text.h"
#include "copyout/copy_result.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace tessaro {

class cCopiedObjects {
public:
    struct sWritten {
        uint64_t key;              // of the object in the source
        _guardchar<char16_t> path; // in the target
        eCopyResult result;
        uint64_t size;
        bool isFile; // and not a link
    };

    void AddWritten(sWritten file);
    // The object needs no second copy, whatever happens to the target.
    void AddSettled(uint64_t key) { settled_.push_back(key); }

    // Whether the target had better bring to its disk what it was given.
    bool IsSyncDue() const { return unsafeBytes_ >= kMostUnsafe; }
    // What was written before a sync began is settled when that has ended well.
    void BeginSync();
    void EndSync();
    // What the target may have lost.
    std::vector<sWritten> TakeUnsafe();

    // Before the walk begins once more: from then on it passes over what is settled now.
    void PassOverSettled();
    bool IsPassedOver(uint64_t key) const { return passedOver_.contains(key); }
    // The name that an object gets there, in place of the one that it has in the source.
    void RememberName(uint64_t key, std::u16string_view name) { names_[key] = name; }
    _guardchar<char16_t> NameOf(uint64_t key, std::u16string_view inSource) const;

private:
    static constexpr uint64_t kMostUnsafe = uint64_t{1} << 30;

    std::vector<uint64_t> settled_;
    std::unordered_set<uint64_t> passedOver_;
    std::unordered_map<uint64_t, _guardchar<char16_t>> names_;
    std::vector<sWritten> unsafe_;
    size_t inSync_ = 0;        // how many of these were written before the current sync began
    uint64_t unsafeBytes_ = 0; // written since the last sync began
};

} // namespace tessaro
