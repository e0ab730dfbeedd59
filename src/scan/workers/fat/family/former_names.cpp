#include "scan/workers/fat/family/former_names.h"

#include <algorithm>
#include <map>

namespace tessaro::fat_scan {
namespace {

using cNameInFolder = std::pair<uint64_t, std::string_view>;

// Also a short name that has lost its first letter.
bool IsTemporary(std::string_view name)
{
    return name.starts_with('~') || name.ends_with(".tmp") || name.ends_with(".TMP");
}

// The entries whose file has another one.
std::vector<uint32_t> FindRenamed(const cDeferredEntries &entries, std::span<const uint32_t> byPlace)
{
    std::vector<uint32_t> renamed;
    const auto placeOf = [&entries](uint32_t i) { return sFilePlace(entries[i]); };
    for (size_t i = 0; i < byPlace.size();) {
        size_t end = i + 1;
        while (end < byPlace.size() && placeOf(byPlace[end]) == placeOf(byPlace[i]))
            ++end;
        if (end - i > 1 && entries[byPlace[i]].HasData())
            renamed.insert(renamed.end(), byPlace.begin() + i, byPlace.begin() + end);
        i = end;
    }
    return renamed;
}

} // namespace

std::vector<uint8_t> RankNames(const cDeferredEntries &entries, std::span<const uint32_t> byPlace,
                               const cObjectWriter &writer)
{
    std::vector<uint8_t> ranks(entries.GetCount());
    const std::vector<uint32_t> renamed = FindRenamed(entries, byPlace);
    if (renamed.empty())
        return ranks;

    const auto nameOf = [&](uint32_t i) { return cNameInFolder(entries[i].parent, entries.GetNameBytes(i)); };
    std::map<cNameInFolder, uint32_t> newest;
    for (const uint32_t i : renamed)
        newest[nameOf(i)] = 0;
    const auto note = [&newest](const cNameInFolder &name, uint32_t modified) {
        if (const auto known = newest.find(name); known != newest.end() && modified != kNoTime)
            known->second = std::max(known->second, modified);
    };
    for (uint32_t i = 0; i < entries.GetCount(); ++i)
        note(nameOf(i), entries[i].modified);
    for (const cVRFSObjPtr *object : writer.GetStore().GetObjects()) {
        if (object->IsFile())
            note({object->parent, object->GetName()}, object->GetModifyTime());
    }

    for (const uint32_t i : renamed) {
        const bool isOfNewest = entries[i].modified >= newest[nameOf(i)];
        ranks[i] = static_cast<uint8_t>(2 * isOfNewest + !IsTemporary(entries.GetNameBytes(i)));
    }
    return ranks;
}

} // namespace tessaro::fat_scan
