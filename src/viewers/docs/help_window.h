// The panel at the side of a step that says what to do there.

#pragma once

#include "viewers/docs/doc_loader.h"
#include "viewers/docs/doc_viewer.h"

namespace tessaro {

// A picture file of any known format, or the program's own packed form, which needs no decoder.
cPicture ReadHelpPicture(cByteView file);

// White, with a pale line along the left edge: also for the panels that take the place of the help.
void PaintSidePanelBackground(const cChildElement &element, cCanvas &canvas);

class cCtxHexpWindow : public cChildElement {
public:
    cCtxHexpWindow();

    // Shows the file's document in the language of the interface. False when it has none, or cannot be read:
    // the panel is empty then.
    bool SetDocument(cByteView file);

private:
    void PaintOwnBackground(cCanvas &canvas) override { PaintSidePanelBackground(*this, canvas); }

    cSiDocLoader loader_{ReadHelpPicture};
    cSiDocViewer &viewer_;
};

} // namespace tessaro
