// The wizard with a few files to save and a folder to save them in. Its first step stays idle.

#pragma once

#include "base/settings/keys.h"
#include "base/text/utf8.h"
#include "gui/controls/buttons/button_child.h"
#include "gui/controls/fields/edit_child.h"
#include "gui/forms/navigation_child.h"
#include "gui/language/language.h"
#include "io/devices/win_hd_io.h"
#include "support/app/wizard_fixture.h"
#include "support/fs/fake_vfs.h"
#include "support/memory_io.h"
#include "support/temporary_folder.h"

#include <map>
#include <sched.h>
#include <sys/mount.h>

namespace tessaro {

// A file whose name begins with "slow" opens only when the test lets it; a stop of the copy ends the wait.
class cGatedVFS : public cFakeVFS {
public:
    cGatedVFS() { Mount(record); }

    std::unique_ptr<cVFS> Clone() const override { return nullptr; } // the copy makes do with this one
    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override
    {
        if (object.name.starts_with(u"slow") && !gate.Wait())
            return nullptr;
        return cFakeVFS::OpenObject(object);
    }
    cFSObject Root() { return *GetObjectById(kRootId); }

    // From now on it seems to lie on the disk that holds the path. False when no disk does.
    bool PretendToLieUnder(const std::string &path)
    {
        const platform::sPlaceOnDrives place = platform::MachineDrives().PlaceOf(path);
        disk_.Become(place.ranges.empty() ? 0 : place.ranges[0].drive);
        record = sPartRecord(disk_, 0, uint64_t(disk_.GetBlockCount()));
        return !place.ranges.empty();
    }

    cMemoryIO memory{std::vector<uint8_t>(1 << 20)};
    sPartRecord record{memory, 0, 2048};
    cSignal gate;

private:
    struct sDisk : cWinHDIO {
        void Become(int number) { number_ = cNumberedDeviceResource(number); }
        int64_t GetBlockCount() const override { return int64_t{1} << 40; }
    } disk_;
};

class CopyStage : public Wizard {
protected:
    using cFiles = std::map<std::string, std::string>;

    CopyStage()
    {
        refreshesAtStart = false;
        std::filesystem::create_directory(target);
    }
    void SetUp() override { SkipWhereNothingIsOnDisk(); }

    // Nobody else sees what this process mounts from now on. False without the right to; for the main thread.
    static bool GetOwnMounts()
    {
        return unshare(CLONE_NEWNS) == 0 && mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
    }

    // A dialog that opens before the main window has got the keys would lose them to it.
    void Run(const std::function<void()> &person)
    {
        Wizard::Run([&] {
            Settle();
            person();
        });
    }

    // By their paths below the folder.
    static cFiles FilesIn(const std::string &path)
    {
        cFiles found;
        for (const auto &entry : std::filesystem::recursive_directory_iterator(path))
            if (entry.is_regular_file())
                found[entry.path().lexically_relative(path)] = ContentOf(entry.path());
        return found;
    }
    // Of a file in UTF-16, behind its byte-order mark.
    static std::string TextIn(const std::string &path)
    {
        const std::string bytes = ContentOf(path);
        std::u16string text(bytes.size() / 2, 0);
        std::copy_n(bytes.data(), 2 * text.size(), reinterpret_cast<char *>(text.data()));
        return text.starts_with(u'\uFEFF') ? WideToHostText(text.substr(1)) : "no text";
    }

    void ClickOn(std::u16string_view caption, cHere here = cHere::current())
    {
        Click(Find<cGenButtonChild>(caption, here), {}, here);
    }
    // Until the chooser of files that opens has listed its folder.
    void WaitForChooser(cHere here = cHere::current())
    {
        Find(u"File name", here);
        const cNavigationChild &bar = Find<cNavigationChild>({}, here);
        WaitFor([&] { return bar.GetState() == cNavigationChild::eState::Idle; }, here);
    }
    // Into the first field of the window in front.
    void Enter(const std::string &text, cHere here = cHere::current())
    {
        cEditChild &edit = Find<cEditChild>({}, here);
        WaitFor(
            [&] {
                edit.RequestFocus();
                return edit.HasFocus();
            },
            here);
        Call([&] { edit.SetText(HostToWideText(text)); });
    }
    void ChooseFile(const std::string &path, cHere here = cHere::current())
    {
        WaitForChooser(here);
        Enter(path, here);
        Press("RTRN", here);
    }
    void ChooseFolder(const std::string &path, cHere here = cHere::current())
    {
        Find<cButtonChild>(u"New folder", here);
        const cElementRef chooser = Call([&] { return cElementRef(&GetFront()); });
        Enter(path, here);
        // The first Enter shows the folder, and one that comes after that has happened selects it.
        WaitFor([&] { return !chooser || !chooser->KeyDown(platform::kKeyEnter, {}); }, here);
    }
    void WaitUntilClosed(cHere here = cHere::current())
    {
        WaitFor([&] { return &GetFront() == &GetForm(); }, here);
    }

    // Runs the person once in each language; the text is the ending for the names of screenshots.
    void InBothLanguages(const std::function<void(const std::string &)> &person)
    {
        for (const int language : {kEnglish, kRussian}) {
            GetSettings().SetUInt16(settings::kLanguage, uint16_t(language));
            Run([&] { person(language == kEnglish ? "-en" : "-ru"); });
        }
    }
    static std::u16string_view TextOf(std::string_view section, int number)
    {
        return FindLangSection(section)->GetString(number);
    }

    cGatedVFS files;
    const cTemporaryFolder folder{std::filesystem::path(GetHome()).parent_path()};
    const std::string target = folder / "target";
};

} // namespace tessaro
