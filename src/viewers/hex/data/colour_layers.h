// Colours that lie over the bytes, in layers of which the higher ones cover the lower. A layer has numbered
// definitions, which give each of so many bytes its colours, and places them at any number of positions:
//
//   layer 2          [ 7 ]
//   layer 1    [  1  ][  1  ]   [ 2 ]
//   bytes     ................................
//
// In a layer a byte belongs to the placement that begins last at or before it, if that reaches so far.

#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

namespace tessaro {

// 0x00BBGGRR.
struct sByteColours {
    static constexpr uint32_t kNone = 0xFFFFFFFF; // as the background: the byte keeps what lies below

    uint32_t back = kNone;
    uint32_t text = 0;

    friend bool operator==(const sByteColours &, const sByteColours &) = default;
};

struct sPlacement {
    int layer = 0;
    int definition = 0;
    int64_t start = 0;
    int64_t length = 0;
};

// One layer.
class cHexViewCellColorProvider {
public:
    // One entry for each byte; none removes the definition. Its placements stay. False for the id -1.
    bool SetDef(int id, std::vector<sByteColours> colours);
    // Definition 0: so many bytes in the same colours.
    void SetRepeatedDef(sByteColours colours, int64_t length);
    // With its placements.
    void RemoveDef(int id);
    bool HasSameDef(int id, const std::vector<sByteColours> &colours) const;

    // In place of what begins there. False for an unknown definition.
    bool Place(int64_t start, int id);
    // Removes the one that covers the position, or ends right before it.
    bool Unplace(int64_t position);
    bool HasPlacementAt(int64_t start) const { return placements_.contains(start); }
    // The one that covers the position. Its layer is not filled in.
    std::optional<sPlacement> FindPlacement(int64_t position) const;
    std::optional<sByteColours> GetColors(int64_t position) const;

private:
    struct cColorDef {
        std::vector<sByteColours> colours; // repeated over the length
        int64_t length;
    };

    std::optional<sPlacement> FindLastFrom(int64_t position) const;

    std::map<int, cColorDef> definitions_;
    std::map<int64_t, int> placements_;
};

class cHexViewLayers {
public:
    // Made on first use.
    cHexViewCellColorProvider &GetLayer(int layer) { return layers_[layer]; }
    // False for a layer or an id of -1.
    bool SetLayerDef(int layer, int id, std::vector<sByteColours> colours);
    // Those from 500 on outlast the data that they lie over.
    void ClearLayersBelow500() { layers_.erase(layers_.begin(), layers_.lower_bound(500)); }

    bool HasPlacementAt(int layer, int64_t start) const;
    std::optional<sPlacement> FindLayerPlacement(int layer, int64_t position) const;
    // In the lowest layer that has one there, not counting negative definitions.
    std::optional<sPlacement> FindDefAt(int64_t position) const;
    // Of the highest layer that has any there.
    std::optional<sByteColours> GetColors(int64_t position) const;

private:
    std::map<int, cHexViewCellColorProvider> layers_;
};

} // namespace tessaro
