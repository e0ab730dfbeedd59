// The storages that the program works on: the machine's disks, its mounted volumes, and whatever was added by
// hand, like an opened image or an assembled array. Each has its tree of partitions, with a file system on
// every leaf that holds one.
//
// One thread at a time: the job that refreshes the list, and the window when that job has ended.

#pragma once

#include "io/disk_wait.h"
#include "storage/fs_detector.h"
#include "storage/part_tree.h"

#include <functional>
#include <list>
#include <memory>
#include <string>
#include <vector>

namespace tessaro {

struct sStorage {
    std::unique_ptr<cBaseIO> io;
    cPartTree tree; // its items use the device, so it is declared behind that and destroyed before
};

class cDiskLooks;
class cPartTreeBuilder;

class cQRNLStorageManager {
public:
    // The detector mounts the volumes of every storage that is added; it must outlive the manager.
    explicit cQRNLStorageManager(cFileSystemDetector &detector) : detector_(detector) {}

    // Brings the list in line with the machine. A storage whose device is still there, with the same size and
    // serial number, stays as it is, with its tree; what was added by hand stays in any case, and so does
    // everything when the machine does not tell its drives. After clearing first, every device is read anew.
    //
    // A disk that is dying holds up the others for some seconds. Then it is listed with what is known of it,
    // which may be nothing but its size, and the next rescan reads it anew.
    void Rescan(bool clearsFirst = false);
    // For whoever reads on in the storages before they are shown: has no more time for a disk than the rescan
    // had.
    const cDiskWait::cShare &GetDiskWait() const { return disks_; }

    // For a list of nothing but what is added by hand.
    void LeaveMachineOut() { listsMachine_ = false; }
    // Whether there are disks that a rescan cannot open, for only an administrator may read them.
    bool LacksRights() const;
    // Whether the machine has any disk, even if none can be opened.
    bool KnowsOfDisks() const;
    // Whether rescans list the mounted volumes beside the disks that they lie on.
    void SetListsVolumes(bool lists) { listsVolumes_ = lists; }

    // The extension goes to the root of its tree.
    sStorage &AddStorage(std::unique_ptr<cBaseIO> io, std::unique_ptr<cPartExtension> extension = nullptr);
    // For what only another storage tells of this one: adds items to its tree, and mounts what they hold.
    void ExtendTree(sStorage &storage, const std::function<void(cPartTreeBuilder &)> &addItems);
    // For a caller that must not wait while the device is read, such as the window.
    void AddAtNextRescan(std::unique_ptr<cBaseIO> io) { waiting_.push_back(std::move(io)); }
    // For a disk that only an administrator may read: the first rescan that may read it adds it.
    void AddWhenAllowed(const std::string &path) { closed_.push_back(path); }
    // False when no storage has this very object.
    bool RemoveStorage(const cBaseIO &io);
    void Clear() { storages_.clear(); }

    const cFileSystemDetector &GetDetector() const { return detector_; }
    std::list<sStorage> &GetStorages() { return storages_; }
    // The storage that has the same source as a device which was opened elsewhere, or null.
    sStorage *FindStorage(const cBaseIO &io);

private:
    // False when the machine does not tell its drives.
    bool RescanMachine(cDiskLooks &looks);
    void DropWhatIsGone();
    // The storage of the device with that number or letter; none when it is listed already or does not open.
    template <class Device> std::list<sStorage> FindDevice(int32_t number, const std::string &path);
    std::list<sStorage> MakeStorage(std::unique_ptr<cBaseIO> io,
                                    std::unique_ptr<cPartExtension> extension = nullptr);

    cFileSystemDetector &detector_;
    std::list<sStorage> storages_; // they stay where they are
    std::vector<std::unique_ptr<cBaseIO>> waiting_;
    std::vector<std::string> closed_;
    cDiskWait::cShare disks_; // of the last rescan
    bool listsMachine_ = true;
    bool listsVolumes_ = true;
};

} // namespace tessaro
