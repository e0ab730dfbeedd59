#include "app/steps/common/copy_enumerator.h"

#include "app/widgets/wizard_look.h"

namespace tessaro {
namespace {

constexpr int kTile = 50;
constexpr int kOldestTile = 14; // in ticks; older ones have faded away

// Age 1 is the picture itself.
cPicture Faded(cPicture tile, int age)
{
    const auto white = static_cast<uint32_t>((age - 1) * 255 / kOldestTile);
    for (uint32_t &pixel : tile.GetPixels())
        pixel = (pixel & 0xFF000000) | palette::Mixed(pixel, 0xFFFFFF, white);
    return tile;
}

} // namespace

cNVWCopyEnumeratorChild::cNVWCopyEnumeratorChild()
{
    SetBackColour(palette::kBody);
    SetMinSize(GetPictureSize());
    SetMaxSize(GetPictureSize());
}

sSize cNVWCopyEnumeratorChild::GetPictureSize()
{
    const sSize size = GetArtwork(eArt::CollectScene)->GetSize();
    return {size.width / kTile * kTile, size.height / kTile * kTile};
}

bool cNVWCopyEnumeratorChild::StartEnumeration(cCopySelectionSource &source, sCopySelectionSummary &summary,
                                               cCopySelectionList &list)
{
    if (isCollecting_)
        return false;
    list.clear();
    summary = {};
    source_ = &source;
    summary_ = &summary;
    list_ = &list;
    hasEnded_ = false;
    frame_ = -1;
    isCollecting_ = Start();
    if (isCollecting_) {
        ticker_.StartTicking(*this);
        Show();
    }
    return isCollecting_;
}

void cNVWCopyEnumeratorChild::Cancel()
{
    isCollecting_ = false;
    ticker_.Stop();
    Stop();
}

int cNVWCopyEnumeratorChild::Run()
{
    using std::chrono::milliseconds;
    const auto began = std::chrono::steady_clock::now();
    source_->Collect(*list_, *summary_);
    // A picture that only flashes would leave people wondering what they have missed.
    const auto taken = std::chrono::duration_cast<milliseconds>(std::chrono::steady_clock::now() - began);
    if (taken < milliseconds(1800))
        cSignal().WaitFor(milliseconds(2000) - taken);
    return 0;
}

void cNVWCopyEnumeratorChild::OnFinished(int /*result*/)
{
    hasEnded_ = true;
    PostActionKind(kCollected);
}

bool cNVWCopyEnumeratorChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (action.kind == kTick) {
        Change(frame_, frame_ + 1);
        return true;
    }
    if (action.kind != kCollected)
        return cChildElement::HandleAction(origin, action);
    if (!isCollecting_ || !hasEnded_) // of a run that was cancelled
        return true;
    Cancel();
    return false;
}

void cNVWCopyEnumeratorChild::OnPaint(cCanvas &canvas)
{
    PaintOwnBackground(canvas);
    const cPictureRef picture = GetArtwork(eArt::CollectScene);
    const int columns = picture->GetWidth() / kTile;
    const int tiles = columns * (picture->GetHeight() / kTile);
    for (int k = 0; k < tiles && k <= frame_; ++k) {
        const sRect tile = sRect::At({k % columns * kTile, k / columns * kTile}, {kTile, kTile});
        const int age = (frame_ - k) % tiles;
        if (age == 0)
            canvas.DrawRect(tile, 0xBBECB5, 0x357C2D);
        else if (age <= kOldestTile)
            canvas.DrawPictureBlended(tile.Corner(), Faded(picture->Cut(tile), age));
    }
}

} // namespace tessaro
