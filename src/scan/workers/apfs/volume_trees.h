// Reads the trees of one volume, whichever versions and snapshots of it are asked for, into a result.

#pragma once

#include "scan/workers/apfs/record_reader.h"

#include <unordered_map>
#include <unordered_set>

namespace tessaro::apfs_scan {

class cVolumeTrees {
public:
    // The container has a result. The keys are those of the container, or null.
    cVolumeTrees(const sSource &source, sContainerRec &container, const sUuid &uuid, bool isEncrypted,
                 const sVolumeKeySet *keys);

    bool IsLocked() const { return isEncrypted_ && !decrypt_; }

    // From the block of its head; empty when that holds something else by now.
    apfs::cObjectMap ReadVolumeOmap(uint64_t block);
    // Empty when no leaf of the tree is left.
    apfs::cLeafIndex CollectTreeLeaves(const apfs::cObjectMap &objects, uint64_t rootTreeId, uint64_t xid);

    struct sParse {
        uint64_t volumeFolder;
        eTree tree;
        // The blocks of any other tree may have been used again, so their checksums are tested.
        bool isNewest = false;
        sFreeSpaceHolder *used = nullptr; // learns of the leaves and the data
    };
    // Of an old tree, only the leaves that were not parsed before. False when the progress target said so.
    bool ParseLeafSet(const apfs::cLeafIndex &leaves, const sParse &how, cProgressNotifyTarget &progress);
    // For a tree that is in the result already.
    void PassOver(const apfs::cLeafIndex &leaves);
    const std::unordered_set<uint64_t> &GetParsedBlocks() const { return parsed_; }
    // Whether a live tree that was parsed has lost one, or a part of one.
    bool HasLostLeaves() const { return hasLostLeaves_; }
    // The deleted files that its readers put, without those that ever had a clone.
    const std::vector<sOldFile> &GetOldUnclonedFiles() const { return oldUnclonedFiles_; }

    // Also for leaves of this volume that belong to no tree.
    cRecordReader MakeReader(const sParse &how);
    // Frees the nodes that were kept for the next version.
    void ForgetNodes() { nodes_ = {}; }

private:
    bool ReadNode(uint64_t block, std::span<uint8_t> buffer);
    apfs::sBlockSource KeptNodes();

    sContainerRec &container_;
    apfs::sLayout layout_;
    apfs::sBlockSource blocks_;
    bool isEncrypted_;
    std::optional<cAPFSDecrypt> decrypt_;
    std::optional<uint64_t> keyIndex_;
    // Versions share most of their object map and of their index nodes.
    std::unordered_map<uint64_t, std::vector<uint8_t>> nodes_;
    std::unordered_set<uint64_t> parsed_;
    bool hasLostLeaves_ = false;
    std::vector<sOldFile> oldUnclonedFiles_;
};

} // namespace tessaro::apfs_scan
