/*
 * Collects the entries of one folder on a background thread and sorts them. StartListing stops an
 * earlier run and sets all that Run reads before the thread starts, so the fields have no lock,
 * and the rows may be taken only once ended_ is signalled.
 */
#include "app/steps/explorer/listing_job.h"

#include "base/text/letter_case.h"
#include "base/text/utf8.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr size_t kLongestKey = 258;

// Equal names keep their order. An entry that a damaged folder has twice has one tick, and so one row.
std::vector<sFileRow> InOrder(std::vector<sFileRow> rows)
{
    // The leading digit puts folder b before file a. The index settles ties between equal names,
    // and so keeps their order.
    std::vector<std::pair<std::string, size_t>> keys;
    keys.reserve(rows.size());
    for (const sFileRow &row : rows) {
        const std::u16string_view name = std::u16string_view(row.object.name).substr(0, kLongestKey);
        keys.emplace_back((row.object.IsFolder() ? '1' : '2') + WideToHostText(FoldWideText(name)),
                          keys.size());
    }
    std::ranges::sort(keys);

    std::vector<sFileRow> ordered;
    ordered.reserve(rows.size());
    for (const auto &[key, index] : keys) {
        if (ordered.empty() || sEntryKey(ordered.back().object) != sEntryKey(rows[index].object))
            ordered.push_back(std::move(rows[index]));
    }
    return ordered;
}

} // namespace

bool cAsyncLSJob::StartListing(const sNVWExNode &node, const cDelObjInfoProvider &view)
{
    Stop();
    // The signal is reset by hand, so without this HasEnded would still report the earlier run.
    ended_.Reset();
    folder_ = node.GetFolder();
    view_ = view;
    rows_.clear();
    isComplete_ = false;
    path_.clear();
    for (const sNVWExNode *above = &node; above; above = above->GetParent())
        path_.insert(above->GetFolder().id);
    return Start();
}

// A folder that holds itself would lead on for ever.
bool cAsyncLSJob::IsListed(const cFSObject &object) const
{
    // Folders drop out as dot entries or when they are on the path, everything else unless it is a
    // plain file.
    if (object.IsFolder() ? object.IsDotEntry() || path_.contains(object.id) : object.kind != eFsObject::File)
        return false;
    return !object.name.empty() && view_.IsInView(object);
}

int cAsyncLSJob::Run()
{
    cVFS &fileSystem = *folder_.fileSystem;
    // A root is looked up anew by its id. If that fails, the job ends without rows and counts as
    // incomplete.
    const std::optional<cFSObject> folder =
        fileSystem.IsRoot(folder_) ? fileSystem.GetObjectById(folder_.id) : folder_;
    if (!folder)
        return 0;
    const eListing ended = fileSystem.EnumerateFolder(*folder, [this](const cFSObject &object) {
        if (IsListed(object))
            rows_.push_back({object, view_.GetObjectInfo(object).isDeleted, LookUpForecast(object)});
        return !IsStopRequested();
    });
    isComplete_ = ended == eListing::Complete;
    rows_ = InOrder(std::move(rows_));
    return 0;
}

void cAsyncLSJob::OnFinished(int /*result*/)
{
    // Signalled first, so that whoever onEnded_ wakes finds HasEnded true.
    ended_.Signal();
    onEnded_();
}

} // namespace tessaro
