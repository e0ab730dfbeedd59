// Makes the folders and files of a volume from the records that belong to it.
//
// An object's id is the number of its record. But numbers are used again: the record of a deleted file soon
// tells of the next one, and older copies of it lie about. So whoever comes second gets its number plus 2^32,
// and so on. References say which of them is meant: a file comes back into the folder in which it was, not
// into the one that has its number now.

#pragma once

#include "base/job.h"
#include "fs/ntfs/run_list.h"
#include "scan/core/scan_settings.h"
#include "scan/store/occupied_space.h"
#include "scan/store/vrfs_storage.h"
#include "scan/workers/ntfs/tree/file_parts.h"
#include "scan/workers/ntfs/tree/folder_names.h"
#include "scan/workers/ntfs/volumes/volume.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace tessaro {
class cVNTFS;
}

namespace tessaro::ntfs_scan {

struct sBuildContext {
    std::shared_ptr<cBaseIO> disk; // from the first sector of the range on
    const cFileByTypeInfoProvider *fileTypes;
    cProgressNotifyTarget &progress;
    cOccupiedSpace &occupied;
    cVFSRSharedMemoryStorageV4 &store; // of the volume; it may hold objects already
    bool keepsRecords = false;         // for another build; else their memory is given back on the way
    const cVNTFS *mounted = nullptr;   // while it is imported: it finds the chunks of deduplicated files
};

class cVolumeBuilder {
public:
    // What a file holds, as the store takes it.
    struct sContent {
        bool isInMemory = false;
        cByteView bytes = {};
        std::vector<uint8_t> ownBytes = {}; // where they stand nowhere else
        cExtentMap runs = {};
        uint64_t size = 0;
        sVRFSTransform transform = {};
        uint16_t flags = 0;
    };

    cVolumeBuilder(cFoundRecords &records, cFileParts &files, sVolumeCandidate &volume,
                   const sBuildContext &context);

    // Adds what these records tell of. False when nobody wants the result any more.
    bool Build(std::vector<uint32_t> members);
    // Adds a file of which no record is left, unless its data is known from one. False when it is. The last
    // change is a time of Windows.
    bool PutLoggedFile(uint64_t reference, const sVRFSEntry &entry, sContent content, uint64_t lastChange);
    // The object that the reference to a folder means, be it lost.
    uint64_t FolderIdOf(uint64_t reference);
    // Finds names and places for folders that are only known from what was in them, and flags them.
    void NameLostFolders(const cFolderNames &names, uint16_t flags = 0);
    // Flags the files whose clusters others have had after them, once all were put.
    void FindOverwritten();
    // Makes the tree, in which folders that exist stand even when they are empty.
    void LinkTree(cProgressNotifyTarget &progress);
    // Notes the versions of the files, for a later build that adds to the volume without these records.
    void KeepVersions();

private:
    using cIndexes = std::vector<uint32_t>; // of records

    // The order in which objects are made: folders before the files in them, and the table before older
    // copies of its records.
    enum eStep { kFolders, kDeletedFolders, kFiles, kCopiedFolders, kCopiedFiles, kSteps };

    static constexpr int kMostVersions = 256; // of one number

    struct sFileInClusters {
        uint64_t id;
        // Of its record, in the units of Windows: no program sets it, and a copy does not keep it.
        uint64_t lastChange;
    };

    // Folders: volume_builder.cpp
    std::optional<eStep> StepOf(const sFoundRecord &record) const;
    void ReserveFolders(const cIndexes &folders);
    void PutFolder(const sFoundRecord &record);
    uint64_t FreeIdOf(uint64_t number, int firstVersion = 0) const;
    sVRFSEntry EntryOf(const sFoundRecord &record, const sFoundPart &name);
    uint16_t FlagsOf(const sFoundRecord &record, const sVRFSEntry &entry) const;
    bool IsLive(const sFoundRecord &record) const;
    void KeepPlaces(const cExtentMap &runs);
    void MarkLiveFiles(std::span<const sFileInClusters> latestFirst);

    // Files: file_builder.cpp
    void PutFile(const sFoundRecord &record);
    bool PutContent(uint64_t id, const sVRFSEntry &entry, const sContent &content);
    void PutStreams(uint64_t id, const sFoundRecord &record, std::span<const sFoundPart> parts);

    std::optional<uint64_t> ChooseId(const sFoundRecord &record, sVRFSEntry &entry, sContent &content);
    bool IsImportedLive(const cVRFSObjPtr &file) const;
    uint64_t VersionOf(uint64_t id);
    uint32_t TypeAt(int64_t place) const;
    void GiveWay(cVRFSObjPtr &older);

    std::optional<sContent> ContentOf(const sFoundRecord &record, std::span<const sFoundPart> parts);
    std::vector<uint8_t> ReparsePointOf(std::span<const sFoundPart> parts);
    std::optional<sContent> ContentOfReparsePoint(cByteView reparse, std::span<const sFoundPart> parts,
                                                  bool isFolder) const;
    sContent DeduplicatedContent(cByteView reparsePoint, uint64_t sizeInName) const;
    sContent JoinEncrypted(std::span<const sFoundPart> parts, const sContent &data);
    sContent StreamOf(const sFoundRecord &record, std::span<const sFoundPart> pieces);
    sContent Assemble(std::span<const sFoundPart> pieces);
    std::vector<uint8_t> ReadContent(const sContent &content) const;

    cFoundRecords &records_;
    cFileParts &files_;
    sVolumeCandidate &volume_;
    cVFSRSharedMemoryStorageV4 &store_;
    const sBuildContext &context_;

    std::array<cIndexes, kSteps> steps_;
    cBitMap numbers_; // of records that will have objects
    std::vector<sFileInClusters> filesInClusters_;
    std::vector<sExtent> placesInUse_; // by folders and named streams
    std::vector<sNtfsRun> runs_;
};

} // namespace tessaro::ntfs_scan
