/*
 * Follows one selected picture through the preview beside the list, the full viewer and the dialog
 * for saving, and then selects a folder. ESC has to lead back to the explorer each time.
 */
#include "app/steps/explorer/explorer_fixture.h"
#include "gui/controls/labels/static_element.h"
#include "support/pictures.h"
#include "viewers/docs/help_window.h"
#include "viewers/picture/viewer_sheet_child.h"
#include "viewers/preview/ctx_preview_window.h"

namespace tessaro {
namespace {

TEST_F(Explorer, PreviewsViewsAndOffersToSaveTheSelectedFile)
{
    files->Add(u"folder/");
    files->Add(u"photo.jpg", PictureFile("a.jpg"));
    Explore([&] {
        WaitForRows({"folder", "photo.jpg"});
        ClickRow(1);
        cCtxPreviewWindow &preview = Find<cCtxPreviewWindow>();
        // The picture is loaded after the window appears, so its size is waited for.
        WaitFor([&] { return preview.GetPicture()->GetSize() == sSize{64, 48}; });

        Press("RTRN");
        cViewerSheetChild &sheet = Find<cViewerSheetChild>();
        WaitFor([&] { return sheet.HasPicture(); });
        Press("ESC");
        WaitForStep(eStep::Explorer);

        Click(Find<cBottomCircButton>(u"Save as"));
        Find<cEditChild>(u"photo.jpg");
        Press("ESC");
        WaitForStep(eStep::Explorer);

        // A folder has nothing to preview: another window takes the place.
        ClickRow(0);
        Find<cCtxHexpWindow>();
        EXPECT_FALSE(Shows<cCtxPreviewWindow>());
    });
}

} // namespace
} // namespace tessaro
