#include "gui/core/window_maker.h"

#include "base/guards/guarded_call.h"
#include "gui/core/action_queue.h"
#include "gui/core/crash_record.h"
#include "gui/draw/artwork.h"
#include "gui/draw/fonts.h"

#include <algorithm>
#include <cstdio>

namespace tessaro {
namespace {

// As the person has set it, in eighths: then a picture of 24 units has as many pixels wherever it stands, and
// none of them is cut. But a form that does not fit on the screen is of no use to anybody, however large its
// letters are: there it is as large as a screen of 800 x 600 with a title above it has room for.
cScale ScaleFor(const platform::cDesktop &desktop)
{
    constexpr sSize kSmallestScreen{800, 640};
    constexpr int kStep = cScale::kUnitsPerInch / 8;
    const sSize area = desktop.WorkArea().Size();
    const int largest = std::min(cScale::kUnitsPerInch * area.width / kSmallestScreen.width,
                                 cScale::kUnitsPerInch * area.height / kSmallestScreen.height);
    const int dpi = std::min(desktop.Dpi(), largest);
    return cScale(std::min(dpi + kStep / 2, largest) / kStep * kStep);
}

} // namespace

std::unique_ptr<cWindowMaker> cWindowMaker::Make()
{
    const auto refuse = [](const char *reason) {
        std::fprintf(stderr, "Tessaro shows windows, and %s.\n", reason);
        return nullptr;
    };
    if (!CreateNormalFont())
        return refuse("no font is installed to write in them");
    std::unique_ptr<cWindowMaker> maker(new cWindowMaker);
    auto failure = platform::cDesktop::eFailure::NoDisplay;
    maker->desktop_ = platform::cDesktop::Open(*maker, &failure);
    if (failure == platform::cDesktop::eFailure::TooFewColours)
        return refuse("needs a display with 24 bits of colour for them");
    if (!maker->desktop_)
        return refuse("there is no display for them; \"engine\" recovers files without one");
    cCanvas::SetScale(ScaleFor(*maker->desktop_));
    cActionQueue::Get().Open();

    std::vector<platform::sPicture> icon;
    for (const eArt size :
         {eArt::Icon16, eArt::Icon24, eArt::Icon32, eArt::Icon48, eArt::Icon64, eArt::Icon128, eArt::Icon256})
        icon.push_back(*GetArtwork(size));
    maker->desktop_->SetIcon(icon);
    return maker;
}

cWindowMaker::~cWindowMaker()
{
    DestroyAllHolders();
    if (!desktop_)
        return;
    desktop_.reset();
    cActionQueue::Get().Close();
}

int cWindowMaker::RunMainWindow(std::u16string_view title, sSize size, std::unique_ptr<cChildElement> root,
                                bool isResizable)
{
    const std::unique_ptr<cWindowHolder> window = cWindowHolder::Open(
        *this, {.title = _guardchar<char16_t>(title), .size = size, .isResizable = isResizable},
        std::move(root));
    return window ? window->RunModal() : -1;
}

cWindowHolder *cWindowMaker::CreateHolder(std::u16string_view title, sSize size,
                                          std::unique_ptr<cChildElement> root, bool isResizable,
                                          cWindowHolder *owner, std::optional<sPoint> position)
{
    std::unique_ptr<cWindowHolder> window = cWindowHolder::Open(*this,
                                                                {.kind = platform::eWindowKind::TopLevel,
                                                                 .title = _guardchar<char16_t>(title),
                                                                 .owner = owner ? &owner->GetHost() : nullptr,
                                                                 .position = position,
                                                                 .size = size,
                                                                 .isResizable = isResizable},
                                                                std::move(root));
    if (!window)
        return nullptr;
    holders_.push_back(std::move(window));
    return holders_.back().get();
}

// Its elements may look for other windows while they go.
void cWindowMaker::DestroyHolder(cWindowHolder &holder)
{
    const auto found = std::ranges::find(holders_, &holder, &std::unique_ptr<cWindowHolder>::get);
    if (found == holders_.end())
        return;
    const std::unique_ptr<cWindowHolder> window = std::move(*found);
    holders_.erase(found);
}

void cWindowMaker::DestroyAllHolders()
{
    while (!holders_.empty())
        DestroyHolder(*holders_.back());
}

// The loop of any window serves them all. The oldest is run, because it has no owner that this would shut.
int cWindowMaker::RunMessageLoop()
{
    while (!holders_.empty()) {
        const cElementRef root(&holders_.front()->GetRoot());
        holders_.front()->RunModal();
        if (root)
            DestroyHolder(*root->GetWindow());
    }
    return 0;
}

cWindowHolder *cWindowMaker::GetActiveWindow() const
{
    cWindowHolder *window = lastActive_ ? lastActive_->GetWindow() : nullptr;
    return window && window->IsActive() ? window : nullptr;
}

void cWindowMaker::OnWoken() { cActionQueue::Get().Deliver(); }

void cWindowMaker::OnEnded() { cActionQueue::Get().Drop(); }

void cWindowMaker::OnException() noexcept
{
    AppendCrashRecord(ReportCaughtException(sCaughtException::kInCall));
}

} // namespace tessaro
