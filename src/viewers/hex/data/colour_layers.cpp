/*
 * Answers which colours a byte has. A layer keeps definitions by id and placements by start, and
 * each placement names a definition that exists: Place checks this, and RemoveDef takes the
 * placements away too. Lookups in a layer start from FindLastFrom, and cHexViewLayers asks its
 * layers in turn, from the top for colours and from the bottom for definitions.
 */
#include "viewers/hex/data/colour_layers.h"

namespace tessaro {

// --- One layer

bool cHexViewCellColorProvider::SetDef(int id, std::vector<sByteColours> colours)
{
    if (id == -1)
        return false;
    if (const int64_t length = std::ssize(colours); length > 0)
        definitions_[id] = {std::move(colours), length};
    else
        RemoveDef(id);
    return true;
}

void cHexViewCellColorProvider::SetRepeatedDef(sByteColours colours, int64_t length)
{
    if (length > 0)
        definitions_[0] = {{colours}, length};
    else
        RemoveDef(0);
}

void cHexViewCellColorProvider::RemoveDef(int id)
{
    // FindLastFrom looks the definition up with at(), which would throw for a placement left
    // behind.
    std::erase_if(placements_, [id](const auto &placement) { return placement.second == id; });
    definitions_.erase(id);
}

bool cHexViewCellColorProvider::HasSameDef(int id, const std::vector<sByteColours> &colours) const
{
    // The length counts too: one colour repeated over 100 bytes is not the same as a list of that
    // one colour.
    const auto found = definitions_.find(id);
    return found != definitions_.end() && found->second.length == std::ssize(colours) &&
           found->second.colours == colours;
}

bool cHexViewCellColorProvider::Place(int64_t start, int id)
{
    if (!definitions_.contains(id))
        return false;
    placements_[start] = id;
    return true;
}

bool cHexViewCellColorProvider::Unplace(int64_t position)
{
    const std::optional<sPlacement> last = FindLastFrom(position);
    // With start 10 and length 4, positions 10 to 14 all remove it, though it covers only 10 to
    // 13. If another begins at 14, that one goes instead.
    return last && position - last->start <= last->length && placements_.erase(last->start) > 0;
}

std::optional<sPlacement> cHexViewCellColorProvider::FindLastFrom(int64_t position) const
{
    const auto next = placements_.upper_bound(position);
    if (next == placements_.begin())
        return std::nullopt;
    const auto [start, id] = *std::prev(next);
    return sPlacement{.definition = id, .start = start, .length = definitions_.at(id).length};
}

std::optional<sPlacement> cHexViewCellColorProvider::FindPlacement(int64_t position) const
{
    // A later placement ends an earlier one for good: with 10 bytes from 0 and 2 bytes from 3,
    // byte 6 belongs to none.
    const std::optional<sPlacement> last = FindLastFrom(position);
    return last && position - last->start < last->length ? last : std::nullopt;
}

std::optional<sByteColours> cHexViewCellColorProvider::GetColors(int64_t position) const
{
    const std::optional<sPlacement> placement = FindPlacement(position);
    if (!placement)
        return std::nullopt;
    const std::vector<sByteColours> &all = definitions_.at(placement->definition).colours;
    // After SetRepeatedDef there is a single entry, so the remainder is 0 for each position. After
    // SetDef there are as many entries as bytes.
    const sByteColours colours = all[size_t(position - placement->start) % all.size()];
    return colours.back == sByteColours::kNone ? std::nullopt : std::optional(colours);
}

// --- All of them

bool cHexViewLayers::SetLayerDef(int layer, int id, std::vector<sByteColours> colours)
{
    // The layer is checked first, as GetLayer would create it.
    return layer != -1 && GetLayer(layer).SetDef(id, std::move(colours));
}

bool cHexViewLayers::HasPlacementAt(int layer, int64_t start) const
{
    const auto found = layers_.find(layer);
    return found != layers_.end() && found->second.HasPlacementAt(start);
}

std::optional<sPlacement> cHexViewLayers::FindLayerPlacement(int layer, int64_t position) const
{
    const auto found = layers_.find(layer);
    std::optional<sPlacement> placement =
        found == layers_.end() ? std::nullopt : found->second.FindPlacement(position);
    if (placement)
        placement->layer = layer;
    return placement;
}

std::optional<sPlacement> cHexViewLayers::FindDefAt(int64_t position) const
{
    // A negative definition does not end the search; a higher layer may still have one that
    // counts.
    for (const auto &[number, layer] : layers_) {
        if (const auto placement = FindLayerPlacement(number, position);
            placement && placement->definition >= 0)
            return placement;
    }
    return std::nullopt;
}

std::optional<sByteColours> cHexViewLayers::GetColors(int64_t position) const
{
    for (auto layer = layers_.rbegin(); layer != layers_.rend(); ++layer) {
        if (const std::optional<sByteColours> colours = layer->second.GetColors(position))
            return colours;
    }
    return std::nullopt;
}

} // namespace tessaro
