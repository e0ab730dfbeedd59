// Shows a help document at the width that it has, and opens the links that are clicked. The document is
// painted once for each width; scrolling copies from that rendering.

#pragma once

#include "gui/controls/panels/reading_pane.h"
#include "viewers/docs/doc_boxes.h"

namespace tessaro {

class cSiDocViewer : public cReadingPane, private cSiDocActiveTarget {
public:
    cSiDocViewer();

    // Null for none. The document has to last while it is shown. False when it is shown already.
    bool SetDocument(const cSiDocContainer *document, uint32_t background = 0xFFFFFF);

protected:
    virtual void OpenLink(std::u16string_view link);

private:
    struct sArea {
        cSiDocLinkText link;
        sRect rect; // in the document
    };

    void ClearAreas() override { areas_.clear(); }
    void AddArea(cSiDocLinkText link, const sRect &area) override { areas_.push_back({link, area}); }

    void OnPaint(cCanvas &canvas) override;
    void DrawContent(cCanvas &canvas) override;
    void OnResized() override;
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnMouseMove(sPoint at) override;
    bool OnKeyDown(int key, platform::sModifiers held) override;

    void Render();
    void DropRendering();
    cSiDocLinkText LinkAt(sPoint at) const;

    const cSiDocContainer *document_ = nullptr;
    std::unique_ptr<cWOffscreenCanvas> rendering_;
    std::vector<sArea> areas_; // of the rendering
    cSiDocLinkText pressed_ = nullptr;
};

} // namespace tessaro
