// The panel beside the explorer's list that describes the selected file: its picture, its first lines or the
// icon of its kind; name, time and size; and buttons to view and to save it.
//
// The file is read by a job, and only when the selection has rested for a moment.

#pragma once

#include "base/latest_task_job.h"
#include "fs/core/fs_object.h"
#include "gui/core/child_element.h"

namespace tessaro {

class cBottomCircButton;
class cStaticElement;

class cCtxPreviewWindow : public cChildElement {
public:
    // What it posts. The host saves GetObject.
    static constexpr int kSaveRequested = 7;

    cCtxPreviewWindow();

    // Null for none. The object is copied; its file system has to last until the next call.
    void SetObject(const cFSObject *object);
    const cFSObject *GetObject() const { return object_ ? &*object_ : nullptr; }

    const cPictureRef &GetPicture() const { return picture_; }

private:
    struct sRendering;

    void OnInit() override;
    void OnResized() override;
    void OnPaint(cCanvas &canvas) override;
    void PaintOwnBackground(cCanvas &canvas) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const override { return "nvw::preview"; }

    cStaticElement &AddLabel(eAlign align);
    int GetPictureRoom() const;
    void Describe();
    _guardchar<char16_t> FormatSize(uint64_t size) const;
    void RequestRendering();
    void ShowPicture(cPictureRef picture, bool isFramed = false);

    std::optional<cFSObject> object_;
    unsigned selection_ = 0; // counts the objects, so that no rendering shows under another one's name
    cPictureRef picture_;
    bool isFramed_ = false;

    cStaticElement &name_;
    cStaticElement &kind_;
    cStaticElement &modified_;
    cStaticElement &size_;
    cBottomCircButton &view_;
    cBottomCircButton &save_;
    cLatestTaskJob renderer_;
};

} // namespace tessaro
