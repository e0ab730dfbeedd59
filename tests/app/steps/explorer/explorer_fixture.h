// The explorer of the real wizard, handed its file systems as the steps before it would.

#pragma once

#include "app/steps/explorer/explorer_tab.h"
#include "app/steps/explorer/file_list.h"
#include "app/steps/explorer/folder_tree.h"
#include "base/text/utf8.h"
#include "gui/controls/fields/edit_child.h"
#include "gui/views/header_child.h"
#include "scan/store/virtual_rfs.h"
#include "support/app/wizard_fixture.h"
#include "support/failing_io.h"
#include "support/fs/fake_vfs.h"

namespace tessaro {

using cNames = std::vector<std::string>;

// Tests fill the disk with AddResult and AddFile, then pass Explore a lambda that acts as the
// person. Helpers for the UI thread belong inside Call or WaitFor; those for the person are called
// straight from the lambda.
class Explorer : public Wizard {
protected:
    // Lists nothing while it is held, as a disk that takes its time.
    class cSlowVFS : public cFakeVFS {
    public:
        eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override
        {
            // Looks again every 2 ms, so it soon notices that the hold is over or that the job is
            // to stop. Even after a stop it goes on to the plain listing.
            while ((isHeld || folder.id == heldFolder) && !cJob::IsCurrentStopRequested())
                cSignal().WaitFor(std::chrono::milliseconds(2));
            return cFakeVFS::EnumerateFolder(folder, callback);
        }
        // Atomic, because a test may change it while a job reads it. heldFolder is not, so it has
        // to be set before Explore.
        std::atomic<bool> isHeld = false;
        uint64_t heldFolder = 0; // for good
    };

    Explorer()
    {
        refreshesAtStart = false;
        auto own = std::make_unique<cSlowVFS>();
        // Taken before the move, after which the area owns the file system and this pointer merely
        // borrows it.
        files = own.get();
        own->Mount(area);
        area.SetExtension(std::move(own));
    }

