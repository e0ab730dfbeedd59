#include "app/steps/common/copy_enumerator.h"

namespace tessaro {

cNVWCopyEnumeratorChild::cNVWCopyEnumeratorChild() : cAnimatedJobChild(eArt::CollectScene)
{
    SetMinSize(GetPictureSize());
    SetMaxSize(GetPictureSize());
}

bool cNVWCopyEnumeratorChild::StartEnumeration(cCopySelectionSource &source, sCopySelectionSummary &summary,
                                               cCopySelectionList &list)
{
    if (IsBusy())
        return false;
    list.clear();
    summary = {};
    source_ = &source;
    summary_ = &summary;
    list_ = &list;
    return StartWork(std::chrono::seconds(2));
}

} // namespace tessaro
