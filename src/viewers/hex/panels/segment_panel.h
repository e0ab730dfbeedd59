// Where the pieces of something lie in the data that is shown: the runs of a file on its disk, say.

#pragma once

#include "viewers/hex/panels/list_panel.h"

namespace tessaro {

struct sHexSegment {
    int64_t physical = -1; // negative for one that lies nowhere
    int64_t size = 0;
};
using cHexSegments = std::map<int64_t, sHexSegment>; // by their logical start

// For the host of the view, which may ask to be told when its list is to be saved.
class cSegmentListObject {
public:
    virtual ~cSegmentListObject() = default;
};

class cRangeManagerPanel : public cHexListPanel {
public:
    static constexpr int kRangeSelected = 7; // cSelRangeAction
    static constexpr int kSaveRequested = 8; // cSaveRequest

    struct cSelRangeAction : cChildAction {
        explicit cSelRangeAction(sHexSegment selected) : cChildAction(kRangeSelected), segment(selected) {}
        const sHexSegment segment; // lies nowhere when none is selected
    };
    struct cSaveRequest : cChildAction {
        cSaveRequest(int what, std::shared_ptr<cSegmentListObject> of)
            : cChildAction(what), list(std::move(of))
        {
        }
        const std::shared_ptr<cSegmentListObject> list;
    };

    cRangeManagerPanel();

    // With a list object there is a button to save it.
    void SetSegments(cHexSegments segments, std::shared_ptr<cSegmentListObject> list = {});

private:
    sHexSegment GetSelectedSegment() const;
    void GoToLogicalOffset();

    void OnButton(int id) override;
    void OnActivated(uint64_t logical) override;
    void OnSelectionChanged() override;

    cHexSegments segments_;
    std::shared_ptr<cSegmentListObject> listObject_;
};

} // namespace tessaro
