/*
 * Saves one small file through the dialogs and checks both the answer of SaveSingleFile and what
 * then lies in the target folder. Save posts the call, plays the part of the person while the
 * dialogs are open, and waits for the result. The cases go from names and replacing to sources
 * that are damaged, protected or stuck.
 */
#include "app/steps/common/save_single_file.h"

#include "io/images/open_source.h"
#include "support/app/copy_stage.h"

namespace tessaro {
namespace {

class SingleFile : public CopyStage {
protected:
    // Answers what the saving does, which the person brings to its end.
    bool Save(const cFSObject &file, const std::function<void()> &person)
    {
        // Stays empty until the saving returns. It has to be posted, because it does not return
        // before person has answered its dialogs.
        std::optional<bool> isSaved;
        Post([&] { isSaved = SaveSingleFile(GetForm(), &file); });
        person();
        WaitFor([&] { return isSaved.has_value(); });
        return *isSaved;
    }

    // The data is found by the id, so a copy of this object with another name still saves "Dear
    // Sir".
    const cFSObject letter = *files.GetObjectById(files.Add(u"letter.txt", "Dear Sir").object.id);
    const std::string path = target + "/letter.txt";
};

TEST_F(SingleFile, ReplacesAFileOnlyAfterAYesAndOpensWhereItWasLast)
{
    WriteContent(path, "old");
    cFSObject hostile = letter;
    hostile.name = u"../letter.txt";
    Run([&] {
        EXPECT_FALSE(Save(letter, [&] {
            ChooseFile(path);
            Answer(u"Replace it?", u"No");
        }));
        EXPECT_EQ(ContentOf(path), "old");
        EXPECT_TRUE(Save(letter, [&] {
            ChooseFile(path);
            Answer(u"Replace it?", u"Yes");
        }));
        // No folder is chosen this time, so the chooser has to open in the one that was used last.
        EXPECT_TRUE(Save(hostile, [&] {
            WaitForChooser();
            ClickOn(u"Save");
        }));
    });
    EXPECT_EQ(ContentOf(path), "Dear Sir");
    // The second file is the one named "../letter.txt": it stayed in the folder under some other
    // name and did not climb out of it.
    EXPECT_EQ(FilesIn(target).size(), 2u);
}

// What is typed there loses its quotes, leads into a folder by '\', and is a pattern with '*' or '?'.
TEST_F(SingleFile, IsSavedUnderTheNameThatItHad)
{
    // The tests below press Save without choosing a folder, so the chooser has to begin at this
    // setting.
    GetSettings().SetString(settings::kCopyTarget, HostToWideText(target));
    const char16_t *names[] = {u"Who?.txt", u"a\\b*.txt", u"\"quoted\" "};
    Run([&] {
        for (const char16_t *name : names) {
            cFSObject file = letter;
            file.name = name;
            EXPECT_TRUE(Save(file, [&] {
                WaitForChooser();
                ClickOn(u"Save");
            }));
        }
    });
    EXPECT_EQ(FilesIn(target),
              (cFiles{{"Who?.txt", "Dear Sir"}, {"a\\b*.txt", "Dear Sir"}, {"\"quoted\" ", "Dear Sir"}}));
}

TEST_F(SingleFile, NeverReplacesTheImageThatIsRead)
{
    const std::string image(4096, 'x');
    WriteContent(folder / "card.img", image);
    // A hard link is a second name for the same file, so comparing the paths would not show that
    // this is the image.
    std::filesystem::create_hard_link(folder / "card.img", path);
    const std::unique_ptr<cBaseIO> source = OpenSource(folder / "card.img");
    files.record = sPartRecord(*source, 0, 8);
    Run([&] {
        EXPECT_FALSE(Save(letter, [&] {
            ChooseFile(path);
            Answer(u"the disk image that you are recovering", u"O");
        }));
    });
    EXPECT_EQ(ContentOf(path), image);
}

TEST_F(SingleFile, AsksBeforeItWritesToTheSourceDisk)
{
    if (!files.PretendToLieUnder(target))
        GTEST_SKIP() << "temporary files lie on no disk";
    Run([&] {
        EXPECT_FALSE(Save(letter, [&] {
            ChooseFile(path);
            Answer(u"REALLY", u"No");
        }));
    });
    EXPECT_EQ(FilesIn(target), cFiles());
}

TEST_F(SingleFile, KeepsWhatCanBeReadAndSaysThatItIsNotAll)
{
    files.Entry(letter.id).readableBytes = 0;
    Run([&] {
        EXPECT_FALSE(Save(letter, [&] {
            ChooseFile(path);
            Find(u"Finished.");
            ClickOn(u"Close");
        }));
    });
    // The mark is cut to the size of the file: "Dear Sir" has 8 bytes, and so has "*BadData".
    EXPECT_EQ(ContentOf(path), "*BadData");
}

TEST_F(SingleFile, LetsThePersonCloseTheWizardWhenAReadNeverReturns)
{
    struct : cGatedVFS {
        std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &) override
        {
            // Atomic, because the test waits for it while another thread sits in this call.
            isStuck = true;
            std::this_thread::sleep_for(std::chrono::hours(1));
            return nullptr;
        }
        std::atomic<bool> isStuck = false;
    } dead;
    const cFSObject file = *dead.GetObjectById(dead.Add(u"letter.txt", "Dear Sir").object.id);
    RunIntoExitDeadline([&] {
        Settle();
        Post([&] { SaveSingleFile(GetForm(), &file); });
        ChooseFile(path);
        WaitFor([&] { return dead.isStuck.load(); });
        // Used for comparison only, as the dialog may be gone by then.
        const cChildElement *dialog = Call([&] { return &GetFront(); });
        WaitFor([&] { // Escape, again and again
            if (&GetFront() == dialog)
                Post([&] {
                    // Looked at again when its turn comes: the dialog may have closed since the
                    // posting, and Escape would then hit the question that followed it.
                    if (&GetFront() == dialog)
                        GetFront().KeyDown(platform::kKeyEscape, {});
                });
            return &GetFront() != dialog;
        });
        Find(u"does not answer");
        ClickOn(u"Yes");
    });
}

} // namespace
} // namespace tessaro
