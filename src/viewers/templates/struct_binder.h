// Lays templates over the data of a hex view: where the person asks for it, where other structures lead, and
// where their patterns are found. A bound structure is a placement in the layer of colours of its level.
// Placements that are laid out alike share one instance, and its number is that of their colours.
//
// For the UI thread. Without data nothing is bound or found.

#pragma once

#include "viewers/templates/definition_store.h"

namespace tessaro {

class cRawGridDataProvider;

struct sStructRow {
    _guardchar<char16_t> label; // "items[1].x"
    _guardchar<char16_t> hint;
    _guardchar<char16_t> value;
    int64_t position; // in the data
    int64_t size;
};

struct sBoundStruct {
    cStructPtr instance;
    int64_t start = 0;

    _guardchar<char16_t> GetName() const;
    // Equal ones have the same rows, as long as the data stays the same.
    friend bool operator==(const sBoundStruct &, const sBoundStruct &) = default;
};

class cStructBinder {
public:
    static constexpr size_t kMostRows = 2000;
    static constexpr int kMostBindings = 10'000; // of one call

    // Both have to outlive it.
    explicit cStructBinder(cHexViewLayers &layers,
                           const cStructDefinitionStore &store = StructDefinitionStore());

    // Borrowed; null for none.
    void SetDataSource(cRawGridDataProvider *source) { source_ = source; }

    // False when it does not fit the bytes there.
    bool BindStructureAt(const cStructPtr &definition, int64_t position);
    // The same, and then all that it derives, and all that those derive.
    bool BindWithDerivedAt(const cStructPtr &definition, int64_t position);
    // That of the lowest level. False when there is none.
    bool UnbindStructureAt(int64_t position);
    // Looks for the patterns of all definitions in a block of the data. True when anything was bound.
    bool AutoAssignStructures(int64_t start, cByteView block);

    // That of the lowest level. Reads nothing.
    std::optional<sBoundStruct> FindStructureAt(int64_t position) const;
    // Its fields with the values that they have now, up to kMostRows.
    std::vector<sStructRow> ListStructureRows(const sBoundStruct &bound) const;

private:
    class cRun;
    using cLayout = std::pair<cStructPtr, std::vector<uint32_t>>; // a definition and its counts

    cHexViewLayers &layers_;
    const cStructDefinitionStore &store_;
    cRawGridDataProvider *source_ = nullptr;
    std::map<cLayout, int> ids_;
    std::map<int, cStructPtr> instances_; // by id, from 1
};

} // namespace tessaro
