#include "copyout/job/copied_objects.h"

#include <algorithm>
#include <utility>

namespace tessaro {

void cCopiedObjects::AddWritten(sWritten file)
{
    constexpr uint64_t kOfAnyFile = 16384; // or millions of small ones would be kept here between two syncs
    unsafeBytes_ += std::min(file.size, kMostUnsafe) + kOfAnyFile;
    unsafe_.push_back(std::move(file));
}

void cCopiedObjects::BeginSync()
{
    inSync_ = unsafe_.size();
    unsafeBytes_ = 0;
}

void cCopiedObjects::EndSync()
{
    const auto end = unsafe_.begin() + static_cast<std::ptrdiff_t>(std::exchange(inSync_, 0));
    for (auto file = unsafe_.begin(); file != end; ++file)
        settled_.push_back(file->key);
    unsafe_.erase(unsafe_.begin(), end);
}

std::vector<cCopiedObjects::sWritten> cCopiedObjects::TakeUnsafe()
{
    BeginSync();
    inSync_ = 0;
    return std::exchange(unsafe_, {});
}

void cCopiedObjects::PassOverSettled()
{
    passedOver_.insert(settled_.begin(), settled_.end());
    settled_.clear();
}

_guardchar<char16_t> cCopiedObjects::NameOf(uint64_t key, std::u16string_view inSource) const
{
    const auto known = names_.find(key);
    return known == names_.end() ? _guardchar<char16_t>(inSource) : known->second;
}

} // namespace tessaro
