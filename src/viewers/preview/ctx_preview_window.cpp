#include "viewers/preview/ctx_preview_window.h"

#include "base/text/format.h"
#include "gui/controls/labels/static_element.h"
#include "gui/look/file_kinds.h"
#include "gui/look/wizard_buttons.h"
#include "viewers/docs/help_window.h"
#include "viewers/picture/decoded.h"
#include "viewers/preview/hybrid_viewer_form.h"
#include "viewers/preview/text_page.h"
#include "viewers/preview/viewed_file.h"

#include <algorithm>

namespace tessaro {
namespace {

enum eText { kModified, kSize, kBytes, kKilobytes, kMegabytes, kGigabytes, kView = 13, kSave };

constexpr std::chrono::milliseconds kRest{300};
constexpr int kPictureTop = 20;
constexpr int kMostPictureRoom = 200;
constexpr int kRoomBelowPicture = 165; // for the labels and buttons

struct sKindLook {
    eFileKind kind;
    eArt icon;
    int text;
};

// The first also serves for the kinds that are not here.
constexpr sKindLook kKindLooks[] = {
    {eFileKind::File, eArt::PreviewFile, 6},
    {eFileKind::Archive, eArt::PreviewArchive, 7},
    {eFileKind::Audio, eArt::PreviewAudio, 8},
    {eFileKind::Document, eArt::PreviewDocument, 9},
    {eFileKind::Executable, eArt::PreviewExecutable, 10},
    {eFileKind::Image, eArt::PreviewImage, 11},
    {eFileKind::Video, eArt::PreviewVideo, 12},
};

const sKindLook &LookOf(const cFSObject &object)
{
    const auto found = std::ranges::find(kKindLooks, GetFileKindByExtension(object.name), &sKindLook::kind);
    return found != std::end(kKindLooks) ? *found : kKindLooks[0];
}

} // namespace

// With neither picture nor text the icon stays.
struct cCtxPreviewWindow::sRendering : cChildAction {
    explicit sRendering(unsigned ofSelection) : cChildAction(6), selection(ofSelection) {}

    void Read(cViewedFile &file)
    {
        std::unique_ptr<cObjectHandle> handle = file.Open();
        if (!handle || handle->GetSize() == 0)
            return;
        const std::shared_ptr<cFileIOTarget> stream = MakeStoppableStream(std::move(handle));
        const sPageSize box = PageSizeOf(cCanvas::GetScale().ToPixels(SizeOf(kPreviewBox)));
        if (sPixels pixels; RenderPictureThumbnail(stream, pixels, box) == eThumbnail::Done)
            picture = PictureOf(std::move(pixels), cCanvas::GetScale());
        if (!picture && LookOf(file.GetObject()).icon == eArt::PreviewFile && !cJob::IsCurrentStopRequested())
            text = ReadTextOfPage(*stream);
    }