    // An empty result of a scan, whose root has the id 5.
    cVFSRSharedMemoryStorageV4 &AddResult(eFsType type, std::u16string name = {}, uint32_t quality = 0,
                                          const sPartRecord *scanned = nullptr)
    {
        sFoundFileSystem &result = results.emplace_back();
        const sPartRecord &range = scanned ? *scanned : area;
        // A record of its own over the same blocks, because the result's file system is attached
        // to it and the area already carries one.
        result.record = sPartRecord(*range.GetIO(), range.GetFirstBlock(), range.GetBlockCount());
        result.name = std::move(name);
        result.type = type;
        result.quality = quality;
        result.hasFileWithData = result.hasLostFiles = true;
        auto found = std::make_unique<cVirtualRFS>(type, 5);
        found->Mount(result.record);
        // The store belongs to the object on the heap, so the reference outlasts the move of the
        // pointer below.
        cVFSRSharedMemoryStorageV4 &store = found->GetStore();
        result.record.SetExtension(std::move(found));
        return store;
    }
    static void AddFile(cVFSRSharedMemoryStorageV4 &store, uint64_t id, uint64_t folder,
                        const cVRFSName &name, bool isLost = true, int64_t sector = 0, uint64_t size = 2048)
    {
        cExtentMap runs;
        // The file is a single run: sector 8 with the default size covers bytes 4096 to 6143.
        runs.AppendRun(sector * 512, size);
        store.PutFile(id, {folder, name, {1'600'000'000}}, runs);
        store.AddFlags(id, isLost ? vrfs_flag::kDeleted : 0);
    }

    void Explore(const std::function<void()> &person)
    {
        // Objects are linked here, so AddFile has to be called before Explore. The cast holds
        // because AddResult attaches a cVirtualRFS to each result.
        for (const sFoundFileSystem &result : results)
            static_cast<cVirtualRFS *>(result.record.Find<cVFS>())->GetStore().LinkObjectsIntoTree(nullptr);
        Run([&] {
            WaitForStep(eStep::Disk);
            Call([&] {
                GetForm().OpenPartition(area, true);
                if (!results.empty())
                    Tab().ShowResults(results, area);
                tree = FindBelow<cNVWExTree>(Tab());
                list = FindBelow<cNVWFileListView>(Tab());
            });
            WaitUntilIdle();
            person();
        });
    }

    // --- For the UI thread

    cNVWExplorerTab &Tab() const
    {
        return static_cast<cNVWExplorerTab &>(GetForm().GetStep(eStep::Explorer));
    }
    cNames Column(int column = cNVWFileListView::kNameColumn, bool onlyTicked = false) const
    {
        cNames texts;
        // Goes by position and looks up the item there, so the texts come in the order shown.
        for (int position = 0; position < list->GetItemCount(); ++position) {
            if (const int item = list->GetItemAt(position); !onlyTicked || list->IsItemChecked(item))
                texts.push_back(WideToHostText(list->GetCellText(item, column)));
        }
        return texts;
    }
    cNames Roots() const
    {
        cNames labels;
        for (auto *item = tree->GetFirstItem(); item; item = tree->GetNextSibling(item))
            labels.push_back(WideToHostText(item->text));
        return labels;
    }

    // --- For the person

    void WaitUntilIdle(cHere here = cHere::current())
    {
        // The first Settle lets pending input start its work, or IsBusy could be false too early;
        // the last lets the outcome reach the controls.
        Settle(here);
        WaitFor([&] { return !Tab().IsBusy(); }, here);
        Settle(here);
    }
    void WaitForRows(const cNames &names, cHere here = cHere::current())
    {
        WaitFor([&] { return !Tab().IsBusy() && Column() == names; }, here);
        Settle(here);
    }
    cNames Ticked()
    {
        Settle();
        return Call([&] { return Column(cNVWFileListView::kNameColumn, true); });
    }
    sCopySelectionSummary Collect()
    {
        // A selection read while the tab is busy could be incomplete.
        WaitUntilIdle();
        return Call([&] {
            cCopySelectionList chosen;
            sCopySelectionSummary summary;
            Tab().GetSelection().Collect(chosen, summary);
            return summary;
        });
    }

    static constexpr int kOnBox = 10;
    static constexpr int kOnName = 100;
    // Folder and file rows can differ in height, so those above are added up. For position 2 below
    // a folder and a file, y is header + 10 - scroll + (folder art + 4) + (file art + 4).
    sPoint RowPoint(int position, int x)
    {
        return Call([&] {
            int y = list->GetHeader().GetHeight() + 10 - list->GetScrollY();
            for (int above = 0; above < position; ++above) {
                const bool isFolder = list->FindObject(list->GetItemAt(above))->IsFolder();
                y += GetArtwork(isFolder ? eArt::RowFolder : eArt::RowFile)->GetHeight() + 4;
            }
            return sPoint{x, y};
        });
    }
    void ClickRow(int position, int x = kOnName, const std::string &held = {})
    {
        if (!held.empty())
            screen.Hold(held, true);
        Click(*list, RowPoint(position, x));
        // Released after the click, or the key would alter later input.
        if (!held.empty())
            screen.Hold(held, false);
    }
    void ClickFolder(std::u16string_view name, int x = 26)
    {
        Click(Find<cTreeItemElement>(name), sPoint{x, 10});
    }
    void SearchFor(std::u16string_view query)
    {
        cEditChild &field = Find<cEditChild>();
        Click(field);
        Call([&] { field.SetText(query); });
        Press("RTRN");
    }

    // Declared before the area and the results, so that it is destroyed after the records that
    // refer to it.
    cFailingIO disk{4000};
    sPartRecord area{disk, 0, 4000};
    cSlowVFS *files;
    cScanResultList results;
    // This and the list are null until Explore has opened the partition, so helpers that use them
    // work from then on.
    cNVWExTree *tree = nullptr;
    cNVWFileListView *list = nullptr;

private:
    template <class Element> static Element *FindBelow(cChildElement &from)
    {
        // Tests the element itself, then its children, depth first. Once something is found the
        // remaining children are passed over; without a match the result is null.
        auto *found = dynamic_cast<Element *>(&from);
        for (const auto &child : from.GetChildren())
            found = found ? found : FindBelow<Element>(*child);
        return found;
    }
};

} // namespace tessaro
