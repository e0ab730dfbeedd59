// What a step may ask of the wizard. Steps do not know each other: each tells the wizard where the person
// wants to go, and the wizard hands over to the next one.
//
//   Disk --ChooseStorage--> Partition --OpenPartition, ScanArea--> Scan --ShowScanResults--> Explorer
//                               \--------OpenPartition, without a scan--------------------------^
//   Explorer --GoToCopyDefinition--> Target --GoToCopying--> Copying
//
// What is handed over stays with the step that made it, and later steps only point to it. So before a step
// changes or frees any of it, the later ones have to forget it: that is DropStateAfter.
//
// For the UI thread.

#pragma once

#include "copyout/selection/copy_selection.h"

namespace tessaro {

class cBaseIO;
class cQRNLStorageManager;

enum class eStep { Disk, Partition, Scan, Explorer, Target, Copying };

// A storage as the first step lists it.
struct sDiskRow {
    int picture = 0;            // see GetStoragePicture
    cBaseIO *storage = nullptr; // belongs to the storage manager
    _guardchar<char16_t> title = {};
    _guardchar<char16_t> secondLine = {}; // model, path, file system or level of the array
    _guardchar<char16_t> sizeText = {};
    _guardchar<char16_t> fourthLine = {};  // serial number
    _guardchar<char16_t> sizeWarning = {}; // written by the partition step
};

class cWizard {
public:
    // For EndModal: the wizard is built again, in the language that was just chosen.
    static constexpr int kLanguageChanged = 101;

    virtual ~cWizard() = default;

    virtual cQRNLStorageManager &GetStorageManager() const = 0;
    virtual std::u16string_view GetProductName() const = 0;
    // Whether its scan looks for every kind of file system.
    virtual bool IsForAllDisks() const = 0;
    // Something that is forgotten when the person goes back or closes the wizard, and takes hours to find.
    virtual bool HasScanResults() const = 0;

    // Has all later steps stop their jobs and forget what they hold, the last one first. The moves below do
    // this where it is needed; the disk step calls it before each refresh.
    virtual void DropStateAfter(eStep step) = 0;

    // --- Forward

    // Shows the partitions, unless the partition step opens the only one.
    virtual void ChooseStorage(sDiskRow &row, bool skipsScan) = 0;
    // Scans it. With `skipsScan` its own file system is explored instead; when it has none the person is
    // asked, and after a No nothing has changed.
    virtual void OpenPartition(sPartRecord &record, bool skipsScan) = 0;
    virtual void ScanArea(sPartRecord &area) = 0;
    // Also when nothing was found: the explorer says so.
    virtual void ShowScanResults() = 0;
    virtual void GoToCopyDefinition() = 0;
    virtual void GoToCopying(std::u16string_view targetFolder, cCopySelectionList &chosen) = 0;

    // --- Back. The step that calls one of these has dropped its state when the call returns.

    virtual void ReturnToDisks() = 0;
    // To the partitions if they were shown, otherwise to the disks.
    virtual void ReturnToSelection() = 0;
    virtual void ReturnToExplorer() = 0;
};

} // namespace tessaro