    const unsigned selection;
    cPictureRef picture;
    std::optional<_guardchar<char16_t>> text;
};

cCtxPreviewWindow::cCtxPreviewWindow()
    : name_(AddLabel(eAlign::Centre)), kind_(AddLabel(eAlign::Centre)), modified_(AddLabel(eAlign::Left)),
      size_(AddLabel(eAlign::Left)),
      view_(AddChild(std::make_unique<cBottomCircButton>(u"", SetWizardTextFont()))),
      save_(AddChild(std::make_unique<cBottomCircButton>(u"", SetWizardTextFont())))
{
    SetRedrawsOnResize(true);
    name_.SetFont(SetWizardTextFont());
    Describe();
}

cStaticElement &cCtxPreviewWindow::AddLabel(eAlign align)
{
    auto &label = AddChild(std::make_unique<cStaticElement>());
    label.SetColours(palette::kAccent, palette::kBody, palette::kBody);
    label.SetAlignment(align);
    return label;
}

void cCtxPreviewWindow::OnInit()
{
    const auto dress = [this](cBottomCircButton &button, eRoundPicture picture, eText caption) {
        button.SetText(LangText(caption));
        button.SetPicture(picture, palette::kAccent, palette::kBody, 0.75);
    };
    dress(view_, eRoundPicture::View, kView);
    dress(save_, eRoundPicture::Save, kSave);
    OnResized();
}

// On a low screen the picture gives way.
int cCtxPreviewWindow::GetPictureRoom() const
{
    return std::clamp(GetHeight() - kPictureTop - kRoomBelowPicture, 0, kMostPictureRoom);
}

void cCtxPreviewWindow::OnResized()
{
    const int top = kPictureTop + GetPictureRoom();
    name_.SetPlace({10, top, -21, 20});
    kind_.SetPlace({10, top + 20, -21, 15});
    modified_.SetPlace({70, top + 38, 200, 15});
    size_.SetPlace({70, top + 55, 200, 15});
    view_.SetPlace({65, top + 90, CircButtonPreferredWidth(view_), view_.PictureHeight()});
    save_.SetPlace({65, top + 125, CircButtonPreferredWidth(save_), save_.PictureHeight()});
}

void cCtxPreviewWindow::SetObject(const cFSObject *object)
{
    object_ = object ? std::optional(*object) : std::nullopt;
    ++selection_;
    Describe();
    RequestRendering();
}

void cCtxPreviewWindow::Describe()
{
    for (cStaticElement *label : {&name_, &kind_, &modified_, &size_})
        label->Show(object_.has_value());
    for (cBottomCircButton *button : {&view_, &save_})
        button->Show(object_ && object_->size != 0);
    if (!object_)
        return ShowPicture(GetArtwork(eArt::PreviewNothing));

    const sKindLook &look = LookOf(*object_);
    name_.SetText(object_->name);
    kind_.SetText(LangText(look.text));
    modified_.SetText(
        FormatWideText(LangText(kModified), FormatUnixTimeText(UnixTimeUtcToLocal(object_->modified))));
    size_.SetText(FormatWideText(LangText(kSize), FormatSize(object_->size)));
    ShowPicture(GetArtwork(look.icon));
}

// Rounded down.
_guardchar<char16_t> cCtxPreviewWindow::FormatSize(uint64_t size) const
{
    if (size < 1 << 10)
        return FormatWideText(LangText(kBytes), size);
    if (size < 1 << 20)
        return FormatWideText(LangText(kKilobytes), size >> 10);
    if (size < 1 << 30)
        return FormatWideText(LangText(kMegabytes), size >> 20);
    const uint64_t tenths = (size >> 30) * 10 + (size % (1 << 30) * 10 >> 30);
    return FormatWideText(LangText(kGigabytes), double(tenths) / 10);
}

void cCtxPreviewWindow::RequestRendering()
{
    std::shared_ptr<cViewedFile> file = object_ ? cViewedFile::Of(*object_) : nullptr;
    if (!file)
        return renderer_.Request(nullptr);
    renderer_.Request([this, file = std::move(file), selection = selection_] {
        cSignal().WaitFor(kRest);
        if (cJob::IsCurrentStopRequested())
            return;
        const auto rendering = std::make_shared<sRendering>(selection);
        rendering->Read(*file);
        PostDirectAction(rendering);
    });
}

void cCtxPreviewWindow::ShowPicture(cPictureRef picture, bool isFramed)
{
    Change(picture_, std::move(picture));
    Change(isFramed_, isFramed);
}

bool cCtxPreviewWindow::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (const auto *rendering = dynamic_cast<sRendering *>(&action)) {
        if (rendering->selection == selection_ && rendering->picture)
            ShowPicture(rendering->picture, true);
        else if (rendering->selection == selection_ && rendering->text)
            ShowPicture(std::make_shared<cPicture>(BuildTextPage(*rendering->text)));
    } else if (&origin == &save_ && action.kind == kPressed) {
        PostActionKind(kSaveRequested);
    } else if (&origin == &view_ && action.kind == kPressed) {
        OpenHybridViewer(*this, GetObject());
    } else {
        return cChildElement::HandleAction(origin, action);
    }
    return true;
}

void cCtxPreviewWindow::PaintOwnBackground(cCanvas &canvas) { PaintSidePanelBackground(*this, canvas); }

void cCtxPreviewWindow::OnPaint(cCanvas &canvas)
{
    PaintOwnBackground(canvas);
    const int room = GetPictureRoom();
    sSize size = picture_->GetSize();
    if (size.height > room)
        size = {size.width * room / size.height, room};
    const sRect box =
        sRect::At({(GetWidth() - size.width) / 2, kPictureTop + (room - size.height) / 2}, size);
    if (isFramed_)
        canvas.DrawRect({box.left - 2, box.top - 2, box.right + 2, box.bottom + 2}, palette::kBody, 0xCCB8AC);
    if (size == picture_->GetSize())
        canvas.DrawPictureBlended(box.Corner(), *picture_);
    else
        canvas.DrawPictureBlended(box.Corner(), *picture_, size);
}

} // namespace tessaro
