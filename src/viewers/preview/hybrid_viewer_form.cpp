#include "viewers/preview/hybrid_viewer_form.h"

#include "fs/core/vfs.h"
#include "gui/look/wizard_buttons.h"
#include "viewers/hex/hex_view_control.h"
#include "viewers/picture/visual_viewer_child.h"
#include "viewers/preview/viewed_file.h"
#include "viewers/text/text_content.h"
#include "viewers/text/text_viewer.h"

#include <algorithm>

namespace tessaro {
namespace {

enum eText { kUntitled, kEmpty, kCannotOpen, kPictureMode, kTextMode, kHexMode };

constexpr size_t kLongestText = 4 << 20;
constexpr int kButtonsTop = 7;
constexpr int kViewsTop = kButtonsTop + cNVWSelButton::kHeight;
constexpr sPlace kBelowButtons{0, kViewsTop, -1, -kViewsTop - 1};

} // namespace

bool OpenHybridViewer(cChildElement &host, const cFSObject *object)
{
    std::shared_ptr<cViewedFile> file = object ? cViewedFile::Of(*object) : nullptr;
    if (!file)
        return false;
    auto form = std::make_unique<cHybridViewerForm>(std::move(file));
    const std::u16string_view title = object->name.empty() ? form->LangTextOf(host, kUntitled) : object->name;
    host.RunModalForm(title, {840, 600}, std::move(form), true);
    return true;
}

// Each view reads through a handle of its own.
struct cHybridViewerForm::sFindings : cChildAction {
    std::optional<eText> message;
    std::unique_ptr<cPictBase> picture;
    std::optional<sTextContent> text;
    std::unique_ptr<cObjectHandle> bytes;
};

cHybridViewerForm::cHybridViewerForm(std::shared_ptr<cViewedFile> file) : file_(std::move(file))
{
    SetBackColour(palette::kBody);
    SetRedrawsOnResize(true);
}

void cHybridViewerForm::OnInit()
{
    SetMinSize({400, 300});
    job_.Request([this] { PostDirectAction(Examine(*file_)); });
}

std::shared_ptr<cHybridViewerForm::sFindings> cHybridViewerForm::Examine(cViewedFile &file)
{
    auto findings = std::make_shared<sFindings>();
    std::unique_ptr<cObjectHandle> handle = file.Open();
    if (!handle || handle->GetSize() == 0) {
        findings->message = handle || file.GetObject().size == 0 ? kEmpty : kCannotOpen;
        return findings;
    }
    findings->bytes = handle->Clone();
    const std::shared_ptr<cFileIOTarget> stream = MakeStoppableStream(std::move(handle));
    // Most files give themselves away at once, and are not read whole for nothing.
    if (stream->GetSize() <= kLongestText && DetectTextContent(*stream, 512))
        findings->text = DetectTextContent(*stream, kLongestText);
    findings->picture = DetectPictureFormat(stream);
    return findings;
}

void cHybridViewerForm::Build(sFindings &findings)
{
    if (findings.message)
        SetText(LangText(*findings.message));
    if (findings.picture)
        AddView(std::make_unique<cVisualViewerChild>(), kPictureMode, kBelowButtons)
            .OpenDocument(std::move(findings.picture));
    if (findings.text)
        AddTextView(*findings.text);
    if (findings.bytes)
        AddHexView(std::move(findings.bytes));
    if (!views_.empty())
        views_.front().element->FocusSelfOrParent();
    Invalidate();
}

void cHybridViewerForm::AddTextView(const sTextContent &text)
{
    auto &viewer = AddView(std::make_unique<cSiTextViewer>(), kTextMode, {2, kViewsTop, -5, -kViewsTop - 3});
    cSiTextViewerPanel &panel = viewer.GetPanel();
    panel.SetTextColour(0x404040);
    panel.SetFrameColour(palette::kSeparator);
    panel.SetSpacing(2);
    if (text.wide.empty())
        viewer.Set8BitText(text.bytes, text.hasUtf8Signature);
    else
        viewer.SetWideText(text.wide);
}

void cHybridViewerForm::AddHexView(std::unique_ptr<cObjectHandle> bytes)
{
    constexpr sHexViewOptions kPlain{
        .showSidePane = false, .showSaveCommands = false, .bottomBandHeight = 0, .toolbarScale = 0.833};
    auto source = std::make_unique<cRawVFSGridDataProvider>();
    source->AttachHandle(std::move(bytes));
    hex_ = &AddView(std::make_unique<cHexViewROCtl>(kPlain), kHexMode, kBelowButtons);
    hex_->SetDataSource(std::move(source));
    hex_->SetSourcePartition(&file_->GetObject().fileSystem->GetRecord());
}

template <class View>
View &cHybridViewerForm::AddView(std::unique_ptr<View> view, int caption, const sPlace &place)
{
    auto &button = AddChild(std::make_unique<cNVWSelButton>(LangText(caption)));
    const int left = views_.empty() ? 0 : views_.back().button->GetRect().right;
    button.SetRect(sRect::At({left, kButtonsTop}, {button.GetPreferredWidth(), cNVWSelButton::kHeight}));
    button.SetToggle(views_.empty());
    view->Show(views_.empty());
    View &added = AddAnchoredChild(std::move(view), place);
    views_.push_back({&button, &added});
    return added;
}

void cHybridViewerForm::SwitchTo(const cChildElement &button)
{
    for (const sView &view : views_) {
        view.button->SetToggle(view.button == &button);
        view.element->Show(view.button == &button);
        if (view.button == &button)
            view.element->FocusSelfOrParent();
    }
}

bool cHybridViewerForm::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (auto *findings = dynamic_cast<sFindings *>(&action))
        Build(*findings);
    else if (action.kind == kPressed && std::ranges::count(views_, &origin, &sView::button) > 0)
        SwitchTo(origin);
    else
        return cChildElement::HandleAction(origin, action);
    return true;
}

bool cHybridViewerForm::KeyDown(int key, platform::sModifiers held)
{
    if (key != platform::kKeyEscape)
        return cChildElement::KeyDown(key, held);
    if (hex_ && hex_->IsBusy())
        return hex_->KeyDown(key, held);
    EndModal(1);
    return true;
}

void cHybridViewerForm::OnPaint(cCanvas &canvas)
{
    cChildElement::OnPaint(canvas);
    canvas.SelectFont(GetWizardSmallFont());
    canvas.SetTextColours(palette::kAccent);
    canvas.DrawTextInBox(sRect::At({}, GetSize()), GetText(), eAlign::Centre);
}

} // namespace tessaro
