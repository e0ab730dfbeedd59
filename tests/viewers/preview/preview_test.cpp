/*
 * Tests the preview pane of a selected file and the viewer opened from it, on a fake file system
 * whose disk can be made to hang. A test holds the mutex of a gate, and an open or a read that
 * arrives there is counted and then blocks until the mutex is free. That makes it possible to
 * check that selecting another file or closing the viewer does not wait for the disk, and how
 * often it was asked. Other tests compare captions, icons and pixel colours with what a file's
 * name, size and content call for.
 */
#include "gui/controls/fields/combo_box_child.h"
#include "gui/controls/labels/static_element.h"
#include "gui/look/wizard_buttons.h"
#include "support/fs/fake_vfs.h"
#include "support/memory_io.h"
#include "support/pictures.h"
#include "viewers/hex/hex_view_control.h"
#include "viewers/picture/viewer_sheet_child.h"
#include "viewers/preview/ctx_preview_window.h"
#include "viewers/preview/hybrid_viewer_form.h"
#include "viewers/preview/text_page.h"
#include "viewers/text/text_viewer.h"
#include "viewers/viewer_stage.h"

namespace tessaro {
namespace {

// Opens nothing while the test holds it up, as a disk that hangs. The file "slow" opens, and hangs when read.
class cHangingVFS : public cFakeVFS {
public:
    struct sGate {
        std::mutex mutex;
        std::atomic<int> arrived = 0;

        void Pass()
        {
            // Counted before the lock is tried, so a test that holds the mutex can see that
            // somebody is waiting.
            ++arrived;
            const std::lock_guard lock(mutex);
        }
    };
    struct sSlowHandle : cStoredObjectHandle {
        explicit sSlowHandle(std::shared_ptr<sGate> itsGate)
            : cStoredObjectHandle(std::vector<uint8_t>(100)), gate(std::move(itsGate))
        {
        }
        size_t ReadAt(uint64_t, std::span<uint8_t>) override
        {
            gate->Pass();
            return 0;
        }
        // Shared, so that a read still blocked keeps its gate alive after the test has put a new
        // one into the file system.
        std::shared_ptr<sGate> gate;
    };

    // The copy shares the gate set at this moment. A gate put into the original later does not
    // reach it, so earlier clones go on hanging while new ones pass.
    std::unique_ptr<cVFS> Clone() const override { return std::make_unique<cHangingVFS>(*this); }
    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override
    {
        // Opens without touching the gate; the first arrival of this file is counted when it is
        // read.
        if (object.name == u"slow")
            return std::make_unique<sSlowHandle>(gate);
        gate->Pass();
        // A null handle stands for a file that cannot be opened. It is returned after the gate, so
        // this open is counted as well.
        return object.name == u"locked" ? nullptr : cFakeVFS::OpenObject(object);
    }

    std::shared_ptr<sGate> gate = std::make_shared<sGate>();
};

class Preview : public ViewerStage {
protected:
    Preview() { files.Mount(partition); }

    cFSObject File(std::u16string_view name, const std::string &bytes)
    {
        cFSObject object = files.Add(name, bytes).object;
        // Ties the object to the file system with the gate, through which its content is then
        // opened.
        object.fileSystem = &files;
        return object;
    }
    void Select(const cFSObject &object)
    {
        Call([&] { preview.SetObject(&object); });
    }
    bool HasIcon(eArt icon)
    {
        return Ask([&] { return preview.GetPicture() == GetArtwork(icon); });
    }
    bool Shows(const std::string &colours)
    {
        return Eventually([&] {
            // The points lie 10 pixels left and right of x = 200, so the letters name the left and
            // the right half of the picture.
            return std::string{ColourLetter(ColourAt({190, 110})), ColourLetter(ColourAt({210, 110}))} ==
                   colours;
        });
    }
    void Press(size_t button)
    {
        Call([&] { FindAll<cBottomCircButton>(preview).at(button)->PostAction(); });
    }
    cHybridViewerForm &View(const cFSObject &object)
    {
        Select(object);
        // Button 0 opens the viewer. It exists only for a file whose size is not 0, so a test must
        // not view an object of size 0.
        Press(0);
        return *Await<cHybridViewerForm>();
    }
    void CloseViewer()
    {
        screen.Press("ESC");
        // The viewer counts as closed when the preview can be found again; the next selection
        // relies on that.
        Await<cCtxPreviewWindow>();
    }

