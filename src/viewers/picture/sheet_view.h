// What a sheet shows, as a value that a job can take along: its pictures never change.

#pragma once

#include "gui/draw/picture.h"
#include "viewers/picture/sheet_geometry.h"

namespace tessaro {

// A rectangle of the page at its full size.
struct sSheetTile {
    sRect place;
    cPictureRef picture;
};

struct sSheetView {
    cSheetGeometry geometry;
    cPictureRef page; // full or reduced; null while there is none
    sSize tileSize;
    std::vector<sSheetTile> tiles;

    // The 2 x 2 tiles from the one in which the shown part begins; none unless the reduced page is too
    // coarse.
    std::vector<sRect> GetWantedTiles() const;
    // Of those, the ones that are not here, as one rectangle: decoding four costs hardly more than one.
    sRect GetMissingTiles() const;
    // Also drops those that are not wanted any more.
    void AddTiles(std::span<const sSheetTile> decoded);

    // The shown part, turned. Where a tile is missing, the reduced page stands in.
    cPicture Compose() const;
};

} // namespace tessaro
