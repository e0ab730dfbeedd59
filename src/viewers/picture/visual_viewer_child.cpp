#include "viewers/picture/visual_viewer_child.h"

#include "gui/controls/bars/app_bar_child.h"
#include "gui/draw/artwork.h"
#include "viewers/picture/page_selection_grid.h"
#include "viewers/picture/password_dialog.h"

namespace tessaro {
namespace {

enum eButton {
    kPreviousButton = 10,
    kZoomButton = 20,
    kNextButton = 30,
    kLeftButton = 40,
    kRightButton = 50
};
// The hint of a button, and also the number of its picture.
enum eText { kPageLabel, kPrevious, kFitToWindow, kActualSize, kNext, kRotateLeft, kRotateRight };

constexpr int kBandHeight = 60;
constexpr int kColumnWidth = 200;
constexpr uint32_t kBand = 0x8A6131;
constexpr uint32_t kWhite = 0xFFFFFF;

cPictureMap BuildViewerToolbarPictures()
{
    constexpr std::pair<eText, eArt> kSigns[] = {
        {kPrevious, eArt::ArrowUp},      {kNext, eArt::ArrowDown},        {kFitToWindow, eArt::FitToWindow},
        {kActualSize, eArt::ActualSize}, {kRotateLeft, eArt::RotateLeft}, {kRotateRight, eArt::RotateRight}};
    cPictureMap pictures;
    for (const auto &[number, art] : kSigns)
        pictures.Set(number, GetArtwork(art));
    return pictures;
}

} // namespace

cVisualViewerChild::cVisualViewerChild()
    : sheet_(AddChild(std::make_unique<cViewerSheetChild>())),
      grid_(AddAnchoredChild(std::make_unique<cPageSelectionGrid>(),
                             {5, 0, kColumnWidth - 5, -kBandHeight - 3})),
      toolbar_(AddChild(std::make_unique<cAppBarChild>()))
{
    static const cPictureMap pictures = BuildViewerToolbarPictures();
    SetConsumesArrowKeys(true);
    SetRedrawsOnResize(true);
    toolbar_.SetColours(kWhite, kBand);
    toolbar_.SetHintColours(0x808080, kWhite);
    toolbar_.SetPictureSource(&pictures);
    toolbar_.SetFocusOnClick(false);
    toolbar_.Hide();
    grid_.Hide();
}

// The sheet's job calls OnPageBuilt, and the decoder may ask for a password: both need this element.
cVisualViewerChild::~cVisualViewerChild() { StopJobs(cJob::kPatience); }

void cVisualViewerChild::OnInit()
{
    constexpr std::pair<eButton, eText> kButtons[] = {{kPreviousButton, kPrevious},
                                                      {kZoomButton, kActualSize},
                                                      {kNextButton, kNext},
                                                      {kLeftButton, kRotateLeft},
                                                      {kRightButton, kRotateRight}};
    for (const auto &[button, text] : kButtons)
        toolbar_.SetButton(button, LangText(text), text);
    grid_.SetLabelFormat(LangText(kPageLabel));
    LayOut();
}

void cVisualViewerChild::OpenDocument(std::shared_ptr<cPictBase> document)
{
    StopJobs(cJob::kPatience);
    document_ = std::move(document);
    document_->SetSecurityProvider(std::make_unique<cPasswordDialogProvider>(*this));
    sheet_.Load(document_, this);
    sheet_.RequestFocus();
}

void cVisualViewerChild::StopJobs(std::chrono::milliseconds timeout)
{
    sheet_.StopAll(timeout);
    grid_.Clear(timeout);
    document_ = nullptr;
}

void cVisualViewerChild::OnLoaded()
{
    const int count = sheet_.GetPageCount();
    hasSeveralPages_ = count > 1;
    grid_.Show(count > 1);
    toolbar_.Show(count > 0);
    LayOut();
    if (count > 1) {
        grid_.SetDocument(document_, count);
        grid_.SetCursor(0, false);
    }
    UpdateToolbar();
}

void cVisualViewerChild::OnPageBuilt(const cPicture &picture, int page)
{
    if (hasSeveralPages_)
        grid_.TakePage(picture, page);
}

void cVisualViewerChild::LayOut()
{
    const int left = grid_.IsVisible() ? kColumnWidth : 0;
    sheet_.SetPlace({left, 0, -left - 1, -kBandHeight - 1});
    const sSize bar{toolbar_.GetContentWidth(), toolbar_.GetBarHeight()};
    const int x = std::min((left + GetWidth() - bar.width) / 2, GetWidth() - bar.width);
    toolbar_.SetRect(sRect::At({x, GetHeight() - (kBandHeight + bar.height) / 2}, bar));
}

void cVisualViewerChild::PaintOwnBackground(cCanvas &canvas)
{
    canvas.Fill({0, 0, GetWidth(), GetHeight() - kBandHeight}, kWhite);
    canvas.Fill({0, GetHeight() - kBandHeight, GetWidth(), GetHeight()}, kBand);
}

void cVisualViewerChild::UpdateToolbar()
{
    const int page = sheet_.GetCurrentPage();
    toolbar_.EnableButton(kPreviousButton, page > 0);
    toolbar_.EnableButton(kNextButton, page < sheet_.GetPageCount() - 1);
    const eText offer = sheet_.GetGeometry().IsFitted() ? kActualSize : kFitToWindow;
    toolbar_.SetVariant(kZoomButton, 0, LangText(offer), offer, true);
}

// The cursor stays with the sheet when that refuses.
void cVisualViewerChild::GoToPage(int page)
{
    sheet_.ShowPage(page);
    grid_.SetCursor(sheet_.GetCurrentPage(), false);
    UpdateToolbar();
}

void cVisualViewerChild::OnButton(int button)
{
    switch (button) {
    case kPreviousButton:
        return PreviousPage();
    case kNextButton:
        return NextPage();
    case kLeftButton:
        return sheet_.RotateLeft();
    case kRightButton:
        return sheet_.RotateRight();
    default:
        if (!sheet_.HasPicture())
            return toolbar_.EnableButton(kZoomButton, false);
        return sheet_.GetGeometry().IsFitted() ? sheet_.ActualSize() : sheet_.FitToWindow();
    }
}

// The arrows lead through an enlarged page, and from its ends to the next one.
bool cVisualViewerChild::KeyDown(int key, platform::sModifiers held)
{
    if (sheet_.HasFocus() && sheet_.Scroll(key))
        return true;
    if (key != platform::kKeyUp && key != platform::kKeyDown)
        return cChildElement::KeyDown(key, held);
    key == platform::kKeyUp ? PreviousPage() : NextPage();
    return true;
}

bool cVisualViewerChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (const auto *pressed = dynamic_cast<cAppBarChild::cAppBarAction *>(&action))
        OnButton(pressed->button);
    else if (const auto *cell = dynamic_cast<cSimpleGridChild::cCellAction *>(&action))
        GoToPage(cell->index);
    else if (&origin == &sheet_ && action.kind == cViewerSheetChild::kLoaded)
        OnLoaded();
    else if (&origin == &sheet_ && action.kind == cViewerSheetChild::kZoomChanged)
        UpdateToolbar();
    else
        return cPasswordDialogProvider::HandleRequest(action) || cChildElement::HandleAction(origin, action);
    return true;
}

} // namespace tessaro
