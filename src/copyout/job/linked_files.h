// Files that have several names in the source: the data is copied once, and every further name is a link to
// it.
//
// While the copy runs each has a name in a folder of its own in the target, for the first one may be moved.

#pragma once

#include "copyout/copy_result.h"
#include "copyout/target/copy_target.h"
#include "fs/core/fs_object.h"

#include <map>
#include <string>
#include <utility>

namespace tessaro {

class cLinkedFiles {
public:
    struct sKnown {
        std::string name;
        eCopyResult result; // of copying the data
    };
    // Null when no name of the file was written yet.
    const sKnown *Find(const cFSObject &file) const;
    // After the first name was written. A target that knows no links just gets a copy for each name.
    void Remember(const cFSObject &file, eCopyResult result, const platform::cFolder &folder,
                  const std::string &name, const sTargetFolder &targetItself, cCopyTarget &target);
    std::error_code Link(const sKnown &known, const platform::cFolder &folder, const std::string &name) const
    {
        return folder.MakeHardLink(name, own_.folder, known.name);
    }
    // Takes the folder away again; the files keep their names.
    void Forget(const sTargetFolder &targetItself);

private:
    sTargetFolder own_;
    std::map<std::pair<const cVFS *, uint64_t>, sKnown> files_;
};

} // namespace tessaro
