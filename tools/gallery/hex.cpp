// The hex viewer with every option on, over a sample or over what was named on the command line.

#include "base/text/format.h"
#include "fs/core/object_handle.h"
#include "gallery/page.h"
#include "gui/controls/buttons/button_child.h"
#include "gui/forms/custom_form.h"
#include "io/images/open_source.h"
#include "storage/part_record.h"
#include "viewers/hex/hex_view_control.h"

namespace tessaro::gallery {
namespace {

std::unique_ptr<cBaseIO> storage;

std::unique_ptr<cRawGridDataProvider> MakeSource()
{
    if (std::unique_ptr<cBaseIO> view = storage ? storage->Clone() : nullptr)
        return std::make_unique<cRawIOGridDataProvider>(std::move(view));
    std::vector<uint8_t> bytes(0x10000);
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = uint8_t(i + i / 256);
    auto sample = std::make_unique<cRawVFSGridDataProvider>();
    sample->AttachHandle(std::make_unique<cStoredObjectHandle>(std::move(bytes)));
    return sample;
}

class cHexPage : public cChildElement {
public:
    cHexPage()
        : viewer_(AddAnchoredChild(
              std::make_unique<cHexViewROCtl>(
                  sHexViewOptions{.showModifyCommand = true, .showGoToParent = true, .showGoToResult = true}),
              {0, 0, -1, -33})),
          segments_(AddAnchoredChild(
              std::make_unique<cButtonChild>(Say(u"Show segments", u"Показать сегменты")), {0, -25, 140, 24}))
    {
        segments_.SetCaptionAlignment(eAlign::Centre);
        if (storage) {
            record_ = sPartRecord(*storage, 0, uint64_t(storage->GetBlockCount()));
            viewer_.SetSourcePartition(&record_);
        }
        viewer_.SetDataSource(MakeSource());
    }

private:
    // As if a file began in the second half of the data, had a hole, and ended near the start.
    void ShowSegments()
    {
        const int64_t size = viewer_.GetGrid().GetDataSize();
        const int64_t piece = std::min<int64_t>(size / 8, 0x100);
        viewer_.ShowSegments({{0, {size / 2, piece}}, {piece, {-1, piece}}, {2 * piece, {piece, piece}}},
                             std::make_shared<cSegmentListObject>());
    }

    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        if (&origin == &segments_ && action.kind == kPressed)
            ShowSegments();
        else if (&origin == &viewer_ && action.kind > cHexViewROCtl::kSearchEnded)
            cCustomForm::ShowInformation(
                *this,
                FormatWideText(Say(u"The host got action %d.", u"Окно получило действие %d."), action.kind));
        else
            return cChildElement::HandleAction(origin, action);
        return true;
    }

    sPartRecord record_;
    cHexViewROCtl &viewer_;
    cButtonChild &segments_;
};

} // namespace

bool OpenHexSource(const std::string &path)
{
    storage = OpenSource(path);
    return storage != nullptr;
}

std::unique_ptr<cChildElement> MakeHexPage() { return std::make_unique<cHexPage>(); }

} // namespace tessaro::gallery
