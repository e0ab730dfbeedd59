/*
 * Puts a document viewer into a side panel and feeds it from the panel's own loader, from which it
 * only borrows the document.
 */
#include "viewers/docs/help_window.h"

#include "gui/language/language.h"
#include "pictures/pict_base.h"

namespace tessaro {

cPicture ReadHelpPicture(cByteView file)
{
    sPixels decoded = DecodePictureFile(file);
    if (decoded.pixels.empty())
        return cPicture::LoadPacked(file);
    return {{decoded.size.width, decoded.size.height}, std::move(decoded.pixels)};
}

void PaintSidePanelBackground(const cChildElement &element, cCanvas &canvas)
{
    canvas.Fill(sRect::At({}, element.GetSize()), 0xFFFFFF);
    canvas.DrawLine({0, 0}, {0, element.GetHeight()}, 0xEBEBEB);
}

cCtxHexpWindow::cCtxHexpWindow() : viewer_(AddAnchoredChild(std::make_unique<cSiDocViewer>(), {1, 0, -2, -1}))
{
}

bool cCtxHexpWindow::SetDocument(cByteView file)
{
    viewer_.SetDocument(nullptr); // loading ends the life of the one that it shows
    // A failed load ends here before the lookup. For a missing language the viewer gets the null
    // that it already has, and so returns false.
    return loader_.Load(file) && viewer_.SetDocument(loader_.FindDocument(GetUiLanguage()));
}

} // namespace tessaro
