/*
 * Checks that a cancelled collection stays silent while the one started after it reports its end
 * once, with its own count. The source holds a collection until the signal, so the test decides
 * when it ends. The listener is the parent of the collector and counts the action as it passes up.
 */
#include "app/steps/common/copy_enumerator.h"
#include "support/app/wizard_fixture.h"

namespace tessaro {
namespace {

// Has one file when it is let go.
struct cHeldSource : cCopySelectionSource {
    void Collect(cCopySelectionList & /*list*/, sCopySelectionSummary &summary) override
    {
        summary.fileCount += release.Wait();
    }
    cSignal release;
};

struct cListener : cChildElement {
    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        heard += action.kind == cNVWCopyEnumeratorChild::kCollected;
        return cChildElement::HandleAction(origin, action);
    }
    int heard = 0;
};

TEST_F(Wizard, CollectingTellsOfItsEndUnlessItWasCancelled)
{
    refreshesAtStart = false;
    cHeldSource source;
    // The 7 is left over from before. An end value of 8 would show that it was added to, not
    // replaced.
    sCopySelectionSummary summary{.fileCount = 7, .byType = {}};
    cCopySelectionList list;
    Run([&] {
        WaitForStep(eStep::Disk);
        cListener *listener = nullptr;
        cNVWCopyEnumeratorChild *collector = nullptr;
        Call([&] {
            GetForm().GetStep(eStep::Disk).Hide();
            listener = &GetForm().AddAnchoredChild(std::make_unique<cListener>(), {0, 0, -1, -1});
            collector = &listener->AddChild(std::make_unique<cNVWCopyEnumeratorChild>());
            EXPECT_TRUE(collector->StartEnumeration(source, summary, list));
            // Cancel makes room for a new start at once, while the third start meets a running
            // collection and is refused.
            collector->Cancel();
            EXPECT_TRUE(collector->StartEnumeration(source, summary, list));
            EXPECT_FALSE(collector->StartEnumeration(source, summary, list));
        });
        EXPECT_TRUE(Eventually([&] { return ColourAt(*collector, {75, 25}) == 0xBBECB5; }));
        // The second collection is still held here, so anything heard would come from the
        // cancelled one.
        EXPECT_EQ(Call([&] { return listener->heard; }), 0);
        source.release.Signal();
        WaitFor([&] { return listener->heard == 1 && !collector->IsBusy(); });
        EXPECT_EQ(summary.fileCount, 1u);
    });
}

} // namespace
} // namespace tessaro
