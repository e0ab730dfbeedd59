// The marked positions: those that the person marked, and the hits of searches that enumerate theirs. They
// are lost with the view unless they are saved.

#pragma once

#include "viewers/hex/hex_basics.h"
#include "viewers/hex/panels/list_panel.h"

namespace tessaro {

class cPosManagerPanel : public cHexListPanel {
public:
    cPosManagerPanel();

    // See ConfirmTargets. Borrowed.
    void SetSourcePartition(const sPartRecord *source) { source_ = source; }
    const cMarkedPositions &GetMarks() const { return marks_; }

    // Asks for the comment of a mark, which may be a new one.
    void EditMark(uint64_t position);
    // In place of the comments that they had.
    void AddMarks(std::span<const int64_t> positions, std::u16string_view comment);
    // The last mark at or before the position, or else the first.
    void SelectMarkAt(uint64_t position);

private:
    void FillList();
    void UpdateButtons();
    void DeleteSelected();
    void ShowMenu(sPoint at);
    std::optional<_guardchar<char16_t>> ChooseFile(cChooser choose, int title);
    void LoadList();
    void SaveList();

    void OnButton(int id) override;
    void OnActivated(uint64_t position) override { PostGoTo(int64_t(position)); }
    void OnSelectionChanged() override { UpdateButtons(); }
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    cMarkedPositions marks_;
    const sPartRecord *source_ = nullptr;
};

} // namespace tessaro
