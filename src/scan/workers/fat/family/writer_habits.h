// What those who wrote a volume do with every file, learnt from those of its files that are seen to lie in
// one piece. Only where they do it do exceptions tell something.
//
//   Endings   Computers fill the last sector of a file with zeros, so data behind its end shows that the file
//             lies elsewhere. Many cameras leave there what was in their memory: then endings tell nothing.
//   Chains    Computers give a file on exFAT a chain only when it lies in pieces. Many cameras always do.

#pragma once

#include "scan/workers/fat/family/evidence.h"
#include "scan/workers/fat/family/object_writer.h"

#include <set>
#include <string_view>

namespace tessaro::fat_scan {

class cWriterHabits {
public:
    cWriterHabits() = default;
    // The entries are those whose place has to be guessed. They have to outlive this.
    cWriterHabits(const cDeferredEntries &entries, const sVolumeGeometry &geometry, const cEvidence &evidence,
                  const cObjectWriter &writer);

    // Whether the last sectors of files with such a name are filled with zeros.
    bool FillsEndings(const cVRFSName &name) const;
    // Also to those that lie in one piece.
    bool GivesAllFilesChains() const { return givesAllFilesChains_; }

private:
    bool fillsEndings_ = false;
    std::set<std::string_view> unfilledKinds_; // extensions
    bool givesAllFilesChains_ = false;
};

} // namespace tessaro::fat_scan
