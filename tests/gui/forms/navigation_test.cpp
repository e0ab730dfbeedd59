#include "gui/forms/navigation_child.h"

#include "base/text/utf8.h"
#include "gui/forms/form_stage.h"
#include "gui/language/language.h"

#include <algorithm>

namespace tessaro {
namespace {

using eState = cNavigationChild::eState;

// "/dead" never answers, and "/locked" cannot be listed.
class cServer : public cNavigationProvider {
public:
    ~cServer() override { Stop(); }
    bool IsNavigable(std::u16string_view path) const override { return path != u"/missing"; }

    std::atomic<int> failures = 0;

private:
    void OnListed(int result) override { failures += result; }
    std::shared_ptr<const cFolderListing> ListFolder(const _guardchar<char16_t> &path) override
    {
        if (path == u"/dead")
            cSignal().Wait();
        return path == u"/dead" || path == u"/locked" ? nullptr : std::make_shared<cFolderListing>();
    }
};

class cOwner : public cChildElement {
public:
    cNavigationChild &bar = AddAnchoredChild(std::make_unique<cNavigationChild>(), {0, 0, -1, 22});
    cServer server;
    sListingResult last;
    bool endsBusy = true;

private:
    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        const auto *set = dynamic_cast<cNavigationChild::cNaviSetPathAction *>(&action);
        if (!set)
            return cChildElement::HandleAction(origin, action);
        last = set->result;
        return !endsBusy || bar.PostDirectAction(std::make_shared<cChildAction>(cNavigationChild::kEndBusy));
    }
};

class ThreadsNavigation : public FormStage {
protected:
    bool RestsAt(std::u16string_view path) const
    {
        return bar.GetState() == eState::Idle && bar.GetPath() == path;
    }

    cOwner &owner = stage.AddAnchoredChild(std::make_unique<cOwner>(), {0, 0, -1, -1});
    cNavigationChild &bar = owner.bar;
};

TEST_F(ThreadsNavigation, GoesBackWhenAListingFailsOrIsStopped)
{
    bar.SetProvider(&owner.server);
    Run([&] {
        Call([&] { EXPECT_TRUE(!bar.NavigateTo(u"/missing") && bar.NavigateTo(u"/home/anna")); });
        ClickOn(u"home");
        Until([&] { return RestsAt(u"/home") && owner.last.nameToSelect == u"anna"; });
        Call([&] { EXPECT_TRUE(bar.NavigateTo(u"/locked")); });
        Until([&] { return RestsAt(u"/home") && owner.last.path == u"/locked"; });
        Until([&] { return owner.server.failures == 1; });

        const uint32_t rest = ColourAt({250, 11});
        Call([&] { EXPECT_TRUE(bar.NavigateTo(u"/dead") && !bar.NavigateTo(u"/home")); });
        EXPECT_TRUE(Eventually([&] { return ColourAt({250, 11}) != rest; })); // the progress bar
        ClickOn(u"Stop");
        Until([&] { return RestsAt(u"/home") && owner.last.wasStopped; });
        Call([&] { bar.NavigateTo(u"/dead"); }); // and the window closes all the same
    });
}

TEST_F(ThreadsNavigation, SaysWhenThereIsNoFolderWithATypedPath)
{
    bar.SetProvider(&owner.server);
    Run([&] {
        for (const char *path : {"/locked", "/missing"}) {
            Call([&] { bar.FocusNextTabStop(true); });
            screen.Type("SPCE");
            Until([&] { return bar.GetState() == eState::Editing; });
            Write(path);
            screen.Type("RTRN");
            Until([&] { return Front() && Front() != &stage; });
            Until([&] { return Find(u"Folder not found.") != nullptr; });
            screen.Type("RTRN");
            Until([&] { return Front() == &stage; });
        }
    });
}

TEST_F(ThreadsNavigation, LeavesTheListingToItsOwnerWithoutAProvider)
{
    owner.endsBusy = false;
    Run([&] {
        Call([&] { EXPECT_TRUE(bar.NavigateTo(u"/a")); });
        Until([&] { return owner.last.path == u"/a"; });
        ClickOn(u"Stop");
        EXPECT_NE(TakeActions().find("10"), std::string::npos);
    });
}

TEST(HostPaths, LeadWhereTheyAreTypedTo)
{
    const std::u16string_view cases[][3] = {
        {u"a", u"/x", u"/x/a"},        {u"/a//b/", u"/x", u"/a/b"}, {u"../../../a/.", u"/x/y", u"/a"},
        {u"\"/a\\b\" ", u"", u"/a/b"}, {u"./a", u"", u""},          {u"a", u"/", u"/a"},
    };
    for (const auto &[text, folder, path] : cases)
        EXPECT_EQ(ResolveTypedPath(text, folder), path);
}

TEST(HostPaths, PlacesAreNamedInTheLanguageOfTheInterface)
{
    CreateModuleLanguages();
    for (const auto &[language, name] : {std::pair(kRussian, u"Диск"), {kEnglish, u"disk /"}}) {
        SwitchUiLanguage(language);
        const cFolderListing places = ListPlaces();
        const auto root = std::ranges::find(places.GetEntries(), u"/", &sFolderEntry::name);
        ASSERT_NE(root, places.GetEntries().end());
        EXPECT_NE(root->displayText.find(name), root->displayText.npos) << WideToHostText(root->displayText);
    }
}

} // namespace
} // namespace tessaro
