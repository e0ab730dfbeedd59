#include "app/steps/copying/copy_child.h"

#include "base/settings/keys.h"
#include "copyout/screens/copy_meter.h"
#include "fs/core/vfs.h"
#include "gui/controls/bars/tool_bar_child.h"
#include "gui/controls/labels/static_element.h"
#include "gui/core/application.h"
#include "gui/look/wizard_look.h"
#include "gui/views/simple_list_view_element.h"

namespace tessaro {

cNVWCopyChild::cNVWCopyChild()
{
    SetColours(palette::kBody, palette::kBody);
    GetToolBar().Hide();
    GetList().SetColours(palette::kText, palette::kBody, palette::kBody);
    GetList().SetFont(GetWizardTextFont());
    GetList().SetPictureGap(10);
    GetList().SetLineSpacing(3);
    GetStatus().SetTextColourValue(palette::kSoftText);
    GetStatus().SetFont(SetWizardLabelFont(false));
    GetStatus().SetPadding(10);
    GetStatus().SetTextMode(cStaticElement::eMode::Wrapped); // it may say what to do
}

void cNVWCopyChild::Layout()
{
    constexpr int kMargin = 10;
    constexpr int kBelowMeter = 18;
    constexpr int kStatusHeight = 44; // two lines
    const int meter = GetMeter().GetWantedHeight(GetWidth() - 2 * kMargin);
    const int below = GetMeter().IsVisible() ? meter + kBelowMeter + 9 : 0;
    GetList().SetPlace({0, 0, -1, -below - kStatusHeight - 16});
    GetStatus().SetPlace({0, -below - kStatusHeight - 1, -1, kStatusHeight});
    GetMeter().SetPlace({kMargin, -meter - kBelowMeter, -kMargin - 1, meter});
}

void cNVWCopyChild::Begin(const cCopySelectionList &datasets)
{
    uint64_t bytes = 0;
    for (const sCopyDataset &dataset : datasets)
        bytes += std::min(dataset.bytes, UINT64_MAX - bytes);
    GetMeter().Start(true);
    GetMeter().SetTotal(bytes);
    bytesBefore_ = 0;
}

bool cNVWCopyChild::StartCopy(const sCopyDataset &dataset, std::u16string_view targetFolder,
                              sCopySeries &series)
{
    GetMeter().SetBytesBefore(std::exchange(bytesBefore_, bytesBefore_ + dataset.bytes));
    const std::optional<cFSObject> root = dataset.fileSystem->GetObjectById(dataset.fileSystem->GetRootId());
    return root && StartTask({.sources = {*root},
                              .target = _guardchar<char16_t>(targetFolder),
                              .flags = copy_flag::kStreams | copy_flag::kTolerant,
                              .selection = dataset.filter.get(),
                              .series = &series},
                             true);
}

eSaveFailedAnswer cNVWCopyChild::AskSaveFailed(_guardchar<char16_t> &target, _guardchar<char16_t> &name,
                                               std::u16string_view relativePath, eCopyResult result)
{
    const bool isNotMade = result == eCopyResult::FileNotMade || result == eCopyResult::FolderNotMade;
    if (isNotMade && GetApplication()->GetConfig().GetFlag(settings::kCopySkipUncreatable))
        return eSaveFailedAnswer::Skip;

    struct sFailure {
        _guardchar<char16_t> target;
        _guardchar<char16_t> name;
        _guardchar<char16_t> path;
        eSaveFailedAnswer answer = eSaveFailedAnswer::Skip;
    };
    const auto failure = Ask(sFailure{target, name, _guardchar<char16_t>(relativePath)},
                             [this, result, before = target](sFailure &asked) {
                                 asked.answer = ShowSaveFailedDialog(*this, asked.target, asked.name,
                                                                     asked.path, result, GetTargetCheck());
                                 if (asked.target != before)
                                     asked.target = newPlace_(asked.target);
                             });
    if (!failure)
        return eSaveFailedAnswer::Skip;
    target = failure->target;
    name = failure->name;
    return failure->answer;
}

} // namespace tessaro
