#include "copyout/selection/selection_summary.h"

#include "copyout/source_facts.h"
#include "fs/core/walk.h"
#include "scan/search/search_view.h"

#include <algorithm>

namespace tessaro {
namespace {

using eChosen = cFileCopyFilter::eChosen;

// The sizes come from a damaged disk, and a sum that wraps would fit any target.
void AddBytes(uint64_t &sum, uint64_t bytes) { sum += std::min(bytes, UINT64_MAX - sum); }

// Only of large files: each has to be opened for it, which costs some reads of the disk.
uint64_t CountHoles(const cFSObject &file)
{
    constexpr uint64_t kWorthOpening = 64 << 20;
    uint64_t bytes = 0;
    const auto data = file.size < kWorthOpening ? nullptr : file.fileSystem->OpenObject(file);
    for (uint64_t offset = 0; data && offset < data->GetSize();) {
        const sHole hole = data->FindHole(offset);
        bytes += hole.end - hole.first;
        offset = hole.end;
    }
    return std::min(bytes, file.size);
}

void Count(const cFSObject &file, sCopySelectionSummary &summary)
{
    if (!summary.source)
        summary.source = &file.fileSystem->GetRecord();
    ++summary.fileCount;
    AddBytes(summary.totalBytes, file.size);
    AddBytes(summary.storedBytes, file.size - CountHoles(file));
    summary.largestFile = std::max(summary.largestFile, file.size);
    if (file.size > 0)
        summary.smallestFile = std::min(summary.smallestFile, file.size);

    sCopySelectionSummary::sOfType &ofType = summary.byType[OriginOf(file)];
    ++ofType.fileCount;
    AddBytes(ofType.bytes, file.size);
    if (file.size > UINT32_MAX) {
        ++ofType.largeFileCount;
        AddBytes(ofType.largeBytes, file.size);
    }
}

class cCounter : public cFolderVisitor {
public:
    cCounter(sCopyDataset &dataset, bool isRootWhole, sCopySelectionSummary &summary)
        : dataset_(dataset), summary_(summary), wholeFolders_{isRootWhole}
    {
    }

private:
    eWalk Visit(const sWalkStep &step) override
    {
        if (cJob::IsCurrentStopRequested())
            return eWalk::Stop;
        wholeFolders_.resize(step.level + 1);
        const eChosen chosen = dataset_.filter->Accept(step.object, wholeFolders_.back());
        if (chosen == eChosen::No)
            return eWalk::Skip;
        wholeFolders_.push_back(chosen == eChosen::Whole);
        if (step.object.kind == eFsObject::File) {
            const cFSObject file = cVSearchRFS::FindOriginal(step.object).value_or(step.object);
            Count(file, summary_);
            ++dataset_.fileCount;
            AddBytes(dataset_.bytes, file.size);
        } else if (step.object.kind == eFsObject::Link) {
            ++dataset_.linkCount;
        }
        return eWalk::Continue;
    }
    bool WantsAgain(const cFSObject &folder) override { return HasSeveralNames(folder); }

    sCopyDataset &dataset_;
    sCopySelectionSummary &summary_;
    std::vector<bool> wholeFolders_; // of the folders around the next object: whether each was chosen whole
};

} // namespace

void AddToSummary(sCopyDataset &dataset, sCopySelectionSummary &summary)
{
    cVFS &fileSystem = *dataset.fileSystem;
    const std::optional<cFSObject> root = fileSystem.GetObjectById(fileSystem.GetRootId());
    const eChosen chosen = root ? dataset.filter->Accept(*root, false) : eChosen::No;
    if (chosen == eChosen::No)
        return;
    cCounter counter(dataset, chosen == eChosen::Whole, summary);
    WalkFolders(fileSystem, *root, counter);
}

} // namespace tessaro
