#include "viewers/picture/sheet_view.h"

#include <algorithm>

namespace tessaro {
namespace {

int64_t AreaOf(const sRect &rect) { return rect.IsEmpty() ? 0 : int64_t{rect.Width()} * rect.Height(); }

// Cut first: scaling all of a page takes many times as long.
cPicture ScalePart(const cPicture &page, sSize zoomed, const sRect &part)
{
    const auto across = [&](int64_t x, int more) { return int((x * page.GetWidth() + more) / zoomed.width); };
    const auto down = [&](int64_t y, int more) { return int((y * page.GetHeight() + more) / zoomed.height); };
    const sRect source{across(part.left, 0), down(part.top, 0), across(part.right, zoomed.width - 1),
                       down(part.bottom, zoomed.height - 1)};
    return source.Size() == page.GetSize() ? page.ResampleTo(part.Size())
                                           : page.Cut(source).ResampleTo(part.Size());
}

void CopyOverlap(const sSheetTile &tile, const sRect &part, cPicture &picture)
{
    const sRect both = tile.place.Intersected(part);
    const auto offset = [&](const sRect &place, int y) {
        return size_t(place.bottom - 1 - y) * size_t(place.Width()) + size_t(both.left - place.left);
    };
    for (int y = both.top; y < both.bottom && !both.IsEmpty(); ++y)
        std::copy_n(&tile.picture->GetPixels()[offset(tile.place, y)], both.Width(),
                    &picture.GetPixels()[offset(part, y)]);
}

} // namespace

std::vector<sRect> sSheetView::GetWantedTiles() const
{
    std::vector<sRect> places;
    if (tileSize == sSize{} || geometry.GetZoom() < 1)
        return places;
    const sRect part = geometry.GetShownPart();
    const sPoint origin{part.left - part.left % tileSize.width, part.top - part.top % tileSize.height};
    const sRect matrix = sRect{origin.x, origin.y, std::max(origin.x + 2 * tileSize.width, part.right),
                               std::max(origin.y + 2 * tileSize.height, part.bottom)};
    const sRect all = sRect::At({}, geometry.GetPageSize());
    for (int y = matrix.top; y < std::min(matrix.bottom, all.bottom); y += tileSize.height) {
        for (int x = matrix.left; x < std::min(matrix.right, all.right); x += tileSize.width)
            places.push_back(sRect::At({x, y}, tileSize).Intersected(all));
    }
    return places;
}

sRect sSheetView::GetMissingTiles() const
{
    cRegion missing;
    for (const sRect &place : GetWantedTiles()) {
        if (std::ranges::count(tiles, place, &sSheetTile::place) == 0)
            missing.Unite(place);
    }
    return missing.Bounds();
}

void sSheetView::AddTiles(std::span<const sSheetTile> decoded)
{
    for (const sSheetTile &tile : decoded) {
        if (std::ranges::count(tiles, tile.place, &sSheetTile::place) == 0)
            tiles.push_back(tile);
    }
    const std::vector<sRect> wanted = GetWantedTiles();
    std::erase_if(tiles, [&](const sSheetTile &tile) { return std::ranges::count(wanted, tile.place) == 0; });
}

cPicture sSheetView::Compose() const
{
    const sRect part = geometry.GetShownPart();
    const std::span<const sSheetTile> sharp = geometry.GetZoom() == 1 ? tiles : std::span<const sSheetTile>();
    int64_t uncovered = AreaOf(part);
    for (const sSheetTile &tile : sharp)
        uncovered -= AreaOf(tile.place.Intersected(part));

    cPicture picture =
        uncovered > 0 ? ScalePart(*page, geometry.GetZoomedSize(), part) : cPicture(part.Size(), 0);
    if (picture.IsEmpty())
        return picture;
    for (const sSheetTile &tile : sharp)
        CopyOverlap(tile, part, picture);
    picture.Rotate(geometry.GetRotation());
    return picture;
}

} // namespace tessaro
