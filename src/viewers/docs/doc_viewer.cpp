/*
 * Paints a document once into an offscreen canvas as wide as the control, and copies from it when
 * the pane draws its content. SetDocument and a change of width only drop the canvas; the next
 * OnPaint makes it again, together with the link areas, which are kept in document coordinates. A
 * click opens a link when the press and the release find the same one.
 */
#include "viewers/docs/doc_viewer.h"

#include "gui/draw/fonts.h"
#include "gui/forms/host_paths.h"

#include <algorithm>

namespace tessaro {

cSiDocViewer::cSiDocViewer()
{
    SetBackColour(0xFFFFFF);
    SetLineSteps(10, 15);
}

bool cSiDocViewer::SetDocument(const cSiDocContainer *document, uint32_t background)
{
    SetBackColour(background);
    if (document == document_)
        return false;
    document_ = document;
    DropRendering();
    SetContentHeight(0);
    return true;
}

void cSiDocViewer::OpenLink(std::u16string_view link) { OpenForPerson(*this, link); }

// --- The looks

void cSiDocViewer::Render()
{
    const sSiDocContext context{
        .font = CreateNormalFont(), .background = GetBackColour(), .right = GetWidth(), .links = this};
    // A document that cannot be measured counts as an empty size, so its height is taken from
    // there.
    const int height = document_->Measure(context).value_or(sSize{}).height;
    rendering_ = CreateOffscreenCanvas({GetWidth(), height});
    if (!rendering_)
        return;
    rendering_->Fill(sRect::At({}, rendering_->GetSize()), GetBackColour());
    document_->Paint(*rendering_, context);
    SetContentHeight(height);
}

void cSiDocViewer::DropRendering()
{
    rendering_.reset();
    ClearAreas();
    pressed_ = nullptr;
    Invalidate();
}

void cSiDocViewer::OnPaint(cCanvas &canvas)
{
    // Done before the base class paints, since Render sets the content height. Without a canvas
    // rendering_ stays null, and the next paint tries again.
    if (document_ && !rendering_)
        Render();
    cReadingPane::OnPaint(canvas);
}

void cSiDocViewer::DrawContent(cCanvas &canvas)
{
    if (rendering_)
        canvas.CopyFrom({}, *rendering_, sRect::At({}, rendering_->GetSize()));
}

void cSiDocViewer::OnResized()
{
    cReadingPane::OnResized();
    if (rendering_ && rendering_->GetWidth() != GetWidth())
        DropRendering();
}

// --- Mouse and keys

cSiDocLinkText cSiDocViewer::LinkAt(sPoint at) const
{
    if (!GetInsideRect().Contains(at))
        return nullptr;
    // Scrolled down by 200, a click at y 30 looks for an area at 230.
    const sPoint point{at.x + GetScrollX(), at.y + GetScrollY()};
    const auto found = std::ranges::find_if(areas_, [&](const sArea &it) { return it.rect.Contains(point); });
    return found == areas_.end() ? nullptr : found->link;
}

void cSiDocViewer::OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                                 platform::sModifiers /*held*/)
{
    if (button != platform::eMouseButton::Left)
        return;
    if (isDown) {
        StartMouseCapture();
        pressed_ = LinkAt(at);
        return;
    }
    ReleaseMouseCapture();
    // Cleared whether or not a link opens. DropRendering clears it as well, so a press on one
    // document opens nothing in the next.
    const cSiDocLinkText link = std::exchange(pressed_, nullptr);
    if (link && link == LinkAt(at))
        OpenLink(*link);
}

void cSiDocViewer::OnMouseMove(sPoint at)
{
    SetCursorShape(LinkAt(at) ? platform::eCursor::Hand : platform::eCursor::Arrow);
}

// It is never wider than its room, so all arrows lead up and down.
bool cSiDocViewer::OnKeyDown(int key, platform::sModifiers held)
{
    return GetVerticalBar().OnKeyDown(key, held);
}

} // namespace tessaro
