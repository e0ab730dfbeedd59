// The window in which a person looks into one file: as a picture, as text, or byte by byte, whichever of
// these the file allows. What it allows is found out by a job, because the disk may be slow.

#pragma once

#include "base/latest_task_job.h"
#include "gui/core/child_element.h"

namespace tessaro {

class cGenButtonChild;
class cHexViewROCtl;
class cObjectHandle;
class cViewedFile;
struct cFSObject;
struct sTextContent;

// Until the person closes it. False without an object, or when its file system cannot be cloned.
bool OpenHybridViewer(cChildElement &host, const cFSObject *object);

class cHybridViewerForm : public cChildElement {
public:
    explicit cHybridViewerForm(std::shared_ptr<cViewedFile> file);

    bool KeyDown(int key, platform::sModifiers held) override;

private:
    struct sFindings;
    struct sView {
        cGenButtonChild *button;
        cChildElement *element;
    };

    void OnInit() override;
    void OnPaint(cCanvas &canvas) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const override { return "nvw::hybridview"; }

    static std::shared_ptr<sFindings> Examine(cViewedFile &file);
    void Build(sFindings &findings);
    void AddTextView(const sTextContent &text);
    void AddHexView(std::unique_ptr<cObjectHandle> bytes);
    // With its button. The first one is shown.
    template <class View> View &AddView(std::unique_ptr<View> view, int caption, const sPlace &place);
    void SwitchTo(const cChildElement &button);

    const std::shared_ptr<cViewedFile> file_;
    std::vector<sView> views_;
    cHexViewROCtl *hex_ = nullptr;
    cLatestTaskJob job_;
};

} // namespace tessaro
