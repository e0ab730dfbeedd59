// The list beside the hex view: the structure at the cursor with its fields, the position, the data
// inspector, the source, and the settings of the view. It posts an eHexRequest for what it cannot do to the
// view itself.

#pragma once

#include "gui/views/sheet/prop_sheet_child.h"
#include "viewers/hex/grid/hex_view_child.h"
#include "viewers/templates/struct_binder.h"

namespace tessaro {

class cHexPropertySheet : public cPropSheetChild {
public:
    enum eSection { kStructure = 1, kFields, kStatus, kInspector, kSource, kConfiguration };
    enum eStructureRow { kTypeName = 1, kBasePosition };
    enum eStatusRow { kPosition = 1, kBlock, kSelectionStart, kSelectedBytes, kPercentage, kSector };
    enum eSourceRow { kSourceType = 1, kSourceSize = 3, kBlockSize = 5, kBlockCount };
    enum eConfigurationRow { kEncoding = 1, kSeparation, kShowsInspector, kShowsStructures, kAssigns };

    // Both are borrowed.
    cHexPropertySheet(cHexViewChild &view, const cStructBinder &binder);

    // After the view got another data source. It is divided into blocks unless their size is 0.
    void ShowSource(int64_t blockSize);
    void ShowStatus();
    // The next ShowStatus reads the fields again, even if it finds the same structure.
    void ForgetValues() { areValuesStale_ = true; }
    bool AssignsAutomatically() const { return assigns_; }

protected:
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

private:
    void AddConfiguration();
    // Adds, changes or, without a value, removes the row.
    void ShowRow(int section, int row, std::u16string_view label, std::optional<_guardchar<char16_t>> value,
                 eRowType type = eRowType::Static);
    _guardchar<char16_t> FormatNumber(int64_t number) const;
    void ShowPosition();
    void ShowInspector();
    void ShowStructure();
    void ShowBlockSize(int64_t size);

    void OnChoice(int row, int item);
    void OnActivated(int section, int row);
    void ChooseSeparation(int item);
    void ConfigureInspectorTypes();
    void ChangeBlockSize();

    cHexViewChild &view_;
    const cStructBinder &binder_;
    int64_t blockSize_ = 0;
    bool showsInspector_;
    uint64_t inspectorTypes_;
    bool showsStructures_;
    bool assigns_;

    std::optional<sBoundStruct> shown_;
    std::vector<sStructRow> fields_; // of that, from row 1 on
    bool areValuesStale_ = false;
};

} // namespace tessaro