    cMemoryIO disk{std::vector<uint8_t>(512)};
    sPartRecord partition{disk, 0, 1};
    cHangingVFS files;
    cCtxPreviewWindow &preview =
        stage.AddAnchoredChild(std::make_unique<cCtxPreviewWindow>(), {0, 0, -1, 400});
};

TEST_F(Preview, DescribesTheFile)
{
    // The sizes stand at the limits between units. The value (3 << 29) - 1 is one byte short of
    // 1.5 GB and must read 1.4, so the decimal is cut off and not rounded up.
    const std::pair<uint64_t, const char16_t *> sizes[] = {{1023, u"1023 bytes"},      {1024, u"1 KB"},
                                                           {1 << 20, u"1 MB"},         {1 << 30, u"1.0 GB"},
                                                           {(3 << 29) - 1, u"1.4 GB"}, {0, u"0 bytes"}};
    cFSObject file = File(u"a.zip", "PK");
    file.modified = kNoTime;
    Run([&] {
        for (const auto &[size, text] : sizes) {
            file.size = size;
            Select(file);
            EXPECT_EQ(TextsOf<cStaticElement>(),
                      std::u16string(u"a.zip|Archive|Modified: -|Size: ") + text + u'|');
            EXPECT_EQ(TextsOf<cBottomCircButton>().empty(), size == 0);
        }
        EXPECT_TRUE(HasIcon(eArt::PreviewArchive));
        // The loop ended with size 0, which leaves no buttons to press, so the file gets a size
        // again first.
        file.size = 2;
        Select(file);
        Press(1);
        EXPECT_TRUE(TakeActions().ends_with("7"));

        Call([&] { preview.SetObject(nullptr); });
        EXPECT_EQ(TextsOf<cStaticElement>() + TextsOf<cBottomCircButton>(), u"");
        EXPECT_TRUE(HasIcon(eArt::PreviewNothing));
    });
}

TEST_F(Preview, KeepsItsButtonsInReachOnALowScreen)
{
    const cFSObject file = File(u"a.zip", "PK");
    Run([&] {
        Select(file);
        // The fixture gives the pane a height of 400; with 300 it must lay itself out anew and
        // keep the lower edge of its buttons within that.
        Call([&] { preview.SetPlace({0, 0, -1, 300}); });
        EXPECT_TRUE(Ask([&] {
            return std::ranges::all_of(FindAll<cBottomCircButton>(preview),
                                       [](const auto *button) { return button->GetRect().bottom <= 300; });
        }));
    });
}

TEST_F(Preview, NeitherWaitsForTheDiskNorShowsAnEarlierFile)
{
    const cFSObject first = File(u"first.png", PictureFile("a.png"));
    const cFSObject second = File(u"second.png", PictureFile("bits.bmp"));
    Run([&] {
        // Held from before the first selection, so the preview of the first file gets stuck in the
        // gate.
        std::unique_lock hang(files.gate->mutex);
        Select(first);
        EXPECT_TRUE(Eventually([&] { return files.gate->arrived == 1; }));
        Call([&] {
            // Set within one call while the disk hangs. Only the last choice may be opened, which
            // leaves the count at 2: the stuck first open and the final one.
            for (const cFSObject *object : {&second, &first, &second})
                preview.SetObject(object);
        });
        hang.unlock();
        EXPECT_TRUE(Shows("KW"));
        EXPECT_EQ(files.gate->arrived, 2);
        // The earlier file was passed over, not lost: chosen again, it is read and shown.
        Select(first);
        EXPECT_TRUE(Shows("RG"));
    });
}

TEST_F(Preview, AFileOfNoKnownKindShowsItsBeginning)
{
    EXPECT_EQ(ReadTextOfPage(*StreamOf("\xD0\xB4\xD0\xB0")), u"да");
    // Bytes that are not valid UTF-8 are read one character each, with a dot for the control
    // character. A line holds 16 characters, here 2 and 14 letters, and the other two letters go
    // to the next.
    EXPECT_EQ(ReadTextOfPage(*StreamOf("\x01\x8A" + std::string(16, 'a'))), u".Šaaaaaaaaaaaaaa\naa");
    // Ten lines of 16 letters with a line break after each make 170; the rest of the 600 is
    // dropped.
    EXPECT_EQ(ReadTextOfPage(*StreamOf(std::string(600, 'a'))).size(), 170u);
    const cFSObject file = File(u"notes", "Dear Sir");
    Run([&] {
        Select(file);
        EXPECT_TRUE(Until([&] { return *preview.GetPicture() == BuildTextPage(u"Dear Sir"); }));
        // Makes sure that the comparison above can fail, as it would prove nothing if any text
        // gave the same picture.
        Call([&] { EXPECT_FALSE(*preview.GetPicture() == BuildTextPage(u"")); });
    });
}

TEST_F(Preview, TheViewerOffersTheViewsThatSuitTheFile)
{
    const cFSObject both = File(u"a.xpm", PictureFile("a.xpm"));
    const cFSObject photo = File(u"a.png", PictureFile("a.png"));
    const cFSObject text = File(u"a.txt", "Dear Sir");
    // The length is given because the text contains zero bytes: two for the mark and eight for
    // four letters. The literal is split after \xFE, since the D would otherwise be taken as a
    // further hex digit.
    const cFSObject wide = File(u"b.txt", std::string("\xFF\xFE"
                                                      "D\0e\0a\0r\0",
                                                      10));
    const cFSObject other = File(u"a.bin", "\1\2\3");
    Run([&] {
        View(photo);
        cViewerSheetChild *sheet = Await<cViewerSheetChild>();
        EXPECT_TRUE(Until([&] { return sheet->HasPicture(); }));
        EXPECT_EQ(TextsOf<cNVWSelButton>(), u"Picture|Hexadecimal mode|");
        CloseViewer();

        for (const cFSObject &object : {text, wide}) {
            View(object);
            cSiTextViewer *viewer = Await<cSiTextViewer>();
            EXPECT_EQ(TextsOf<cNVWSelButton>(), u"Text mode|Hexadecimal mode|");
            // The code page is in doubt only where nothing tells it.
            EXPECT_EQ(Ask([&] { return FindAll<cComboBoxChild>(*viewer).empty(); }),
                      object.name == wide.name);
            CloseViewer();
        }

        View(other);
        const cHexViewChild &bytes = Await<cHexViewROCtl>()->GetGrid();
        // The key below goes to the focused control, so the grid must have the focus first.
        EXPECT_TRUE(Until([&] { return bytes.IsOnFocusPath(); }));
        screen.Press("END");
        EXPECT_TRUE(Until([&] { return bytes.GetSource()->GetByte(bytes.GetCursor()) == 3; }));
        EXPECT_EQ(TextsOf<cNVWSelButton>(), u"Hexadecimal mode|");
        CloseViewer();

        cHybridViewerForm &form = View(both);
        Await<cViewerSheetChild>();
        const std::vector<cNVWSelButton *> buttons = Ask([&] { return FindAll<cNVWSelButton>(form); });
        ClickOn(*buttons.at(1));
        Await<cSiTextViewer>();
        // Switching removes the sheet and not just hides it, while the buttons stay the same
        // objects, so the pointers collected before the click can still be used.
        EXPECT_TRUE(
            Ask([&] { return FindAll<cViewerSheetChild>(form).empty() && !buttons[0]->IsToggled(); }));
        CloseViewer();
    });
}

TEST(Thumbnails, TellWhyThereIsNone)
{
    const std::pair<std::string, eThumbnail> answers[] = {
        {"", eThumbnail::NoData},
        {"z", eThumbnail::UnknownFormat},
        {PictureFile("a.png").substr(0, 40), eThumbnail::Failed},
        {PictureFile("a.gif"), eThumbnail::Done}};
    // Cut after 40 bytes, the PNG is still recognised by its beginning but cannot be decoded,
    // which is why it fails instead of being of unknown format.
    for (sPixels picture; const auto &[bytes, answer] : answers)
        EXPECT_EQ(RenderPictureThumbnail(StreamOf(bytes), picture), answer);
}

TEST_F(Preview, ShowsTheNextFileWhileAnEarlierOneHangs)
{
    const cFSObject objects[] = {File(u"shut", "x"), File(u"slow", "x")};
    const cFSObject picture = File(u"a.png", PictureFile("a.png"));
    Run([&] {
        for (const cFSObject &object : objects) {
            // Keeps the locked mutex alive when the gate in the file system is replaced below. It
            // is declared before the lock so that it is destroyed after it.
            const std::shared_ptr<cHangingVFS::sGate> gate = files.gate;
            const std::lock_guard hang(gate->mutex);
            Select(object);
            EXPECT_TRUE(Eventually([&] { return gate->arrived > 0; }));
            // The stuck request stays at the old gate, while the picture chosen next meets a new
            // one that nobody holds.
            files.gate = std::make_shared<cHangingVFS::sGate>();
            Select(picture);
            EXPECT_TRUE(Eventually([&] { return !HasIcon(eArt::PreviewImage); }));
            // The picture has been counted at the gate before, so the next round needs one that
            // starts from 0.
            files.gate = std::make_shared<cHangingVFS::sGate>();
        }
    });
}

TEST_F(Preview, TheViewerClosesWhileTheDiskHangs)
{
    const cFSObject objects[] = {File(u"shut", "x"), File(u"slow", "x")};
    Run([&] {
        for (const cFSObject &object : objects) {
            files.gate = std::make_shared<cHangingVFS::sGate>();
            const std::lock_guard hang(files.gate->mutex);
            View(object);
            EXPECT_TRUE(Eventually([&] { return files.gate->arrived == 2; })); // preview and viewer
            CloseViewer();
        }
    });
}

TEST_F(Preview, TheViewerSaysWhyItShowsNothing)
{
    cFSObject empty = File(u"empty", "");
    // The content is empty but the size says 1, because with size 0 the preview would offer no
    // button to open the viewer.
    empty.size = 1;
    const std::pair<cFSObject, const char16_t *> cases[] = {
        {empty, u"This file is empty"}, {File(u"locked", "x"), u"This file cannot be opened"}};
    Run([&] {
        Call([&] { EXPECT_FALSE(OpenHybridViewer(preview, nullptr)); });
        for (const auto &one : cases) {
            cHybridViewerForm &form = View(one.first);
            EXPECT_TRUE(Until([&] { return form.GetText() == one.second; }));
            EXPECT_EQ(TextsOf<cNVWSelButton>(), u"");
            CloseViewer();
        }
    });
}

} // namespace
} // namespace tessaro
