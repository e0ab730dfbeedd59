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
}

void cNVWCopyChild::Layout()
{
    const int below = GetMeter().IsVisible() ? 45 : 0;
    GetList().SetPlace({0, 0, -1, -below - 36});
    GetStatus().SetPlace({0, -below - 21, -1, 20});
    GetMeter().SetPlace({10, -36, -11, GetMeter().GetWantedHeight(GetWidth())});
}

bool cNVWCopyChild::StartCopy(const sCopyDataset &dataset, std::u16string_view targetFolder,
                              sCopySeries &series)
{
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
